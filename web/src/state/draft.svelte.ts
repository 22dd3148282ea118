// What the next model will be made of. It stays while the user looks at something else.
import {
  classify_generation_paths,
  classify_material_paths,
  detect_material_gps,
  estimate_material_inputs,
  inspect_material_inputs,
  inspect_reshoot_source,
  probe_reshoot_input,
  start_gui_inputs,
  photo_extensions,
} from '../program/commands';
import type {
  GenerationPolicy,
  GpuSelection,
  CaptureInput,
  ModelCondition,
  Quality,
  BaseProjectInspection,
  RuntimeEstimate,
  TaskRecord,
} from '../program/records';
import { Refusal } from '../program/call';
import { failure_of, type Failure } from '../program/failures';
import { has_extension } from '../program/shell';
import { Capture } from './capture.svelte';
import { find_entry, follow_task, library, running_entry } from './library.svelte';
import { card_for, look_at_machine, machine } from './machine.svelte';
import { Memory } from './memory';
import { still_asked } from './questions';
import type { View } from './view.svelte';

export const qualities: Quality[] = ['fast', 'balanced', 'high'];
export const quality_names: Record<Quality, string> = { fast: '快速', balanced: '均衡', high: '高质量' };

// All that the user has said of a model.
type Said = Pick<Draft, 'quality' | 'card' | 'frames_per_second' | 'retries' | 'folder' | 'condition'> & {
  captures: Pick<Capture, 'paths' | 'is_loose' | 'answers'>[];
};

export class Draft {
  captures = $state<Capture[]>([]);
  quality = $state<Quality>('balanced');
  // Undefined while it is worked out, null when nobody can tell.
  estimates = $state<Partial<Record<Quality, RuntimeEstimate | null>>>({});
  card = $state.raw<GpuSelection | null>(null);
  frames_per_second = $state<number | null>(null);
  retries = $state(true);
  folder = $state<string | null>(null);
  starting = $state(false);
  seen = 0; // so many captures were in sight; later ones are shown when they come
  asks = $state(false); // the user wanted to begin, and what is still open is marked
  failure = $state.raw<Failure | null>(null);

  // Only when captures are added to a finished project.
  source = $state.raw<BaseProjectInspection | null>(null); // as it is now; null while it is looked at
  source_failure = $state.raw<Failure | null>(null);
  condition = $state<ModelCondition | null>(null);

  #estimating = 0;
  #source_looks = 0;
  #knows_quality = false; // of the source; from then on the user chooses

  constructor(readonly source_id?: string) {}

  // All that was said when this task was asked for.
  take_over(task: TaskRecord) {
    const { inputs, reshootOptions } = task.request_parameters ?? {};
    const items = inputs?.mode === 'materials' ? inputs.items : [];
    this.go_on({
      quality: task.quality,
      card: task.gpu_selection ?? null,
      frames_per_second: task.generation_policy?.frameSamplingFps ?? null,
      retries: task.generation_policy?.autoRetryEnabled ?? true,
      folder: task.projects_root === library.projectsRoot ? null : task.projects_root,
      condition: reshootOptions?.condition ?? null,
      captures: items.map(({ source, cameraRelation, ...others }) => ({
        paths: 'paths' in source ? source.paths : [source.path],
        is_loose: 'paths' in source,
        answers: { ...others, cameraRelation: cameraRelation ?? undefined },
      })),
    });
    if (!items.length) void this.add([task.input_path]);
  }
  go_on({ captures, ...choices }: Said) {
    Object.assign(this, choices);
    this.#knows_quality = true;
    for (const { paths, is_loose, answers } of captures) {
      this.captures.push(new Capture(paths, is_loose, this, answers));
      void this.look_at(this.captures.at(-1)!);
    }
  }
  get said(): Said {
    const { quality, card, frames_per_second, retries, folder, condition } = this;
    const captures = this.captures.map(({ paths, is_loose, answers }) => ({ paths, is_loose, answers }));
    return { quality, card, frames_per_second, retries, folder, condition, captures };
  }

  // None of these is a $derived: those end with the screen that was open when the draft was made.
  get usable() {
    return this.captures.filter((capture) => capture.found);
  }
  get is_looking() {
    if (this.source_id && !this.source && !this.source_failure) return true;
    return this.captures.some((capture) => !capture.found && !capture.failure);
  }
  get is_ready() {
    const answered = this.usable.length > 0 && this.usable.every((capture) => capture.is_ready);
    return answered && !this.is_looking && (!this.source_id || (this.source?.eligible === true && !!this.condition));
  }

