import { chinese } from './chinese.js';
import { english } from './english.js';
import { french } from './french.js';
import { german } from './german.js';
import { japanese } from './japanese.js';
import type { Language } from './language.js';
import { spanish } from './spanish.js';

const languages: readonly Language[] = [english, chinese, japanese, german, french, spanish];

/** The language of the first text that shows one. A short "OK" goes on in the language of what was said before. */
export function languageOf(texts: readonly string[]): Language {
  for (const text of texts) {
    let best = { language: english, matches: 0 };
    for (const language of languages) {
      const matches = text.match(language.marks)?.length ?? 0;
      if (matches > best.matches) best = { language, matches };
    }
    if (best.matches > 0) return best.language;
  }
  return english;
}
