// A stand-in for the program: answers commands from memory, for tests and for working on pages in a
// browser. `npm run dev`, then /?fake, or /?fake=SCENE for one of fake/scenes.ts. It is no part of the
// program that is shipped.
import { preferences } from '../state/preferences.svelte';
import { answer_with } from './call';
import { answers } from './fake/answers';
import { model, staged_file } from './fake/model';
import { hang_pictures } from './fake/pictures';
import { scenes } from './fake/scenes';
import { tell, world, type Named } from './fake/world';

const calls: { name: string; args: unknown }[] = [];

export function start_fake(scene: string) {
  // For tests, which change its memory and look at what it was asked.
  Object.assign(globalThis, { stand_in: { world, model, tell, calls, preferences } });
  answer_with(async (name, request) => {
    const answer = answers[name];
    if (!answer) return Response.json(`Command ${name} not found`, { status: 400 });
    try {
      const body = (typeof request.body === 'string' ? JSON.parse(request.body) : request.body) as never;
      calls.push({ name, args: body });
      const reply = await answer(body, new Headers(request.headers));
      return reply instanceof ArrayBuffer ? new Response(reply) : Response.json(reply ?? null);
    } catch (refusal) {
      if (refusal instanceof Error) throw refusal;
      const { refused, names } = refusal as Partial<Named>;
      const facts = encodeURIComponent(JSON.stringify({ names }));
      return Response.json(refused ?? refusal, { status: 400, headers: { 'X-Kestrano-Failure': facts } });
    }
  });
  const other_files = globalThis.fetch;
  globalThis.fetch = async (what, request) => {
    const path = String(what);
    if (!path.startsWith('/staged/')) return other_files(what, request);
    const file = staged_file(path);
    return new Response(file, { status: file ? 200 : 404 });
  };
  scenes[scene]?.();
  void hang_pictures();
}
