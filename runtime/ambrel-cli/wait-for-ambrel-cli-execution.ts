import { abortableDelay } from '../kernel/abortable-delay.js';
import { ambrelCliLimits } from './ambrel-cli-limits.js';
import type { AmbrelCliRunResult } from './ambrel-cli-service.js';
import { ambrelCliTerminalMediaFailure, providerCompleted, providerFailed } from './parse-ambrel-cli-output.js';

export interface AmbrelCliWaiting {
  initialResult: AmbrelCliRunResult;
  timeoutMs: number;
  signal?: AbortSignal;
  onProgress?(progress: { attempt: number; providerStatus?: string; nextDelayMs: number }): void;
  poll(): Promise<AmbrelCliRunResult>;
  now?(): number;
  sleep?(delayMs: number, signal?: AbortSignal): Promise<void>;
}

const firstDelayMs = 2_000;
const longestDelayMs = 15_000;
const mostPolls = 120;

/** Asks for the state of an execution until it has brought media. Never orders anything. */
export async function waitForAmbrelCliExecution({
  initialResult,
  timeoutMs,
  signal,
  onProgress,
  poll,
  now = Date.now,
  sleep = abortableDelay,
}: AmbrelCliWaiting): Promise<AmbrelCliRunResult> {
  const { executionId } = initialResult;
  if (!executionId || initialResult.media.length > 0) return initialResult;
  refuseEnded(executionId, initialResult);
  const deadline = now() + Math.min(Math.max(timeoutMs, 1_000), ambrelCliLimits.maxTimeoutMs);
  let { providerStatus } = initialResult;
  let delayMs = firstDelayMs;
  for (let attempt = 1; attempt <= mostPolls; attempt += 1) {
    signal?.throwIfAborted();
    if (now() + delayMs > deadline) {
      throw new Error(
        `Ambrel execution ${executionId} timed out while waiting; the remote task may still be running and must be recovered by execution ID instead of regenerated`,
      );
    }
    onProgress?.({ attempt, providerStatus, nextDelayMs: delayMs });
    await sleep(delayMs, signal);
    const result = await poll();
    if (result.executionId !== undefined && result.executionId !== executionId) {
      throw new Error('Ambrel status returned a different execution ID');
    }
    if (result.status !== 'completed') {
      throw new Error(`Ambrel execution ${executionId} status query failed (${result.status})`);
    }
    refuseFailed(executionId, result);
    if (result.media.length > 0) {
      const { powerConsumption, powerBalanceAmount } = { ...result, ...withoutGaps(initialResult) };
      return { ...result, executionId, powerConsumption, powerBalanceAmount };
    }
    refuseEnded(executionId, result);
    providerStatus = result.providerStatus;
    delayMs = Math.min(longestDelayMs, 2 * delayMs);
  }
  throw new Error(
    `Ambrel execution ${executionId} exceeded ${mostPolls} bounded status queries; regeneration is blocked`,
  );
}

/** What the order itself said of its price holds over what is said later. */
function withoutGaps({ powerConsumption, powerBalanceAmount }: AmbrelCliRunResult) {
  return {
    ...(powerConsumption !== undefined && { powerConsumption }),
    ...(powerBalanceAmount !== undefined && { powerBalanceAmount }),
  };
}

function refuseFailed(executionId: string, { providerStatus }: AmbrelCliRunResult): void {
  if (providerFailed(providerStatus)) throw new Error(`Ambrel execution ${executionId} failed: ${providerStatus}`);
}

function refuseEnded(executionId: string, result: AmbrelCliRunResult): void {
  const mediaFailure = ambrelCliTerminalMediaFailure({ ...result, executionId });
  if (mediaFailure) throw new Error(mediaFailure);
  refuseFailed(executionId, result);
  if (providerCompleted(result.providerStatus)) {
    throw new Error(`Ambrel execution ${executionId} completed without returning deliverable media`);
  }
}
