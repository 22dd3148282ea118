// Models have no pictures of their own: the window keeps the last view of each, for the list and for
// the moments in which a model loads.
import { SvelteMap } from 'svelte/reactivity';

const urls = new SvelteMap<string, string>();
let database: Promise<IDBDatabase | null> | undefined;

// Without a database pictures are kept until the window closes.
function open() {
  return (database ??= new Promise((resolve) => {
    const request = indexedDB.open('pictures', 1);
    request.onupgradeneeded = () => request.result.createObjectStore('of-models');
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => resolve(null);
  }));
}

async function store(mode: IDBTransactionMode) {
  return (await open())?.transaction('of-models', mode).objectStore('of-models');
}

function remember(project: string, picture: Blob) {
  const before = urls.get(project);
  urls.set(project, URL.createObjectURL(picture));
  if (before) URL.revokeObjectURL(before);
}

export async function read_pictures() {
  const cursor = (await store('readonly'))?.openCursor();
  if (!cursor) return;
  cursor.onsuccess = () => {
    if (!cursor.result) return;
    remember(String(cursor.result.key), cursor.result.value as Blob);
    cursor.result.continue();
  };
}

export function picture_of(project: string) {
  return urls.get(project);
}

export async function keep_picture(project: string, picture: Blob) {
  remember(project, picture);
  (await store('readwrite'))?.put(picture, project);
}

export async function forget_picture(project: string) {
  urls.delete(project);
  (await store('readwrite'))?.delete(project);
}
