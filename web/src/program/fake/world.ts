// The stand-in's memory: a few models like those that people make.
import type {
  AppSettings,
  EngineCheck,
  FailureName,
  GpuSettings,
  PipelineResult,
  ProgramInfo,
  ProjectSummary,
  TaskRecord,
  TelemetryStatus,
  TrainerGpuDevice,
  UpdateCheckReply,
} from '../records';

const day = 86_400_000;
const ago = (days: number) => new Date(Date.now() - days * day).toISOString();

// Ids as the program has them, the same at each start.
export function id(number: number) {
  return `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
}

// Thrown as a refusal that is known by a name.
export interface Named {
  refused: unknown;
  names: FailureName[];
}
export const named = (name: FailureName, refused: unknown): Named => ({ refused, names: [name] });

export function project(number: number, name: string, more: Partial<ProjectSummary> = {}): ProjectSummary {
  return {
    id: id(number),
    workspaceTaskId: id(number + 1000),
    taskKind: 'generation',
    name,
    status: 'completed',
    projectPath: `/home/ann/Documents/Torvane/${name}`,
    finalPly: `/home/ann/Documents/Torvane/${name}/final.ply`,
    fileSize: 67_000_000,
    splatCount: 282_409,
    createdAt: ago(number),
    completedAt: ago(number),
    durationMs: 2_100_000,
    quality: 'balanced',
    sourceName: `${name}.mp4`,
    modelFormat: 'ply',
    sourceAvailable: true,
    reshootEligible: null, // only known of imported models; others are looked at when captures are added
    reshootReason: null,
    registeredRatio: 0.97,
    points3d: 41_204,
    failureMessage: null,
    ...more,
  };
}

export function task(of: ProjectSummary, more: Partial<TaskRecord> = {}): TaskRecord {
  return {
    task_id: of.workspaceTaskId!,
    run_id: id(9000),
    project_id: of.id,
    project_path: of.projectPath,
    project_deleted: false,
    input_path: `/home/ann/Videos/${of.sourceName}`,
    input_type: 'video',
    quality: 'balanced',
    source: 'gui',
    task_kind: 'generation',
    source_project_id: null,
    status: 'completed',
    stage: 'completed',
    substage: null,
    revision: 1,
    sequence: 1,
    created_at: of.createdAt,
    updated_at: of.createdAt,
    elapsed_ms: 0,
    runtime: null,
    progress: 100,
    estimated_progress: 100,
    current: null,
    total: null,
    unit: null,
    eta_seconds: null,
    error: null,
    result: null,
    recent_events: [],
    ...more,
  } as TaskRecord;
}

const harbour = project(4, 'Harbour, 360°', {
  status: 'interrupted',
  finalPly: null,
  splatCount: null,
  fileSize: null,
  completedAt: null,
});

const lime = project(3, 'Old lime tree', { splatCount: 1_204_887, fileSize: 285_000_000, registeredRatio: 0.52 });
const found = {
  registeredImages: 104,
  inputImages: 200,
  warning: '部分素材未能参与生成：meadow.mp4。本次仅使用已连接到同一场景的素材。',
} as PipelineResult;

export function card(name: string, gigabytes: number, more: Partial<TrainerGpuDevice> = {}): TrainerGpuDevice {
  return {
    localDeviceId: name.toLowerCase().replaceAll(' ', '-'),
    name,
    vendor: 'nvidia',
    deviceKind: 'discreteGpu',
    adapterIndex: 0,
    totalMemoryMb: gigabytes * 1024,
    driver: '580.65',
    colmapCompatible: true,
    colmapGpuIndex: 0,
    recommended: true,
    selectionConfidence: 'pciIdentity',
    duplicateModel: false,
    ...more,
  };
}

export function engine(kind: EngineCheck['kind'], more: Partial<EngineCheck> = {}): EngineCheck {
  const path = `/usr/lib/torvane/engines/${kind}`;
  return { kind, path, exists: true, canStart: true, version: '8.1', cpuOnly: null, acceleration: null, detail: '', ...more };
}

// As the program does: the page hears of a change, and of nothing else.
export function tell(changed: TaskRecord) {
  ++changed.revision;
  const detail = { task: structuredClone(changed), events: [], dropped_event_count: 0 };
  dispatchEvent(new CustomEvent('task-update', { detail }));
  return changed;
}

export const world = {
  coming: '', // the name of the model that is being imported
  reshoot_refusal: null as string | null, // why captures can't be added
  projectsRootMissing: false,
  holds_work: false, // exports and backgrounds that are removed get no further, as on a slow machine
  // What the user picks in the system's dialogs.
  chosen: ['/home/ann/Videos/courtyard-walk.mp4', '/home/ann/Pictures/detail-photos'],
  gpu: {
    settings: { askOnMultipleGpus: true },
    inventory: { devices: [card('GeForce 4070', 12)], recommendedDeviceId: 'geforce-4070' },
    usualCard: { localDeviceId: 'geforce-4070', deviceKind: 'discreteGpu', selectionConfidence: 'pciIdentity' },
    asksForCard: false,
  } as GpuSettings,
  engines: (['ffmpeg', 'ffprobe', 'colmap', 'brush'] as const).map((kind) => engine(kind)),
  projects: [
    project(0, 'Garden pavilion'),
    project(1, 'Blue vase', { splatCount: 96_120, fileSize: 23_000_000 }),
    lime,
    harbour,
    project(12, 'Stone path', { splatCount: 640_301, fileSize: 151_000_000 }),
  ],
  tasks: [task(harbour, { status: 'interrupted', stage: 'matching', progress: 38 }), task(lime, { result: found })],
  log: Array.from({ length: 40 }, (_, at) => `[12:${String(at + 10)}:07] iteration ${at * 160}, 148,201 splats, 21.4 steps/s`).join('\n'),
  program: { version: '0.9.1', checksForUpdates: true } as ProgramInfo,
  telemetry: { analyticsEnabled: false, consentDecided: true, deliveryStatus: 'configured' } as TelemetryStatus,
  update: {
    currentVersion: '0.9.1',
    status: 'upToDate',
    release: null,
    checkedAt: ago(0),
    fromCache: false,
  } as UpdateCheckReply,
  settings: {
    mcp: { enabled: false, port: 39877, inputRoots: [] },
    schemaVersion: 3,
    projectsRoot: '/home/ann/Documents/Torvane',
    plannerEnabled: true,
    hardware: { askOnMultipleGpus: true },
  } as AppSettings,
};
