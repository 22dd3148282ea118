// The model that the user is about to delete. The question is asked wherever it was started.
import { tick } from 'svelte';
import { delete_project, delete_shared_task } from '../program/commands';
import { failure_of, type Failure } from '../program/failures';
import { read_library, type Entry } from './library.svelte';
import { forget_model } from './pictures.svelte';
import { show, view } from './view.svelte';

export const deletion = $state({
  entry: null as Entry | null,
  running: false,
  failure: null as Failure | null,
});

// Who deletes in the list goes on there.
let next: HTMLElement | undefined;

export function ask_to_delete(entry: Entry, next_row?: HTMLElement) {
  next = next_row;
  deletion.failure = null;
  deletion.entry = entry;
}

export async function delete_it() {
  const entry = deletion.entry!;
  const { id } = entry;
  deletion.running = true;
  deletion.failure = null;
  try {
    if (entry.project) await delete_project({ projectId: id });
    else await delete_shared_task({ taskId: id });
    if (deletion.entry === entry) deletion.entry = null;
    if (view.now.screen === 'project' && entry.is_called(view.now.id)) show({ screen: 'new' });
    void forget_model(id);
    await read_library();
    await tick();
    next?.focus();
  } catch (refusal) {
    [deletion.entry, deletion.failure] = [entry, failure_of(refusal)]; // asked again, if it was put away meanwhile
  }
  deletion.running = false;
}
