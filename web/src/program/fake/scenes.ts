// Situations to look at, by the name in the address: /?fake=running.
import type { PipelineEvent, PipelineStage, RuntimeSnapshot, TaskError, TaskRecord } from '../records';
import { answers } from './answers';
import { model } from './model';
import { phone_link, send_captures } from './phone';
import { card, engine, id, named, project, task, world } from './world';

const unfinished = { finalPly: null, splatCount: null, fileSize: null, completedAt: null };

function event(sequence: number, stage: PipelineStage, message: string, more: Partial<PipelineEvent> = {}): PipelineEvent {
  return {
    sequence,
    timestamp: new Date(Date.now() - (20 - sequence) * 150_000).toISOString(),
    kind: 'stage',
    level: 'info',
    stage,
    engine: null,
    progress: sequence * 10,
    stageProgress: null,
    indeterminate: false,
    message,
    current: null,
    total: null,
    unit: null,
    elapsedMs: sequence * 150_000,
    ...more,
  } as PipelineEvent;
}

const events = [
  event(1, 'extractingFrames', 'FFmpeg 开始提取画面'),
  event(2, 'extractingFeatures', '正在提取画面信息', { current: 1, total: 402, unit: 'images' }),
  event(3, 'matching', '正在匹配图像'),
  event(4, 'reconstructing', '正在还原拍摄场景'),
  event(5, 'validatingReconstruction', '注册 396/402 张 · 三维点 88561', {
    kind: 'progress', current: 396, total: 402, unit: 'images',
  }),
  event(6, 'trainingSplats', '正在准备训练图片'),
];

function walk(status: 'running' | 'failed' | 'interrupted', more: Partial<TaskRecord>) {
  const made = project(500, 'Courtyard walk', { ...unfinished, status, createdAt: new Date().toISOString() });
  world.projects.unshift(made);
  world.tasks.unshift(task(made, { status, recent_events: events, ...more }));
}

function failed(error: Partial<TaskError>) {
  const whole: TaskError = {
    code: 'pipeline_failed',
    message: 'The generation step could not be completed. See the diagnostic details.',
    failed_stage: 'trainingSplats',
    engine: 'brush',
    exit_code: 1,
    classification: null,
    classification_is_heuristic: true,
    failure_id: '00000000-0000-4000-8000-000000007000',
    log_sources: ['brush'],
    facts: { names: error.classification ? [error.classification] : [] },
    ...error,
  };
  walk('failed', { stage: 'failed', error: whole });
}

