import type { Language } from './language.js';

/** Alternatives of a regular expression each, in lower case. */
interface CompanyWords {
  /** What stands before it: "with". */
  begins: string;
  and: string;
  music: string;
  /** Words to read or to hear. */
  words: string;
  /** "A man with a guitar" is seen in the film. */
  articles: string;
  /** What may follow: "with music | about a fox". */
  next: string;
}

/** Finds "with quiet piano and subtitles", in languages that put blanks between their words. */
export function filmCompany(known: CompanyWords): Pick<Language['film'], 'company' | 'music' | 'words'> {
  const { begins, and, music, words, articles, next } = known;
  const thing = `(?:(?!(?:${articles}|${and})\\s)[\\p{L}'’-]+\\s+){0,3}?(?:${music}|${words})(?!\\p{L})`;
  const more = `(?:,|,?\\s+${and})\\s+(?:(?:${begins})\\s+)?${thing}`;
  const end = `[\\s.!?]*(?:$|[,.;:])|\\s+(?:${next})\\s`;
  return {
    company: new RegExp(`(?:[,;.]\\s*|\\s+)(?:${and}\\s+)?(?:${begins})\\s+${thing}(?:${more})*(?=${end})`, 'giu'),
    music: new RegExp(music, 'iu'),
    words: new RegExp(words, 'iu'),
  };
}
