/** Pixels have been rounded. */
export const areEven = (one: number, other: number) => Math.abs(one - other) <= 2;

/** Closer than this, cards seem to touch. */
const leastGap = 8;

/** The gap that people have chosen, as far as can be seen: the one that most share, or else one in the middle. */
export function usualGap(gaps: readonly number[], least = 0): number | undefined {
  const clear = withoutAccidental(clearGaps(gaps));
  const [shared] = mostShared(clear);
  if (shared === undefined || timesOf(shared, clear) > Math.max(1, clear.length / 4)) return shared;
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

/** The values that most share, the least first. */
export function mostShared(values: readonly number[]): number[] {
  const shares = values.map((value) => ({ value, times: timesOf(value, values) }));
  const most = Math.max(...shares.map(({ times }) => times));
  return shares.flatMap(({ value, times }) => (times === most ? value : [])).sort((one, other) => one - other);
}

export const timesOf = (value: number, values: readonly number[]) =>
  values.filter((other) => other >= value && areEven(value, other)).length;
