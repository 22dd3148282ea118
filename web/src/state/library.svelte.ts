// All models and generations, newest first: what the program's overview says, kept up to date by what
// its tasks tell. Screens read it and keep no copies.
import { counts_in, type Counts } from './counts';
import { failure_of, type Failure } from '../program/failures';
import { has_extension } from '../program/shell';
import {
  get_project_overview,
  get_shared_task,
  get_shared_tasks,
  listen,
  photo_extensions,
} from '../program/commands';
import type {
  ProjectSummary,
  ProjectSummaryStatus,
  TaskRecord,
  TaskStatus,
  TaskUpdateView,
} from '../program/records';
import { t } from './preferences.svelte';

// As the program remembers it, or as "task-update" tells it.
export type Task = TaskRecord | TaskUpdateView;

const added = '_补拍'; // how the program ends the name of a model to which captures were added

export function name_of({ name }: { name: string }): string {
  return name.endsWith(added) ? name_of({ name: name.slice(0, -added.length) }) + t(added) : name;
}

export class Entry {
  // One of them is always there. A task has no project in its first moments.
  project = $state.raw<ProjectSummary | null>(null);
  task = $state.raw<Task | null>(null);
  status = $state<ProjectSummaryStatus>('interrupted');
  counts = $state.raw<Counts>({});
  // How many steps were finished when it was continued. They are looked at again, which isn't their work.
  kept_steps = $state(0);

  get id() {
    return this.project?.id ?? this.task!.task_id;
  }
  get name() {
    if (this.project) return name_of(this.project);
    // As it will be called: by the model that is added to, and photos that were picked by hand as their folder.
    const { input_path: path, source_project_id: source_id } = this.task!;
    const source = source_id && find_entry(source_id)?.project;
    if (source) return name_of({ name: source.name + added });
    return file_name(has_extension(path, photo_extensions) ? path.replace(/[^/]*$/, '') : path).replace(/\.(mp4|mov)$/i, '');
  }
  // As the list is ordered.
  get time() {
    return Date.parse(this.project ? (this.project.completedAt ?? this.project.createdAt) : this.task!.created_at);
  }
  // Those who have started a generation know it by its task.
  get names() {
    return [this.project?.id, this.project?.workspaceTaskId, this.task?.task_id];
  }
  is_called(id: string) {
    return this.names.includes(id);
  }
}

class Library {
  entries = $state.raw<Entry[]>([]); // another list when one comes, goes or changes its place
  projectsRoot = $state('');
  projectsRootMissing = $state(false);
  plannerEnabled = $state(true);
  // Until the first answer; later the list stays as it is while it is read again.
  loading = $state(true);
  failure = $state.raw<Failure | null>(null);
}
export const library = new Library();

export function find_entry(id: string) {
  return library.entries.find((entry) => entry.is_called(id));
}

// The generation that is going on, if there is one: the program makes one model at a time.
export function running_entry() {
  return library.entries.find((entry) => entry.status === 'running');
}

export function file_name(path: string) {
  return path.replace(/\/+$/, '').split('/').at(-1) ?? path;
}

export const project_status: Record<TaskStatus, ProjectSummaryStatus> = {
  created: 'interrupted',
  starting: 'running',
  running: 'running',
  cancelling: 'running',
  completed: 'completed',
  failed: 'failed',
  cancelled: 'cancelled',
  interrupted: 'interrupted',
};

let reading: Promise<void> | null = null;
let read_again = false;
let next_look = 0;

// Those who call while it is being read get what is read afterwards.
export function read_library(): Promise<void> {
  read_again = true;
  reading ??= (async () => {
    while (read_again) {
      read_again = false;
      clearTimeout(next_look);
      try {
        await read_once();
        library.failure = null;
      } catch (refusal) {
        library.failure = failure_of(refusal);
        next_look = window.setTimeout(read_library, 5000);
      }
      library.loading = false;
    }
    reading = null;
  })();
  return reading;
}

