const words = new Intl.Segmenter(undefined, { granularity: 'word' });
const mostTerms = 20;

/**
 * The words of a question, in lower case; also of scripts that write no blanks between them. Very short ones stand in every
 * text, so they count only when there is nothing else.
 */
export function searchTerms(query: string): string[] {
  const terms = [...words.segment(query.toLowerCase())].flatMap((part) => (part.isWordLike ? [part.segment] : []));
  const telling = terms.filter((term) => term.length >= (/^[\x20-\x7e]*$/.test(term) ? 3 : 2));
  return [...new Set(telling.length > 0 ? telling : terms)].slice(0, mostTerms);
}

/** How many of the terms a text holds. */
export function countTerms(text: string, terms: readonly string[]): number {
  const searched = text.toLowerCase();
  return terms.filter((term) => searched.includes(term)).length;
}
