/** Pixels have been rounded. */
export const areEven = (one: number, other: number) => Math.abs(one - other) <= 2;

/** The gap that people have chosen, as far as can be seen: the one that most share, or else one in the middle. */
export function usualGap(gaps: readonly number[], least = 0): number | undefined {
  const clear = clearGaps(gaps);
  const shared = mostShared(clear);
  if (!shared || shared.times > Math.max(1, clear.length / 4)) return shared?.value;
  return Math.max(least, clear[(clear.length - 1) >> 1]!);
}

/** The gaps between cards that neither lie on one another nor come first, the least first. */
export const clearGaps = (gaps: readonly number[]) =>
  gaps.filter((gap) => gap >= 0 && gap < Infinity).sort((one, other) => one - other);

/** The least of the values that most share, if only each has its own. */
export function mostShared(values: readonly number[]): { value: number; times: number } | undefined {
  const inTurn = values.toSorted((one, other) => one - other);
  let shared = inTurn.length > 0 ? { value: inTurn[0]!, times: 1 } : undefined;
  let first = 0;
  for (const [at, value] of inTurn.entries()) {
    while (!areEven(inTurn[first]!, value)) first += 1;
    const times = at - first + 1;
    if (times > shared!.times) shared = { value: inTurn[first]!, times };
  }
  return shared;
}
