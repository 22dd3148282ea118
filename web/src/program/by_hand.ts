// Written by hand until the program writes records.ts and commands.ts itself: the same names, to be
// taken from there one after another. Nothing but types and one function a command belongs here.
import type { Crop } from '../model/crop';
import type { PhotoView } from '../model/start';
import type { View } from '../model/camera';
import { call, call_raw } from './call';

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
  request_parameters?: unknown; // not in "task-update"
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

export type InputSource =
  | { kind: 'video' | 'imageFolder'; path: string }
  | { kind: 'images'; paths: string[] };

export interface MaterialInput {
  id: string;
  source: InputSource;
  identity?: string | null;
  projection?: VideoProjection;
  imageMatchingStrategy?: ImageMatchingStrategy;
  cameraRelation?: CameraRelation | null;
  confirmedSmallImages?: boolean;
  confirmedImageOrder?: boolean;
  frameRemovalFps?: number | null;
}

export type GenerationInputs = { mode: 'materials'; items: MaterialInput[] };

export interface VideoInfo {
  duration: number;
  width: number;
  height: number;
  fps: number;
  totalFrames: number;
  codec: string;
  rotation: number;
}

export interface ImageSequenceInfo {
  imageCount: number;
  width: number;
  height: number;
  hasAlpha: boolean;
  requiresLargeSequenceConfirmation: boolean;
}

export interface ProjectionDetection {
  sourceIdentity: string;
  unsupported: boolean;
  confirmedErp: boolean;
  requiresChoice: boolean;
  supportedErp: boolean;
  reason: string;
  previewJpeg: number[];
}

export interface FramePlan {
  retentionRatio: number;
  samplingFps: number;
  estimatedFrames: number;
}

export interface MaterialAnalysis {
  id: string;
  identity: string;
  video: VideoInfo | null;
  imageSequence: ImageSequenceInfo | null;
  dimensions: [number, number][];
  projectionDetection: ProjectionDetection;
  plan: FramePlan | null;
}

export interface RuntimeEstimate {
  estimatedMs: number;
  lowerBoundMs: number;
  upperBoundMs: number;
  confidence: 'low' | 'medium' | 'high';
  sampleCount: number;
  basis: string;
}

export interface ReshootOptions {
  condition: ModelCondition;
  cameraRelation?: CameraRelation | null;
  allowFallback: boolean;
  sourceIdentity: string;
  inputIdentity: string;
  projection: VideoProjection;
  imageMatchingStrategy?: ImageMatchingStrategy;
}

export interface ReshootSourceInspection {
  sourceIdentity: string;
  projection: VideoProjection;
  projectId: string;
  projectName: string;
  quality: Quality;
  eligible: boolean;
  reason: string | null;
}

export interface ReshootInputProbe {
  compatible: boolean;
  incompatibilityReason: string | null;
  estimatedFrames: number;
  estimate: RuntimeEstimate;
}

export interface TaskStartReply {
  accepted: boolean;
  task_id: string;
  run_id: string | null;
  status: TaskStatus;
  revision: number;
}

export interface ColmapAccelerationStatus {
  backend: 'cpu' | 'gpu';
  detectionState: 'ready' | 'temporarilyUnavailable' | 'unavailable';
  reasonCode: string;
  reason: string;
}

export interface EngineCheck {
  kind: 'ffmpeg' | 'ffprobe' | 'colmap' | 'brush';
  path: string;
  exists: boolean;
  canStart: boolean;
  version: string | null;
  cpuOnly: boolean | null;
  detail: string;
}

export interface ProjectTaskDetail {
  project: ProjectSummary;
  inputType: ProjectInputType | null;
  sourcePath: string;
  estimatedFrames: number | null;
  stage: PipelineStage | null;
  progress: number | null;
  inputImages: number | null;
  registeredImages: number | null;
  automaticallyRetried: boolean;
  logs: { source: string; message: string }[];
  activityEvents?: PipelineEvent[];
  logsUnavailable?: boolean;
}

export interface LogRequest {
  task_id: string;
  run_id?: string;
  sources?: string[];
  cursor?: string;
  tail_lines?: number;
  max_bytes?: number;
}

export interface LogPage {
  task_id: string;
  run_id: string | null;
  entries: { source: string; text: string; partial_line: boolean }[];
  next_cursor: string | null;
  has_more: boolean;
  truncated: boolean;
  cursor_reset: boolean;
  available_sources: string[];
}

