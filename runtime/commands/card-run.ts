import { isLeftToNextStart } from '../agent/engine/pi-run-engine.js';
import type { AgentRunCoordinator } from '../modules/agent-execution/application/agent-run-coordinator.js';
import type { Services } from '../store/store-services.js';

export interface CardRunParts {
  services: Services<'agentRunReads' | 'agentRunUpdates'>;
  runs: Pick<AgentRunCoordinator, 'run'>;
  notifySnapshot(): void;
}

export interface CardRun {
  /** Just created. */
  runId: string;
  work(signal: AbortSignal): Promise<unknown>;
  /** What its card says afterwards. */
  completed: string;
  describeFailure(error: unknown): string;
}

/**
 * Carries out what a page asked for at one card, without an agent. Whatever happens, the run ends with it, because an open
 * one would block its card. Only a runtime that stops leaves it to the next start.
 */
export async function carryOutCardRun(
  { services, runs, notifySnapshot }: CardRunParts,
  { runId, work, completed, describeFailure }: CardRun,
): Promise<void> {
  const { agentRunReads, agentRunUpdates } = services;
  let signal: AbortSignal | undefined;
  try {
    await runs.run(runId, async (stop) => {
      signal = stop;
      notifySnapshot();
      await work(signal);
    });
    agentRunUpdates.update(runId, { status: 'completed', progress: 100, detail: completed, approval: null });
  } catch (error) {
    if (!isLeftToNextStart({ signal }) && agentRunReads.get(runId)?.status !== 'cancelled') {
      agentRunUpdates.update(runId, {
        status: 'failed',
        progress: 100,
        detail: describeFailure(error),
        approval: null,
      });
    }
    throw error;
  } finally {
    notifySnapshot();
  }
}
