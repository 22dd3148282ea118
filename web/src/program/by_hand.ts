// Written by hand until the program writes records.ts and commands.ts itself: the same names, to be
// taken from there one after another. Nothing but types and one function a command belongs here.
import { call } from './call';

export type TaskStatus =
  | 'created' | 'starting' | 'running' | 'cancelling' | 'completed' | 'failed' | 'cancelled' | 'interrupted';
export type PipelineStage =
  | 'created' | 'probingVideo' | 'planningFrames' | 'extractingFrames' | 'extractingFeatures' | 'matching'
  | 'reconstructing' | 'validatingReconstruction' | 'trainingSplats' | 'exporting' | 'completed' | 'failed'
  | 'cancelled';
export type PipelineEngine = 'system' | 'ffmpeg' | 'colmap' | 'brush';
export type Quality = 'fast' | 'balanced' | 'high';
export type ProjectInputType = 'video' | 'images';
export type VideoProjection = 'auto' | 'perspective' | 'equirectangular';
export type ImageMatchingStrategy = 'sequential' | 'exhaustive';
export type CameraRelation = 'same' | 'different' | 'unsure';
export type ProjectSummaryStatus = 'running' | 'completed' | 'failed' | 'cancelled' | 'interrupted';
export type GaussianFileFormat = 'ply' | 'compressedPly' | 'sog' | 'spz' | 'splat' | 'ksplat';
export type ModelCondition = 'good' | 'appearance' | 'geometry' | 'unsure';

export interface ProjectSummary {
  id: string;
  workspaceTaskId: string | null;
  taskKind: string;
  name: string;
  status: ProjectSummaryStatus;
  projectPath: string;
  finalPly: string | null;
  fileSize: number | null;
  splatCount: number | null;
  createdAt: string;
  completedAt: string | null;
  durationMs: number | null;
  quality: Quality | null;
  sourceName: string;
  modelFormat: GaussianFileFormat | null;
  sourceAvailable: boolean | null;
  reshootEligible: boolean | null;
  reshootReason: string | null;
  registeredRatio: number | null;
  points3d: number | null;
  failureMessage: string | null;
}

export interface ProjectOverview {
  projectsRoot: string;
  plannerEnabled: boolean;
  projects: ProjectSummary[];
}

export interface GenerationPolicy {
  version?: number;
  autoRetryEnabled?: boolean;
  frameSamplingRatio?: number | null;
  frameSamplingFps?: number | null;
}

export interface GpuSelection {
  localDeviceId: string;
  deviceKind: 'discreteGpu' | 'integratedGpu';
  selectionConfidence: 'pciIdentity' | 'uniqueModel' | 'ordered';
}

export interface TrainerGpuDevice extends GpuSelection {
  name: string;
  vendor: string;
  adapterIndex: number;
  totalMemoryMb: number | null;
  driver: string | null;
  colmapCompatible: boolean;
  colmapGpuIndex: number | null;
  recommended: boolean;
  duplicateModel: boolean;
}

export interface HardwareSettings {
  defaultGpu?: GpuSelection | null;
  askOnMultipleGpus?: boolean;
}

export interface GpuSettings {
  settings: HardwareSettings;
  inventory: { devices: TrainerGpuDevice[]; recommendedDeviceId: string | null };
}

export interface McpSettings {
  enabled: boolean;
  port: number;
  inputRoots: string[];
}

export interface AppSettings {
  mcp: McpSettings;
  schemaVersion: number;
  projectsRoot: string;
  plannerEnabled: boolean;
  hardware: HardwareSettings;
}

export interface TrainingRuntime {
  iteration: number | null;
  total: number | null;
  startIter: number;
  lod: number;
  stepsPerSecond: number | null;
  remainingSeconds: number | null;
  splatCount: number | null;
  psnr: number | null;
  ssim: number | null;
}

export interface RuntimeSnapshot {
  phase: string;
  updatedAt: string;
  lastOutputAgeMs: number;
  training: TrainingRuntime | null;
  device: string | null;
  backend: string | null;
}

export interface PipelineEvent {
  sequence: number;
  timestamp: string;
  kind: 'stage' | 'progress' | 'log' | 'heartbeat' | 'capability' | 'runtime';
  level: 'info' | 'warning' | 'error';
  stage: PipelineStage;
  substage?: string;
  engine: PipelineEngine | null;
  progress: number | null;
  stageProgress: number | null;
  indeterminate: boolean;
  message: string;
  current: number | null;
  total: number | null;
  unit: string | null;
  elapsedMs: number;
}

export interface TaskError {
  code: string;
  message: string;
  failed_stage: PipelineStage | null;
  engine: PipelineEngine | null;
  exit_code: number | null;
  classification: string | null;
  classification_is_heuristic: boolean;
  failure_id: string | null;
  log_sources: string[];
}

// What a task's record and "task-update" have in common.
export interface TaskRecord {
  task_id: string;
  run_id: string | null;
  project_id: string | null;
  project_path: string | null;
  project_deleted: boolean;
  input_path: string;
  input_type: ProjectInputType;
  quality: Quality;
  source: string | null;
  task_kind: string;
  source_project_id: string | null;
  status: TaskStatus;
  stage: PipelineStage | null;
  substage: string | null;
  revision: number;
  sequence: number;
  created_at: string;
  updated_at: string;
  elapsed_ms: number;
  runtime: RuntimeSnapshot | null;
  progress: number | null;
  estimated_progress: number | null;
  current: number | null;
  total: number | null;
  unit: string | null;
  eta_seconds: number | null;
  error: TaskError | null;
  result: unknown;
  recent_events: PipelineEvent[];
}

export interface TaskEventsPage {
  task: TaskRecord;
  events: PipelineEvent[];
  dropped_event_count: number;
}

export interface AppRuntimeStatus {
  pipelineRunning: boolean;
  pipelineProjectId: string | null;
  pipelineWorkspaceTaskId: string | null;
  pipelineRunElapsedMs: number;
  pipelineElapsedOffsetMs: number;
  previewProjectId: string | null;
  taskAcceleration: unknown;
}

export const get_project_overview = () => call<ProjectOverview>('get_project_overview');
export const get_shared_tasks = () => call<TaskRecord[]>('get_shared_tasks');
export const get_shared_task = (args: { taskId: string }) => call<TaskRecord>('get_shared_task', args);
export const get_app_runtime_status = () => call<AppRuntimeStatus>('get_app_runtime_status');
export const release_gaussian_preview = (args: { projectId: string }) =>
  call<null>('release_gaussian_preview', args);

export interface Events {
  'task-update': TaskEventsPage;
  'files-dropped': { paths: string[] };
}

// Calls `heard` with each such event until the returned function is called.
export function listen<Name extends keyof Events>(name: Name, heard: (payload: Events[Name]) => void): () => void {
  const listener = (event: Event) => heard((event as CustomEvent<Events[Name]>).detail);
  addEventListener(name, listener);
  return () => removeEventListener(name, listener);
}
