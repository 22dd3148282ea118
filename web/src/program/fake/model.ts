// A model to look at and to change. The project's document lives as long as the page.
import type { CleanupStrength, GaussianEditing, GaussianPreview, GaussianTransform, ReferenceView } from '../records';
import type { Triple } from '../../model/place';
import { id, world } from './world';
import { lay_askew, make_scene } from './scene';

const splat_count = Number(new URLSearchParams(globalThis.location?.search).get('splats') ?? 60_000);
let file: Uint8Array<ArrayBuffer> | undefined;
let mask: Uint8Array<ArrayBuffer> | null = null;
let opened = 0; // how often: who reads what was opened before is refused
let save: { editId: string; crop: GaussianEditing['crop'] } | null = null;

export const model = {
  editing: { crop: null, revision: 0, sourceSplatCount: 0, deletedCount: 0, cleanup: null } as GaussianEditing,
  transform: null as GaussianTransform | null,
  is_askew: false, // as the model of an ordinary video
  is_damaged: false, // but can be read
  refusals: {} as Record<string, unknown>, // by command: what it answers instead
};

export function refuse(command: string) {
  if (command in model.refusals) throw model.refusals[command];
}

function count(bits: Uint8Array) {
  let all = 0;
  for (const byte of bits) for (let bit = 0; bit < 8; ++bit) all += (byte >> bit) & 1;
  return all;
}

function next(crop: GaussianEditing['crop'], bits: Uint8Array<ArrayBuffer>, cleanup: CleanupStrength | null) {
  mask = bits;
  const revision = model.editing.revision + 1;
  model.editing = { crop, revision, sourceSplatCount: splat_count, deletedCount: count(bits), cleanup };
  return model.editing;
}

// The files that the program has opened to the page.
export function staged_file(path: string) {
  if (!path.endsWith('.mask.bin')) return file!;
  return path.endsWith(`/${opened}.mask.bin`) ? mask : null;
}

// They stood before the scene, as far as 60 degrees to either side, and looked at its middle.
function photographers(turned: (at: Triple) => Triple) {
  return Array.from({ length: 25 }, (_, i) => {
    const angle = ((5 * i - 60) * Math.PI) / 180;
    const [right, ahead] = [Math.sin(angle), Math.cos(angle)];
    return { position: turned([6.5 * right, -1.9, -6.5 * ahead]), forward: turned([-0.985 * right, 0.17, 0.985 * ahead]) };
  });
}

export const model_answers = {
  prepare_gaussian_preview({ projectId }: { projectId: string }): GaussianPreview {
    refuse('prepare_gaussian_preview');
    ++opened;
    file ??= make_scene(splat_count, 1, model.is_askew ? lay_askew : undefined);
    const turned = (at: Triple) => (model.is_askew ? lay_askew(at) : at);
    const cameras = photographers(turned);
    const view = {
      position: turned([-0.6, -1.9, -6.5]), forward: turned([0.08, 0.17, 0.98]), up: turned([0.02, -0.985, 0.17]), fov: 46,
    } as ReferenceView;
    return {
      projectId,
      modelPath: '/home/ann/Documents/Torvane/model/final.ply',
      assetPath: null,
      format: 'ply',
      fileSize: file.length,
      splatCount: splat_count,
      transform: model.transform,
      editing: model.editing,
      editMaskAssetPath: mask && `/home/ann/Documents/Torvane/model/work/preview/${opened}.mask.bin`,
      readToken: id(opened),
      referenceView: { ...view, ...cameras[0] },
      referenceViewUnavailable: null,
      photographed: { up: turned([0, -1, 0]), first: view, cameras },
      standsUpright: !model.is_askew,
    };
  },
  is_model_as_published: () => !model.is_damaged,
  release_gaussian_preview: () => null,
  async read_gaussian_preview_chunk(_: unknown, headers: Headers) {
    refuse('read_gaussian_preview_chunk');
    while (world.holds_work) await new Promise((go_on) => setTimeout(go_on, 50));
    if (headers.get('x-kestrano-preview-token') !== id(opened)) throw 'Gaussian 预览读取会话已结束';
    const offset = Number(headers.get('x-kestrano-offset'));
    return file!.slice(offset, offset + Number(headers.get('x-kestrano-length'))).buffer;
  },
  begin_gaussian_edit_save({ editState }: { editState: { crop: GaussianEditing['crop']; baseRevision: number } }) {
    refuse('begin_gaussian_edit_save');
    const { revision } = model.editing;
    if (editState.baseRevision !== revision)
      throw `Gaussian 编辑状态已更新（当前修订 ${revision}，提交基于 ${editState.baseRevision}），请重新加载后再试`;
    save = { editId: id(8100 + revision), crop: editState.crop };
    return { editId: save.editId, expectedMaskBytes: Math.ceil(splat_count / 8) };
  },
  commit_gaussian_edit_save(bits: Uint8Array<ArrayBuffer>) {
    refuse('commit_gaussian_edit_save');
    if (!save) throw 'Gaussian 编辑保存会话不存在或已结束';
    const { crop } = save;
    save = null;
    return next(crop, bits.slice(), null);
  },
  relink_imported_project({ projectId }: { projectId: string }) {
    refuse('relink_imported_project');
    delete model.refusals.prepare_gaussian_preview;
    return Object.assign(world.projects.find((each) => each.id === projectId)!, { sourceAvailable: true });
  },
  reset_gaussian_edits() {
    mask = null;
    delete model.refusals.prepare_gaussian_preview;
    return (model.editing = { crop: null, revision: 0, sourceSplatCount: splat_count, deletedCount: 0, cleanup: null });
  },
  async apply_gaussian_cleanup({ strength }: { strength: CleanupStrength | null }) {
    refuse('apply_gaussian_cleanup');
    const every = strength ? { light: 97, normal: 31, strong: 13 }[strength] : 0;
    const bits = new Uint8Array(Math.ceil(splat_count / 8));
    for (let i = 0; every && i < splat_count; i += every) bits[i >> 3]! |= 1 << (i & 7);
    await new Promise((done) => setTimeout(done, 300));
    return { editing: next(null, bits, strength), mask: [...bits] };
  },
  save_gaussian_transform({ transform }: { transform: GaussianTransform }) {
    refuse('save_gaussian_transform');
    return (model.transform = transform);
  },
};
