// Written by hand until the program has these commands: the same names, to be taken from records.ts and
// commands.ts then. Nothing but types and one function a command belongs here.
import { call } from './call';
import type { Events as MadeEvents } from './commands';
import type {
  GaussianTransform,
  ImportSelection,
  ModelFormat,
  PipelineEngine,
  PipelineStage,
} from './records';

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

export const initialize_telemetry = () => call<TelemetryStatus>('initialize_telemetry');
export const set_telemetry_consent = (args: { enabled: boolean }) =>
  call<TelemetryStatus>('set_telemetry_consent', args);
export const check_app_update = (args: { force?: boolean } = {}) =>
  call<UpdateCheckReply>('check_app_update', args);

export const prepare_error_report = (args: { failureId: string }) =>
  call<{ draftId: string; report: ErrorReport }>('prepare_error_report', args);
export const send_error_report = (args: { draftId: string }) =>
  call<{ reportId: string; accepted: boolean }>('send_error_report', args);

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



export interface Events extends Omit<MadeEvents, 'files-dropped'> {
  // Imports take no paths: each model file among them comes with a selection of its own.
  'files-dropped': { paths: string[]; models?: ImportSelection[] };
  'mcp-model-export-work': ModelExportWork;
  'mcp-model-export-control': ModelExportControl;
}

// Calls `heard` with each such event until the returned function is called.
export function listen<Name extends keyof Events>(name: Name, heard: (payload: Events[Name]) => void): () => void {
  const listener = (event: Event) => heard((event as CustomEvent<Events[Name]>).detail);
  addEventListener(name, listener);
  return () => removeEventListener(name, listener);
}
