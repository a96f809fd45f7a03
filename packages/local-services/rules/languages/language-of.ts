import { chinese } from './chinese.js';
import { english, type Language } from './english.js';
import { french } from './french.js';
import { german } from './german.js';
import { japanese } from './japanese.js';
import { spanish } from './spanish.js';

const languages: readonly Language[] = [english, chinese, japanese, german, french, spanish];

/** What tells languages that the rules do not speak, so that nobody is answered in a similar one. */
const foreignMarks: readonly RegExp[] = [
  /[^\P{L}\p{Script=Latin}\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Common}]/gu,
  /[ąćęłńśźżěščřůğışİåøăđơưőűãõ]/gu,
  // Italian, Portuguese, Dutch, Swedish, Indonesian
  /(?<!\p{L})(?:il|gli|della?|che|è|uno?|una|su|disegna|fammi|scrivi|ciao|grazie|cosa|vorrei|questo)(?!\p{L})/giu,
  /(?<!\p{L})(?:uma?|meu|minha|você|faça|crie|desenhe|escreva|olá|obrigad[oa]|isso)(?!\p{L})/giu,
  /(?<!\p{L})(?:het|een|van|voor|ik|maak|teken|mijn|hoe|graag|bedankt)(?!\p{L})/giu,
  /(?<!\p{L})(?:och|ett|det|jag|rita|gör|tack|hej)(?!\p{L})/giu,
  /(?<!\p{L})(?:yang|dan|buat|buatkan|gambar|saya|untuk|dengan)(?!\p{L})/giu,
];

export const foreignLanguage = 'foreign';

/**
 * The language of the first text that shows one. A short "OK" goes on in the language of what was said before, or in that of the
 * interface.
 */
export function languageOf(texts: readonly string[], interfaceCode = ''): Language | typeof foreignLanguage {
  let candidates = languages;
  for (const text of texts) {
    const count = (marks: RegExp) => text.match(marks)?.length ?? 0;
    const most = Math.max(...candidates.map(({ marks }) => count(marks)));
    if (candidates === languages && Math.max(...foreignMarks.map(count)) > most) return foreignLanguage;
    if (most === 0) continue;
    candidates = candidates.filter(({ marks }) => count(marks) === most);
    if (candidates.length === 1) break;
  }
  return candidates.find(({ code }) => interfaceCode.startsWith(code)) ?? candidates[0] ?? english;
}
