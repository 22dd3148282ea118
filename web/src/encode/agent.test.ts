import { expect, test, vi } from 'vitest';
import { answer_with } from '../program/call';
import type { ExecutorUpdate } from '../program/records';
import { encode_for_agents } from './agent';
import { export_model } from './export_model';

// The program's side of an export. As PLY the page has nothing to encode.
function start(prepare: () => unknown, refuses?: ExecutorUpdate['phase']) {
  const calls: [string, unknown][] = [];
  vi.stubGlobal('addEventListener', events.addEventListener.bind(events));
  vi.stubGlobal('removeEventListener', events.removeEventListener.bind(events));
  answer_with(async (name, { body }) => {
    const args = JSON.parse(String(body));
    calls.push([name, args.update ?? args]);
    const refused = refuses && args.update?.phase === refuses;
    const reply = refused ? 'refused' : name === 'prepare_gaussian_model_export' ? await prepare() : null;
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

// An encoder that reads the model, asks, and has written it when it hears a yes.
class AskingEncoder {
  onmessage = (_: { data: object }) => {};
  terminate() {}
  postMessage(message: { task: string } | { answer: boolean }) {
    const say = (data: object) => this.onmessage({ data });
    if ('answer' in message) return say({ done: message.answer ? { splatCount: 1, shBands: 0 } : null });
    say({ share: 0.3, phase: 'preparing' });
    say({ id: 1, name: 'adjust', args: [{ center: [1, 2, 3], scale: 0.5 }] });
  }
}

test('an agent is asked before an SPZ holds the model moved; without a question there is no file', async () => {
  vi.stubGlobal('Worker', AskingEncoder);
  const asked = start(() => ({ fileSize: 1 }));
  asked.send('work', { ...work, format: 'spz' });
  await vi.waitFor(() => expect(asked.reports().at(-1)!.phase).toBe('awaiting_confirmation'));
  const { adjustment, confirmationId } = asked.reports().at(-1)!;
  expect(adjustment).toEqual({ center: [1, 2, 3], scale: 0.5 });
  expect(asked.reports().every(({ phase }) => phase !== 'encoding')).toBe(true);
  asked.send('control', { action: 'confirm', confirmationId });
  await vi.waitFor(() => expect(asked.named('complete_gaussian_model_export')).toHaveLength(1));
  asked.stop();

  const refused = start(() => ({ fileSize: 1 }), 'awaiting_confirmation');
  refused.send('work', { ...work, format: 'spz' });
  await vi.waitFor(() => expect(refused.reports().at(-1)).toMatchObject({ phase: 'failed', error: 'refused' }));
  expect(refused.named('complete_gaussian_model_export')).toHaveLength(0);
  refused.stop();
});

test('who wants no moved model gets none, and the program hears that the export is over', async () => {
  vi.stubGlobal('Worker', AskingEncoder);
  const { named, stop } = start(() => ({ fileSize: 1 }));
  const wishes = { adjust: async () => false, tell() {}, signal: new AbortController().signal };
  expect(await export_model('session', 'spz', wishes)).toBeNull();
  expect(named('cancel_gaussian_model_export')).toEqual([{ exportId: 'session' }]);
  stop();
});