export const scenes: Record<string, () => void> = {
  empty() {
    world.projects = [];
    world.tasks = [];
  },
  drive_away() {
    scenes.empty!();
    world.projectsRootMissing = true;
  },
  many() {
    world.projects = Array.from({ length: 500 }, (_, number) => project(number, `Model ${number + 1}`));
  },
  long_names() {
    for (const each of world.projects) each.name = each.name.padEnd(200, ' and whatever stands around it');
    world.chosen = [`/home/ann/${'courtyard-'.repeat(19)}walk.mp4`];
    scenes.running!();
    world.projects[0]!.name = 'W'.repeat(200);
  },
  running() {
    walk('running', {
      stage: 'trainingSplats', progress: 72, current: 6400, total: 15_000, unit: 'steps', elapsed_ms: 660_000, eta_seconds: 840,
      runtime: {
        phase: 'training',
        updatedAt: new Date().toISOString(),
        lastOutputAgeMs: 0,
        training: {
          iteration: 6400, total: 15_000, startIter: 0, lod: 0, stepsPerSecond: 10.2, remainingSeconds: 840,
          splatCount: 148_201, psnr: null, ssim: null,
        },
        device: 'GeForce 4070',
        backend: 'vulkan',
      } as RuntimeSnapshot,
    });
  },
  starting: () => walk('running', { stage: 'created', progress: 0, recent_events: [] }),
  stopping: () => walk('running', { status: 'cancelling', stage: 'matching', progress: 40 }),
  out_of_memory() {
    scenes.two_cards!();
    failed({ classification: 'brush_out_of_memory' });
  },
  too_few_fit: () => failed({ classification: 'mapper_source', failed_stage: 'reconstructing', engine: 'colmap' }),
  unconnected_addition() {
    failed({ classification: 'mapper_source', failed_stage: 'reconstructing', engine: 'colmap' });
    Object.assign(world.tasks[0]!, { task_kind: 'reshoot', source_project_id: id(0) });
    // The cameras have places, but not in the model that they were to join.
    const tell = answers.get_project_task_detail!;
    answers.get_project_task_detail = async (...asked) => ({ ...((await tell(...asked)) as object), stage: 'trainingSplats' });
  },
  // Somebody has said a lot before it failed.
  with_wishes() {
    scenes.two_cards!();
    failed({ classification: 'mapper_source', failed_stage: 'reconstructing', engine: 'colmap' });
    const source = { kind: 'imageFolder', path: '/home/ann/Pictures/detail-photos' };
    const answers = { projection: 'perspective', imageMatchingStrategy: 'sequential', confirmedImageOrder: true };
    const policy = { version: 7, autoRetryEnabled: false, frameSamplingRatio: null, frameSamplingFps: 1.5 };
    Object.assign(world.tasks[0]!, {
      quality: 'high',
      projects_root: '/media/ann/big',
      gpu_selection: { localDeviceId: 'radeon-780m', deviceKind: 'integratedGpu', selectionConfidence: 'uniqueModel' },
      generation_policy: policy,
      request_parameters: { inputs: { mode: 'materials', items: [{ id: 'a', source, identity: 'old', ...answers }] } },
    });
  },
  disk_full: () => failed({ code: 'IO_ERROR', message: '文件读写失败：No space left on device', failure_id: null }),
  // The card on which it has trained is the slower one of two, or was taken out.
  stopped_on_the_other_card() {
    scenes.two_cards!();
    walk('interrupted', { gpu_selection: { localDeviceId: 'radeon-780m', deviceKind: 'integratedGpu', selectionConfidence: 'uniqueModel' } });
  },
  lost_card() {
    walk('failed', {
      gpu_selection: { localDeviceId: 'gone', deviceKind: 'discreteGpu', selectionConfidence: 'uniqueModel' },
      error: { code: 'GPU_SELECTION_UNAVAILABLE', message: 'GPU_SELECTION_UNAVAILABLE' } as TaskError,
    });
  },
  ended_early() {
    walk('failed', { project_id: null, project_path: null });
    world.projects.shift();
  },
  not_begun() {
    walk('interrupted', { status: 'created', stage: null, run_id: null, source: 'mcp', recent_events: [] });
  },

  askew() {
    model.is_askew = true;
    world.projects[0]!.id = id(70); // the window remembers which models it has placed
  },
  // By an earlier version, which left it askew.
  askew_and_cropped() {
    model.is_askew = true;
    model.editing = { ...model.editing, crop: { kind: 'box', center: [0, 0, 0], size: [4, 40, 40], inverted: false } };
    world.projects[0]!.id = id(71);
  },
  damaged_edits() {
    model.refusals.prepare_gaussian_preview = named(
      'damaged_edits',
      'Gaussian 编辑数据已损坏或与源文件不兼容：Gaussian 编辑位图校验失败。可在预览中重置编辑状态后恢复。',
    );
  },
  damaged_model() {
    model.is_damaged = true;
  },
  moved_model() {
    Object.assign(world.projects[0]!, { modelFormat: 'ply' });
    model.refusals.prepare_gaussian_preview = model.refusals.restore_imported_model = named(
      'lost_import',
      '外部 Gaussian 源文件不可用或已发生变化，请重新定位文件',
    );
  },
  lost_copy() {
    model.refusals.prepare_gaussian_preview = named('lost_import', '完成记录与 final.ply 不一致，可以继续任务以修复结果');
  },
  no_file_manager() {
    answers.reveal_file = () => {
      throw named('no_file_manager', 'No application is registered');
    };
  },
  moved_captures() {
    world.reshoot_refusal = '外部进程执行失败：外部 COLMAP 项目缺少原始图片';
  },

  phone() {
    send_captures();
    phone_link.running = true;
  },
  phone_and_two_cards() {
    scenes.phone!();
    scenes.two_cards!();
  },
  phone_during_import() {
    scenes.phone!();
    answers.start_gui_inputs = () => {
      throw { code: 'TASK_BUSY', message: '已有 Gaussian 导入正在进行，请等待完成后再启动任务', task_id: null, run_id: null };
    };
  },
  no_port() {
    answers.phone_link_start = () => {
      throw 'No free network port between 47820 and 47829.';
    };
  },
  no_memory_for_cutout() {
    scenes.phone!();
    answers.phone_link_cutout = async () => {
      await new Promise((failed) => addEventListener('cutout-failed', failed));
      throw 'Not enough memory to remove the background.';
    };
  },
  no_network() {
    phone_link.running = true;
    phone_link.hosts = [];
  },

  no_card() {
    world.gpu.inventory = { devices: [card('llvmpipe', 0, { driver: 'cpu', totalMemoryMb: null })], recommendedDeviceId: null };
    world.gpu.usualCard.localDeviceId = 'llvmpipe';
    const reason = '内置 COLMAP 未检测到完整 CUDA 运行时，已使用 CPU';
    answers.check_colmap_acceleration = () => ({ backend: 'cpu', reasonCode: 'colmapCudaUnavailable', reason });
  },
  nothing_trains() {
    answers.get_gpu_settings = () => {
      throw named('no_card', 'No Brush-compatible hardware graphics device was detected');
    };
  },
  refused_card() {
    scenes.no_card!();
    world.gpu.inventory.refused = ['没有使用显卡 Radeon RX 580（Mesa 22.3.6）：它的计算结果与处理器不同。请更新显卡驱动。'];
  },
  card_and_processor() {
    world.gpu.inventory.devices.push(card('AMD Ryzen 7', 4, { deviceKind: 'integratedGpu', recommended: false, driver: 'cpu' }));
  },
  two_cards() {
    world.gpu.asksForCard = true;
    world.gpu.inventory.devices.push(card('Radeon 780M', 4, { deviceKind: 'integratedGpu', recommended: false }));
  },
  no_engine() {
    world.engines[2] = engine('colmap', { exists: false, canStart: false, detail: '未找到 /usr/lib/torvane/engines/colmap' });
  },
  no_trainer() {
    const detail = '未找到 /usr/lib/torvane/engines/brush';
    world.engines[3] = engine('brush', { exists: false, canStart: false, detail });
    answers.get_gpu_settings = () => {
      throw named('missing_engine', detail);
    };
  },
  bad_captures() {
    const names = ['courtyard-walk.mp4', 'broken.mp4', 'mixed-sizes', 'notes.txt', 'few-photos', 'insta.mp4'];
    world.chosen = names.map((name) => `/home/ann/${name}`);
  },
  // Each answer tells how things were when it was asked for, and arrives when the test says so.
  slow_list() {
    scenes.running!();
    const read = answers.get_project_overview!;
    answers.get_project_overview = async (...asked) => {
      const answer = structuredClone(await read(...asked));
      await new Promise((arrived) => addEventListener('list-arrived', arrived, { once: true }));
      return answer;
    };
  },
  // The window before this one has only just been closed.
  list_refused_once() {
    const read = answers.get_project_overview!;
    answers.get_project_overview = () => {
      answers.get_project_overview = read;
      throw 'Task records are already in use';
    };
  },
  // Nobody has asked for a card each time, and the usual one was just taken out.
  card_taken_out() {
    scenes.two_cards!();
    world.gpu.asksForCard = false;
    const start = answers.start_gui_inputs!;
    answers.start_gui_inputs = () => {
      answers.start_gui_inputs = start;
      throw { code: 'GPU_SELECTION_UNAVAILABLE', message: 'GPU_SELECTION_UNAVAILABLE', task_id: null, run_id: null };
    };
  },
  changed_files() {
    const start = answers.start_gui_inputs!;
    answers.start_gui_inputs = () => {
      answers.start_gui_inputs = start;
      throw { code: 'INPUT_CHANGED', message: 'INPUT_CHANGED: 素材文件已发生变化，请重新分析后再生成', task_id: null, run_id: null };
    };
  },
  read_only_folder: () => void (world.chosen = ['/media/read-only']),
  no_addresses() {
    world.program.checksForUpdates = false;
    world.telemetry.deliveryStatus = 'notConfigured';
  },
  damaged_statistics() {
    world.telemetry.settingsError = '无法解析引擎输出：EOF while parsing a value at line 1 column 0';
    answers.set_telemetry_consent = () => ({ ...world.telemetry });
  },
  cannot_go_on() {
    walk('interrupted', {});
    answers.resume_gui_task = () => {
      throw named('damaged_document', { code: 'INVALID_DATA', message: 'x', details: { pipelineError: { failureId: id(8100) } } });
    };
  },
  slow_report() {
    scenes.out_of_memory!();
    const prepare = answers.prepare_error_report!;
    answers.prepare_error_report = async (...asked) => {
      await new Promise((ready) => addEventListener('report-ready', ready));
      return prepare(...asked);
    };
    const send = answers.send_error_report!;
    answers.send_error_report = () => {
      answers.send_error_report = send;
      throw 'No connection';
    };
  },
  update() {
    world.update = {
      ...world.update,
      status: 'updateAvailable',
      release: {
        version: '0.9.2',
        publishedAt: '2026-12-20T08:00:00Z',
        notes: { 'zh-CN': '训练更快。', en: 'Training is faster.' },
        downloads: { website: 'https://example.com/download', quark: null, quarkCode: null },
      },
    };
  },
};
