// What only the user can know about a capture. Each question is asked on the card that it is about.
import { few_pictures, many_pictures } from '../program/commands';
import type { MaterialAnalysis, MaterialInput } from '../program/records';

// The answer is kept in the member of the same name.
export type Answers = Partial<
  Pick<
    MaterialInput,
    'projection' | 'cameraRelation' | 'imageMatchingStrategy' | 'confirmedSmallImages' | 'confirmedImageOrder'
  >
>;

export interface Question {
  key: 'projection' | 'camera' | 'few' | 'order';
  title: string;  // in questions.json, as all texts here
  description: string;
  count: number;
  options: { label: string; answer: Answers }[];
}

// Answered ones stay, so that an answer can be changed.
export function questions_about(found: MaterialAnalysis, answers: Answers, is_addition: boolean): Question[] {
  const questions: Question[] = [];
  const detection = found.projectionDetection;
  const count = found.imageSequence?.imageCount ?? 0;
  if (!detection.confirmedErp && detection.requiresChoice) {
    const texts = found.video
      ? ['source.chooseType', 'panorama.ambiguous', 'panorama.ordinaryDetected', 'source.fullPanorama']
      : ['source.chooseImageType', 'source.ambiguousImages', 'source.images', 'source.panoramaImages'];
    const [title, description, ordinary, panorama] = texts as [string, string, string, string];
    const options: Question['options'] = [{ label: ordinary, answer: { projection: 'perspective' } }];
    if (detection.supportedErp) options.push({ label: panorama, answer: { projection: 'equirectangular' } });
    questions.push({ key: 'projection', title, description, count, options });
  }
  if (is_addition && !detection.confirmedErp && answers.projection !== 'equirectangular') {
    const relations = ['same', 'different', 'unsure'] as const;
    questions.push({
      key: 'camera',
      title: 'reshoot.cameraTitle',
      description: 'reshoot.cameraDescription',
      count,
      options: relations.map((relation) => ({
        label: `reshoot.camera.${relation}`,
        answer: { cameraRelation: relation },
      })),
    });
  }
  if (found.imageSequence && !is_addition && count < few_pictures) {
    questions.push({
      key: 'few',
      title: 'dialog.smallSequenceTitle',
      description: 'dialog.smallSequence',
      count,
      options: [{ label: 'preflight.acceptWarning', answer: { confirmedSmallImages: true } }],
    });
  } else if (count > many_pictures) {
    const order = (imageMatchingStrategy: 'sequential' | 'exhaustive') => ({
      imageMatchingStrategy,
      confirmedImageOrder: true,
    });
    questions.push({
      key: 'order',
      title: 'preflight.imageOrderTitle',
      description: 'preflight.imageOrderDescription',
      count,
      options: [
        { label: 'preflight.ordered', answer: order('sequential') },
        { label: 'preflight.unordered', answer: order('exhaustive') },
      ],
    });
  }
  return questions;
}

export function is_chosen(answer: Answers, answers: Answers) {
  return (Object.keys(answer) as (keyof Answers)[]).every((key) => answers[key] === answer[key]);
}

export function is_answered(question: Question, answers: Answers) {
  return question.options.some(({ answer }) => is_chosen(answer, answers));
}
