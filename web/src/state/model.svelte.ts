// The model that is open: read from the program, shown on a canvas, changed by the tools.
import { Vec3, Vec4 } from 'playcanvas';
import { restore_model } from '../encode/import_model';
import {
  is_model_as_published,
  prepare_gaussian_preview,
  read_gaussian_preview_chunk,
  release_gaussian_preview,
} from '../program/commands';
import type { GaussianPreview } from '../program/records';
import { failure_of, is_named, type Failure } from '../program/failures';
import { count_bits, no_bits, type Bits } from '../model/bits';
import type { View } from '../model/camera';
import { Edits, type EditState } from '../model/edits';
import { unplaced, type Placement } from '../model/place';
import { pieces_of } from '../model/read';
import { inverted } from '../model/select';
import { Stage, most_with_angles } from '../model/stage';
import { bars, lies_by_mistake, show_all, show_first, upright, type PhotoView } from '../model/start';
import { steer } from '../model/steer';
import { edits_before, SavedEdits } from './edits.svelte';
import { exports } from './exports.svelte';
import { read_library } from './library.svelte';
import { expect_model, keep_picture, was_placed } from './pictures.svelte';

export const all_tools = ['look', 'tidy', 'select', 'crop', 'place'] as const;
export type Tool = (typeof all_tools)[number];

const chunk = 1_024_000; // the program gives no more at once
const picture_size = { width: 800, height: 533 };

// One model is open at a time, and the program has to be told of the last one's end first.
let last_closed: Promise<void> = Promise.resolve();

export class OpenModel {
  // Of reading it, 0 to 100; null before the first byte. Then there is a model, or a failure.
  progress = $state<number | null>(null);
  is_open = $state(false);
  failure = $state.raw<Failure | null>(null);
  cannot_draw = $state(false);
  has_changed = $state(false); // the file, since the model was made: by the user or by a bad disk

  // What the screen shows of the edits.
  now = $state.raw<EditState | null>(null);
  kept_count = $state(0);
  selected_count = $state(0);
  can_undo = $state(false);
  can_redo = $state(false);

  stage!: Stage;
  edits!: Edits;
  // As the model stands upright; the user's own placements begin there.
  first_placement: Placement = unplaced;
  saved = $state.raw<SavedEdits | null>(null);

  private chosen_tool = $state<Tool>('look');
  private readonly leaving = new AbortController();
  private work = Promise.resolve(); // of opening and reading it
  private before: View | null = null; // the user's own, while a tool needs more to be seen
  private first_photo: PhotoView | null = null;
  private pictured: Bits | null = null; // what the list's picture shows of it
  private stop_steering = () => {};

  constructor(readonly project: string) {}

  private get closed() {
    return this.leaving.signal.aborted;
  }
  // By the user, or by an export that has waited for the model since before the user left it.
  private get is_needed() {
    return !this.closed || (exports.now?.is_running && exports.now.project.id === this.project);
  }

  get tool() {
    return this.chosen_tool;
  }
  set tool(tool: Tool) {
    this.chosen_tool = tool;
    if (tool !== 'crop' && tool !== 'place') this.step_forward();
  }

  open(canvas: HTMLCanvasElement) {
    expect_model(this.project);
    this.work = last_closed.then(() => this.begin(canvas)).then(() => this.read());
  }
  // Then it is open, or can't be opened.
  get settled(): Promise<void> {
    return this.work;
  }
  private async begin(canvas: HTMLCanvasElement) {
    if (!this.is_needed) return; // browsers draw on few canvases at once, and forget the first of more
    try {
      this.stage = await Stage.open(canvas);
    } catch {
      this.cannot_draw = true;
      return;
    }
    if (this.closed) return; // nobody looks at it any more
    this.stage.on_lost = () => void this.load();
    this.stop_steering = steer(this.stage, () => this.tool === 'select');
  }

