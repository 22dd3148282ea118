// The editor in an outside browser: /editor/index.html?load=URL&filename=NAME, both encoded twice. The
// program serves the page and the file, and nothing else: what is saved is downloaded.
import { mount } from 'svelte';
import Editor from './Editor.svelte';

const asked = new URLSearchParams(location.search);
const load = asked.get('load');
const name = asked.get('filename');
const file = load && {
  url: decodeURIComponent(load),
  name: decodeURIComponent(name ?? load.split('%2F').at(-1)!),
};
mount(Editor, { target: document.body, props: { file: file || null } });
