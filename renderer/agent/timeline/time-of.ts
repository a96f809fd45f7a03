/** Times that were parsed: the same few thousand are compared again with every word that arrives. */
const parsedTimes = new Map<string, number>();
const mostTimes = 20_000;

/** Epoch milliseconds; 0 for what is no time. */
export function timeOf(time: string): number {
  const known = parsedTimes.get(time);
  if (known !== undefined) return known;
  const parsed = Date.parse(time) || 0;
  if (parsedTimes.size >= mostTimes) parsedTimes.clear();
  parsedTimes.set(time, parsed);
  return parsed;
}
