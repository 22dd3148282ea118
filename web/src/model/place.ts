// Where the user has placed a model: scaled, then turned about the fixed x, y and z axes in this order,
// then moved. The viewer shows a file turned by half a turn about z, because captures point y down.
import { Mat4, Quat, Vec3 } from 'playcanvas';

export interface Placement {
  position: [number, number, number];
  rotation: [number, number, number]; // degrees
  scale: number;
}

export const unplaced: Placement = { position: [0, 0, 0], rotation: [0, 0, 0], scale: 1 };

const half_turn = new Mat4().setFromEulerAngles(0, 0, 180);

// From the file's coordinates to the viewer's world.
export function placing({ position, rotation, scale }: Placement): Mat4 {
  const turn = new Quat().setFromEulerAngles(...rotation);
  return new Mat4().setTRS(new Vec3(position), turn, new Vec3(scale, scale, scale)).mul(half_turn);
}
