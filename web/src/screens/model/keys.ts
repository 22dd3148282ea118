// What keys do to an open model, in the window and in the editor.
import type { OpenModel, Tool } from '../../state/model.svelte';

const tools: Record<string, Tool> = { v: 'look', t: 'tidy', s: 'select', c: 'crop', p: 'place', escape: 'look' };

// A field that is being typed in has all keys for itself, until what was typed is taken.
let typed: EventTarget | null = null;
addEventListener('input', ({ target }) => (typed = target), true);
addEventListener('change', () => (typed = null), true);
addEventListener('focusout', () => (typed = null), true);

// False when the key isn't meant for the model.
export function press(model: OpenModel, event: KeyboardEvent, offered: readonly Tool[]): boolean {
  const key = event.key.toLowerCase();
  const is_in = (places: string) => (event.target as HTMLElement).closest(places) !== null;
  if (event.target === typed) return false;
  if (event.ctrlKey || event.metaKey) {
    if (key === 'z') model.edits[event.shiftKey ? 'redo' : 'undo']();
    else if (key === 'i') model.invert_selection();
    else return false;
    return true;
  }
  // The list of models has letters, Delete and Escape for its own; numbers can be typed, and sliders can't.
  if (is_in('body > aside') || (key !== 'escape' && is_in('input:not([type=range])'))) return false;
  const tool = tools[key];
  if (key === 'f') model.show_all();
  else if (key === 'h') model.show_first();
  else if (key === 'delete' && model.selected_count > 0) model.edits.delete_selected();
  else if (key === 'escape' && model.selected_count > 0) model.edits.change({ selected: model.edits.none });
  else if (tool && tool !== model.tool && offered.includes(tool)) model.tool = tool;
  else return false;
  return true;
}
