// A model on a canvas, and the eye that looks at it. It draws when something has changed, and never
// otherwise.
import {
  AppBase, AppOptions, CameraComponentSystem, Color, Entity, FILLMODE_NONE, RESOLUTION_FIXED,
  RenderComponentSystem, Vec3, createGraphicsDevice, type GraphicsDevice,
} from 'playcanvas';
import { all_bits, no_bits, type Bits } from './bits';
import { Camera } from './camera';
import { Drawing, type Eye } from './drawing';
import { pack_splats, type PackedSplats } from './pack';
import { placing, unplaced, type Placement } from './place';
import { read_splats, type SplatLayout } from './read';

// Above this many, colours don't change with the angle: that halves the memory.
const most_with_angles = 3_000_000;

// A frame that takes longer is answered with half the size and every third splat while the view moves.
const slow_frame = 80;
const still_after = 150;

export class Stage {
  readonly camera = new Camera();
  // After each frame: for what lies over the model.
  readonly on_frame = new Set<() => void>();
  model: SplatLayout | null = null;

  private drawing: Drawing | null = null;
  private placed = unplaced;
  private readonly app: AppBase;
  private readonly eye_entity: Entity;
  private readonly splats: Entity;
  private frame = 0;
  private last_frame = 0; // when it was drawn, as long as the view moves
  private frame_times: number[] = [];
  private slow = false;
  private moved = 0; // when the view moved last
  private readonly resizing = new ResizeObserver(() => this.draw());

  // Fails where the browser has no WebGL 2.
  static async open(canvas: HTMLCanvasElement): Promise<Stage> {
    const device = await createGraphicsDevice(canvas, {
      deviceTypes: ['webgl2'], antialias: false, alpha: false, depth: true, stencil: false,
      powerPreference: 'high-performance',
    });
    return new Stage(canvas, device);
  }

  private constructor(readonly canvas: HTMLCanvasElement, readonly device: GraphicsDevice) {
    const options = new AppOptions();
    options.graphicsDevice = device;
    options.componentSystems = [CameraComponentSystem, RenderComponentSystem];
    this.app = new AppBase(canvas);
    this.app.init(options);
    this.app.setCanvasFillMode(FILLMODE_NONE);
    this.app.setCanvasResolution(RESOLUTION_FIXED, canvas.width, canvas.height);
    this.eye_entity = new Entity('eye', this.app);
    this.splats = new Entity('splats', this.app);
    const background = new Color().fromString('#191b1d');
    this.eye_entity.addComponent('camera', { clearColor: background, toneMapping: 0, gammaCorrection: 0 });
    this.app.root.addChild(this.eye_entity);
    this.app.root.addChild(this.splats);
    this.app.on('prerender', () => this.prepare());
    this.resizing.observe(canvas);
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
    this.drawing = new Drawing(this.device, packed!);
    this.drawing.on_order = () => this.draw();
    this.splats.addComponent('render', { meshInstances: [this.drawing.mesh] });
    this.model = layout;
    this.kept = all_bits(layout.count);
    this.selected = no_bits(layout.count);
  }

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

  draw() {
    this.frame ||= requestAnimationFrame((now) => this.next_frame(now));
  }

  clear() {
    if (this.splats.render) this.splats.removeComponent('render');
    this.drawing?.destroy();
    this.drawing = null;
    this.model = null;
  }
  destroy() {
    cancelAnimationFrame(this.frame);
    this.frame = -1;
    this.resizing.disconnect();
    this.clear();
    this.app.destroy();
  }

  private next_frame(now: number) {
    this.frame = 0;
    const passed = this.last_frame ? now - this.last_frame : 0;
    const moves = this.camera.update(Math.min(passed || 16, 100) / 1000);
    if (moves) this.moved = now;
    if (moves && passed) this.measure(passed);
    this.last_frame = moves ? now : 0;

    const coarse = this.slow && now - this.moved < still_after;
    const ratio = Math.min(window.devicePixelRatio, 2) / (coarse ? 2 : 1);
    const [width, height] = [this.canvas.clientWidth, this.canvas.clientHeight].map((size) => Math.max(1, Math.round(size * ratio)));
    if (width !== this.canvas.width || height !== this.canvas.height) this.device.setResolution(width!, height!);

    const sorted = this.drawing?.sort(this.eye(), coarse ? 3 : 1) ?? true;
    this.app.update(passed / 1000);
    this.app.render();
    for (const then of this.on_frame) then();
    if (moves || coarse || !sorted) this.draw();
  }

  private measure(passed: number) {
    this.frame_times = [...this.frame_times.slice(-4), passed];
    const middle = this.frame_times.toSorted((a, b) => a - b)[this.frame_times.length >> 1]!;
    if (this.frame_times.length < 3) return;
    // The coarse picture takes about a fifth of the time.
    const slow = this.slow ? middle > slow_frame / 5 : middle > slow_frame;
    if (slow !== this.slow) this.frame_times = [];
    this.slow = slow;
  }

  private eye(): Eye {
    const { camera, canvas } = this;
    const world = placing(this.placed);
    const to_view = camera.view_matrix().mul(world);
    // Without perspective everything is seen from the same direction.
    const from = camera.side ? camera.rotation.transformVector(Vec3.BACK).mulScalar(1e5 * camera.distance).add(camera.target) : camera.position;
    return {
      to_view,
      projection: camera.projection_matrix(canvas.width / canvas.height),
      position: world.invert().transformPoint(from),
      perspective: !camera.side,
    };
  }

  private prepare() {
    const { camera } = this.eye_entity;
    const view = this.camera.view();
    this.eye_entity.setPosition(this.camera.position);
    this.eye_entity.setRotation(this.camera.rotation);
    Object.assign(camera!, {
      projection: view.projection, fov: view.fov, orthoHeight: view.orthoHeight,
      nearClip: view.nearClip, farClip: view.farClip,
    });
    this.drawing?.prepare(this.eye(), this.canvas.width, this.canvas.height);
  }
}
