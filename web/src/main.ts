import { mount } from 'svelte';
import App from './App.svelte';

if (import.meta.env.MODE !== 'production') {
  const scene = new URLSearchParams(location.search).get('fake');
  if (scene !== null) (await import('./program/fake')).start_fake(scene);
}
mount(App, { target: document.body });
