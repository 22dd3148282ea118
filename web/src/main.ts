import { mount } from 'svelte';
import App from './App.svelte';

if (import.meta.env.DEV && new URLSearchParams(location.search).has('fake')) {
  const { start_fake } = await import('./program/fake');
  start_fake();
}
mount(App, { target: document.body });
