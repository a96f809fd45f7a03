/** What a failure says, or else the other words. Anything can be thrown. */
export function messageOf(error: unknown, otherwise = String(error)): string {
  return (error instanceof Error && error.message) || otherwise;
}
