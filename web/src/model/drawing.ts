// The model on the graphics card. Nothing of it stays in the page's memory but the splats' centres.
import {
  BLEND_PREMULTIPLIED, CULLFACE_NONE, Mat4, Mesh, MeshInstance, PIXELFORMAT_R32U, PIXELFORMAT_R8U,
  PIXELFORMAT_RGBA32U, RenderPassShaderQuad, RenderTarget, SEMANTIC_POSITION, ShaderMaterial, ShaderUtils,
  Texture, Vec3, Vec4, type GraphicsDevice,
} from 'playcanvas';
import type { Bits } from './bits';
import type { Order, OrderQuestion } from './order.worker';
import OrderWorker from './order.worker?worker';
import { texture_width, type PackedSplats } from './pack';
import { draw_fragment, draw_vertex, find_ellipses } from './shaders';

const splats_at_once = 128; // drawn as one instance: cards are slow with many small ones

export interface Eye {
  to_view: Mat4; // from the file's coordinates
  projection: Mat4;
  position: Vec3; // in the file's coordinates
  perspective: boolean;
}

export class Drawing {
  readonly mesh: MeshInstance;
  readonly centres: Float32Array<ArrayBuffer>;
  readonly count: number;
  // An order of other splats, or from another side, has come.
  on_order = () => {};

  private readonly textures: Record<string, Texture> = {};
  private readonly ellipses: RenderTarget;
  private readonly first_step: RenderPassShaderQuad;
  private readonly material: ShaderMaterial;
  private readonly worker = new OrderWorker();
  private spare: Uint32Array<ArrayBuffer> | null;
  private asked = ''; // what the order was last asked for
  private shown = { count: 0, step: 1 };

  constructor(private readonly device: GraphicsDevice, packed: PackedSplats) {
    const { count, bands, centres } = packed;
    this.count = count;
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

    this.first_step = new RenderPassShaderQuad(device);
    this.first_step.shader = ShaderUtils.createShader(device, {
      uniqueName: `splat_ellipses_${bands}`,
      attributes: { aPosition: SEMANTIC_POSITION },
      vertexChunk: 'quadVS',
      fragmentGLSL: `#define BANDS ${bands}\n${find_ellipses}`,
      fragmentOutputTypes: ['uvec4'],
    });
    this.first_step.init(this.ellipses);

    this.material = new ShaderMaterial({
      uniqueName: 'splats',
      attributes: { vertex_position: SEMANTIC_POSITION },
      vertexGLSL: draw_vertex.replace('SPLATS_AT_ONCE', String(splats_at_once)),
      fragmentGLSL: draw_fragment,
    });
    this.material.cull = CULLFACE_NONE;
    this.material.blendType = BLEND_PREMULTIPLIED;
    this.material.depthWrite = false;
    this.material.depthTest = false;
    this.material.setParameter('splat_ellipses', ellipses);
    this.material.update();
    this.mesh = new MeshInstance(corners(device), this.material);
    this.mesh.setInstancing(true as never);
    this.mesh.cull = false;
    this.mesh.instancingCount = 0;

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

  // Asks for the order in which this eye sees them, if the last answer has come. False: ask again.
  sort({ to_view }: Eye, step: number): boolean {
    const m = to_view.data;
    const along: [number, number, number, number] = [-m[2]!, -m[6]!, -m[10]!, -m[14]!];
    const question = [...along, step].join();
    if (question === this.asked) return true;
    if (!this.spare) return false;
    this.asked = question;
    this.ask({ along, step, order: this.spare }, [this.spare.buffer]);
    this.spare = null;
    return true;
  }
  get settled() {
    return this.spare !== null;
  }

  // Makes ready what the mesh draws.
  prepare(eye: Eye, width: number, height: number) {
    const { count, step } = this.shown;
    const picture = [width, height, eye.perspective ? 0 : 1, step > 1 ? 1.4 : 1];
    const { scope } = this.device;
    for (const [name, texture] of Object.entries(this.textures)) scope.resolve(name).setValue(texture);
    scope.resolve('splat_count').setValue(count);
    scope.resolve('splat_to_view').setValue(eye.to_view.data);
    scope.resolve('splat_projection').setValue(eye.projection.data);
    scope.resolve('splat_camera').setValue([eye.position.x, eye.position.y, eye.position.z]);
    scope.resolve('splat_picture').setValue(picture);
    scope.resolve('splat_highlight').setValue([1.15, 0.72, 0.1]);
    this.material.setParameter('splat_count', count);
    this.material.setParameter('splat_picture', picture);
    this.mesh.instancingCount = Math.ceil(count / splats_at_once);
    if (count === 0) return;
    this.first_step.viewport = new Vec4(0, 0, texture_width, this.ellipses.height);
    this.first_step.scissor = new Vec4(0, 0, texture_width, Math.ceil(count / texture_width));
    this.first_step.render();
  }

  destroy() {
    this.worker.terminate();
    this.first_step.destroy();
    this.ellipses.destroy();
    this.mesh.destroy();
    this.material.destroy();
    for (const texture of Object.values(this.textures)) texture.destroy();
  }

  private ask(question: OrderQuestion, transfer: Transferable[] = []) {
    this.worker.postMessage(question, transfer);
  }
  private take_order({ order, count, step }: Order) {
    this.write('splat_order', order);
    this.shown = { count, step };
    this.spare = order;
    this.on_order();
  }
  private write(name: string, data: Uint32Array | Uint8Array) {
    const texture = this.textures[name]!;
    (texture.lock() as typeof data).set(data);
    texture.unlock();
  }
}

function corners(device: GraphicsDevice) {
  const positions: number[] = [];
  const indices: number[] = [];
  for (let i = 0; i < splats_at_once; ++i) {
    positions.push(-1, -1, i, 1, -1, i, 1, 1, i, -1, 1, i);
    indices.push(...[0, 1, 2, 0, 2, 3].map((corner) => 4 * i + corner));
  }
  const mesh = new Mesh(device);
  mesh.setPositions(positions);
  mesh.setIndices(indices);
  mesh.update();
  return mesh;
}
