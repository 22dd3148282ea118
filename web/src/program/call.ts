// The one way to the program. A command is a POST to /command/NAME on the page's own origin: 200 with
// its reply, or 400 with the value that says why it was refused. What else is known of the failure
// stands beside that, in a header. `commands.ts` has a typed function for each; nothing else calls
// these two.
import type { FailureFacts } from './records';

export class Refusal extends Error {
  constructor(readonly command: string, readonly value: unknown, readonly facts: FailureFacts = {}) {
    super(typeof value === 'string' ? value : JSON.stringify(value));
  }
}

export type Door = (name: string, request: RequestInit) => Promise<Response>;

const program: Door = (name, request) => fetch(`/command/${name}`, request);
let door = program;

// A stand-in takes the program's place: in tests, and where pages are worked on in a browser.
export function answer_with(other: Door) {
  door = other;
}

async function ask(name: string, request: RequestInit): Promise<Response> {
  const response = await door(name, { method: 'POST', ...request });
  if (!response.ok) {
    const facts = decodeURIComponent(response.headers.get('X-Kestrano-Failure') ?? '{}');
    throw new Refusal(name, await response.json(), JSON.parse(facts));
  }
  return response;
}

export async function call<Reply>(name: string, args: object = {}): Promise<Reply> {
  const headers = { 'Content-Type': 'application/json' };
  return (await ask(name, { headers, body: JSON.stringify(args) })).json();
}

// For commands that take or give bytes. Their arguments travel as headers. Never a Blob: WebKit ends the
// whole program when that asks for a body with one.
export async function call_raw(
  name: string,
  headers: Record<string, string>,
  body?: BufferSource,
): Promise<ArrayBuffer> {
  return (await ask(name, { headers, body })).arrayBuffer();
}