export interface ErrorReport {
  reportId: string;
  timestamp: string;
  appVersion: string;
  stage: PipelineStage | null;
  engine: PipelineEngine | null;
  errorCode: string;
  reason: string;
  detail: string;
  logTail: string;
  logsTruncated: boolean;
  environment: unknown;
}

export interface McpStatus {
  settings: McpSettings;
  listening: boolean;
  address: string | null;
  defaultInputRoot: string | null;
  error: string | null;
}

export interface TelemetryStatus {
  analyticsEnabled: boolean;
  consentDecided: boolean;
  deliveryStatus: 'notConfigured' | 'configured' | 'debug';
  settingsError?: string;
}

export interface UpdateCheckReply {
  currentVersion: string;
  status: 'updateAvailable' | 'upToDate' | 'platformUnavailable';
  release: {
    version: string;
    publishedAt: string;
    notes: { 'zh-CN': string; en: string };
    downloads: { website: string; quark: string | null; quarkCode: string | null };
  } | null;
  checkedAt: string;
  fromCache: boolean;
}

export const get_project_overview = () => call<ProjectOverview>('get_project_overview');
export const get_shared_tasks = () => call<TaskRecord[]>('get_shared_tasks');
export const get_shared_task = (args: { taskId: string }) => call<TaskRecord>('get_shared_task', args);
export const get_app_runtime_status = () => call<AppRuntimeStatus>('get_app_runtime_status');
export const release_gaussian_preview = (args: { projectId: string }) =>
  call<null>('release_gaussian_preview', args);

interface Captures {
  inputs: GenerationInputs;
  quality: Quality;
  generationPolicy?: GenerationPolicy;
}

export const classify_generation_paths = (args: { paths: string[] }) =>
  call<{ kind: 'materials'; items: MaterialInput[] }>('classify_generation_paths', args);
export const classify_material_paths = (args: { paths: string[] }) =>
  call<MaterialInput[]>('classify_material_paths', args);
export const inspect_material_inputs = (args: Captures) =>
  call<{ materials: MaterialAnalysis[]; errors: Record<string, string> }>('inspect_material_inputs', args);
export const estimate_material_inputs = (args: Captures) =>
  call<RuntimeEstimate | null>('estimate_material_inputs', args);
export const detect_material_gps = (args: { item: MaterialInput; identity: string }) =>
  call<boolean>('detect_material_gps', args);
export const inspect_reshoot_source = (args: { projectId: string; recipeVersion?: number }) =>
  call<ReshootSourceInspection>('inspect_reshoot_source', args);
export const probe_reshoot_input = (args: {
  projectId: string;
  path: string;
  inputType: ProjectInputType;
  recipeVersion?: number;
  quality?: Quality;
  plannerEnabled?: boolean;
  generationPolicy?: GenerationPolicy;
}) => call<ReshootInputProbe>('probe_reshoot_input', args);
export const start_gui_inputs = (
  args: Captures & {
    projectsRoot?: string;
    sourceProjectId?: string;
    reshootOptions?: ReshootOptions;
    gpuSelection?: GpuSelection;
  },
) => call<TaskStartReply>('start_gui_inputs', args);

export const get_gpu_settings = (args: { refresh: boolean }) => call<GpuSettings>('get_gpu_settings', args);
export const set_gpu_settings = (args: { hardware: HardwareSettings }) =>
  call<GpuSettings>('set_gpu_settings', args);
export const check_engines = () => call<EngineCheck[]>('check_engines');
export const check_colmap_acceleration = () => call<ColmapAccelerationStatus>('check_colmap_acceleration');
export const set_projects_root = (args: { projectsRoot: string }) => call<AppSettings>('set_projects_root', args);
export const set_planner_enabled = (args: { enabled: boolean }) => call<AppSettings>('set_planner_enabled', args);
export const get_mcp_settings = () => call<McpStatus>('get_mcp_settings');
export const set_mcp_settings = (args: { settings: McpSettings }) => call<McpStatus>('set_mcp_settings', args);
export const initialize_telemetry = () => call<TelemetryStatus>('initialize_telemetry');
export const set_telemetry_consent = (args: { enabled: boolean }) =>
  call<TelemetryStatus>('set_telemetry_consent', args);
export const check_app_update = (args: { force?: boolean } = {}) =>
  call<UpdateCheckReply>('check_app_update', args);

export const get_project_task_detail = (args: { projectId: string }) =>
  call<ProjectTaskDetail>('get_project_task_detail', args);
