/** A record as JSON knows it: no date, no map, no instance of a class. */
export function isPlainObject(value: object): value is Record<string, unknown> {
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

/** Whatever the name: assigned, a member called `__proto__` would become the prototype, and be lost. */
export function setMember(record: Record<string, unknown>, name: string, value: unknown): void {
  if (name !== '__proto__') record[name] = value;
  else Object.defineProperty(record, name, { value, enumerable: true, configurable: true, writable: true });
}

/**
 * The keys in the order of our stored hashes: array indices in numeric order, then all others by their UTF-16 code
 * units. (`canonicalToolJson` has another order.)
 */
export function keysIndicesFirst(record: object): string[] {
  // JavaScript itself puts the indices first, in numeric order; what is left is sorting the rest.
  const keys = Object.keys(record);
  const firstName = keys.findIndex((key) => !isArrayIndex(key));
  if (firstName === 0) return keys.sort();
  return firstName < 0 ? keys : [...keys.slice(0, firstName), ...keys.slice(firstName).sort()];
}

function isArrayIndex(key: string): boolean {
  return /^(?:0|[1-9]\d{0,9})$/.test(key) && Number(key) < 2 ** 32 - 1;
}
