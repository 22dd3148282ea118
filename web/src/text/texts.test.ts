// Every text that the pages show has its English line.
import { readdirSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import english from './english.json';
import questions from './questions.json';

const source = fileURLToPath(new URL('..', import.meta.url));
const files = readdirSync(source, { recursive: true, encoding: 'utf8' }).filter(
  (file) => /\.(svelte|ts)$/.test(file) && !/\.test\.ts$|program\/fake/.test(file),
);

const literals = /'(?:\\.|[^'\\\n])*'|"(?:\\.|[^"\\\n])*"|`(?:\\.|[^`\\])*`/g;
const comments = /(^|\s)\/\/.*|\/\*[^]*?\*\/|<!--[^]*?-->/g;
// With the same places for values, whatever their names.
const comparable = (text: string) => text.replace(/\$?\{[^{}]*\}/g, '{}');
const known = new Set(Object.keys(english).map(comparable));

function texts_in(code: string): string[] {
  return (code.match(literals) ?? []).flatMap((literal) => {
    const text = literal.slice(1, -1);
    return text.includes("t('") ? texts_in(text) : [text];
  });
}

test('no text is without English', () => {
  const missing = files.flatMap((file) => {
    const code = readFileSync(source + file, 'utf8').replace(comments, '');
    const bare = code.replace(literals, '').match(/\p{Script=Han}+/gu) ?? [];
    const texts = texts_in(code).filter((text) => /\p{Script=Han}/u.test(text) && !known.has(comparable(text)));
    return [...bare, ...texts].map((text) => `${file}: ${text}`);
  });
  expect(missing).toEqual([]);
});

test('every place for a value is in both languages, and so is every question', () => {
  const places = (text: string) => [...text.matchAll(/\{(\w+)\}/g)].map(([place]) => place).sort();
  const differing = Object.entries(english).filter(([chinese, text]) => `${places(chinese)}` !== `${places(text)}`);
  expect(differing).toEqual([]);
  for (const [key, texts] of Object.entries(questions)) expect([key, !!texts['zh-CN'], !!texts.en]).toEqual([key, true, true]);
});
