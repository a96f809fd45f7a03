import { activePiRuns } from './active-pi-runs.js';
import { settlesWithin } from './settle-or-abort.js';

/** Asks the agent to stop and gives it a moment to do so. False when none is at work for the run. */
export async function abortPiAgent(runId: string, timeoutMs = 2_000): Promise<boolean> {
  const active = activePiRuns.get(runId);
  if (!active) return false;
  await settlesWithin(active.session.abort(), timeoutMs);
  return true;
}
