// Lines, dots and rings over the model that can be dragged. They are drawn by the page, so that
// pointing at one doesn't draw the model again.
import { Quat, Vec3, type Ray } from 'playcanvas';
import { change_crop, edges_of, type Crop } from './crop';
import type { Placement, Triple } from './place';
import type { Stage } from './stage';

export interface Handle {
  name: string; // for styles and for tests
  at: Vec3[]; // one place is a dot, several are a line
  // Gets what lies behind the pointer when it goes down, and answers what each later place does.
  drag?: (from: Ray) => (to: Ray) => void;
  // The arrow keys do it, too: along `way`, the only one that it has, or across the view.
  way?: Vec3;
  push?: (by: Vec3, joined: boolean) => void;
}

const arrows: Record<string, [number, number]> = {
  ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, 1], ArrowDown: [0, -1],
};
const key_step = 8; // pixels

// Called with what it has become; `joined` for all but the first moment of a movement.
type Change<Thing> = (next: Thing, joined: boolean) => void;

export class Handles {
  private shown: { handle: Handle; element: SVGElement }[] = [];
  private dragged: ((to: Ray) => void) | null = null;
  private make: () => Handle[] = () => [];
  private readonly follow = () => this.place();

  // `svg` covers the stage's canvas. What has a title can be reached by keyboard.
  constructor(
    private readonly svg: SVGSVGElement,
    private readonly stage: Stage,
    private readonly titles: Record<string, string> = {},
  ) {
    stage.on_frame.add(this.follow);
  }
  destroy() {
    this.stage.on_frame.delete(this.follow);
    this.svg.replaceChildren();
  }

  // They are made anew whenever the eye has moved.
  show(make: () => Handle[]) {
    this.make = make;
    this.place();
  }

  private place() {
    const handles = this.make();
    // While one is dragged its element has to stay, or the pointer would let go of it.
    const same = handles.length === this.shown.length && handles.every(({ name }, i) => name === this.shown[i]!.handle.name);
    if (same) {
      this.shown.forEach((each, i) => (each.handle = handles[i]!));
    } else {
      this.shown = handles.map((handle) => ({ handle, element: this.element_of(handle) }));
      this.svg.replaceChildren(...this.shown.map(({ element }) => element));
      this.shown.forEach((each) => this.listen(each));
    }
    const { clientWidth: width, clientHeight: height } = this.stage.canvas;
    const m = this.stage.to_picture().data;
    for (const { handle, element } of this.shown) {
      element.setAttribute('d', path_of(handle.at, m, width, height));
      if (handle.push) tell_place(element, handle);
    }
  }

  private element_of({ name, at, drag }: Handle) {
    const element = document.createElementNS('http://www.w3.org/2000/svg', 'path');
    element.setAttribute('class', [name, at.length > 1 ? 'line' : 'dot', drag ? 'movable' : ''].join(' '));
    const title = this.titles[name];
    if (title) for (const [key, value] of [['role', 'slider'], ['tabindex', '0'], ['aria-label', title]]) element.setAttribute(key!, value!);
    return element;
  }

  private listen(shown: { handle: Handle; element: SVGElement }) {
    const { element } = shown;
    element.onpointerdown = (event) => {
      if (!shown.handle.drag || event.button !== 0) return;
      event.stopPropagation();
      element.setPointerCapture(event.pointerId);
      this.dragged = shown.handle.drag(this.ray(event));
    };
    element.onpointermove = (event) => this.dragged?.(this.ray(event));
    element.onpointerup = element.onpointercancel = () => (this.dragged = null);
    element.onkeydown = (event) => this.press(shown.handle, event);
  }

  private press({ way, push }: Handle, event: KeyboardEvent) {
    const arrow = arrows[event.key];
    if (!arrow || !push) return;
    event.preventDefault();
    const { camera, canvas } = this.stage;
    const across = camera.rotation.transformVector(new Vec3(...arrow, 0));
    // The arrow that points to where it goes moves it there.
    const by = way ? way.clone().mulScalar(Math.sign(across.dot(way)) || arrow[0] + arrow[1]) : across;
    push(by.mulScalar((key_step * 2 * camera.view().orthoHeight) / canvas.clientHeight), event.repeat);
  }