  // Also after another program has changed the model or its edits. What the user has done meanwhile can
  // be done again then.
  load(): Promise<void> {
    return (this.work = this.work.then(() => this.read()));
  }

  private async read() {
    if (!this.is_needed || this.cannot_draw) return;
    const before = this.is_open ? this.saved : null;
    this.is_open = false;
    this.failure = null;
    this.progress = null;
    try {
      await before?.save();
      const mine = before?.is_saved === false ? this.edits.now : null;
      const preview = await this.prepare();
      await this.stage.load(bytes_of(preview), (part) => {
        if (!this.is_needed) throw new Error('closed');
        this.progress = Math.round(part * 100);
      });
      if (!this.is_needed) return;
      await this.show(preview, mine);
    } catch (refusal) {
      if (this.closed) return;
      this.failure = failure_of(refusal);
      void read_library(); // a model that was lost meanwhile can be made again
    }
  }

  private async prepare() {
    const request = { projectId: this.project };
    try {
      return await prepare_gaussian_preview(request);
    } catch (refusal) {
      if (!is_named(failure_of(refusal), 'lost_import')) throw refusal;
      await restore_model(this.project, (share) => (this.progress = Math.round(share * 100)), this.leaving.signal);
      this.progress = null;
      return prepare_gaussian_preview(request);
    }
  }

  private async show(preview: GaussianPreview, mine: EditState | null) {
    const { stage, project } = this;
    const { referenceView: photo, photographed, standsUpright } = preview;
    const before = edits_before(project);
    const goes_on = before?.go_on(preview, stage.centres) === true;
    this.saved = goes_on ? before : new SavedEdits(project, new Edits(stage.centres, await edits_in(preview)), preview);
    this.edits = this.saved.edits;
    this.first_photo = photographed?.first ?? null;
    stage.photos = photographed?.cameras ?? [];
    this.first_placement = standsUpright ? unplaced : upright(stage.centres, photographed);
    // A model is placed when it is first opened, and from then on by the user alone.
    const { placement } = this.edits.now;
    const is_first =
      (is_unplaced(placement) && !(await was_placed(project))) ||
      (photo && lies_by_mistake(placement, this.first_placement, stage.centres, photo));
    // A box that was cut out before then becomes deletions; undoing that brings it back.
    if (is_first) this.edits.place(this.first_placement, this.edits.now.crop === null);
    if (mine && !goes_on) this.edits.offer(mine);
    else if (!goes_on) await this.saved.recover();
    this.edits.on_change = (before) => this.show_edits(before);
    this.show_edits(null);
    if (is_first || !this.pictured) {
      this.show_first(false);
      if (!this.closed) await this.take_picture();
    }
    if (!this.is_needed) return;
    this.is_open = true;
    void is_model_as_published({ projectId: project }).then((is_same) => (this.has_changed = !is_same), () => null);
  }

  private show_edits(before: EditState | null) {
    const { stage, edits } = this;
    const { now, kept } = edits;
    if (now.placement !== before?.placement) stage.placement = now.placement;
    if (now.selected !== before?.selected) {
      stage.selected = now.selected;
      this.selected_count = count_bits(now.selected);
    }
    if (kept !== this.shown_kept) {
      stage.kept = this.shown_kept = kept;
      this.kept_count = edits.kept_count;
    }
    this.now = now;
    this.can_undo = edits.can_undo;
    this.can_redo = edits.can_redo;
    this.saved!.changed();
  }
  private shown_kept: Bits | null = null;

  // From where the user looks at the model.
  get view() {
    return this.before ?? this.stage.camera.view();
  }
  show_first(smooth = true) {
    this.before = null;
    show_first(this.stage, this.edits.kept, this.first_photo, smooth);
  }
  show_all() {
    show_all(this.stage, this.edits.kept);
  }