export const read_shared_task_logs = (args: { request: LogRequest }) =>
  call<LogPage>('read_shared_task_logs', args);
export const cancel_shared_task = (args: { taskId: string; runId: string }) =>
  call<TaskRecord>('cancel_shared_task', args);
export const start_gui_task = (args: { taskId: string; retryFailedRunId?: string; gpuSelection?: GpuSelection }) =>
  call<TaskStartReply>('start_gui_task', args);
export const resume_gui_task = (args: { projectId: string; expectedRunId?: string; gpuSelection?: GpuSelection }) =>
  call<TaskStartReply>('resume_gui_task', args);
export const estimate_project_runtime = (args: { projectId: string }) =>
  call<RuntimeEstimate>('estimate_project_runtime', args);
export const open_project_location = (args: { projectId: string; location: 'project' | 'logs' | 'source' }) =>
  call<null>('open_project_location', args);
export const delete_project = (args: { projectId: string }) => call<null>('delete_project', args);
export const prepare_error_report = (args: { failureId: string }) =>
  call<{ draftId: string; report: ErrorReport }>('prepare_error_report', args);
export const send_error_report = (args: { draftId: string }) =>
  call<{ reportId: string; accepted: boolean }>('send_error_report', args);

export interface PathQuestion {
  kind: 'files' | 'folder' | 'newFile';
  title?: string;
  suggestedName?: string;
  types?: { name: string; extensions: string[] }[];
}

export const choose_paths = (args: PathQuestion) => call<string[]>('choose_paths', args);
export const reveal_file = (args: { path: string }) => call<null>('reveal_file', args);

export type FailureAction =
  | 'continue' | 'lookAgain' | 'newCapture' | 'showFolder' | 'showRunning' | 'otherCard' | 'settings' | 'showLog'
  | 'sendReport';

export interface Explanation {
  code: string;
  sentence: string;
  nextStep: string;
  actions: FailureAction[];
  file: string | null;
  details: string;
}

export const explain_failure = (args: {
  code: string;
  message: string;
  classification?: string;
  language: 'zh-CN' | 'en';
}) => call<Explanation>('explain_failure', args);

export interface GaussianTransform {
  position: [number, number, number];
  rotation: [number, number, number];
  scale: number;
}

export type CleanupStrength = 'light' | 'normal' | 'strong';

export interface GaussianEditing {
  crop: Crop | null;
  revision: number;
  sourceSplatCount: number;
  deletedCount: number;
  cleanup: CleanupStrength | null;
}

export interface GaussianPreview {
  projectId: string;
  modelPath: string;
  assetPath: string | null;
  format: 'ply';
  fileSize: number;
  splatCount: number;
  transform: GaussianTransform | null;
  editing: GaussianEditing | null;
  editMaskAssetPath: string | null;
  readToken: string | null;
  referenceView: PhotoView | null;
  referenceViewUnavailable: string | null;
}

export const prepare_gaussian_preview = (args: { projectId: string }) =>
  call<GaussianPreview>('prepare_gaussian_preview', args);
export const read_gaussian_preview_chunk = (args: { previewToken: string; offset: number; length: number }) =>
  call_raw('read_gaussian_preview_chunk', headers(args));
export const begin_gaussian_edit_save = (args: {
  projectId: string;
  editState: { crop: Crop | null; baseRevision: number };
}) => call<{ editId: string; expectedMaskBytes: number }>('begin_gaussian_edit_save', args);
export const commit_gaussian_edit_save = (args: { editId: string }, mask: BodyInit) =>
  call_raw('commit_gaussian_edit_save', headers(args), mask).then(json<GaussianEditing>);
export const reset_gaussian_edits = (args: { projectId: string }) =>
  call<GaussianEditing>('reset_gaussian_edits', args);
export const apply_gaussian_cleanup = (args: { projectId: string; strength: CleanupStrength | null }) =>
  call<{ editing: GaussianEditing; mask: number[] }>('apply_gaussian_cleanup', args);
export const save_gaussian_transform = (args: { projectId: string; transform: GaussianTransform }) =>
  call<GaussianTransform>('save_gaussian_transform', args);
export type ModelFormat = 'ply' | 'compressedPly' | 'spz' | 'sog';
export type VideoOrientation = 'portrait' | 'landscape';
export type HtmlLocale = 'zh-CN' | 'en';

