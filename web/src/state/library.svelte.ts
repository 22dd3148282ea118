// All models and generations, newest first: what the program's overview says, kept up to date by what
// its tasks tell. Screens read it and keep no copies.
import { counts_in, type Counts } from './counts';
import { failure_of, type Failure } from '../program/failures';
import {
  estimate_project_runtime,
  get_project_overview,
  get_shared_tasks,
  listen,
  type ProjectSummary,
  type ProjectSummaryStatus,
  type TaskRecord,
  type TaskStatus,
} from '../program/by_hand';

export class Entry {
  // One of them is always there. A task has no project in its first moments.
  project = $state.raw<ProjectSummary | null>(null);
  task = $state.raw<TaskRecord | null>(null);
  status = $state<ProjectSummaryStatus>('interrupted');
  // When the generation is expected to end, in the clock's milliseconds.
  ends_at = $state<number | null>(null);
  counts = $state.raw<Counts>({});

  get id() {
    return this.project?.id ?? this.task!.task_id;
  }
  get name() {
    return this.project?.name ?? file_name(this.task!.input_path);
  }
}

export const library = $state({
  entries: [] as Entry[],
  projectsRoot: '',
  plannerEnabled: true,
  // Until the first answer; later the list stays as it is while it is read again.
  loading: true,
  failure: null as Failure | null,
});

export function find_entry(id: string) {
  return library.entries.find((entry) => entry.project?.id === id || entry.task?.task_id === id);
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

// Those who call while it is being read get what is read afterwards.
export function read_library(): Promise<void> {
  read_again = true;
  reading ??= (async () => {
    while (read_again) {
      read_again = false;
      try {
        await read_once();
        library.failure = null;
      } catch (refusal) {
        library.failure = failure_of(refusal);
      }
      library.loading = false;
    }
    reading = null;
  })();
  return reading;
}

async function read_once() {
  const [overview, tasks] = await Promise.all([get_project_overview(), get_shared_tasks()]);
  const entries = overview.projects.map((project) => {
    const entry = find_entry(project.id) ?? new Entry();
    entry.project = project;
    entry.status = project.status;
    const task = tasks.find((each) => each.project_id === project.id);
    if (task && task.revision >= (entry.task?.revision ?? 0)) entry.task = task;
    if (entry.ends_at === null) void look_ahead(entry);
    return entry;
  });
  const alone = tasks.filter((task) => !task.project_id && !task.project_deleted && waits_or_runs(task));
  library.entries = [...alone.map((task) => with_task(find_entry(task.task_id) ?? new Entry(), task)), ...entries];
  library.projectsRoot = overview.projectsRoot;
  library.plannerEnabled = overview.plannerEnabled;
}

function waits_or_runs(task: TaskRecord) {
  return task.status === 'created' || project_status[task.status] === 'running';
}

function with_task(entry: Entry, task: TaskRecord) {
  entry.task = task;
  entry.status = project_status[task.status];
  return entry;
}

// When a step begins: what is left, and what the steps before it have brought.
async function look_ahead(entry: Entry) {
  const projectId = entry.project?.id ?? entry.task?.project_id;
  if (!projectId || entry.status !== 'running') return;
  entry.counts = counts_in(entry.task?.recent_events ?? [], entry.counts);
  const estimate = await estimate_project_runtime({ projectId }).catch(() => null);
  entry.ends_at = estimate && Date.now() + estimate.estimatedMs;
}

function take_update(task: TaskRecord) {
  const entry =
    find_entry(task.task_id) ?? library.entries.find(({ project }) => project && project.id === task.project_id);
  const before = entry?.task?.task_id === task.task_id ? entry.task : null;
  if (before && task.revision < before.revision) return;
  if (entry) with_task(entry, task);
  else if (!task.project_deleted) library.entries = [with_task(new Entry(), task), ...library.entries];
  if (entry && before?.stage !== task.stage) void look_ahead(entry);
  // What the overview knows has changed with it: names, sizes, whether the model is there.
  if (before?.status !== task.status || before.project_id !== task.project_id) void read_library();
}

export function keep_library() {
  const stop = listen('task-update', ({ task }) => take_update(task));
  void read_library();
  return stop;
}
