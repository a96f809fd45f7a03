/** The previous list when the next one holds the same entries, so that whoever compares lists has nothing to do. */
export function keepList<Entry>(next: Entry[], previous: Entry[]): Entry[] {
  return next.length === previous.length && next.every((entry, index) => entry === previous[index]) ? previous : next;
}
