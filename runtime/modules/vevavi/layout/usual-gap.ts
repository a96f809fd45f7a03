/** Pixels have been rounded. */
export const areEven = (one: number, other: number) => Math.abs(one - other) <= 2;

/** Closer than this, cards seem to touch. */
const leastGap = 8;

/** Names stand above cards, and need as much. Those that were fitted together more closely do without. */
const leastForName = 20;

/** The gap that people have chosen, as far as can be seen: the one that most share, or else one in the middle. */
export function usualGap(gaps: readonly number[], least = 0): number | undefined {
  const clear = withoutAccidental(clearGaps(gaps));
  // Where most cards lie on others, the few that touch were not laid so on purpose.
  if (clear.length < gaps.filter((gap) => gap < 0).length && clear[0]! < leastGap) return undefined;
  const { values, times } = mostShared(clear);
  if (times > Math.max(1, clear.length / 4) || clear.length === 0) {
    const [shared] = values;
    return shared !== undefined && shared >= leastGap && shared < leastForName ? Math.max(least, shared) : shared;
  }
  return Math.max(least, clear[(clear.length - 1) >> 1]!);
}

/** A few cards that nearly touch among others with gaps came to do so by chance. */
function withoutAccidental(gaps: readonly number[]): readonly number[] {
  const wide = gaps.filter((gap) => gap >= leastGap);
  return 2 * wide.length >= gaps.length ? wide : gaps;
}

/** The gaps between cards that neither lie on one another nor come first, the least first. */
export const clearGaps = (gaps: readonly number[]) =>
  gaps.filter((gap) => gap >= 0 && gap < Infinity).sort((one, other) => one - other);

/** The values that most share, the least first, and how many share each. */
export function mostShared(values: readonly number[]): { values: number[]; times: number } {
  const inTurn = values.toSorted((one, other) => one - other);
  let shared: { values: number[]; times: number } = { values: [], times: 0 };
  let first = 0;
  for (const [at, value] of inTurn.entries()) {
    while (!areEven(inTurn[first]!, value)) first += 1;
    const times = at - first + 1;
    if (times > shared.times) shared = { values: [], times };
    if (times === shared.times) shared.values.push(inTurn[first]!);
  }
  return shared;
}
