// What the window around the pages does for them: the system's own dialogs and files that are dropped.
import { t } from '../state/preferences.svelte';
import { choose_paths, photo_extensions, video_extensions } from './commands';

export function has_extension(path: string, extensions: string[]) {
  return extensions.includes(path.split('.').at(-1)!.toLowerCase());
}

// All of these give nothing when the user thinks better of it.
export function choose_captures() {
  const types = [{ name: t('视频和图片'), extensions: [...video_extensions, ...photo_extensions] }];
  return choose_paths({ kind: 'files', title: t('选择视频或图片'), types });
}

export function choose_folder(title: string, begins_in = '') {
  return choose_paths({ kind: 'folder', title, ...(begins_in && { beginsIn: begins_in }) });
}