  private ray({ clientX, clientY }: PointerEvent) {
    const { left, top, width, height } = this.svg.getBoundingClientRect();
    const [right, down] = [(clientX - left) / width, (clientY - top) / height];
    return this.stage.camera.ray(2 * right - 1, 1 - 2 * down, width / height);
  }
}

// To screen readers: how far out a side lies, or where the middle is.
function tell_place(element: SVGElement, { at: [place], way }: Handle) {
  const { x, y, z } = place!;
  element.setAttribute('aria-valuenow', (way ? place!.dot(way) : 0).toFixed(2));
  if (!way) element.setAttribute('aria-valuetext', [x, y, z].map((value) => value.toFixed(2)).join(', '));
}

// In the picture's pixels, as far as it lies before the eye.
function path_of(places: Vec3[], m: Float32Array, width: number, height: number): string {
  const seen = places.map(({ x, y, z }) => [0, 1, 3].map((row) => m[row]! * x + m[4 + row]! * y + m[8 + row]! * z + m[12 + row]!));
  const pixel = ([x, y, w]: number[]) => `${(((x! / w! + 1) / 2) * width).toFixed(1)} ${(((1 - y! / w!) / 2) * height).toFixed(1)}`;
  const nearest = 1e-3;
  if (seen.length === 1) return seen[0]![2]! > nearest ? `M${pixel(seen[0]!)}m-6 0a6 6 0 1 0 12 0a6 6 0 1 0 -12 0` : '';
  let path = '';
  for (let i = 1; i < seen.length; ++i) {
    let [from, to] = [seen[i - 1]!, seen[i]!];
    if (from[2]! < nearest && to[2]! < nearest) continue;
    const cut = (nearest - from[2]!) / (to[2]! - from[2]!);
    const middle = from.map((value, k) => value + cut * (to[k]! - value));
    if (from[2]! < nearest) from = middle;
    else if (to[2]! < nearest) to = middle;
    path += `M${pixel(from)}L${pixel(to)}`;
  }
  return path;
}

const axes = [Vec3.RIGHT, Vec3.UP, Vec3.BACK];
const axis_names = ['x', 'y', 'z'];

// How far along a line the ray comes nearest to it.
function along(ray: Ray, place: Vec3, direction: Vec3) {
  const between = place.clone().sub(ray.origin);
  const cosine = direction.dot(ray.direction);
  const across = Math.max(1 - cosine * cosine, 1e-3);
  return (cosine * between.dot(ray.direction) - between.dot(direction)) / across;
}

function on_plane(ray: Ray, place: Vec3, normal: Vec3) {
  const slope = ray.direction.dot(normal);
  const far = place.clone().sub(ray.origin).dot(normal) / (Math.abs(slope) < 0.02 ? 0.02 * Math.sign(slope || 1) : slope);
  return ray.direction.clone().mulScalar(far).add(ray.origin);
}

function ring(middle: Vec3, normal: Vec3, radius: number): Vec3[] {
  const side = new Vec3().cross(normal, Math.abs(normal.x) < 0.7 ? Vec3.RIGHT : Vec3.BACK).normalize();
  return Array.from({ length: 65 }, (_, i) => {
    const turn = new Quat().setFromAxisAngle(normal, (i * 360) / 64);
    return turn.transformVector(side).mulScalar(radius).add(middle);
  });
}

// Makes each step of a movement from its beginning, so that nothing adds up.
function steps<Thing>(change: Change<Thing>) {
  let joined = false;
  return (next: Thing) => {
    change(next, joined);
    joined = true;
  };
}

const triple = ({ x, y, z }: Vec3): Triple => [x, y, z];

