import { setTimeout } from 'node:timers/promises';
import type { RuntimeUpgradeFailed } from '../../shared/contracts/runtime-messages.js';
import { messageOf } from '../../shared/values/message-of.js';
import type { ParentPort } from '../host-link/parent-port.js';

/** The data could not be brought to the present schema. Its message is shown to the user. */
class WorkspaceUpgradeError extends Error {
  override readonly name = 'WorkspaceUpgradeError';
}

/** Marks whatever fails in it as a failure of the upgrade. */
export function upgradingWorkspace<Result>(upgrade: () => Result): Result {
  try {
    return upgrade();
  } catch (cause) {
    throw new WorkspaceUpgradeError(messageOf(cause), { cause });
  }
}

const hostAnswerMs = 2_000;

/** Tells the host why the workspace cannot be opened. It ends this process when it has heard that. */
export async function tellingUpgradeFailure<Result>(port: ParentPort, open: () => Promise<Result>): Promise<Result> {
  try {
    return await open();
  } catch (error) {
    if (error instanceof WorkspaceUpgradeError) {
      console.error('[Agent Runtime] The workspace could not be upgraded', error);
      port.postMessage({ type: 'runtime.upgrade.failed', reason: error.message } satisfies RuntimeUpgradeFailed);
      await setTimeout(hostAnswerMs);
    }
    throw error;
  }
}
