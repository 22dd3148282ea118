// What the stand-in's models and captures look like.
import { keep_picture } from '../../state/pictures.svelte';
import { id } from './world';

const files = import.meta.glob<string>('./pictures/*.jpg', { eager: true, import: 'default', query: '?url' });

async function picture(name: string) {
  return (await fetch(files[`./pictures/${name}.jpg`]!)).blob();
}

const of_models: Record<number, string> = { 0: 'pavilion', 1: 'vase', 3: 'tree', 12: 'path' };

export async function hang_pictures() {
  for (const [number, name] of Object.entries(of_models)) void keep_picture(id(Number(number)), await picture(name));
}

const of_captures: Record<string, string> = { 'courtyard-walk.mp4': 'courtyard', 'detail-photos': 'details' };

export async function preview_of(capture: string): Promise<number[]> {
  const name = of_captures[capture];
  return name ? [...new Uint8Array(await (await picture(name)).arrayBuffer())] : [];
}
