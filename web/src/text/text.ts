// What the user reads, in their language. Chinese is the source text; english.json maps it to English.
// The program reads the same two files.
import english from './english.json';
import questions from './questions.json';

export type Language = 'zh' | 'en';

export function system_language(): Language {
  return navigator.language.startsWith('zh') ? 'zh' : 'en';
}

const dictionary: Record<string, string> = english;

// `{name}` in the text stands for the value of that name.
export function text_in(language: Language, source: string, values: Record<string, string | number> = {}) {
  const text = language === 'en' ? (dictionary[source] ?? source) : source;
  return text.replace(/\{(\w+)\}/g, (whole, name: string) => String(values[name] ?? whole));
}

// A text of the program, with all that it has put in: "已提取 12 帧". What isn't in the dictionary stays as
// it is, as file names do.
export function translated(language: Language, text: string): string {
  if (text.includes('\n')) return text.split('\n').map((line) => translated(language, line)).join('\n');
  for (const { source, target } of (lines[language] ??= read_lines(language))) {
    const found = source.exec(text);
    if (!found) continue;
    const values = found.slice(1).map((value) => (value.startsWith('/') ? value : translated(language, value)));
    let next = 0;
    return target.replace(/\{(\d*)\}/g, (_, place: string) => values[place ? Number(place) : next++] ?? '');
  }
  return text;
}

interface Line {
  source: RegExp;
  target: string;
  literals: number; // how much of it never changes: the one that says most fits best
}

const lines: Partial<Record<Language, Line[]>> = {};

function read_lines(language: Language): Line[] {
  const pairs = Object.entries(dictionary).filter(([chinese]) => !/\{[a-z]/i.test(chinese));
  return pairs
    .map(([chinese, english]) => (language === 'en' ? [chinese, english] : [english, chinese]) as [string, string])
    .map(([source, target]) => {
      const parts = source.split(/\{\d*\}/);
      const escaped = parts.map((part) => part.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'));
      return { source: new RegExp(`^${escaped.join('(.*?)')}$`), target, literals: parts.join('').length };
    })
    .filter(({ source }) => /\p{L}/u.test(source.source)) // others would match almost anything
    .sort((one, other) => other.literals - one.literals);
}

// The texts of questions have keys, because agents ask the same ones.
export function question_in(language: Language, key: string, count = 0) {
  const texts = (questions as Record<string, Record<'zh-CN' | 'en', string>>)[key];
  return (texts?.[language === 'zh' ? 'zh-CN' : 'en'] ?? key).replaceAll('{count}', String(count));
}
