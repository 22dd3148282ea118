// The model on the graphics card. Nothing of it stays in the page's memory but the splats' centres.
import {
  BLENDEQUATION_ADD, BLENDMODE_ONE, BLENDMODE_ONE_MINUS_SRC_ALPHA, BlendState, Color, PIXELFORMAT_R32U,
  PIXELFORMAT_R8U, PIXELFORMAT_RGBA32U, PRIMITIVE_TRIANGLES, RenderPass, RenderPassShaderQuad, RenderTarget,
  SEMANTIC_POSITION, SHADERLANGUAGE_GLSL, Shader, TYPE_FLOAT32, Texture, Vec4, VertexBuffer, VertexFormat,
  type GraphicsDevice, type Mat4, type Vec3, type WebglGraphicsDevice,
} from 'playcanvas';
import type { Bits } from './bits';
import type { Air } from './photos';
import type { Order, OrderQuestion } from './order.worker';
import OrderWorker from './order.worker?worker';
import { texture_width, type PackedSplats } from './pack';
import { draw_fragment, draw_vertex, fill, find_ellipses, point_fragment, point_vertex } from './shaders';

const splats_at_once = 128; // drawn as one instance: cards are slow with many small ones
const nothing = new Float32Array(16);
const point_size = 5; // pixels around a place that is pointed at

export interface Eye {
  to_view: Mat4; // from the file's coordinates
  projection: Mat4;
  position: Vec3; // in the file's coordinates
  perspective: boolean;
  air: Air | null;
}

export class Drawing {
  readonly centres: Float32Array<ArrayBuffer>;
  // Called when splats have come into another order, and the picture has to be drawn again.
  on_order = () => {};
  ordered: (() => void)[] = []; // called once, at the next order

  private readonly textures: Record<string, Texture> = {};
  private readonly ellipses: RenderTarget;
  private readonly point: RenderTarget;
  private readonly find: RenderPassShaderQuad;
  private readonly quads: Quads;
  private readonly shaders: { draw: Shader; point: Shader };
  private readonly worker = new OrderWorker();
  private spare: Uint32Array<ArrayBuffer> | null; // null while the worker has it
  private asked = ''; // what the order was last asked for
  private shown = { count: 0, step: 1 };

  constructor(private readonly device: GraphicsDevice, packed: PackedSplats) {
    const { count, bands, centres } = packed;
    this.centres = centres;
    const rows = Math.ceil(count / texture_width);
    const add = (name: string, format: number, height: number, data?: ArrayBufferView) => {
      const levels = data && ([data] as never);
      const texture = Texture.createDataTexture2D(device, name, texture_width, height, format, levels);
      if (data) texture.setReleaseSourceAfterUpload();
      return (this.textures[name] = texture);
    };
    add('splat_place', PIXELFORMAT_RGBA32U, rows, packed.place);
    add('splat_form', PIXELFORMAT_RGBA32U, rows, packed.form);
    packed.angles.forEach((data, i) => add(`splat_angles_${i + 1}`, PIXELFORMAT_RGBA32U, rows, data));
    add('splat_order', PIXELFORMAT_R32U, rows);
    add('splat_kept', PIXELFORMAT_R8U, Math.ceil(rows / 8));
    add('splat_selected', PIXELFORMAT_R8U, Math.ceil(rows / 8));
    const ellipses = add('splat_ellipses', PIXELFORMAT_RGBA32U, rows);
    this.ellipses = new RenderTarget({ colorBuffer: ellipses, depth: false });
    const point = Texture.createDataTexture2D(device, 'splat_point', point_size, point_size, PIXELFORMAT_R32U);
    this.point = new RenderTarget({ colorBuffer: point, depth: false });

    const shader = (name: string, vshader: string, fshader: string) =>
      new Shader(device, {
        name, vshader, fshader, shaderLanguage: SHADERLANGUAGE_GLSL, attributes: { corner: SEMANTIC_POSITION },
      } as never);
    this.find = new RenderPassShaderQuad(device);
    this.find.shader = shader('find splats', fill, find_ellipses(bands));
    this.find.init(this.ellipses);
    this.find.viewport = new Vec4(0, 0, texture_width, rows);
    this.shaders = {
      draw: shader('draw splats', draw_vertex(splats_at_once), draw_fragment),
      point: shader('point at splats', point_vertex(splats_at_once), point_fragment),
    };
    this.quads = new Quads(device);

    this.spare = new Uint32Array(texture_width * rows);
    this.worker.onmessage = ({ data }: MessageEvent<Order>) => this.take_order(data);
    this.ask({ centres: centres.slice() });
  }

  set kept(bits: Bits) {
    this.write('splat_kept', bits);
    this.ask({ kept: bits });
    this.asked = '';
  }
  set selected(bits: Bits) {
    this.write('splat_selected', bits);
  }

