// Situations to look at, by the name in the address: /?fake=running.
import type { TaskRecord } from '../by_hand';
import { project, task, world } from './world';

export function send(name: string, detail: unknown) {
  dispatchEvent(new CustomEvent(name, { detail }));
}

export const scenes: Record<string, () => void> = {
  empty() {
    world.projects = [];
    world.tasks = [];
  },
  many() {
    world.projects = Array.from({ length: 500 }, (_, number) => project(number, `Model ${number + 1}`));
  },
  running() {
    const walk = project(0, 'Courtyard walk', { status: 'running', finalPly: null, splatCount: null });
    const running: TaskRecord = task(walk, {
      status: 'running', stage: 'trainingSplats', progress: 72, eta_seconds: 840, current: 6400, total: 15_000,
      unit: 'steps',
    });
    world.projects.splice(1, 0, walk);
    world.tasks.unshift(running);
  },
};
