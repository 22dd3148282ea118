// Commands refuse in several forms: a text, an object with a code, or one with a code alone. Tasks and
// projects keep what went wrong with them. All of that is a Failure here; the program itself knows what
// each means and what helps, and `explain` asks it.
import { explain_failure } from './commands';
import type { Failure as Explanation, FailureFacts, FailureName, ProjectSummary, TaskRecord } from './records';
import { program_language, type Language } from '../text/text';
import { Refusal } from './call';

export interface Failure {
  code: string;
  message: string;
  facts?: FailureFacts;
  failure_id?: string | null; // by which a report can be made of it
}

export function failure_of(refusal: unknown): Failure {
  if (refusal instanceof Refusal) return { ...failure_of(refusal.value), facts: refusal.facts };
  const value = refusal;
  if (typeof value === 'string') return { code: '', message: value };
  // The program itself can't be reached, or a page has a fault.
  if (value instanceof Error) return { code: value.name, message: value.message };
  const { code, message, details } = (value ?? {}) as { code?: string; message?: string; details?: { pipelineError?: { failureId?: string } } };
  const failure_id = details?.pipelineError?.failureId;
  return { code: code ?? '', message: message ?? code ?? JSON.stringify(value), ...(failure_id && { failure_id }) };
}

// What a button does. `refused` hears why it couldn't, and before that nothing.
export async function attempt(step: () => unknown, refused: (failure: Failure | null) => void) {
  refused(null);
  try {
    await step();
  } catch (refusal) {
    refused(failure_of(refusal));
  }
}

export const is_named = ({ facts }: Failure, name: FailureName) => !!facts?.names?.includes(name);

// Why a generation has ended without a model; nothing when the user has stopped it.
export function failure_of_task(
  task: Pick<TaskRecord, 'status' | 'error'> | null,
  project: ProjectSummary | null,
): Failure | null {
  if ((task ?? project)?.status === 'cancelled') return null;
  if (task) return task.error;
  return project?.failureMessage ? { code: '', message: project.failureMessage, facts: project.failureFacts } : null;
}

export async function explain(failure: Failure, language: Language): Promise<Explanation> {
  const { code, message, facts } = failure;
  try {
    return await explain_failure({ code, message, facts, language: program_language(language) });
  } catch {
    return { code, sentence: message, nextStep: '', actions: [], file: null, details: message };
  }
}
