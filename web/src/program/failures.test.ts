import { expect, test } from 'vitest';
import { project } from './fake/world';
import { failure_of_task } from './failures';

test('who has stopped a model is told of no failure, also of one that was copied here without its task', () => {
  const stopped = project(1, 'Harbour', { status: 'cancelled', failureMessage: '任务已取消' });
  expect(failure_of_task(null, stopped)).toBeNull();
  expect(failure_of_task(null, { ...stopped, status: 'failed' })?.message).toBe('任务已取消');
});
