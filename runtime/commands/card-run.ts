import { isLeftToNextStart } from '../agent/engine/pi-run-engine.js';
import { onceThereIsRoom } from '../kernel/once-there-is-room.js';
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
  /** Takes back what the work has done before it failed or was stopped. May be called again. */
  takeBack?(): void;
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
  { runId, work, takeBack, completed, describeFailure }: CardRun,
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
    const end = () => {
      takeBack?.();
      if (agentRunReads.get(runId)?.status === 'cancelled') return;
      agentRunUpdates.update(runId, {
        status: 'failed',
        progress: 100,
        detail: describeFailure(error),
        approval: null,
      });
      notifySnapshot();
    };
    if (!isLeftToNextStart({ signal })) onceThereIsRoom(end);
    throw error;
  } finally {
    notifySnapshot();
  }
}
