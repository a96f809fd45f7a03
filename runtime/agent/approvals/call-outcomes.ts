/** What the database has refused, by run. Only here does anybody know how these calls have ended. */
const unwritten = new Map<string, (() => void)[]>();

/**
 * Writes down what came of a call for which the user was asked. It has ended one way or the other, and the model must hear
 * of that, not of what failed afterwards. What is refused is written once more before the run ends: `write` must allow that.
 */
export function writeOutcome(runId: string, write: () => void): void {
  if (!succeeds(write)) unwritten.set(runId, [...(unwritten.get(runId) ?? []), write]);
}

/** A run with an open call cannot complete, and one that is resumed would take the call for interrupted. */
export function writeMissedOutcomes(runId: string): void {
  const missed = unwritten.get(runId) ?? [];
  unwritten.delete(runId);
  missed.forEach(succeeds);
}

function succeeds(write: () => void): boolean {
  try {
    write();
    return true;
  } catch (error) {
    console.error('[Agent Runtime] The outcome of an approved call could not be kept with its run', error);
    return false;
  }
}