  // Asks for the order in which this eye sees each `step`th splat. True when that is the order in which
  // they are drawn already.
  sort({ to_view }: Eye, step: number): boolean {
    const m = to_view.data;
    const along: [number, number, number, number] = [-m[2]!, -m[6]!, -m[10]!, -m[14]!];
    const question = [...along, step].join();
    if (!this.spare) return false; // `on_order` tells when to ask again
    if (question === this.asked) return true;
    this.asked = question;
    this.ask({ along, step, order: this.spare }, [this.spare.buffer]);
    this.spare = null;
    return false;
  }

  // Into the canvas, which is `width` times `height` pixels large.
  draw(eye: Eye, width: number, height: number, background: Color) {
    this.find_ellipses(eye, width, height);
    this.quads.draw(null, this.shaders.draw, this.shown.count, background);
  }

  // The number of the splat that is seen there, in pixels from the upper left corner.
  async splat_at(eye: Eye, width: number, height: number, x: number, y: number): Promise<number | null> {
    this.find_ellipses(eye, width, height);
    const [wide, high] = [width / point_size, height / point_size];
    const part = [wide, high, wide * (1 - (2 * x) / width), high * ((2 * y) / height - 1)];
    this.device.scope.resolve('splat_part').setValue(part);
    this.quads.draw(this.point, this.shaders.point, this.shown.count, new Color(0, 0, 0, 0));
    const seen = (await this.point.colorBuffer.read(0, 0, point_size, point_size, { immediate: true })) as Uint32Array;
    const middle = seen[seen.length >> 1]! || Math.max(...seen);
    return middle ? middle - 1 : null;
  }

  destroy() {
    this.worker.terminate();
    for (const then of this.ordered.splice(0)) then();
    this.find.destroy();
    this.quads.destroy();
    for (const target of [this.ellipses, this.point]) target.destroy();
    for (const texture of [this.point.colorBuffer, ...Object.values(this.textures)]) texture.destroy();
  }

  private find_ellipses(eye: Eye, width: number, height: number) {
    const { count, step } = this.shown;
    const { position } = eye;
    const values = {
      ...this.textures,
      splat_count: count,
      splat_to_view: eye.to_view.data,
      splat_projection: eye.projection.data,
      splat_camera: [position.x, position.y, position.z],
      // Where only some are drawn, they have to cover the rest.
      splat_picture: [width, height, eye.perspective ? 0 : 1, step > 1 ? 1.4 : 1],
      splat_highlight: [1.15, 0.72, 0.1],
      splat_part: [1, 1, 0, 0],
      splat_photos: eye.air?.places ?? nothing,
      splat_photo_views: eye.air?.views ?? nothing,
      splat_photo_edge: eye.air?.edge ?? 2,
    };
    for (const [name, value] of Object.entries(values)) this.device.scope.resolve(name).setValue(value);
    if (count === 0) return;
    this.find.scissor = new Vec4(0, 0, texture_width, Math.ceil(count / texture_width));
    this.find.render();
  }
  private ask(question: OrderQuestion, transfer: Transferable[] = []) {
    this.worker.postMessage(question, transfer);
  }
  private take_order({ order, count, step }: Order) {
    this.write('splat_order', order);
    this.shown = { count, step };
    this.spare = order;
    this.on_order();
    for (const then of this.ordered.splice(0)) then();
  }
  private write(name: string, data: Uint32Array | Uint8Array) {
    const texture = this.textures[name]!;
    (texture.lock() as typeof data).set(data);
    texture.unlock();
  }
}

// Draws so many splats with a shader that finds their corners. A splat is a triangle around its ellipse.
class Quads extends RenderPass {
  private readonly vertices: VertexBuffer;
  private readonly over = new BlendState(true, BLENDEQUATION_ADD, BLENDMODE_ONE, BLENDMODE_ONE_MINUS_SRC_ALPHA);
  private shader: Shader | null = null;
  private count = 0;

  constructor(device: GraphicsDevice) {
    super(device);
    const corners: number[] = [];
    for (let i = 0; i < splats_at_once; ++i) corners.push(0, 2, i, -Math.sqrt(3), -1, i, Math.sqrt(3), -1, i);
    const format = new VertexFormat(device, [{ semantic: SEMANTIC_POSITION, components: 3, type: TYPE_FLOAT32 }]);
    this.vertices = new VertexBuffer(device, format, 3 * splats_at_once, { data: new Float32Array(corners).buffer });
  }

  draw(target: RenderTarget | null, shader: Shader, count: number, background: Color) {
    this.shader = shader;
    this.count = count;
    this.init(target as RenderTarget);
    this.setClearColor(background);
    this.render();
  }
  override execute() {
    if (this.count === 0) return;
    const { device } = this;
    device.setDrawStates(this.renderTarget ? BlendState.NOBLEND : this.over);
    device.setVertexBuffer(this.vertices);
    (device as WebglGraphicsDevice).setShader(this.shader!);
    const primitive = { type: PRIMITIVE_TRIANGLES, base: 0, count: 3 * splats_at_once };
    device.draw(primitive as never, undefined, Math.ceil(this.count / splats_at_once));
  }
  override destroy() {
    this.vertices.destroy();
    super.destroy();
  }
}
