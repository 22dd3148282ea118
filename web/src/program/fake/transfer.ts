// Models that come and go: what the stand-in gives encoders and decoders, and takes from them.
import { model, refuse } from './model';
import { make_scene } from './scene';
import type { ExecutorUpdate, ModelFormat } from '../records';
import { id, named, project, world } from './world';

const session = id(7000);
export const reports: ExecutorUpdate[] = []; // of work for agents
let file = new Uint8Array();
let format: ModelFormat = 'ply';

async function until_work_goes_on() {
  while (world.holds_work) await new Promise((go_on) => setTimeout(go_on, 50));
}

const piece = (bytes: Uint8Array, headers: Headers) => {
  const offset = Number(headers.get('x-kestrano-offset'));
  return bytes.slice(offset, offset + Number(headers.get('x-kestrano-length'))).buffer;
};

async function append(body: BodyInit) {
  const more = new Uint8Array(await new Response(body).arrayBuffer());
  const both = new Uint8Array(file.length + more.length);
  both.set(file);
  both.set(more, file.length);
  file = both;
  return file.length;
}

// The simplest of the formats: 32 bytes a splat.
function splat_file(count: number) {
  const bytes = new DataView(new ArrayBuffer(count * 32));
  for (let i = 0; i < count; ++i) {
    const turn = i * 2.39996;
    const far = Math.sqrt(i / count);
    const place = [far * Math.cos(turn), far * far, far * Math.sin(turn), 0.02, 0.02, 0.02];
    place.forEach((value, k) => bytes.setFloat32(i * 32 + k * 4, value, true));
    [200, 90 + 160 * far, 60, 255, 255, 128, 128, 128].forEach((value, k) => bytes.setUint8(i * 32 + 24 + k, value));
  }
  return new Uint8Array(bytes.buffer);
}

const scene = make_scene(30_000, 1);
const imported = splat_file(20_000);
const names = { ply: 'edit.ply', compressedPly: 'edit.compressed.ply', spz: 'edit.spz', sog: 'edit.sog' };
const folder = '/home/ann/Documents/Torvane/Garden pavilion';

export const transfer = {
  begin_gaussian_model_export(request: { format: ModelFormat }) {
    format = request.format;
    file = new Uint8Array();
    return session;
  },
  prepare_gaussian_model_export: () => ({ exportId: session, fileSize: scene.length, splatCount: 30_000, shBands: 1 }),
  start_gaussian_model_encoding: () => names[format],
  async read_gaussian_model_export_chunk(_body: never, headers: Headers) {
    await until_work_goes_on();
    return piece(headers.get('x-kestrano-export-file') === 'output' ? file : scene, headers);
  },
  write_gaussian_model_export_chunk: append,
  complete_gaussian_model_export({ validation }: { validation?: { splatCount: number; shBands: number } }) {
    if (format !== 'ply' && validation?.splatCount !== 30_000) throw '导出回读校验失败：Gaussian 数量或 SH 阶数发生变化';
    const fileSize = format === 'ply' ? scene.length : file.length;
    return { path: `${folder}/${names[format]}`, fileSize, splatCount: 30_000, format };
  },
  cancel_gaussian_model_export: () => null,

  export_ply: until_work_goes_on,
  prepare_editor_model: () => null,
  open_editor_in_browser() {
    throw 'browser-not-found';
  },
  mcp_export_executor_ready: () => null,
  mcp_export_executor_stopped: () => null,
  update_mcp_model_export: ({ update }: { update: ExecutorUpdate }) => void reports.push(update),

  begin_gaussian_html_export: () => ({ exportId: session, destinationPath: `${folder}/preview.html` }),
  async commit_gaussian_html_export() {
    for (let progress = 45; progress <= 100; progress += 5) {
      await new Promise((go_on) => setTimeout(go_on, 100));
      const detail = { exportId: session, phase: 'packing', progress };
      dispatchEvent(new CustomEvent('gaussian-html-export-progress', { detail }));
      await until_work_goes_on();
    }
    return { path: `${folder}/preview.html`, fileSize: 90_000_000, splatCount: 30_000 };
  },
  cancel_gaussian_html_export: () => null,
  begin_gaussian_video_export: () => ({ exportId: session, destinationPath: `${folder}/preview.mp4` }),
  async commit_gaussian_video_export(video: Blob) {
    Object.assign(globalThis, { last_video: video });
    return { path: `${folder}/preview.mp4`, fileSize: video.size, width: 1080, height: 1920, fps: 30, durationMs: 15_000 };
  },
  cancel_gaussian_video_export: () => null,

  select_gaussian_import_source: ({ kind }: { kind: string }) => ({ selectionId: id(kind === 'file' ? 1 : 2), displayName: 'Models' }),
  probe_gaussian_import({ selectionId }: { selectionId: string }) {
    const plain = { id: id(11), name: 'statue.ply', format: 'ply', fileSize: 31_000_000, directPly: true, splatCount: 131_072 };
    const others = [
      { id: id(12), name: 'old-mill.splat', format: 'splat', fileSize: imported.length, directPly: false, splatCount: null },
      { id: id(13), name: 'broken.spz', format: 'spz', fileSize: 900, directPly: false, splatCount: null },
    ];
    const models = selectionId === id(1) ? others.slice(0, 1) : [plain, ...others];
    return { probeId: id(3), suggestedName: 'old-mill', models, colmapModels: [], defaultModelId: null, defaultColmapId: null };
  },
  begin_gaussian_import({ request }: { request: { modelId: string; projectName: string } }) {
    if (world.tasks.some(({ status }) => status === 'running')) throw named('generation_runs', '已有生成任务正在运行，请等待完成后再导入');
    const [number, sourceFormat] = { [id(11)]: [0, 'ply'], [id(12)]: [1, 'splat'], [id(13)]: [2, 'spz'] }[request.modelId]!;
    world.coming = request.projectName;
    const sourceSize = number === 2 ? 900 : imported.length;
    file = new Uint8Array();
    return {
      importId: session, sourceName: `model.${sourceFormat}`, sourceSize, sourceTotalSize: sourceSize, sourceFormat,
      needsConversion: number !== 0, outputName: 'model.ply',
    };
  },
  restore_imported_model() {
    refuse('restore_imported_model');
    return transfer.begin_gaussian_import({ request: { modelId: id(12), projectName: '' } });
  },
  async read_gaussian_import_chunk(_body: never, headers: Headers) {
    await until_work_goes_on();
    return piece(imported, headers);
  },
  write_gaussian_import_chunk: append,
  complete_gaussian_import({ request }: { request: { splatCount: number } }) {
    if (!world.coming) {
      delete model.refusals.prepare_gaussian_preview;
      return world.projects[0]!;
    }
    const made = project(0, world.coming, { id: id(600 + world.projects.length), splatCount: request.splatCount || 131_072 });
    world.projects.unshift(made);
    return made;
  },
  cancel_gaussian_import: () => null,
};
