// Written by hand until the program has these commands: the same names, to be taken from records.ts and
// commands.ts then. Nothing but types and one function a command belongs here.
import { call } from './call';
import type { PipelineEngine, PipelineStage } from './records';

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