async function read_once() {
  const overview = await get_project_overview();
  const by_project = entries_by(project_ids);
  // The list may name a new project before its task does.
  const without_project = entries_by(({ task }) => [task?.project_id ? null : task?.task_id]);
  const entries = overview.projects.map((project) => {
    const entry = by_project.get(project.id) ?? without_project.get(project.workspaceTaskId) ?? new Entry();
    // What is shown of one that hasn't changed needn't be drawn anew.
    if (JSON.stringify(entry.project) !== JSON.stringify(project)) entry.project = project;
    // When its task has changed meanwhile, that is newer than this answer, which also can't know how it goes
    // before the task has said that this is its project.
    if (!entry.task || (entry.task.project_id && !read_again)) entry.status = project.status;
    return entry;
  });
  // When a drive was taken away from a generation, its page says so, and it goes on when that is back.
  const listed = new Set(entries);
  const others = library.entries.filter(
    (entry) => !listed.has(entry) && !entry.task?.project_deleted && (!entry.project || entry.task?.status === 'failed'),
  );
  const known = new Set(library.entries);
  const came_back = !library.loading && entries.some((entry) => !known.has(entry) && entry.project?.workspaceTaskId);
  list([...others, ...entries]);
  if (came_back) void read_tasks().catch(() => {}); // with their drive; the program told of their tasks before
  library.projectsRoot = overview.projectsRoot;
  library.projectsRootMissing = overview.projectsRootMissing ?? false;
  library.plannerEnabled = overview.plannerEnabled;
  if (library.projectsRootMissing) next_look = window.setTimeout(read_library, 5000); // its drive may be back
}

function list(entries: Entry[]) {
  const times = new Map(entries.map((entry) => [entry, entry.time]));
  entries.sort((one, other) => times.get(other)! - times.get(one)!);
  const is_same = entries.length === library.entries.length && entries.every((entry, at) => entry === library.entries[at]);
  if (!is_same) library.entries = entries;
}

const project_ids = ({ project, task }: Entry) => [project?.id, task?.project_id];

// To find many: there may be thousands. Where an id has two, the first.
function entries_by(ids: (entry: Entry) => (string | null | undefined)[]) {
  const found = new Map<string | null | undefined, Entry>();
  for (const entry of library.entries) for (const id of ids(entry)) if (id && !found.has(id)) found.set(id, entry);
  return found;
}

// Later the program tells of every change. There are many, so the list doesn't wait for them.
async function read_tasks() {
  const newest_first = await get_shared_tasks();
  const by_project = entries_by(project_ids);
  const by_name = entries_by((entry) => entry.names);
  const without_project: Entry[] = [];
  for (const task of newest_first) {
    const entry = by_project.get(task.project_id) ?? by_name.get(task.task_id);
    if (entry) entry.task ??= task;
    else if (!task.project_id) without_project.push(with_task(new Entry(), task));
    if (entry) count(entry);
  }
  list([...without_project, ...library.entries]);
}

function entry_of_task({ project_id, task_id }: Task) {
  const of_project = project_id ? library.entries.find((entry) => project_ids(entry).includes(project_id)) : undefined;
  return of_project ?? find_entry(task_id);
}

function with_task(entry: Entry, task: Task) {
  entry.task = task;
  entry.status = project_status[task.status];
  return entry;
}

// What the steps so far have brought.
function count(entry: Entry) {
  if (entry.status === 'running') entry.counts = counts_in(entry.task?.recent_events ?? [], entry.counts);
}

function take_update(task: Task) {
  const entry = entry_of_task(task);
  const before = entry?.task;
  const is_old = before?.task_id === task.task_id ? before.revision > task.revision : before && before.created_at > task.created_at;
  if (is_old) return;
  if (entry) with_task(entry, task);
  else if (!task.project_deleted) list([with_task(new Entry(), task), ...library.entries]);
  if (entry && before?.stage !== task.stage) count(entry);
  // What the overview knows has changed with it: names, sizes, whether the model is there.
  const changed = before?.status !== task.status || before.project_id !== task.project_id;
  if (changed || task.project_deleted) void read_library();
}

// A task that was just started is there before the program tells of it.
export async function follow_task(taskId: string) {
  take_update(await get_shared_task({ taskId }));
}

// Each change that is shown draws the whole window anew, and without a graphics card the generation lacks
// that time. How far it is changes many times a second, so that is shown less often.
const rest = 2000; // milliseconds
const counting = new Map<string, Task>();
let timer = 0;

function hear(task: Task) {
  const known = find_entry(task.task_id)?.task;
  const only_counts = known?.status === task.status && known.stage === task.stage && known.project_id === task.project_id;
  counting.delete(task.task_id);
  if (!only_counts || task.project_deleted) return take_update(task);
  counting.set(task.task_id, task);
  timer ||= window.setTimeout(() => {
    timer = 0;
    counting.forEach((latest) => take_update(latest));
    counting.clear();
  }, rest);
}

export function keep_library() {
  const stop = listen('task-update', ({ task }) => hear(task));
  void read_library().then(read_tasks).catch(() => {}); // the overview says what is wrong
  // Who comes back from the file manager may have put a model there, for instance from the trash.
  addEventListener('focus', read_library);
  return () => {
    stop();
    removeEventListener('focus', read_library);
  };
}
