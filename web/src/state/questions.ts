// What only the user can know about a capture. The program says what there is to ask; each question
// is asked on the card that it is about, and stays there, so that an answer can be changed.
import type { CaptureAnswer, CaptureQuestion } from '../program/records';

export function is_chosen(answer: CaptureAnswer, answers: CaptureAnswer) {
  return (Object.keys(answer) as (keyof CaptureAnswer)[]).every((key) => answers[key] === answer[key]);
}

export function is_answered(question: CaptureQuestion, answers: CaptureAnswer) {
  return question.options.some(({ answer }) => is_chosen(answer, answers));
}
