/** An error with its causes in one line. Network failures say what went wrong only in their cause. */
export function errorText(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  // A refused connection to a name with two addresses has no message of its own, only a code.
  const own = error.message || String((error as NodeJS.ErrnoException).code ?? error.name);
  return error.cause === undefined ? own : `${own}: ${errorText(error.cause)}`;
}