export function crop_handles(crop: Crop, stage: Stage, change: Change<Crop>): Handle[] {
  const middle = new Vec3(crop.center);
  const half = crop.kind === 'box' ? crop.size.map((edge) => edge / 2) : [crop.radius, crop.radius, crop.radius];
  const lines =
    crop.kind === 'box' ? edges_of(crop).map((edge) => edge.map((corner) => new Vec3(corner))) : axes.map((axis) => ring(middle, axis, crop.radius));
  const sides = axes.flatMap((axis, i) =>
    [-1, 1].map((sign): Handle => {
      const outward = axis.clone().mulScalar(sign);
      const at = outward.clone().mulScalar(half[i]!).add(middle);
      return {
        name: `side-${sign < 0 ? 'minus' : 'plus'}-${axis_names[i]}`,
        at: [at],
        drag: (from) => {
          const [start, step] = [along(from, at, outward), steps(change)];
          return (to) => step(change_crop(crop, i, sign, along(to, at, outward) - start));
        },
        way: outward,
        push: (by, joined) => change(change_crop(crop, i, sign, by.dot(outward)), joined),
      };
    }),
  );
  return [
    ...lines.map((at): Handle => ({ name: 'edge', at })),
    ...sides,
    {
      name: 'middle',
      at: [middle],
      drag: (from) => {
        const normal = stage.camera.rotation.transformVector(Vec3.BACK);
        const [start, step] = [on_plane(from, middle, normal), steps(change)];
        return (to) => step({ ...crop, center: triple(on_plane(to, middle, normal).sub(start).add(middle)) });
      },
      push: (by, joined) => change({ ...crop, center: triple(by.add(middle)) }, joined),
    },
  ];
}

// The model turns about `pivot`, its middle. The handles are as large however far away it is.
export function place_handles(placement: Placement, pivot: Vec3, { camera }: Stage, change: Change<Placement>): Handle[] {
  const away = camera.side ? camera.distance : pivot.clone().sub(camera.position).dot(camera.rotation.transformVector(Vec3.FORWARD));
  const size = 0.9 * Math.max(away, 1e-3) * camera.half_height;
  const position = new Vec3(placement.position);
  const moved = (by: Vec3): Placement => ({ ...placement, position: triple(position.clone().add(by)) });

  const arrows = axes.map((axis, i): Handle => ({
    name: `move-${axis_names[i]}`,
    at: [pivot, axis.clone().mulScalar(size * 0.62).add(pivot)],
    drag: (from) => {
      const [start, step] = [along(from, pivot, axis), steps(change)];
      return (to) => step(moved(axis.clone().mulScalar(along(to, pivot, axis) - start)));
    },
  }));
  const rings = axes.map((axis, i): Handle => ({
    name: `turn-${axis_names[i]}`,
    at: ring(pivot, axis, size * 0.5),
    drag: (from) => {
      const [start, step] = [on_plane(from, pivot, axis).sub(pivot), steps(change)];
      return (to) => {
        const now = on_plane(to, pivot, axis).sub(pivot);
        const angle = Math.atan2(new Vec3().cross(start, now).dot(axis), start.dot(now));
        step(turned(placement, pivot, new Quat().setFromAxisAngle(axis, (angle * 180) / Math.PI)));
      };
    },
  }));
  return [...rings, ...arrows];
}

function turned(placement: Placement, pivot: Vec3, by: Quat): Placement {
  const rotation = by.clone().mul(new Quat().setFromEulerAngles(...placement.rotation));
  const position = by.transformVector(new Vec3(placement.position).sub(pivot)).add(pivot);
  return { ...placement, position: triple(position), rotation: triple(rotation.getEulerAngles()) };
}

// The ground of the viewer's world: what stands upright stands on it.
export function ground_lines(size: number): Handle[] {
  const step = 10 ** Math.round(Math.log10(size / 5));
  const far = 5 * step;
  const lines: Handle[] = [];
  for (let i = -5; i <= 5; ++i) {
    lines.push({ name: 'ground', at: [new Vec3(i * step, 0, -far), new Vec3(i * step, 0, far)] });
    lines.push({ name: 'ground', at: [new Vec3(-far, 0, i * step), new Vec3(far, 0, i * step)] });
  }
  return lines;
}
