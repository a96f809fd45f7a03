import type { ListChange } from '../contracts/application.js';

interface Identified {
  id: string;
}

/** What leads from a list to the next one. Entries that have not changed must be the same objects in both. */
export function listChange<T extends Identified>(earlier: readonly T[], next: readonly T[]): ListChange<T> {
  const { start, from, to } = differentPart(earlier, next);
  const [before, after, ids] = [new Set(from), new Set(to), new Set(to.map(({ id }) => id))];
  // Those that stay may still have changed places with each other; then all from the first to the last such are sent.
  const moved = new Set(
    differentPart(
      from.filter((entry) => after.has(entry)),
      to.filter((entry) => before.has(entry)),
    ).to,
  );
  return {
    removed: from.filter(({ id }) => !ids.has(id)).map(({ id }) => id),
    placed: to.flatMap((entry, index) =>
      before.has(entry) && !moved.has(entry) ? [] : [{ index: start + index, entry }],
    ),
  };
}

/** Both lists without what they begin and end with alike. */
function differentPart<T>(earlier: readonly T[], next: readonly T[]): { start: number; from: T[]; to: T[] } {
  const shorter = Math.min(earlier.length, next.length);
  let start = 0;
  while (start < shorter && earlier[start] === next[start]) start += 1;
  let end = 0;
  while (end < shorter - start && earlier.at(-1 - end) === next.at(-1 - end)) end += 1;
  return { start, from: earlier.slice(start, earlier.length - end), to: next.slice(start, next.length - end) };
}

/** The list after the change; the same one when that changes nothing. */
export function applyListChange<T extends Identified>(list: T[], { removed, placed }: ListChange<T>): T[] {
  if (removed.length + placed.length === 0) return list;
  const leaving = new Set([...removed, ...placed.map(({ entry }) => entry.id)]);
  const next = list.filter(({ id }) => !leaving.has(id));
  // From the first place to the last, so that each finds those before it where they belong.
  for (const { index, entry } of placed) next.splice(index, 0, entry);
  return next;
}
