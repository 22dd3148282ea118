// What the stand-in answers. A refusal is thrown as the value that the page gets.
import type {
  AppRuntimeStatus,
  CaptureInputs,
  GenerationPolicy,
  HardwareSettings,
  CaptureFiles,
  LogRequest,
  McpSettings,
  McpStatus,
  ProjectSummary,
  Quality,
  ReshootOptions,
  TaskRecord,
  TaskStartReply,
} from '../records';
import { project_status } from '../../state/library.svelte';
import { analyse, classify, estimate } from './captures';
import { explain, translate } from './explanations';
import { model, model_answers } from './model';
import { phone_answers } from './phone';
import { questions_about } from './questions';
import { transfer } from './transfer';
import { id, named, project, task, tell, world } from './world';

type Answer = (args: never, headers: Headers) => unknown;
interface Request {
  inputs: CaptureInputs;
  quality: Quality;
  generationPolicy?: GenerationPolicy;
  isAdded?: boolean;
  reshootOptions?: ReshootOptions;
}

const identity_of_model = () => `model at revision ${model.editing.revision}`;

export const answers: Record<string, Answer> = {
  ...model_answers,
  ...phone_answers,
  ...transfer,
  get_project_overview: () => ({
    projectsRoot: world.settings.projectsRoot,
    plannerEnabled: world.settings.plannerEnabled,
    projects: world.projects.map(with_status),
    projectsRootMissing: world.projectsRootMissing,
  }),
  get_shared_tasks: () => world.tasks,
  get_app_runtime_status: (): AppRuntimeStatus => ({
    pipelineRunning: world.tasks.some(({ status }) => status === 'running'),
    pipelineProjectId: null,
    pipelineWorkspaceTaskId: null,
    pipelineRunElapsedMs: 0,
    pipelineElapsedOffsetMs: 0,
    previewProjectId: null,
    taskAcceleration: null,
  }),

  choose_paths: () => world.chosen,
  classify_generation_paths: ({ paths }: { paths: string[] }) => ({ kind: 'materials', items: classify(paths) }),
  classify_material_paths: ({ paths }: { paths: string[] }) => classify(paths),
  async inspect_material_inputs({ inputs, quality, generationPolicy, isAdded = false }: Request) {
    const found = await Promise.all(
      inputs.items.map(async (item) => [item.id, await analyse(item, quality, generationPolicy)] as const),
    );
    return {
      materials: found.filter(([, each]) => typeof each === 'object').map(([, each]) => each),
      colmap: null,
      errors: Object.fromEntries(found.filter(([, each]) => typeof each === 'string')),
      questions: Object.fromEntries(inputs.items.map(({ id, source }) => [id, questions_about(source, isAdded)])),
      titles: Object.fromEntries(inputs.items.flatMap(({ id, source }) => titles_of(source).map((title) => [id, title]))),
    };
  },
  estimate_material_inputs: ({ quality }: Request) => estimate(quality),
  detect_material_gps: ({ identity }: { identity: string }) => identity.includes('detail'),
  start_gui_inputs({ inputs, quality, reshootOptions }: Request): TaskStartReply {
    if (reshootOptions && reshootOptions.sourceIdentity !== identity_of_model())
      throw named('changed_source_project', { code: 'SOURCE_CHANGED', message: '原项目已发生变化' });
    const source = inputs.items[0]!.source;
    const name = ('path' in source ? source.path : source.paths[0]!).split('/').at(-1)!.replace(/\.\w+$/, '');
    const made: ProjectSummary = project(0, name, {
      id: id(600),
      workspaceTaskId: id(1600),
      status: 'running',
      quality,
      finalPly: null,
      splatCount: null,
    });
    const started = task(made, { status: 'running', stage: 'created', progress: 0 });
    world.projects.unshift(made);
    world.tasks.unshift(started);
    return { accepted: true, task_id: started.task_id, run_id: started.run_id, status: 'starting', revision: 2 };
  },
  inspect_reshoot_source: ({ projectId }: { projectId: string }) => ({
    sourceIdentity: identity_of_model(),
    projection: 'perspective',
    projectId,
    projectName: world.projects.find((each) => each.id === projectId)?.name,
    quality: 'balanced',
    eligible: !world.reshoot_refusal,
    reason: world.reshoot_refusal,
  }),
  probe_reshoot_input: () => ({
    compatible: true,
    incompatibilityReason: null,
    estimatedFrames: 120,
    estimate: estimate('balanced'),
  }),

  get_gpu_settings: () => world.gpu,
  set_gpu_settings({ hardware }: { hardware: HardwareSettings }) {
    const usualCard = hardware.defaultGpu ?? world.gpu.usualCard;
    return Object.assign(world.gpu, { settings: hardware, usualCard, asksForCard: hardware.askOnMultipleGpus });
  },
  check_engines: () => world.engines,
  check_colmap_acceleration: () => ({
    backend: 'gpu',
    detectionState: 'ready',
    reasonCode: 'gpuReady',
    reason: '已启用 GeForce 4070（驱动 580.65，Compute Capability 8.9）',
  }),

  set_projects_root({ projectsRoot }: { projectsRoot: string }) {
    if (projectsRoot.includes('read-only')) throw `外部进程执行失败：项目根目录不可写：${projectsRoot}（Read-only file system）`;
    world.projectsRootMissing = false;
    return Object.assign(world.settings, { projectsRoot });
  },
  set_planner_enabled: ({ enabled }: { enabled: boolean }) =>
    Object.assign(world.settings, { plannerEnabled: enabled }),
  get_mcp_settings: () => agents(),
  async set_mcp_settings({ settings }: { settings: McpSettings }) {
    await new Promise((done) => setTimeout(done, 200));
    if (settings.port < 1024) throw { code: 'INVALID_PORT', message: '端口无效', task_id: null, run_id: null };
    world.settings.mcp = settings;
    return agents();
  },
  initialize_telemetry: () => world.telemetry,
  set_telemetry_consent: ({ enabled }: { enabled: boolean }) =>
    Object.assign(world.telemetry, { analyticsEnabled: enabled }),
  get_program_info: () => world.program,
  check_app_update: () => world.update,

  get_shared_task: ({ taskId }: { taskId: string }) => find_task(taskId),
  get_project_task_detail({ projectId }: { projectId: string }) {
    const summary = world.projects.find((each) => each.id === projectId)!;
    const task = world.tasks.find((each) => each.project_id === projectId);
    const stage = task?.error?.failed_stage ?? task?.stage ?? null;
    return { project: summary, stage, progress: task?.progress ?? null, logs: [], activityEvents: task?.recent_events };
  },
  estimate_project_runtime: () => ({ ...estimate('balanced'), estimatedMs: 1_200_000 }),
  read_shared_task_logs: ({ request }: { request: LogRequest }) => ({
    task_id: request.task_id,
    run_id: request.run_id,
    entries: {
      '': [{ source: 'activity-1', text: 'Training\nTraining\n', partial_line: false }],
      second: [{ source: 'brush', text: world.log, partial_line: false }],
    }[request.cursor ?? ''] ?? [],
    next_cursor: request.cursor ? 'end' : 'second',
    has_more: !request.cursor,
    truncated: false,
    cursor_reset: false,
    available_sources: ['brush'],
  }),
  cancel_shared_task: ({ taskId }: { taskId: string }) => tell(Object.assign(find_task(taskId), { status: 'cancelling' })),
  start_gui_task: ({ taskId }: { taskId: string }) => run(find_task(taskId)),
  resume_gui_task: ({ projectId }: { projectId: string }) =>
    run(world.tasks.find((each) => each.project_id === projectId)!),
  delete_project({ projectId }: { projectId: string }) {
    world.projects = world.projects.filter((each) => each.id !== projectId);
    const its_task = world.tasks.find((each) => each.project_id === projectId);
    if (its_task) tell(Object.assign(its_task, { project_deleted: true }));
    world.tasks = world.tasks.filter((each) => each.project_id !== projectId);
  },
  delete_shared_task({ taskId }: { taskId: string }) {
    tell(Object.assign(find_task(taskId), { project_deleted: true }));
    world.tasks = world.tasks.filter((each) => each.task_id !== taskId);
  },
  open_project_location: () => null,
  reveal_file: () => null,
  offers_error_report: () => world.telemetry.deliveryStatus === 'configured',
  prepare_error_report: ({ failureId }: { failureId: string }) => ({
    draftId: id(8000),
    report: {
      schemaVersion: 1,
      reportId: failureId,
      timestamp: '2027-01-02T10:11:12Z',
      appVersion: '0.9.1',
      stage: 'trainingSplats',
      engine: 'brush',
      errorCode: 'brush_out_of_memory',
      reason: 'The graphics device ran out of memory.',
      detail: 'allocation of 1.2 GiB failed',
      logTail: world.log,
      logsTruncated: false,
      environment: {
        system: { name: 'debian', version: '12', arch: 'x86_64' },
        gpus: [{ name: 'GeForce 4070', driverVersion: '580.65', totalMemoryMb: 12282, computeCapability: '8.9' }],
        actualDevice: 'GeForce 4070',
      },
    },
  }),
  send_error_report: () => ({ reportId: id(8001), accepted: true }),
  explain_failure: explain,
  translate_texts: translate,
};

