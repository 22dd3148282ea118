// One of the captures that a model will be made of.
import type { CaptureAnswer, CaptureQuestion, CaptureAnalysis, CaptureInput } from '../program/records';
import type { Failure } from '../program/failures';
import type { Draft } from './draft.svelte';
import { file_name } from './library.svelte';
import { is_answered } from './questions';

// A video, a folder of photos, or the loose photos that were given, which count as one.
export class Capture {
  paths = $state.raw<string[]>([]);
  title = $state<string | null>(null); // from the phone that has sent it
  found = $state.raw<CaptureAnalysis | null>(null);
  has_gps = $state(false);
  failure = $state.raw<Failure | null>(null);
  raised = $state.raw<CaptureQuestion[]>([]);
  answers: CaptureAnswer = $state.raw({});
  item: CaptureInput | null = null;
  // Of the latest look; older ones are no longer of interest.
  looks = 0;

  constructor(
    paths: string[],
    readonly is_loose: boolean,
    readonly draft: Draft,
    answers: CaptureAnswer = {},
  ) {
    this.paths = paths;
    this.answers = answers;
  }

  get name() {
    return this.title ?? file_name(this.paths[0]!);
  }
  get questions() {
    if (!this.found) return [];
    const { projection } = this.as_input();
    return this.raised.filter(({ onlyWith }) => !onlyWith || onlyWith === projection);
  }
  get is_ready() {
    return this.found !== null && this.questions.every((question) => is_answered(question, this.answers));
  }

  answer(answer: CaptureAnswer) {
    this.answers = { ...this.answers, ...answer };
    void this.draft.estimate();
  }

  as_input(): CaptureInput {
    const few = !!this.draft.source_id || this.answers.confirmedSmallImages === true;
    const { identity = null, projectionDetection } = this.found ?? {};
    const projection = projectionDetection?.confirmedErp ? 'equirectangular' : 'perspective';
    return { ...this.item!, projection, ...this.answers, confirmedSmallImages: few, identity };
  }
}
