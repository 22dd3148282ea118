// The forms that a model can take for others. Each of these functions makes one, from the model as it is
// on the screen, and gives the file; null when the user thinks better of it.
import { export_model } from '../encode/export_model';
import type { Adjustment } from '../encode/spz';
import { unplaced } from '../model/place';
import { film_sizes, plan_tour } from '../model/tour';
import {
  begin_gaussian_html_export,
  begin_gaussian_model_export,
  begin_gaussian_video_export,
  cancel_gaussian_html_export,
  cancel_gaussian_video_export,
  choose_paths,
  commit_gaussian_html_export,
  commit_gaussian_video_export,
  export_ply,
  listen,
  prepare_gaussian_preview,
} from '../program/commands';
import type {
  HtmlLocale,
  ModelFormat,
  ProjectSummary,
  VideoOrientation,
} from '../program/records';
import type { Version } from './edits.svelte';
import { name_of } from './library.svelte';
import type { OpenModel } from './model.svelte';
import { t } from './preferences.svelte';

export interface Work {
  project: ProjectSummary;
  model: OpenModel;
  tell(share: number | null, says?: string): void; // null while nobody knows
  adjust(adjustment: Adjustment): Promise<boolean>; // may an SPZ hold the model moved?
  signal: AbortSignal;
}

export interface Made {
  path: string;
  fileSize: number | null;
  shows?: Version; // of the model; the original never changes
}

export async function copy_original({ project }: Work): Promise<Made | null> {
  const { finalPly, fileSize } = project;
  const types = [{ name: 'PLY', extensions: ['ply'] }];
  const [path] = await choose_paths({ kind: 'newFile', title: t('原始 PLY'), suggestedName: `${name_of(project)}.ply`, types });
  if (!path) return null;
  await export_ply({ sourcePath: finalPly!, destinationPath: path });
  return { path, fileSize };
}

export async function make_file(format: ModelFormat, work: Work): Promise<Made | null> {
  const shows = await last_version(work);
  const { revision: editRevision, placement: transform } = shows;
  const exportId = await begin_gaussian_model_export({ projectId: work.project.id, transform, editRevision, format });
  const made = await export_model(exportId, format, { ...work, tell: (share) => work.tell(share) });
  return made && { ...made, shows };
}

export async function make_page(locale: HtmlLocale, work: Work): Promise<Made> {
  const shows = await last_version(work);
  const editRevision = shows.revision;
  const { view } = work.model;
  const { exportId } = await begin_gaussian_html_export({ projectId: work.project.id, editRevision, view, locale });
  const stop_listening = listen('gaussian-html-export-progress', (step) => {
    if (step.exportId === exportId) work.tell(step.progress / 100);
  });
  const leave = on_abort(work.signal, () => cancel_gaussian_html_export({ exportId }));
  try {
    return { ...(await commit_gaussian_html_export({ exportId })), shows };
  } finally {
    stop_listening();
    leave();
  }
}

export async function make_video(orientation: VideoOrientation, work: Work): Promise<Made> {
  const { model, project, tell, signal } = work;
  const shows = await last_version(work);
  if (!model.is_open) throw model.failure;
  const { film } = await import('../model/video');
  const { exportId } = await begin_gaussian_video_export({ projectId: project.id, orientation, editRevision: shows.revision });
  const cancel = () => cancel_gaussian_video_export({ exportId }).catch(() => null);
  const leave = on_abort(signal, cancel);
  try {
    const size = film_sizes[orientation];
    const tour = plan_tour(model.stage, model.edits.kept, size.width / size.height);
    const video = await film(model.stage, tour, size, tell, signal);
    tell(null, t('正在转换视频，使它在哪里都能播放。')); // where there was no encoder for H.264
    return { ...(await commit_gaussian_video_export({ exportId }, video)), shows };
  } catch (failure) {
    await cancel();
    throw failure;
  } finally {
    leave();
  }
}

// Gives what takes the listener away again.
function on_abort(signal: AbortSignal, act: () => unknown) {
  signal.addEventListener('abort', act);
  if (signal.aborted) act();
  return () => signal.removeEventListener('abort', act);
}

// Waits until the model is open and all that the user has done to it is saved.
async function last_version({ model, project, signal, tell }: Work): Promise<Version> {
  if (!model.is_open) tell(null, t('模型打开后就会开始。'));
  await new Promise<void>((go_on, stop) => {
    void model.settled.then(go_on);
    on_abort(signal, () => stop(signal.reason));
  });
  const { saved } = model;
  if (model.is_open && saved) {
    await saved.save();
    if (saved.failure) throw saved.failure;
    signal.throwIfAborted();
    return { revision: saved.revision, placement: model.edits.now.placement };
  }
  // It can't be drawn. The program exports only what it has opened; that is closed with the model's page.
  const { editing, transform } = await prepare_gaussian_preview({ projectId: project.id });
  return { revision: editing?.revision ?? 0, placement: transform ?? unplaced };
}