  // Whenever the draft is opened: its model can have changed since.
  async look_at_source() {
    if (!this.source_id) return;
    const look = ++this.#source_looks;
    this.source = this.source_failure = null;
    try {
      const found = await inspect_reshoot_source({ projectId: this.source_id, recipeVersion: 2 });
      if (look !== this.#source_looks) return;
      this.source = found;
      if (!this.#knows_quality) this.quality = found.quality;
      this.#knows_quality = true;
      if (!found.eligible) this.source_failure = { code: '', message: found.reason ?? '', facts: found.reasonFacts };
      void this.estimate();
    } catch (refusal) {
      if (look === this.#source_looks) this.source_failure = failure_of(refusal);
    }
  }

  // Until all of them have been looked at.
  async add(paths: string[]) {
    this.failure = null;
    const looks: Promise<void>[] = [];
    const known = new Set(this.captures.flatMap((capture) => capture.paths));
    const is_new = [...new Set(paths)].filter((path) => !known.has(path));
    const loose = is_new.filter((path) => has_extension(path, photo_extensions));
    for (const path of is_new) {
      if (loose.includes(path)) continue;
      this.captures.push(new Capture([path], false, this));
      looks.push(this.look_at(this.captures.at(-1)!));
    }
    if (loose.length) looks.push(this.look_at(this.#set_of(loose)));
    // What couldn't be used before may have been mended since.
    const failed = this.captures.filter((capture) => capture.failure && capture.paths.some((path) => paths.includes(path)));
    looks.push(...failed.map((capture) => this.look_at(capture)));
    await Promise.all(looks);
  }

  // Loose photos are one capture. Those that can't be used don't spoil others.
  #set_of(loose: string[]) {
    let set = this.captures.find(({ is_loose, failure, paths }) => is_loose && !(failure && paths.length > 1));
    if (!set) {
      this.captures.push(new Capture([], true, this));
      set = this.captures.at(-1)!;
    }
    set.paths = [...set.paths, ...loose];
    return set;
  }

  remove(capture: Capture) {
    this.failure = null;
    this.captures = this.captures.filter((each) => each !== capture);
    ++capture.looks;
    void this.estimate();
  }

  look_again() {
    this.failure = null;
    void this.look_at_source();
    for (const capture of this.captures) void this.look_at(capture);
  }

  choose_card(card: GpuSelection) {
    this.failure = null;
    this.card = card;
    this.estimates = {};
    void this.estimate();
  }

  choose_quality(quality: Quality) {
    this.quality = quality;
    this.plan_again();
  }

  // How many pictures are taken from a video depends on what was chosen.
  plan_again() {
    for (const capture of this.usable) void this.look_at(capture, false);
  }

  async look_at(capture: Capture, afresh = true) {
    const look = ++capture.looks;
    if (afresh) {
      capture.found = capture.failure = null;
      this.estimates = {};
    }
    try {
      const item = afresh ? await this.#classify(capture) : capture.item!;
      const [found, questions] = await this.#inspect(capture, item, look);
      if (look !== capture.looks) return;
      [capture.item, capture.found, capture.raised, capture.failure] = [item, found, questions, null];
      capture.answers = still_asked(capture.answers, questions);
      void detect_material_gps({ item, identity: found.identity }).then(
        (has_gps) => look === capture.looks && (capture.has_gps = has_gps),
        () => {}, // it is only said beside the facts
      );
    } catch (refusal) {
      if (look !== capture.looks) return;
      [capture.found, capture.failure] = [null, failure_of(refusal)];
    }
    if (!this.is_looking) void this.estimate();
  }

  async #classify(capture: Capture) {
    const paths = { paths: capture.paths };
    const items = this.source_id
      ? await classify_material_paths(paths)
      : (await classify_generation_paths(paths)).items;
    return items[0]!;
  }

  async #inspect(capture: Capture, item: CaptureInput, look: number) {
    const inputs = { mode: 'materials' as const, items: [item] };
    const request = { inputs, isAdded: !!this.source_id, ...this.#choices(this.quality) };
    const { materials, errors, errorFacts, questions, titles } = await inspect_material_inputs(request);
    if (look === capture.looks) capture.title = titles[item.id] ?? null;
    const error = errors[item.id];
    if (error !== undefined) throw new Refusal('inspect_material_inputs', error, errorFacts?.[item.id]);
    const { video, projectionDetection } = materials[0]!;
    if (this.source_id && item.source.kind !== 'images') {
      const probe = await probe_reshoot_input({
        projectId: this.source_id,
        path: item.source.path,
        inputType: item.source.kind === 'video' ? 'video' : 'images',
        recipeVersion: 2,
        quality: this.quality,
        generationPolicy: this.#policy(),
        videoAnalysis: video ? { video, projectionDetection } : undefined,
      });
      if (!probe.compatible) throw probe.incompatibilityReason;
    }
    return [materials[0]!, questions[item.id]!] as const;
  }

  // For each quality, so that the user knows before choosing.
  async estimate() {
    const estimate = ++this.#estimating;
    if (!this.usable.length || this.is_looking) return;
    const inputs = { mode: 'materials' as const, items: this.usable.map((capture) => capture.as_input()) };
    const of_source = this.source && { sourceImageCount: this.source.sourceImageCount };
    const gpuSelection = card_for(this.card);
    for (const quality of qualities) {
      const question = { inputs, gpuSelection, ...of_source, ...this.#choices(quality) };
      const time = await estimate_material_inputs(question).catch(() => null);
      if (estimate !== this.#estimating) return;
      this.estimates[quality] = time;
    }
  }

  // Gives the id of the task, or nothing when it was refused.
  async start(): Promise<string | null> {
    this.starting = true;
    this.failure = null;
    const items = this.usable.map((capture) => capture.as_input());
    const card = card_for(this.card);
    try {
      const { task_id } = await start_gui_inputs({
        inputs: { mode: 'materials', items },
        ...this.#choices(this.quality),
        ...(this.folder && { projectsRoot: this.folder }),
        ...(card && { gpuSelection: card }),
        ...(this.source && {
          sourceProjectId: this.source.projectId,
          reshootOptions: {
            condition: this.condition!,
            allowFallback: this.retries,
            sourceIdentity: this.source.sourceIdentity,
            inputIdentity: JSON.stringify(items.map(({ identity }) => identity)),
            projection: this.source.projection,
            imageMatchingStrategy: 'exhaustive',
          },
        }),
      });
      await follow_task(task_id);
      return task_id;
    } catch (refusal) {
      this.failure = failure_of(refusal);
      return null;
    } finally {
      this.starting = false;
    }
  }

  #choices(quality: Quality) {
    return { quality, generationPolicy: this.#policy() };
  }

  #policy(): GenerationPolicy {
    return { version: 7, autoRetryEnabled: this.retries, frameSamplingRatio: null, frameSamplingFps: this.frames_per_second };
  }
}

const drafts = new Map<string | undefined, Draft>();

// One for a new model, one for each project that captures are added to, and one for all that stands apart.
export function draft_for({ addTo, apart }: Partial<View & { screen: 'new' }> = {}): Draft {
  const key = apart ?? addTo;
  const draft = drafts.get(key) ?? new Draft(addTo);
  drafts.set(key, draft);
  return draft;
}

export function forget_draft(draft: Draft) {
  if (drafts.get(draft.source_id) === draft) void kept.forget(name_of(draft));
  drafts.forEach((each, key) => each === draft && drafts.delete(key));
}

// What waits is still there when the window was closed in between.
const kept = new Memory<Said>('drafts');
const name_of = ({ source_id }: Draft) => source_id ?? 'new';
const reading = kept.all();

export async function read_drafts() {
  for (const [name, said] of await reading) draft_for({ addTo: name === 'new' ? undefined : name }).go_on(said);
}
export async function keep_draft(draft: Draft) {
  const { said } = draft;
  await reading;
  if (said.captures.length) await kept.put(name_of(draft), said);
  else if (!draft.captures.length) await kept.forget(name_of(draft));
}

// Gives where a task can be tried again with what it was made of, to which more can be added.
export function try_again(task: TaskRecord): View {
  const { task_id: apart, source_project_id: source } = task;
  const purpose = { addTo: source && find_entry(source) ? source : undefined, apart };
  const draft = draft_for(purpose);
  if (draft.captures.length) draft.look_again();
  else draft.take_over(task);
  return { screen: 'new', ...purpose };
}

// Begins a model of these captures alone. Gives where it is made, or where there is something to ask or to
// tell first.
export async function make_model(paths: string[]): Promise<View> {
  const apart = paths.join('\n');
  const draft = draft_for({ apart });
  await Promise.all([draft.add(paths), look_at_machine()]);
  const is_clear = draft.is_ready && draft.usable.length === draft.captures.length && !machine.gpu?.asksForCard;
  const task = is_clear && !running_entry() ? await draft.start() : null;
  if (!task) return { screen: 'new', apart };
  forget_draft(draft);
  return { screen: 'project', id: task };
}
