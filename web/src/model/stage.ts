// A model on a canvas, and the eye that looks at it. It draws when something has changed, and never
// otherwise.
import { Color, Vec3, createGraphicsDevice, type GraphicsDevice, type Mat4, type WebglGraphicsDevice } from 'playcanvas';
import { all_bits, no_bits, type Bits } from './bits';
import { Camera } from './camera';
import { Drawing, type Eye } from './drawing';
import { pack_splats, type PackedSplats } from './pack';
import { find_air, type ClearSight, type Photo } from './photos';
import { placing, unplaced, type Placement } from './place';
import { read_splats, type SplatLayout } from './read';
import { find_solids, type Solids } from './vantage';

// Above this many, colours don't change with the angle: that halves the memory.
export const most_with_angles = 3_000_000;

// A frame that takes longer is answered with half the size and every third splat while the view moves.
const slow_frame = 80;
// When that comes with every refresh of the screen, it may be better again.
const fast_coarse_frame = 18;
const still_after = 300;

export class Stage {
  readonly camera = new Camera();
  // After each frame: for what lies over the model.
  readonly on_frame = new Set<() => void>();
  // The graphics card was away and has forgotten the model: it has to be loaded again.
  on_lost = () => {};
  photos: Photo[] = []; // of the capture; none where nobody knows them
  clear_sights: ClearSight[] = []; // what floats before them, and isn't in them, isn't drawn
  background = new Color().fromString('#191b1d');
  model: SplatLayout | null = null;
  solids: Solids = { numbers: [], sizes: [] };

  private drawing: Drawing | null = null;
  private placed = unplaced;
  private frame = 0;
  private last_frame = 0; // when it was drawn, as long as the view moves
  private last_move = 0;
  private repeated = false; // the picture that stays was drawn twice
  private last_picture: WebGLSync | null = null; // as long as the card may still work on it
  private frame_times: number[] = [];
  private slow = false;
  private waiting = 0; // for an order, or held: until then nothing else is drawn
  private readonly resizing = new ResizeObserver(() => this.draw());

  // Fails where the browser has no WebGL 2.
  static async open(canvas: HTMLCanvasElement): Promise<Stage> {
    const device = await createGraphicsDevice(canvas, {
      deviceTypes: ['webgl2'], antialias: false, alpha: false, depth: false, stencil: false,
      powerPreference: 'high-performance',
    });
    return new Stage(canvas, device);
  }

  private constructor(readonly canvas: HTMLCanvasElement, private readonly device: GraphicsDevice) {
    this.resizing.observe(canvas);
    device.on('devicelost', () => (this.last_picture = null));
    device.on('devicerestored', () => this.on_lost());
  }

  // Reads a model in place of the one that is shown. `progress` gets the part that is there.
  async load(bytes: AsyncIterable<Uint8Array>, progress: (part: number) => void = () => {}) {
    let packed: PackedSplats;
    const layout = await read_splats(bytes, (found) => {
      const packing = pack_splats(found, found.count <= most_with_angles);
      packed = packing.packed;
      return (block, first) => {
        packing.take(block, first);
        progress((first + block.length / found.stride) / found.count);
      };
    });
    this.clear();
    this.solids = find_solids(packed!);
    this.drawing = new Drawing(this.device, packed!);
    this.drawing.on_order = () => this.draw();
    this.model = layout;
    this.kept = all_bits(layout.count);
    this.selected = no_bits(layout.count);
  }

  // Of the file, in its coordinates: x, y, z of each splat.
  get centres() {
    return this.drawing!.centres;
  }
  set kept(bits: Bits) {
    this.drawing!.kept = bits;
    this.draw();
  }
  set selected(bits: Bits) {
    this.drawing!.selected = bits;
    this.draw();
  }
  get placement() {
    return this.placed;
  }
  set placement(placement: Placement) {
    this.placed = placement;
    this.draw();
  }

  // From the viewer's world to the picture's cube.
  to_picture(): Mat4 {
    return this.camera.projection_matrix(this.canvas.clientWidth / this.canvas.clientHeight).mul(this.camera.view_matrix());
  }

  // What is seen there, in the viewer's world. Pixels of the page, from the canvas's upper left corner.
  async place_at(x: number, y: number): Promise<Vec3 | null> {
    const { drawing } = this;
    if (!drawing) return null;
    const { clientWidth: width, clientHeight: height } = this.canvas;
    const eye = this.eye(width / height);
    await this.in_order(eye);
    if (drawing !== this.drawing) return null; // another model, or none
    const splat = await drawing.splat_at(eye, width, height, x, y);
    if (splat === null) return null;
    const centre = new Vec3([...drawing.centres.subarray(3 * splat, 3 * splat + 3)]);
    return placing(this.placed).transformPoint(centre);
  }

