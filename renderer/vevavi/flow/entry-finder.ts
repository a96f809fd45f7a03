/**
 * Finds the entry with an id in a list, first where it is expected. A canvas has thousands of cards, which mostly stay in
 * their order: an index of them is made only when one does not.
 */
export function entryFinder<Entry extends { id: string }>(
  entries: readonly Entry[],
): (id: string, expectedIndex: number) => Entry | undefined {
  let byId: ReadonlyMap<string, Entry> | undefined;
  return (id, expectedIndex) => {
    const expected = entries[expectedIndex];
    if (expected?.id === id) return expected;
    byId ??= new Map(entries.map((entry) => [entry.id, entry]));
    return byId.get(id);
  };
}
