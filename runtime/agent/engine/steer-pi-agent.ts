import { activePiRuns } from './active-pi-runs.js';

/**
 * Tells the agent something while it works. True when it has taken the text and the caller has confirmed that; otherwise
 * the text has to reach it in another way.
 */
export async function steerPiAgent(runId: string, text: string, confirm: () => boolean = () => true): Promise<boolean> {
  const active = activePiRuns.get(runId);
  if (active?.phase !== 'prompting' || !(await active.session.steer(text))) return false;
  const isStillListening = activePiRuns.get(runId) === active && active.phase === 'prompting';
  return isStillListening && confirm();
}
