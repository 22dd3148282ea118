// The pages' own texts, in the user's language. Chinese is the source text; english.json maps it to English.
// The program reads the same two files. What it has said itself is translated by it alone (state/told).
import english from './english.json';
import questions from './questions.json';

export type Language = 'zh' | 'en';

export function system_language(): Language {
  return navigator.language.startsWith('zh') ? 'zh' : 'en';
}

// As the program calls it.
export const program_language = (language: Language) => (language === 'zh' ? 'zh-CN' : 'en');

const dictionary: Record<string, string> = english;

// `{name}` in the text stands for the value of that name.
export function text_in(language: Language, source: string, values: Record<string, string | number> = {}) {
  const text = language === 'en' ? (dictionary[source] ?? source) : source;
  return text.replace(/\{(\w+)\}/g, (whole, name: string) => String(values[name] ?? whole));
}

// The texts of questions have keys, because agents ask the same ones.
export function question_in(language: Language, key: string, count = 0) {
  const texts = (questions as Record<string, Record<'zh-CN' | 'en', string>>)[key];
  return (texts?.[program_language(language)] ?? key).replaceAll('{count}', String(count));
}
