// Models have no pictures of their own: the window keeps the first view of each, for the list and for the
// moments in which a model loads.
import { SvelteMap } from 'svelte/reactivity';
import { Memory } from './memory';

const urls = new SvelteMap<string, string>();
const kept = new Memory<Blob>('pictures');
const placed = new Memory<true>('placed');
// A model that was open when it was deleted closes only afterwards.
const deleted = new Set<string>();

function remember(project: string, picture: Blob) {
  const before = urls.get(project);
  urls.set(project, URL.createObjectURL(picture));
  if (before) URL.revokeObjectURL(before);
}

export async function read_pictures() {
  for (const [project, picture] of await kept.all()) remember(project, picture);
}

export function picture_of(project: string) {
  return urls.get(project);
}

export async function keep_picture(project: string, picture: Blob) {
  if (deleted.has(project)) return;
  remember(project, picture);
  await kept.put(project, picture);
}

// Whether the model has got its first placement: asked once, when it is first opened.
export async function was_placed(project: string) {
  const before = await placed.get(project);
  if (!before) await placed.put(project, true);
  return before === true;
}

// It may have come back from the trash.
export function expect_model(project: string) {
  deleted.delete(project);
}

export async function forget_model(project: string) {
  deleted.add(project);
  urls.delete(project);
  await Promise.all([kept.forget(project), placed.forget(project)]);
}