export interface PreparedModelExport {
  exportId: string;
  fileSize: number;
  splatCount: number;
  shBands: number;
}
export interface ModelValidation {
  splatCount: number;
  shBands: number;
}
export interface ExportedModel {
  path: string;
  fileSize: number;
  splatCount: number;
  format: ModelFormat;
}
export interface BegunExport {
  exportId: string;
  destinationPath: string;
}
export interface ExportedPage {
  path: string;
  fileSize: number;
  splatCount: number;
}
export interface ExportedVideo {
  path: string;
  fileSize: number;
  width: number;
  height: number;
  fps: number;
  durationMs: number;
}
export interface ModelExportStep {
  exportId: string;
  projectId: string;
  phase: string;
  progress: number | null;
}
export interface HtmlExportStep {
  exportId: string;
  phase: string;
  progress: number;
}

export const begin_gaussian_model_export = (args: {
  projectId: string;
  transform: GaussianTransform;
  editRevision: number;
  format: ModelFormat;
}) => call<string>('begin_gaussian_model_export', args);
export const prepare_gaussian_model_export = (args: { exportId: string }) =>
  call<PreparedModelExport>('prepare_gaussian_model_export', args);
export const start_gaussian_model_encoding = (args: { exportId: string; format: ModelFormat }) =>
  call<string>('start_gaussian_model_encoding', args);
export const complete_gaussian_model_export = (args: { exportId: string; validation?: ModelValidation | null }) =>
  call<ExportedModel>('complete_gaussian_model_export', args);
export const cancel_gaussian_model_export = (args: { exportId: string }) =>
  call<null>('cancel_gaussian_model_export', args);
export const read_gaussian_model_export_chunk = (args: {
  exportId: string;
  exportFile: string;
  offset: number;
  length: number;
}) => call_raw('read_gaussian_model_export_chunk', headers(args));
export const write_gaussian_model_export_chunk = (args: { exportId: string; offset: number }, body: BodyInit) =>
  call_raw('write_gaussian_model_export_chunk', headers(args), body).then(json<number>);

export interface ModelExportWork {
  exportId: string;
  executorId: string;
  sessionId: string;
  projectId: string;
  format: ModelFormat;
  transform: GaussianTransform;
  editRevision: number;
}
export type ModelExportControl = { exportId: string; executorId: string } & (
  | { action: 'cancel' }
  | { action: 'confirm'; confirmationId: number }
);
export interface ExecutorUpdate {
  exportId: string;
  executorId: string;
  phase: 'preparing' | 'awaiting_confirmation' | 'encoding' | 'validating' | 'publishing' | 'failed';
  progress?: number | null;
  confirmationId?: number | null;
  adjustment?: { center: [number, number, number]; scale: number } | null;
  error?: string | null;
  errorCode?: string | null;
}
export const mcp_export_executor_ready = (args: { executorId: string }) =>
  call<null>('mcp_export_executor_ready', args);
export const mcp_export_executor_stopped = (args: { executorId: string }) =>
  call<null>('mcp_export_executor_stopped', args);
export const update_mcp_model_export = (args: { update: ExecutorUpdate }) =>
  call<null>('update_mcp_model_export', args);

// A file with the saved edits; null without any.
export const prepare_editor_model = (args: { projectId: string }) => call<string | null>('prepare_editor_model', args);
export const open_editor_in_browser = (args: { filePath?: string | null; filename?: string | null }) =>
  call<null>('open_editor_in_browser', args);

// The model as it was trained.
export const export_ply = (args: { sourcePath: string; destinationPath: string }) => call<null>('export_ply', args);

export const begin_gaussian_html_export = (args: {
  projectId: string;
  editRevision: number;
  view: View;
  locale: HtmlLocale;
}) => call<BegunExport>('begin_gaussian_html_export', args);
export const commit_gaussian_html_export = (args: { exportId: string }) =>
  call<ExportedPage>('commit_gaussian_html_export', args);
export const cancel_gaussian_html_export = (args: { exportId: string }) =>
  call<null>('cancel_gaussian_html_export', args);

export const begin_gaussian_video_export = (args: {
  projectId: string;
  orientation?: VideoOrientation;
  editRevision?: number;
}) => call<BegunExport>('begin_gaussian_video_export', args);
export const commit_gaussian_video_export = (args: { exportId: string }, body: BodyInit) =>
  call_raw('commit_gaussian_video_export', headers(args), body).then(json<ExportedVideo>);
export const cancel_gaussian_video_export = (args: { exportId: string }) =>
  call<null>('cancel_gaussian_video_export', args);

