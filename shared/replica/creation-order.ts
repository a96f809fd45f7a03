interface Created {
  createdAt: string;
}

/** Lists known to be in order. Live updates come as fast as a model writes: they must not parse every date again. */
const ordered = new WeakSet<readonly Created[]>();

/** A time that cannot be read stands last, where a new entry would. */
function timeOf({ createdAt }: Created): number {
  const time = Date.parse(createdAt);
  return Number.isNaN(time) ? Number.POSITIVE_INFINITY : time;
}

function remember<T extends Created>(entries: T[]): T[] {
  ordered.add(entries);
  return entries;
}

/** The entries from the oldest to the newest, equal times in the order in which they came. */
export function inCreationOrder<T extends Created>(entries: T[]): T[] {
  if (ordered.has(entries)) return entries;
  const timed = entries.map((entry) => ({ entry, time: timeOf(entry) }));
  if (timed.every(({ time }, at) => at === 0 || timed[at - 1]!.time <= time)) return remember(entries);
  // Not by subtraction: two times without a value would give no number.
  timed.sort((left, right) => (left.time === right.time ? 0 : left.time < right.time ? -1 : 1));
  return remember(timed.map(({ entry }) => entry));
}

export function insertInCreationOrder<T extends Created>(entries: T[], entry: T): T[] {
  const before = inCreationOrder(entries);
  const time = timeOf(entry);
  let place = before.length;
  // From the end: a new entry is almost always the newest.
  while (place > 0 && timeOf(before[place - 1]!) > time) place -= 1;
  return remember(before.toSpliced(place, 0, entry));
}

/** Puts an entry in the place of one that was created at the same time. */
export function replaceInCreationOrder<T extends Created>(entries: T[], place: number, entry: T): T[] {
  const next = entries.with(place, entry);
  return ordered.has(entries) ? remember(next) : next;
}
