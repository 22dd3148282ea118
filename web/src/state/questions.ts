// What only the user can know about a capture. The program says what there is to ask; each question
// is asked on the card that it is about, and stays there, so that an answer can be changed.
import type { CaptureAnswer, CaptureQuestion } from '../program/records';

export function is_chosen(answer: CaptureAnswer, answers: CaptureAnswer) {
  return (Object.keys(answer) as (keyof CaptureAnswer)[]).every((key) => answers[key] === answer[key]);
}

export function is_answered(question: CaptureQuestion, answers: CaptureAnswer) {
  return question.options.some(({ answer }) => is_chosen(answer, answers));
}

// An answer to what is no longer asked, because the files have changed since, says nothing of them.
export function still_asked(answers: CaptureAnswer, questions: CaptureQuestion[]): CaptureAnswer {
  const asked = new Set(questions.flatMap(({ options }) => options.flatMap(({ answer }) => Object.keys(answer))));
  return Object.fromEntries(Object.entries(answers).filter(([key]) => asked.has(key)));
}
