// A stand-in for the program: answers commands from memory, for tests and for working on pages in a
// browser (`npm run dev`).
import { answer_with } from './call';

type Answer = (args: never) => unknown;

const answers: Record<string, Answer> = {};

export function start_fake() {
  answer_with(async (name, request) => {
    const answer = answers[name];
    if (!answer) return Response.json(`Command ${name} not found`, { status: 400 });
    return Response.json(answer(JSON.parse(String(request.body)) as never));
  });
}
