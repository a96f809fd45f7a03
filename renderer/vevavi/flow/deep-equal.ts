/** Whether two values hold the same data. Functions are all alike: those of cards read the newest state when called. */
export function deepEqualIgnoringFunctions(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a === 'function' && typeof b === 'function') return true;
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false;
  if (Array.isArray(a) || Array.isArray(b)) {
    if (!Array.isArray(a) || !Array.isArray(b) || a.length !== b.length) return false;
    return a.every((entry, index) => deepEqualIgnoringFunctions(entry, b[index]));
  }
  const keys = dataKeys(b);
  return (
    keys.length === dataKeys(a).length &&
    keys.every((key) => Object.hasOwn(a, key) && deepEqualIgnoringFunctions(field(a, key), field(b, key)))
  );
}

const field = (record: object, key: string) => (record as Record<string, unknown>)[key];
const dataKeys = (record: object) => Object.keys(record).filter((key) => typeof field(record, key) !== 'function');
