// How the model is looked at: from a distance, turned about a centre and about the vertical, along which
// models are placed upright. Angles are degrees, places those of the viewer's world.
import { InputFrame, Mat4, OrbitController, Pose, Quat, Ray, Vec2, Vec3 } from 'playcanvas';

export type Side = 'top' | 'front' | 'side';

// A view as exported web pages take it.
export interface View {
  target: [number, number, number];
  yaw: number;
  pitch: number;
  distance: number;
  horizontalFrameOffset: number;
  projection: 0 | 1; // 1: without perspective
  orthoHeight: number; // half of what is seen from bottom to top, without perspective
  orthographicView: Side | null;
  roll: number;
  projectionOffset: [number, number];
  projectionScaleX: number;
  fov: number; // from bottom to top
  nearClip: number;
  farClip: number;
}

const sides: Record<Side, [number, number]> = { top: [-90, 0], front: [0, 0], side: [0, 90] };
const radians = Math.PI / 180;

export class Camera {
  fov = 50;
  widen = 1; // how much more is seen in a picture of an unusual shape
  side: Side | null = null;
  front = 0; // from where the front is seen, turned about the vertical
  // Where the eye is and how it is turned, in the world.
  readonly position = new Vec3();
  readonly rotation = new Quat();
  distance = 1;

  private readonly controller = new OrbitController();
  private readonly input = new InputFrame({ move: [0, 0, 0], rotate: [0, 0, 0] });
  private pose = new Pose();
  private perspective: Pose | null = null; // what the view from a side has replaced

  constructor() {
    this.controller.pitchRange = new Vec2(-90, 90);
    const at_once = globalThis.matchMedia?.('(prefers-reduced-motion: reduce)').matches;
    this.controller.rotateDamping = this.controller.moveDamping = this.controller.zoomDamping = at_once ? 0 : 0.985;
    this.look(new Vec3(0, 1, 4), Vec3.ZERO);
    this.update(0);
  }

  // Half of what is seen from bottom to top, at a distance of 1.
  get half_height() {
    return this.widen * Math.tan((this.fov / 2) * radians);
  }
  get target() {
    return this.rotation.transformVector(Vec3.FORWARD).mulScalar(this.distance).add(this.position);
  }

  look(from: Vec3, to: Vec3, smooth = false) {
    this.go(new Pose().look(from, to), smooth);
  }

  // Turns to a place and keeps the eye where it is.
  turn_to(place: Vec3) {
    if (this.side) this.pan_to(place);
    else this.look(this.position, place, true);
  }

  look_from(side: Side | null) {
    if (side === this.side) return;
    if (!this.side) this.perspective = this.pose.clone();
    const focus = this.pose.getFocus(new Vec3());
    this.side = side;
    if (!side) return this.go(this.perspective!, false);
    const [pitch, turned] = sides[side];
    const yaw = turned + this.front;
    const back = new Quat().setFromEulerAngles(pitch, yaw, 0).transformVector(Vec3.BACK);
    const { distance } = this.pose;
    this.go(new Pose(back.mulScalar(distance).add(focus), new Vec3(pitch, yaw, 0), distance), false);
  }

  // The mouse has gone so far, in parts of the picture's height.
  turn(right: number, down: number) {
    if (this.side) this.pan(right, down);
    else this.input.deltas.rotate!.append([right * 200, down * 200, 0]);
  }
  pan(right: number, down: number) {
    const height = 2 * this.distance * this.half_height;
    this.input.deltas.move!.append([-right * height, down * height, 0]);
  }
  // Keeps what lies so far right of the picture's middle and below it in its place.
  zoom(factor: number, right = 0, down = 0) {
    this.pan(right * (factor - 1), down * (factor - 1));
    this.input.deltas.move!.append([0, 0, factor - 1]);
  }

  // Goes on by so many seconds; false when nobody could see the difference.
  update(seconds: number): boolean {
    const next = this.controller.update(this.input, seconds);
    const { pose } = this;
    const still = 2e-4 * this.distance;
    if (
      next.position.distance(pose.position) < still &&
      next.angles.distance(pose.angles) < 0.01 &&
      Math.abs(next.distance - pose.distance) < still
    )
      return false;
    this.take(next.clone());
    return true;
  }
  private take(pose: Pose) {
    this.pose = pose;
    this.distance = pose.distance;
    this.position.copy(pose.position);
    this.rotation.setFromEulerAngles(pose.angles);
  }

  // What lies behind a point of the picture: -1 to 1, right and up.
  ray(right: number, up: number, aspect: number): Ray {
    const { orthoHeight } = this.view();
    const high = this.side ? orthoHeight : this.half_height;
    const across = new Vec3(right * high * aspect, up * high, this.side ? 0 : -1);
    this.rotation.transformVector(across, across);
    if (!this.side) return new Ray(this.position.clone(), across.normalize());
    return new Ray(across.add(this.position), this.rotation.transformVector(Vec3.FORWARD));
  }

  view_matrix() {
    return new Mat4().setTRS(this.position, this.rotation, Vec3.ONE).invert();
  }
  projection_matrix(aspect: number) {
    const { nearClip, farClip, orthoHeight } = this.view();
    return this.side
      ? new Mat4().setOrtho(-orthoHeight * aspect, orthoHeight * aspect, -orthoHeight, orthoHeight, nearClip, farClip)
      : new Mat4().setPerspective((2 * Math.atan(this.half_height)) / radians, aspect, nearClip, farClip);
  }

  view(): View {
    const forward = this.rotation.transformVector(Vec3.FORWARD);
    const yaw = Math.abs(forward.y) < 1 - 1e-9 ? Math.atan2(-forward.x, -forward.z) / radians : 0;
    const pitch = Math.asin(Math.min(1, Math.max(-1, forward.y))) / radians;
    const level = new Quat().setFromEulerAngles(pitch, yaw, 0);
    const up = level.invert().transformVector(this.rotation.transformVector(Vec3.UP));
    const { target, distance } = this;
    return {
      target: [target.x, target.y, target.z],
      yaw,
      pitch,
      distance,
      horizontalFrameOffset: 0,
      projection: this.side ? 1 : 0,
      orthoHeight: distance * this.half_height,
      orthographicView: this.side,
      roll: Math.atan2(-up.x, up.y) / radians,
      projectionOffset: [0, 0],
      projectionScaleX: 1,
      fov: this.fov,
      nearClip: distance / 100,
      farClip: distance * 1000,
    };
  }

  // Shows such a view again. Smoothly only where it is from the same side.
  show(view: View, smooth = false) {
    const turned = new Quat().setFromEulerAngles(view.pitch, view.yaw, 0);
    const target = new Vec3(view.target);
    const from = turned.transformVector(Vec3.BACK).mulScalar(view.distance).add(target);
    this.fov = view.fov;
    if (smooth) return this.look(from, target, true);
    this.side = null;
    this.look(from, target);
    this.update(0);
    this.look_from(view.orthographicView);
  }

  private go(pose: Pose, smooth: boolean) {
    this.controller.attach(pose, smooth);
  }
  private pan_to(place: Vec3) {
    const way = this.rotation.clone().invert().transformVector(place.clone().sub(this.target));
    this.input.deltas.move!.append([way.x, way.y, 0]);
  }
}
