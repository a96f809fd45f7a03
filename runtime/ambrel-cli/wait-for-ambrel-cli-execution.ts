import { abortableDelay } from '../kernel/abortable-delay.js';
import { ambrelCliLimits } from './ambrel-cli-limits.js';
import type { AmbrelCliRunResult } from './ambrel-cli-service.js';
import { providerAtWork, providerCompleted, providerFailed } from './parse-ambrel-cli-output.js';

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
/** A question that takes so much longer than its pause was held up: the machine has slept, or the service was away. */
const interruptionMs = 60_000;

/**
 * Asks for the state of an execution until it is under way no more, and gives the last answer, which may be anything but
 * "not yet". Never orders anything.
 */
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
  if (!executionId || !isUnderWay(initialResult)) return initialResult;
  const longestWaitMs = Math.min(Math.max(timeoutMs, 1_000), ambrelCliLimits.maxTimeoutMs);
  let { providerStatus } = initialResult;
  // Not the clock's time: a machine that has slept for hours has not waited.
  let waitedMs = 0;
  let delayMs = firstDelayMs;
  for (let attempt = 1; attempt <= mostPolls; attempt += 1) {
    signal?.throwIfAborted();
    if (waitedMs + delayMs > longestWaitMs) {
      throw new Error(
        `Ambrel execution ${executionId} timed out while waiting; the remote task may still be running and must be recovered by execution ID instead of regenerated`,
      );
    }
    onProgress?.({ attempt, providerStatus, nextDelayMs: delayMs });
    const since = now();
    await sleep(delayMs, signal);
    const result = await poll();
    if (!isUnderWay(result)) {
      return {
        ...result,
        executionId: result.executionId ?? executionId,
        // The first answer may name what is only set aside for the order.
        powerConsumption: result.powerConsumption ?? initialResult.powerConsumption,
        powerBalanceAmount: result.powerBalanceAmount ?? initialResult.powerBalanceAmount,
      };
    }
    providerStatus = result.providerStatus;
    const isInterrupted = now() - since > delayMs + interruptionMs;
    waitedMs = isInterrupted ? 0 : waitedMs + delayMs;
    delayMs = isInterrupted ? firstDelayMs : Math.min(longestDelayMs, 2 * delayMs);
  }
  throw new Error(
    `Ambrel execution ${executionId} exceeded ${mostPolls} bounded status queries; regeneration is blocked`,
  );
}

/** More may come. Of several pictures some are ready first, and all of them are paid for. */
export function isUnderWay(result: AmbrelCliRunResult): boolean {
  const { status, apiError, media, mediaFailures = [], providerStatus } = result;
  if (status !== 'completed' || apiError) return false;
  const hasEnded = providerFailed(providerStatus) || providerCompleted(providerStatus);
  return providerAtWork(providerStatus) || !(hasEnded || media.length > 0 || mediaFailures.length > 0);
}
