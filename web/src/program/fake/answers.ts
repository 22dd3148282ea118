// What the stand-in answers. A refusal is thrown as the value that the page gets.
import type { AppRuntimeStatus } from '../by_hand';
import { world } from './world';

type Answer = (args: never, headers: Headers) => unknown;

export const answers: Record<string, Answer> = {
  get_project_overview: () => ({
    projectsRoot: world.settings.projectsRoot,
    plannerEnabled: world.settings.plannerEnabled,
    projects: world.projects,
  }),
  get_shared_tasks: () => world.tasks,
  get_app_runtime_status: (): AppRuntimeStatus => ({
    pipelineRunning: world.tasks.some(({ status }) => status === 'running'),
    pipelineProjectId: null,
    pipelineWorkspaceTaskId: null,
    pipelineRunElapsedMs: 0,
    pipelineElapsedOffsetMs: 0,
    previewProjectId: null,
    taskAcceleration: null,
  }),
};
