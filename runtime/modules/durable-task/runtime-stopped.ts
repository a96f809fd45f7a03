/** The reason with which the runtime aborts its work when it stops. */
export const runtimeStopped = 'Runtime lifecycle stopped';

/**
 * A task that is aborted for this reason was neither cancelled nor did it fail: it stays as it is, and the next start
 * takes it up.
 */
export function isRuntimeStopped(reason: unknown): boolean {
  return (reason instanceof Error ? reason.message : reason) === runtimeStopped;
}
