/*
 * Runs one claimed step from start to stored end. The constructor schedules the run, which
 * executes the work, then either completes the step or settles its failure, while a heartbeat
 * extends the lease. Progress, renewal and end are all written through #write, which compares the
 * lease token inside the port's transaction and changes nothing once the lease is gone. A
 * heartbeat that finds the lease lost, or cannot store the renewal, aborts the signal given to the
 * executor.
 */
import type { ConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import type { ToolJson } from '../../kernel/tool-json.js';
import { completeStep, type DurableTaskClaim } from './durable-task-claims.js';
import { DurableTaskResourceBusyError, RetryableDurableTaskError, stepFailureOf } from './durable-task-errors.js';
import type { DurableTaskExecutor } from './durable-task-executor.js';
import { copyDurableTaskJson } from './durable-task-json.js';
import {
  aggregateRun,
  applyFailurePolicy,
  type DurableTaskRecord,
  type DurableTaskStep,
  endStep,
  followClock,
  holdsLease,
  markCancelled,
  requireDurableTaskStep,
  setFailure,
} from './durable-task-record.js';
import type { DurableTaskSchedulerPort } from './durable-task-scheduler-port.js';
import { isRuntimeStopped } from './runtime-stopped.js';

export interface DurableTaskAttemptParts {
  port: DurableTaskSchedulerPort;
  now: () => number;
  leaseDurationMs: number;
  heartbeatIntervalMs: number;
  copy: ConversationCopy;
}

/**
 * One execution of a claimed step. It keeps the lease alive and writes its end, but only while it holds the lease:
 * whatever a lost attempt still has to say is dropped.
 */
export class DurableTaskAttempt {
  readonly claim: DurableTaskClaim;
  /** Nothing of the attempt runs any more. Fails when its end could not be stored. */
  readonly ended: Promise<void>;
  readonly #executor: DurableTaskExecutor;
  readonly #parts: DurableTaskAttemptParts;
  readonly #controller = new AbortController();
  /**
   * Local copy of the stored expiry, moved on by #renew, so keepLease can judge the lease without
   * reading the record.
   */
  #leaseEndsAt: number;
  #isRenewing = false;

  constructor(claim: DurableTaskClaim, executor: DurableTaskExecutor, parts: DurableTaskAttemptParts) {
    this.claim = claim;
    this.#executor = executor;
    this.#parts = parts;
    this.#leaseEndsAt = claim.lease.expiresAt;
    // Begins after the scheduler has noted it.
    this.ended = Promise.resolve().then(() => this.#run());
  }

  abort(reason: unknown): void {
    // This only signals: the attempt ends when the executor's promise settles. The first reason
    // stays, as later aborts of the same controller have no effect.
    this.#controller.abort(reason);
  }

  /** Keeps the lease after the machine has slept, before somebody else takes what the attempt still holds. */
  async keepLease(): Promise<void> {
    if (this.#leaseEndsAt <= this.#parts.now()) await this.#beat();
  }

  async #run(): Promise<void> {
    const stopHeartbeat = this.#startHeartbeat();
    try {
      // A failure to store the completion also lands in the catch below, not just a failure of the
      // work itself.
      await this.#complete(await this.#execute());
    } catch (error) {
      await this.#settleFailure(error);
    } finally {
      // Stopped last, so the lease is still renewed while the end is being written.
      stopHeartbeat();
    }
  }

  async #execute(): Promise<ToolJson | undefined> {
    const { runId, item, attempt, input, lease } = this.claim;
    const output = await this.#executor.execute({
      runId,
      item,
      attempt,
      input,
      lease: structuredClone(lease),
      signal: this.#controller.signal,
      reportProgress: (progress, detail) => this.#reportProgress(progress, detail),
    });
    // With undefined, completeStep leaves the step's output unset.
    return output === undefined ? undefined : copyDurableTaskJson(output, `Step ${item.id} output`);
  }

  async #complete(output: ToolJson | undefined): Promise<void> {
    await this.#write((step) => completeStep(step, output, this.#parts.copy));
  }

  async #settleFailure(error: unknown): Promise<void> {
    // Nothing is written when the runtime stops: the step stays running with its lease, and a
    // later claim pass can take it back once that has expired.
    if (isRuntimeStopped(this.#controller.signal.reason)) return;
    const { runId, item } = this.claim;
    // The work may be done although the attempt failed, for instance when the database was locked at its end.
    const output = this.#executor.recordedOutput?.({ runId, item });
    if (output !== undefined) return this.#complete(output);
    const isRetryable = error instanceof RetryableDurableTaskError || this.#executor.isRetryable?.(error) === true;
    await this.#write((step, record, timestamp) => {
      // Cancellation is tested first, so a cancelled run never goes into another retry. With
      // maxAttempts 3, retryable failures of attempts 1 and 2 wait for a retry and that of attempt
      // 3 fails the step.
      if (record.cancelRequested || (error instanceof Error && error.name === 'AbortError')) {
        markCancelled(step, this.#parts.copy('durable.schedulingCancelled'));
      } else if (isRetryable && step.attempt < step.maxAttempts) {
        this.#awaitRetry(step, timestamp);
      } else {
        const detail = this.#parts.copy('durable.itemFailed', { itemId: item.id });
        endStep(step, 'failed', detail);
        applyFailurePolicy(record, item, detail);
      }
      if (step.status !== 'cancelled') setFailure(step, stepFailureOf(error));
    });
  }

  #awaitRetry(step: DurableTaskStep, timestamp: number): void {
    const { backoffMs = 0 } = this.claim.item.retry ?? {};
    // Claiming counts leases as running work and locks their keys, so a lease left here would
    // block other steps during the wait.
    delete step.lease;
    step.status = 'retry_wait';
    // The wait doubles with each attempt: a backoff of 500 ms gives 500, 1000, then 2000. Without
    // a retry setting it is 0 and the step is due at once.
    step.nextAttemptAt = timestamp + backoffMs * 2 ** (step.attempt - 1);
    step.detail = this.#parts.copy('durable.waitingRetry');
  }

  async #reportProgress(progress: number, detail?: string): Promise<void> {
    if (!Number.isFinite(progress)) return;
    await this.#write((step, _record, timestamp) => {
      // Progress stays between 0 and 99 and never falls: 42.6 is stored as 43, a later 10 leaves
      // 43, and 150 gives 99.
      step.progress = Math.max(step.progress, Math.min(99, Math.max(0, Math.round(progress))));
      if (detail) step.detail = detail;
      this.#renew(step, timestamp);
    });
  }

  #renew(step: DurableTaskStep, timestamp: number): void {
    this.#leaseEndsAt = timestamp + this.#parts.leaseDurationMs;
    step.lease!.expiresAt = this.#leaseEndsAt;
  }

  #startHeartbeat(): () => void {
    const timer = setInterval(() => void this.#beat(), this.#parts.heartbeatIntervalMs);
    // The timer alone must not keep the process alive.
    timer.unref();
    return () => clearInterval(timer);
  }

  async #beat(): Promise<void> {
    // Beats must not overlap when a write takes longer than the interval, and an aborted attempt
    // no longer extends its lease.
    if (this.#isRenewing || this.#controller.signal.aborted) return;
    this.#isRenewing = true;
    try {
      const isLive = await this.#write((step, _record, timestamp) => this.#renew(step, timestamp));
      if (!isLive) this.abort(leaseLost());
    } catch (error) {
      this.abort(error);
    }
    this.#isRenewing = false;
  }

  /** Answers whether the attempt still held its lease. Without it nothing is changed. */
  async #write(
    change: (step: DurableTaskStep, record: DurableTaskRecord, timestamp: number) => void,
  ): Promise<boolean> {
    const { runId, item, lease } = this.claim;
    const timestamp = this.#parts.now();
    try {
      return await this.#parts.port.transact(
        runId,
        (record) => {
          const step = requireDurableTaskStep(record, item.id);
          // Only the token is asked about, not the time, so a lapsed lease can still be renewed if
          // nobody has taken the step back.
          if (!holdsLease(step, lease.token)) return false;
          followClock(record, timestamp);
          change(step, record, timestamp);
          // Comes after the change, because the run's state is derived from its steps.
          aggregateRun(record, timestamp);
          return true;
        },
        timestamp,
      );
    } catch (error) {
      // Somebody else holds our keys, so the lease had lapsed in the meantime.
      if (error instanceof DurableTaskResourceBusyError) return false;
      throw error;
    }
  }
}

export function leaseLost(): Error {
  return new Error('Agent Tool Call lease is no longer valid');
}