// Only of captures that a phone has sent.
function titles_of(source: CaptureFiles) {
  const path = 'path' in source ? source.path : source.paths[0]!;
  return path.startsWith('/home/ann/Teapot/') ? ['Teapot'] : [];
}

// A project is as its newest task.
function with_status(summary: ProjectSummary): ProjectSummary {
  const newest = world.tasks.find((each) => each.project_id === summary.id);
  return newest ? { ...summary, status: project_status[newest.status] } : summary;
}

function find_task(taskId: string) {
  const found = world.tasks.find((each) => each.task_id === taskId);
  if (!found) throw { code: 'TASK_NOT_FOUND', message: '任务不存在', task_id: null, run_id: null };
  return found;
}

function run(task: TaskRecord): TaskStartReply {
  const afresh = { stage: 'created', progress: 0, current: null, total: null, recent_events: [] } as const;
  tell(Object.assign(task, { status: 'running', error: null, ...afresh }));
  return { accepted: true, task_id: task.task_id, run_id: task.run_id, status: 'starting', revision: task.revision };
}

function agents(): McpStatus {
  const settings = world.settings.mcp;
  const address = settings.enabled ? `http://127.0.0.1:${settings.port}/mcp` : null;
  const defaultInputRoot = '/home/ann/Documents/Torvane/Inputs';
  return { settings, listening: settings.enabled, address, defaultInputRoot, error: null };
}

