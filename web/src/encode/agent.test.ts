import { expect, test, vi } from 'vitest';
import type { ExecutorUpdate } from '../program/by_hand';
import { answer_with } from '../program/call';
import { encode_for_agents } from './agent';

// The program's side of an export as PLY, where the page has nothing to encode.
function start(prepare: () => unknown) {
  const calls: [string, unknown][] = [];
  vi.stubGlobal('addEventListener', events.addEventListener.bind(events));
  vi.stubGlobal('removeEventListener', events.removeEventListener.bind(events));
  answer_with(async (name, { body }) => {
    const args = JSON.parse(String(body));
    calls.push([name, args.update ?? args]);
    const reply = name === 'prepare_gaussian_model_export' ? await prepare() : null;
    return Response.json(reply, { status: typeof reply === 'string' ? 400 : 200 });
  });
  const stop = encode_for_agents();
  const executorId = (calls[0]![1] as { executorId: string }).executorId;
  const send = (name: string, detail: object) =>
    events.dispatchEvent(Object.assign(new Event(`mcp-model-export-${name}`), { detail: { exportId: 'job', executorId, ...detail } }));
  const named = (name: string) => calls.filter(([each]) => each === name).map(([, args]) => args);
  return { send, named, stop, reports: () => named('update_mcp_model_export') as ExecutorUpdate[] };
}

const events = new EventTarget();
const work = { sessionId: 'session', format: 'ply' };

test('work is done in its own session, and only by the page that it was sent to', async () => {
  const { send, named, reports, stop } = start(() => ({ fileSize: 1 }));
  send('work', { ...work, executorId: 'another page' });
  send('work', work);
  await vi.waitFor(() => expect(named('complete_gaussian_model_export')).toEqual([{ exportId: 'session' }]));
  expect(reports().map(({ phase }) => phase)).toEqual(['preparing']);
  stop();
  expect(named('mcp_export_executor_stopped')).toHaveLength(1);
});

test('a refusal is reported, a cancelled job ends its session without a word', async () => {
  const refused = start(() => '模型源文件已发生变化');
  refused.send('work', work);
  await vi.waitFor(() => expect(refused.reports().at(-1)).toMatchObject({ phase: 'failed', error: '模型源文件已发生变化' }));
  refused.stop();

  let go_on = (_: unknown) => {};
  const cancelled = start(() => new Promise((resolve) => (go_on = resolve)));
  cancelled.send('work', work);
  await vi.waitFor(() => expect(cancelled.named('prepare_gaussian_model_export')).toHaveLength(1));
  cancelled.send('control', { action: 'cancel' });
  await vi.waitFor(() => expect(cancelled.named('cancel_gaussian_model_export').length).toBeGreaterThan(0));
  go_on('任务已取消');
  await new Promise((later) => setTimeout(later, 20));
  expect(cancelled.reports().map(({ phase }) => phase)).toEqual(['preparing']);
  cancelled.stop();
});
