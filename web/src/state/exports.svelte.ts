// What is being made of a model for others. There is one at a time, and it goes on while another model is
// looked at; the program opens that one when it has ended.
import type { Adjustment } from '../encode/spz';
import type { ModelFormat, ProjectSummary, VideoOrientation } from '../program/records';
import { failure_of, type Failure } from '../program/failures';
import { program_language } from '../text/text';
import type { OpenModel } from './model.svelte';
import { preferences, t } from './preferences.svelte';
import type { Line } from './progress';
import { copy_original, make_file, make_page, make_video, type Made, type Work } from './sharing';

export type Form = ModelFormat | VideoOrientation | 'page' | 'original';

export class Export {
  share = $state<number | null>(null);
  says = $state(''); // what it does, where the bar alone doesn't tell
  made = $state.raw<Made | null>(null);
  failure = $state.raw<Failure | null>(null);
  is_seen = $state(false); // how it has ended
  question = $state.raw<{ adjustment: Adjustment; answer: (yes: boolean) => void } | null>(null);
  readonly over: Promise<void>;
  // None when it is over: what was made is told for longer than the model may stay in memory.
  model: OpenModel | null;
  private stopping: AbortController | null;

  constructor(
    readonly project: ProjectSummary,
    readonly form: Form,
    model: OpenModel,
  ) {
    const stopping = new AbortController();
    [this.model, this.stopping] = [model, stopping];
    const work: Work = {
      project,
      model,
      signal: stopping.signal,
      tell: (share, says = '') => ([this.share, this.says] = [share, says]),
      adjust: (adjustment) => new Promise((resolve) => (this.question = { adjustment, answer: resolve })),
    };
    this.over = this.run(work);
  }

  get is_running() {
    return !this.made && !this.failure;
  }
  // The program copies a file in one go.
  get can_be_cancelled() {
    return this.form !== 'original';
  }

  get name() {
    return form_name(this.form);
  }
  // For the list, as long as there is news.
  get line(): Line | null {
    const form = this.name;
    if (this.is_running) return { text: t('正在制作：{form}', { form }) };
    if (this.is_seen) return null;
    return this.made ? { text: t('{form}已完成', { form }) } : { text: t('{form}未能完成', { form }), warns: true };
  }

  answer(yes: boolean) {
    this.question?.answer(yes);
    this.question = null;
  }
  cancel() {
    this.stopping?.abort(new DOMException('', 'AbortError'));
    this.answer(false);
  }

  private async run(work: Work) {
    try {
      this.made = await make(this.form, work);
    } catch (refusal) {
      if (!work.signal.aborted) this.failure = failure_of(refusal);
    }
    if (this.is_running) exports.now = null;
    this.model = this.stopping = null;
  }
}

function make(form: Form, work: Work): Promise<Made | null> {
  if (form === 'original') return copy_original(work);
  if (form === 'page') return make_page(program_language(preferences.language), work);
  if (form === 'portrait' || form === 'landscape') return make_video(form, work);
  return make_file(form, work);
}

export function form_name(form: Form): string {
  if (form === 'page') return t('网页');
  if (form === 'portrait' || form === 'landscape') return t('视频');
  if (form === 'compressedPly') return t('压缩 PLY');
  return form === 'original' ? t('原始 PLY') : form.toUpperCase();
}

export const exports = $state<{ now: Export | null }>({ now: null });

export function share(project: ProjectSummary, form: Form, model: OpenModel) {
  if (!exports.now?.is_running) exports.now = new Export(project, form, model);
}
