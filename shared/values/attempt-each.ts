/**
 * Takes a step for each item, whatever becomes of the others, and gives the failures. For the way out of a failure, and for
 * loops over projects: one that cannot be read must not keep the rest from their turn.
 */
export function attemptEach<Item>(items: Iterable<Item>, step: (item: Item) => void): { item: Item; error: unknown }[] {
  const failures: { item: Item; error: unknown }[] = [];
  for (const item of items) {
    try {
      step(item);
    } catch (error) {
      failures.push({ item, error });
    }
  }
  return failures;
}
