// Whatever a refused command says, as one Failure: a sentence, what helps, and which buttons that makes.
import { Refusal } from './call';

export type FailureAction =
  | 'continue' | 'lookAgain' | 'newCapture' | 'showFolder' | 'showRunning' | 'otherCard' | 'settings' | 'showLog'
  | 'sendReport';

export interface Failure {
  code: string;
  sentence: string;
  nextStep: string;
  actions: FailureAction[];
  file: string | null;
  details: string;
}

export function explain_refusal(refusal: unknown): Failure {
  const value = refusal instanceof Refusal ? refusal.value : refusal;
  const fields = (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>;
  const message = typeof value === 'string' ? value : String(fields.message ?? fields.code ?? refusal);
  return {
    code: String(fields.code ?? ''),
    sentence: message.replace(/^外部进程执行失败：/, ''),
    nextStep: '',
    actions: [],
    file: null,
    details: message,
  };
}