  // For a tool: so far that these places in the viewer's world are in reach, if they aren't.
  step_back(places: Vec3[]) {
    const to_picture = this.stage.to_picture();
    const lowest = (2 * bars) / this.stage.canvas.clientHeight - 1;
    const is_seen = ({ x, y, z }: Vec3) => {
      const seen = to_picture.transformVec4(new Vec4(x, y, z, 1));
      return seen.w > 0 && Math.abs(seen.x) < seen.w && seen.y < seen.w && seen.y > lowest * seen.w;
    };
    if (places.every(is_seen)) return;
    this.before ??= this.stage.camera.view();
    show_all(this.stage, this.edits.kept, true, places);
  }
  // To where the user was before.
  private step_forward() {
    if (!this.before) return;
    const { camera } = this.stage;
    if (camera.side === this.before.orthographicView) camera.show(this.before, true);
    this.before = null;
    this.stage.draw();
  }
  invert_selection() {
    const { edits } = this;
    edits.change({ selected: inverted(edits.now.selected, edits.kept) });
  }

  // For the list: the first view, wherever the user has gone since, and without what is selected.
  private async take_picture() {
    const { stage, edits } = this;
    this.pictured = edits.kept;
    stage.selected = no_bits(stage.model!.count);
    const { width, height } = picture_size;
    const canvas = await stage.capture(width, height);
    stage.selected = edits.now.selected;
    const picture = await new Promise<Blob | null>((made) => canvas.toBlob(made, 'image/jpeg', 0.85));
    if (picture) await keep_picture(this.project, picture);
  }

  close() {
    this.leaving.abort();
    this.stop_steering();
    last_closed = this.leave(this.is_open);
  }
  private async leave(was_seen: boolean) {
    await exports.now?.over;
    await this.work; // an answer that is still on its way would end the preview of the next model
    if (this.is_open) {
      const saving = this.saved!.leave();
      if (was_seen && this.pictured !== this.edits.kept) {
        this.show_first(false);
        await this.take_picture();
      }
      await saving;
    }
    await release_gaussian_preview({ projectId: this.project }).catch(() => null);
    this.stage?.destroy();
  }
}

function is_unplaced({ position, rotation, scale }: Placement) {
  return scale === 1 && [...position, ...rotation].every((value) => value === 0);
}

// A file that the program has opened to the page, until it opens another model.
async function staged(path: string, query = '') {
  const reply = await fetch(`/staged${path.split('/').map(encodeURIComponent).join('/')}${query}`);
  if (!reply.ok) throw 'Gaussian 预览读取会话已结束';
  return reply;
}

// As they were saved.
async function edits_in({ editing, transform, editMaskAssetPath: mask, splatCount }: GaussianPreview): Promise<Partial<EditState>> {
  const bits = mask ? await read_mask(mask, splatCount) : null;
  const strength = editing?.cleanup;
  return {
    ...(bits && (strength ? { tidied: { strength, floaters: bits } } : count_bits(bits) && { deleted: bits })),
    ...(transform && { placement: transform }),
    crop: editing?.crop ?? null,
  };
}

async function read_mask(path: string, splats: number): Promise<Bits> {
  const mask = new Uint8Array(await (await staged(path)).arrayBuffer());
  if (mask.length !== no_bits(splats).length) throw 'Gaussian 删除位图与源 PLY 数量不一致';
  return mask;
}

async function* bytes_of(model: GaussianPreview): AsyncGenerator<Uint8Array> {
  const { assetPath, readToken, fileSize, splatCount } = model;
  if (assetPath) return yield* pieces_of(await staged(assetPath, splatCount > most_with_angles ? '?flat' : ''));
  // The next two are on their way while one is read.
  const read = (offset: number) =>
    offset < fileSize ? read_gaussian_preview_chunk({ previewToken: readToken!, offset, length: chunk }) : null;
  const coming = [read(0), read(chunk)];
  for (let offset = 0; offset < fileSize; offset += chunk) {
    coming.push(read(offset + 2 * chunk));
    yield new Uint8Array((await coming.shift())!);
  }
}
