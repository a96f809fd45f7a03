/**
 * Text as people search it: width, letter case and blanks beside Chinese characters do not count, so that "龙井2" finds
 * "龙井 2".
 */
function searchable(text: string): string {
  return text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/(?<=\p{Script=Han})\s+(?=[\p{Script=Han}\d])|(?<=\d)\s+(?=\p{Script=Han})/gu, '');
}

/** Whether the text holds every word of the query, in any order. */
export function holdsWords(query: string, text: string): boolean {
  const searched = searchable(text);
  return query.split(/\s+/).every((word) => searched.includes(searchable(word)));
}
