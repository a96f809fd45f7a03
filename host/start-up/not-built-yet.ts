/**
 * Throws an error that names the operation, so callers get no value.
 */
export function notBuiltYet(operation: string): never {
  throw new Error(`${operation} is not built yet`);
}
