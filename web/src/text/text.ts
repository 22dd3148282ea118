// What the user reads, in their language. Chinese is the source text; english.json maps it to English.
// The program reads the same two files.
import english from './english.json';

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
