// Where the user has placed a model: scaled, then turned about the fixed x, y and z axes in this order,
// then moved. The viewer shows a file turned by half a turn about z, because captures point y down.
import { Mat4, Quat, Vec3 } from 'playcanvas';

export type Triple = [number, number, number];

export function with_part(triple: Triple, axis: number, value: number): Triple {
  const changed: Triple = [...triple];
  changed[axis] = value;
  return changed;
}

export interface Placement {
  position: Triple;
  rotation: Triple; // degrees
  scale: number;
}

export const unplaced: Placement = { position: [0, 0, 0], rotation: [0, 0, 0], scale: 1 };

// What the program takes.
export const scale_limits = { min: 0.001, max: 10000 };

// Farther out, files can't tell places apart that are a metre from each other.
export const farthest = 1e7;

const half_turn = new Mat4().setFromEulerAngles(0, 0, 180);

// From the file's coordinates to the viewer's world.
export function placing({ position, rotation, scale }: Placement): Mat4 {
  const turn = new Quat().setFromEulerAngles(...rotation);
  return new Mat4().setTRS(new Vec3(position), turn, new Vec3(scale, scale, scale)).mul(half_turn);
}

type Quaternion = [number, number, number, number]; // x, y, z, w

function multiply([ax, ay, az, aw]: Quaternion, [bx, by, bz, bw]: Quaternion): Quaternion {
  return [
    aw * bx + ax * bw + ay * bz - az * by,
    aw * by - ax * bz + ay * bw + az * bx,
    aw * bz + ax * by - ay * bx + az * bw,
    aw * bw - ax * bx - ay * by - az * bz,
  ];
}

function normalized(q: Quaternion): Quaternion {
  const length = Math.sqrt(q[0] * q[0] + q[1] * q[1] + q[2] * q[2] + q[3] * q[3]);
  return length > Number.EPSILON ? [q[0] / length, q[1] / length, q[2] / length, q[3] / length] : [0, 0, 0, 1];
}

// For placing splats exactly as the program does when it crops and exports them: with the same steps in
// the same precision. Writes into `place`.
export function exact_placing({ position, rotation, scale }: Placement) {
  let turn: Quaternion = [0, 0, 0, 1];
  for (const axis of [0, 1, 2] as const) {
    const half = rotation[axis] * (Math.PI / 360);
    const about: Quaternion = [0, 0, 0, Math.cos(half)];
    about[axis] = Math.sin(half);
    turn = multiply(about, turn);
  }
  const w = Math.cos(Math.PI / 2);
  const to_file: Quaternion = [0, 0, -1, w];
  const to_viewer: Quaternion = [0, 0, 1, w];
  const moved = multiply(multiply(to_file, [...position, 0]), to_viewer);
  const q = normalized(multiply(normalized(multiply(to_file, normalized(turn))), to_viewer));
  const turns = Math.max(Math.abs(q[0]), Math.abs(q[1]), Math.abs(q[2])) > 1e-12;
  const [qx, qy, qz, qw] = q;

  return (x: number, y: number, z: number, place: Float64Array) => {
    x *= scale;
    y *= scale;
    z *= scale;
    if (turns) {
      const tx = qw * x + qy * z - qz * y;
      const ty = qw * y - qx * z + qz * x;
      const tz = qw * z + qx * y - qy * x;
      const tw = -qx * x - qy * y - qz * z;
      x = tw * -qx + tx * qw + ty * -qz - tz * -qy;
      y = tw * -qy - tx * -qz + ty * qw + tz * -qx;
      z = tw * -qz + tx * -qy - ty * -qx + tz * qw;
    }
    place[0] = -(x + moved[0]);
    place[1] = -(y + moved[1]);
    place[2] = z + moved[2];
  };
}
