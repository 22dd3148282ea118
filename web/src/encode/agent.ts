// Agents export models too, and the page encodes for them: the program sends the work as an event and
// hears how far it is. Nothing of it is to be seen in the window.
import {
  listen,
  mcp_export_executor_ready,
  mcp_export_executor_stopped,
  update_mcp_model_export,
} from '../program/commands';
import { failure_of } from '../program/failures';
import type { ExecutorUpdate, ModelExportWork } from '../program/records';
import type { Phase } from './convert';
import { export_model } from './export_model';

interface Job {
  stopping: AbortController;
  confirm: (confirmationId?: number) => void;
}

export function encode_for_agents(): () => void {
  const executorId = crypto.randomUUID();
  const jobs = new Map<string, Job>();

  async function run({ exportId, sessionId, format }: ModelExportWork) {
    const job: Job = { stopping: new AbortController(), confirm: () => {} };
    jobs.set(exportId, job);
    const { signal } = job.stopping;
    type Update = Omit<ExecutorUpdate, 'exportId' | 'executorId'>;
    const send = (update: Update) => update_mcp_model_export({ update: { exportId, executorId, ...update } });
    // A report that doesn't arrive changes nothing: the program ends the work itself where it has to.
    const report = (update: Update) => send(update).catch(() => null);

    await report({ phase: 'preparing' });
    let told = { at: 0, phase: 'preparing' as Phase };
    let questions = 0;
    try {
      await export_model(sessionId, format, {
        signal,
        tell(share, phase) {
          const at = performance.now();
          if (phase === told.phase && at - told.at < 500) return;
          told = { at, phase };
          void report({ phase, progress: share * 100 });
        },
        async adjust(adjustment) {
          const confirmationId = ++questions;
          const confirmed = new Promise<boolean>((resolve) => {
            job.confirm = (id) => id === confirmationId && resolve(true);
            signal.addEventListener('abort', () => resolve(false));
          });
          await send({ phase: 'awaiting_confirmation', confirmationId, adjustment });
          return confirmed;
        },
      });
    } catch (failure) {
      if (signal.aborted) return;
      const { code, message } = failure_of(failure);
      await report({ phase: 'failed', errorCode: code || undefined, error: message });
    } finally {
      jobs.delete(exportId);
    }
  }

  const stop_working = listen('mcp-model-export-work', (work) => {
    if (work.executorId === executorId) void run(work);
  });
  const stop_hearing = listen('mcp-model-export-control', (control) => {
    const job = control.executorId === executorId ? jobs.get(control.exportId) : undefined;
    if (control.action === 'confirm') job?.confirm(control.confirmationId);
    else job?.stopping.abort(new DOMException('', 'AbortError'));
  });
  const leave = () => void mcp_export_executor_stopped({ executorId }).catch(() => null);
  addEventListener('pagehide', leave);
  void mcp_export_executor_ready({ executorId }).catch(() => null);

  return () => {
    stop_working();
    stop_hearing();
    removeEventListener('pagehide', leave);
    for (const { stopping } of jobs.values()) stopping.abort(new DOMException('', 'AbortError'));
    leave();
  };
}
