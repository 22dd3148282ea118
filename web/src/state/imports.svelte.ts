// Models from elsewhere on their way into the list. The program takes one at a time; the others wait.
// They go on when another screen is shown.
import { import_model } from '../encode/import_model';
import { probe_gaussian_import, select_gaussian_import_source } from '../program/commands';
import type { ImportModel, ImportSelection } from '../program/records';
import { Refusal } from '../program/call';
import { failure_of, is_named, type Failure } from '../program/failures';
import { read_library, running_entry } from './library.svelte';
import { t } from './preferences.svelte';
import { show, view } from './view.svelte';

export class Import {
  state = $state<'found' | 'waiting' | 'running' | 'done'>('found');
  share = $state(0);
  failure = $state.raw<Failure | null>(null);
  project = $state<string | null>(null);
  private stopping = new AbortController();

  constructor(
    readonly model: ImportModel,
    readonly probeId: string,
    readonly name: string,
  ) {}

  // For the model that was being made when this one should have been opened.
  get is_early() {
    return this.failure !== null && is_named(this.failure, 'generation_runs');
  }
  // That is no news when it is done.
  get trouble() {
    return this.is_early && !running_entry() ? null : this.failure;
  }

  async run() {
    if (this.state !== 'waiting') return;
    this.state = 'running';
    try {
      const found = { probeId: this.probeId, modelId: this.model.id, projectName: this.name };
      const made = await import_model(found, (share) => (this.share = share), this.stopping.signal);
      this.project = made.id;
      this.state = 'done';
      await read_library();
    } catch (refusal) {
      this.state = 'found';
      if (!this.stopping.signal.aborted) this.failure = failure_of(refusal);
    }
  }

  wait() {
    this.stopping = new AbortController();
    [this.state, this.share, this.failure] = ['waiting', 0, null];
  }
  cancel() {
    this.stopping.abort(new DOMException('', 'AbortError'));
    if (this.state === 'waiting') this.state = 'found';
  }
}

export const imports = $state({
  all: [] as Import[],
  looking: false,
  failure: null as Failure | null,
});

export async function choose_models(kind: 'file' | 'folder') {
  imports.failure = null;
  try {
    const title = kind === 'file' ? t('选择模型文件') : t('选择包含模型的文件夹');
    const selection = await select_gaussian_import_source({ kind, title });
    if (selection) await look_into([selection]);
  } catch (refusal) {
    imports.failure = failure_of(refusal);
  }
}

// Where models are opened, a folder is meant as the models in it.
export async function holds_models({ selectionId }: ImportSelection): Promise<boolean> {
  return probe_gaussian_import({ selectionId }).then(() => true, () => false);
}

export function remove(one: Import) {
  imports.all = imports.all.filter((each) => each !== one);
}

// What the user has picked or dropped. A single model is opened without another question.
export async function look_into(selections: ImportSelection[]) {
  imports.looking = true;
  imports.failure = null;
  imports.all = imports.all.filter(({ state, failure, is_early }) => state !== 'done' && (!failure || is_early));
  const found: Import[] = [];
  for (const { selectionId } of selections) {
    try {
      const { models, probeId, suggestedName } = await probe_gaussian_import({ selectionId });
      const named = (model: ImportModel) =>
        models.length === 1 ? suggestedName.replace(/\.compressed$/, '') : model.name.replace(/(\.compressed)?\.\w+$/, '');
      found.push(...models.map((model) => new Import(model, probeId, named(model))));
    } catch (refusal) {
      // What the program advises for files that it doesn't know is about captures.
      const value = refusal instanceof Refusal ? (refusal.value as { reason?: string } | null) : null;
      const is_none = value?.reason === 'unsupported_input';
      imports.failure = is_none ? { code: '', message: '文件中没有高斯模型。' } : failure_of(refusal);
    }
  }
  imports.all.push(...found);
  imports.looking = false;
  if (found.length !== 1 || imports.failure) return;
  await open(found);
  if (found[0]!.project && view.now.screen === 'import') show({ screen: 'project', id: found[0]!.project });
}

let running = Promise.resolve();

export function open(chosen: Import[]): Promise<void> {
  for (const each of chosen) {
    each.wait();
    running = running.then(() => each.run());
  }
  return running;
}
