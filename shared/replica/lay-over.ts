/**
 * `target` with `members` laid over it. Whatever they do not change stays the same object, and so does the whole when
 * they change nothing: pages redraw what is a new object. Members without a value count as absent.
 */
export function layOver<T extends object>(target: T, members: Partial<T>): T {
  const changes = Object.entries(members).filter(
    ([name, value]) => value !== undefined && !isSame(target[name as keyof T], value),
  );
  return changes.length > 0 ? { ...target, ...Object.fromEntries(changes) } : target;
}

/** Values from another process are never the same objects, so their content decides. */
function isSame(left: unknown, right: unknown): boolean {
  if (left === right) return true;
  return typeof left === 'object' && typeof right === 'object' && haveSameJson(left, right);
}

export function haveSameJson(left: unknown, right: unknown): boolean {
  return JSON.stringify(left) === JSON.stringify(right);
}