export interface GaussianImportSelection {
  selectionId: string;
  displayName: string;
}
export interface ImportModel {
  id: string;
  name: string;
  format: GaussianFileFormat;
  fileSize: number;
  directPly: boolean;
  splatCount: number | null;
}
export interface GaussianImportProbe {
  probeId: string;
  suggestedName: string;
  models: ImportModel[];
  colmapModels: unknown[];
  defaultModelId: string | null;
  defaultColmapId: string | null;
}
export interface BegunGaussianImport {
  importId: string;
  sourceName: string;
  sourceSize: number;
  sourceTotalSize: number;
  sourceFormat: GaussianFileFormat;
  needsConversion: boolean;
  outputName: string;
}

export const select_gaussian_import_source = (args: { kind: 'file' | 'folder' }) =>
  call<GaussianImportSelection | null>('select_gaussian_import_source', args);
export const relink_imported_project = (args: { projectId: string; selectionId: string }) =>
  call<ProjectSummary>('relink_imported_project', args);
export const probe_gaussian_import = (args: { selectionId: string }) =>
  call<GaussianImportProbe>('probe_gaussian_import', args);
export const begin_gaussian_import = (args: {
  request: { probeId: string; modelId: string; colmapId: string | null; projectName: string };
}) => call<BegunGaussianImport>('begin_gaussian_import', args);
export const read_gaussian_import_chunk = (args: {
  importId: string;
  importFile?: string;
  offset: number;
  length: number;
}) => call_raw('read_gaussian_import_chunk', headers(args));
export const write_gaussian_import_chunk = (args: { importId: string; offset: number }, body: BodyInit) =>
  call_raw('write_gaussian_import_chunk', headers(args), body).then(json<number>);
export const complete_gaussian_import = (args: {
  request: { importId: string; splatCount: number; shBands: number; model: string | null };
}) => call<ProjectSummary>('complete_gaussian_import', args);
export const cancel_gaussian_import = (args: { importId: string }) => call<null>('cancel_gaussian_import', args);

export interface CaptureView {
  sessionId: string;
  title: string;
  mode: string;
  deviceName: string;
  createdAt: number; // in seconds
  fileCount: number;
  totalBytes: number;
  folder: string;
  inputPaths: string[];
  photoCount: number;
  cutoutFolder: string | null;
}
export interface PhoneLinkStatus {
  running: boolean;
  port: number | null;
  pcName: string;
  hosts: string[];
  qrSvg: string | null;
  codeSecondsLeft: number;
  devices: { deviceId: string; name: string; pairedAt: number }[];
  captures: CaptureView[];
  capturesFolder: string;
}

export const phone_link_start = () => call<PhoneLinkStatus>('phone_link_start');
export const phone_link_stop = () => call<PhoneLinkStatus>('phone_link_stop');
export const phone_link_status = () => call<PhoneLinkStatus>('phone_link_status');
export const phone_link_new_code = () => call<PhoneLinkStatus>('phone_link_new_code');
export const phone_link_remove_device = (args: { deviceId: string }) =>
  call<PhoneLinkStatus>('phone_link_remove_device', args);

// Arguments beside bytes: { previewToken } is the header x-kestrano-preview-token.
function headers(args: object): Record<string, string> {
  const given = Object.entries(args).filter(([, value]) => value != null);
  const name = (key: string) => key.replace(/[A-Z]/g, '-$&').toLowerCase();
  return Object.fromEntries(given.map(([key, value]) => [`x-kestrano-${name(key)}`, `${value}`]));
}

function json<Reply>(reply: ArrayBuffer): Reply {
  return JSON.parse(new TextDecoder().decode(reply));
}

export interface Events {
  'mcp-model-export-work': ModelExportWork;
  'mcp-model-export-control': ModelExportControl;
  'gaussian-model-export-progress': ModelExportStep;
  'gaussian-html-export-progress': HtmlExportStep;
  'task-update': TaskEventsPage;
  'phone-link://capture': CaptureView;
  // Imports take no paths: each model file among them comes with a selection of its own.
  'files-dropped': { paths: string[]; models?: GaussianImportSelection[] };
}

// Calls `heard` with each such event until the returned function is called.
export function listen<Name extends keyof Events>(name: Name, heard: (payload: Events[Name]) => void): () => void {
  const listener = (event: Event) => heard((event as CustomEvent<Events[Name]>).detail);
  addEventListener(name, listener);
  return () => removeEventListener(name, listener);
}
