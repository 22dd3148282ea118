// Models have no pictures of their own: the window keeps the last view of each, for the list and for
// the moments in which a model loads.
import { SvelteMap } from 'svelte/reactivity';
import { Memory } from './memory';

const urls = new SvelteMap<string, string>();
const kept = new Memory<Blob>('pictures');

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
  remember(project, picture);
  await kept.put(project, picture);
}

export async function forget_picture(project: string) {
  urls.delete(project);
  await kept.forget(project);
}
