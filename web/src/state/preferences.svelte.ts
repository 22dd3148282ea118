// What the user has chosen for the window itself. It holds at once and stays for the next start.
import { program_language, question_in, system_language, text_in, type Language } from '../text/text';

export type Appearance = 'system' | 'light' | 'dark';

const stored = JSON.parse(localStorage.getItem('preferences') ?? '{}') as {
  language?: Language;
  appearance?: Appearance;
};

export const preferences = $state({
  chosen_language: stored.language ?? null, // the system's holds until there is one
  get language(): Language {
    return preferences.chosen_language ?? system_language();
  },
  appearance: stored.appearance ?? ('system' as Appearance),
});

const dark = matchMedia('(prefers-color-scheme: dark)');

export function keep_preferences() {
  const { language, chosen_language, appearance } = preferences;
  document.documentElement.dataset.theme = appearance === 'system' ? (dark.matches ? 'dark' : 'light') : appearance;
  document.documentElement.lang = program_language(language);
  localStorage.setItem('preferences', JSON.stringify({ language: chosen_language ?? undefined, appearance }));
}
dark.addEventListener('change', keep_preferences);

export function t(source: string, values?: Record<string, string | number>) {
  return text_in(preferences.language, source, values);
}

export function q(key: string, count?: number) {
  return question_in(preferences.language, key, count);
}