  draw() {
    this.repeated = false;
    this.frame ||= requestAnimationFrame((now) => this.next_frame(now));
  }

  // The user is dragging something over the model: the next picture had better come soon.
  hurry() {
    this.last_move = performance.now();
  }

  // Until the returned function is called nothing is drawn but what is captured.
  hold(): () => void {
    ++this.waiting;
    return () => {
      --this.waiting;
      this.draw();
    };
  }

  // What the camera sees, in this size and with all splats in their right order.
  async capture(width: number, height: number, picture = document.createElement('canvas')): Promise<HTMLCanvasElement> {
    Object.assign(picture, { width, height });
    const eye = this.eye(width / height);
    await this.in_order(eye);
    this.show(eye, width, height);
    picture.getContext('2d')!.drawImage(this.canvas, 0, 0);
    this.draw();
    return picture;
  }

  clear() {
    this.drawing?.destroy();
    this.drawing = null;
    this.model = null;
  }
  destroy() {
    cancelAnimationFrame(this.frame);
    this.frame = -1;
    this.resizing.disconnect();
    this.clear();
    this.device.destroy();
  }

  private next_frame(now: number) {
    this.frame = 0;
    if (this.waiting) return;
    if (this.card_is_busy()) {
      this.frame = requestAnimationFrame((later) => this.next_frame(later));
      return;
    }
    const passed = this.last_frame ? now - this.last_frame : 0;
    const moves = this.camera.update(Math.min(passed || 16, 100) / 1000);
    if (moves) this.last_move = now;
    if (moves && passed) this.measure(passed);
    this.last_frame = moves ? now : 0;

    const coarse = this.slow && now - this.last_move < still_after;
    const ratio = Math.min(window.devicePixelRatio, 2) / (coarse ? 2 : 1);
    const width = Math.max(1, Math.round(this.canvas.clientWidth * ratio));
    const height = Math.max(1, Math.round(this.canvas.clientHeight * ratio));
    const eye = this.eye(width / height);
    const in_order = this.drawing?.sort(eye, coarse ? 3 : 1) ?? true;
    const rests = now - this.last_move >= still_after;
    // At rest the picture is drawn once: when its order has come, which asks for it again.
    if (in_order || !rests) this.show(eye, width, height);
    for (const then of this.on_frame) then();
    if (moves || coarse) return this.draw();
    // Without a graphics driver that it trusts, WebKit shows a picture only when the next one is drawn.
    if (!in_order || this.repeated) return;
    this.draw();
    this.repeated = true;
  }

  // Until all splats have the order in which this eye sees them.
  private async in_order(eye: Eye) {
    const { drawing } = this;
    ++this.waiting;
    while (drawing === this.drawing && drawing?.sort(eye, 1) === false)
      await new Promise<void>((come) => drawing.ordered.push(come));
    --this.waiting;
    this.draw();
  }

  private show(eye: Eye, width: number, height: number) {
    if (width !== this.canvas.width || height !== this.canvas.height) this.device.setResolution(width, height);
    this.device.update();
    this.device.frameStart();
    this.drawing?.draw(eye, width, height, this.background);
    this.device.frameEnd();
    const { gl } = this.device as WebglGraphicsDevice;
    this.last_picture = gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0);
    gl.flush();
  }

  // Browsers let pictures queue up before a slow card, and then the view lags behind the hand.
  private card_is_busy(): boolean {
    const { gl } = this.device as WebglGraphicsDevice;
    if (!this.last_picture) return false;
    if (gl.clientWaitSync(this.last_picture, 0, 0) === gl.TIMEOUT_EXPIRED) return true;
    gl.deleteSync(this.last_picture);
    this.last_picture = null;
    return false;
  }

  private measure(passed: number) {
    this.frame_times = [...this.frame_times.slice(-4), passed];
    const middle = [...this.frame_times].sort((a, b) => a - b)[this.frame_times.length >> 1]!;
    // One frame can be late for another reason, unless it is very late.
    if (this.frame_times.length < 3 && passed < 4 * slow_frame) return;
    const slow = middle > (this.slow ? fast_coarse_frame : slow_frame);
    if (slow !== this.slow) this.frame_times = [];
    this.slow = slow;
  }

  private eye(aspect: number): Eye {
    const { camera } = this;
    const world = placing(this.placed);
    const to_view = camera.view_matrix().mul(world);
    // Without perspective everything is seen from the same direction.
    const far = camera.rotation.transformVector(Vec3.BACK).mulScalar(1e5 * camera.distance).add(camera.target);
    const position = world.invert().transformPoint(camera.side ? far : camera.position);
    return {
      to_view,
      projection: camera.projection_matrix(aspect),
      position,
      perspective: !camera.side,
      air: camera.side ? null : find_air(this.clear_sights, position, camera.half_height / camera.widen),
    };
  }
}
