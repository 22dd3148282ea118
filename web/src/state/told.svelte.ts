// What the program has said, in the user's language: events, warnings, reasons. Their sentences are
// finished, and only the program knows how it made them, so it translates them itself.
import { SvelteMap } from 'svelte/reactivity';
import { translate_texts } from '../program/commands';
import { program_language } from '../text/text';
import { preferences } from './preferences.svelte';

const translations = { zh: new SvelteMap<string, string>(), en: new SvelteMap<string, string>() };
const blank = '\u00a0'; // as high as a line of text, so that nothing jumps
let asked = new Set<string>();

// The answer comes a moment later; until then the text's place is empty.
export function told(text: string): string {
  const known = translations[preferences.language].get(text);
  if (known === undefined) {
    if (!asked.size) queueMicrotask(translate); // all that a moment brings at once
    asked.add(text);
  }
  return known ?? blank;
}

async function translate() {
  const { language } = preferences;
  const texts = [...asked];
  asked = new Set();
  const found = await translate_texts({ texts, language: program_language(language) }).catch(() => texts);
  texts.forEach((text, at) => translations[language].set(text, found[at]!));
}
