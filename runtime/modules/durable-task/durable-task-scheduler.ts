import { randomUUID } from 'node:crypto';
import { type ConversationCopy, persistedConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import { DurableTaskAttempt, type DurableTaskAttemptParts, leaseLost } from './durable-task-attempt.js';
import {
  claimReadySteps,
  type DurableTaskClaim,
  prepareReadySteps,
  restBeforeNextClaim,
} from './durable-task-claims.js';
import { DurableTaskResourceBusyError, DurableTaskValidationError } from './durable-task-errors.js';
import type { DurableTaskExecutor } from './durable-task-executor.js';
import {
  aggregateRun,
  createDurableTaskRecord,
  type DurableTaskRecord,
  isTerminalDurableTaskStatus,
  markCancelled,
} from './durable-task-record.js';
import type { DurableTaskSchedulerPort } from './durable-task-scheduler-port.js';
import type { DurableTaskSpec } from './durable-task-spec.js';
import { isRuntimeStopped } from './runtime-stopped.js';

export interface DurableTaskSchedulerOptions {
  port: DurableTaskSchedulerPort;
  /** Who carries out the steps of each capability. */
  executors: ReadonlyMap<string, DurableTaskExecutor>;
  /** How many steps of one task may run at once. */
  concurrency?: number;
  leaseDurationMs?: number;
  heartbeatIntervalMs?: number;
  resourceContentionDelayMs?: number;
  workerId?: string;
  now?: () => number;
  createLeaseToken?: () => string;
  copy?: ConversationCopy;
}

/** Timers stand still while the machine sleeps, and the clock may be set: look again after a minute at the latest. */
const longestRestMs = 60_000;

/** Carries tasks to their end. One loop runs for each task, and each loop claims what is ready and waits for the rest. */
export class DurableTaskScheduler {
  readonly #port: DurableTaskSchedulerPort;
  readonly #executors: ReadonlyMap<string, DurableTaskExecutor>;
  readonly #attemptParts: DurableTaskAttemptParts;
  readonly #concurrency: number;
  readonly #resourceContentionDelayMs: number;
  readonly #workerId: string;
  readonly #createLeaseToken: () => string;
  /** Running in this process. */
  readonly #attempts = new Set<DurableTaskAttempt>();
  readonly #loops = new Map<string, Promise<DurableTaskRecord>>();
  /** What stops the attempts of each loop. It is made anew for each round. */
  readonly #rounds = new Map<string, AbortController>();
  /** Tasks that wait for keys which others hold, in the order in which they came, and those keys. */
  readonly #line = new Map<string, readonly string[]>();

  constructor(options: DurableTaskSchedulerOptions) {
    const leaseDurationMs = wholeNumber(options.leaseDurationMs, 30_000, 100);
    const thirdOfLease = Math.trunc(leaseDurationMs / 3);
    this.#port = options.port;
    this.#executors = options.executors;
    this.#attemptParts = {
      port: options.port,
      now: options.now ?? Date.now,
      leaseDurationMs,
      heartbeatIntervalMs: wholeNumber(options.heartbeatIntervalMs, thirdOfLease, 25, Math.trunc(leaseDurationMs / 2)),
      copy: options.copy ?? ((key, values) => persistedConversationCopy('en-US', key, values)),
    };
    this.#concurrency = wholeNumber(options.concurrency, 4, 1, 64);
    this.#resourceContentionDelayMs = wholeNumber(options.resourceContentionDelayMs, 50, 5, 5_000);
    this.#workerId = options.workerId ?? randomUUID();
    this.#createLeaseToken = options.createLeaseToken ?? randomUUID;
  }

  async createRun(runId: string, spec: DurableTaskSpec): Promise<DurableTaskRecord> {
    const record = createDurableTaskRecord(runId, spec, this.#attemptParts.now());
    const missing = this.#missingCapability(record.spec);
    if (missing) throw new DurableTaskValidationError(`No Executor is registered for capability ${missing}`);
    await this.#port.create(record);
    return record;
  }

  getRun(runId: string): Promise<DurableTaskRecord | undefined> {
    return this.#port.read(runId);
  }

  /**
   * Resolves once the task has ended, however it did. A loop that runs already is joined, and the signal is not used.
   * An abort cancels the task, except when the runtime stops: then the task stays as it is and the call fails with the
   * reason.
   */
  run(runId: string, signal?: AbortSignal): Promise<DurableTaskRecord> {
    const live = this.#loops.get(runId);
    if (live) return live;
    const loop = this.#runToEnd(runId, signal).finally(() => {
      this.#loops.delete(runId);
      this.#rounds.delete(runId);
      this.#line.delete(runId);
    });
    this.#loops.set(runId, loop);
    return loop;
  }

  async cancelRun(
    runId: string,
    reason = this.#attemptParts.copy('durable.cancelledByUser'),
  ): Promise<DurableTaskRecord> {
    const timestamp = this.#attemptParts.now();
    await this.#port.transact(
      runId,
      (record) => {
        if (isTerminalDurableTaskStatus(record.status)) return;
        record.cancelRequested = true;
        for (const step of Object.values(record.steps)) markCancelled(step, reason);
        aggregateRun(record, timestamp);
      },
      timestamp,
    );
    this.#abortAttempts(runId, new Error(reason));
    return this.#requireRecord(runId);
  }

  async #runToEnd(runId: string, signal: AbortSignal | undefined): Promise<DurableTaskRecord> {
    const { spec } = await this.#requireRecord(runId);
    const missing = this.#missingCapability(spec);
    if (missing) throw new Error(`No Executor is registered for ${missing}`);

    /** Why the loop must give up although the task has not ended. */
    let failure: { reason: unknown } | undefined;
    const stop = async () => {
      try {
        if (isRuntimeStopped(signal!.reason)) throw signal!.reason;
        await this.cancelRun(runId, this.#attemptParts.copy('durable.schedulingCancelled'));
      } catch (reason) {
        failure = { reason };
        this.#abortAttempts(runId, reason);
      }
    };
    if (signal?.aborted) await stop();
    else signal?.addEventListener('abort', stop, { once: true });
    try {
      for (;;) {
        if (failure) {
          await Promise.allSettled(this.#attemptsOf(runId).map(({ ended }) => ended));
          throw failure.reason;
        }
        const record = await this.#advance(runId);
        if (record) return record;
      }
    } finally {
      signal?.removeEventListener('abort', stop);
    }
  }

  /** One round: claims what is ready, then waits until there may be something new. Gives the record once it has ended. */
  async #advance(runId: string): Promise<DurableTaskRecord | undefined> {
    // Made before anything is read, so that a stop that comes in between is neither slept over nor missed by a claim.
    const round = new AbortController();
    this.#rounds.set(runId, round);
    let record = await this.#requireRecord(runId);
    let claims: DurableTaskClaim[] | undefined;
    // A claim writes the task, which has no more use for that once it has ended.
    if (!isTerminalDurableTaskStatus(record.status)) {
      claims = await this.#claim(record);
      for (const claim of claims ?? []) this.#launch(claim, round.signal);
      record = await this.#requireRecord(runId);
    }
    this.#abortLostAttempts(record);
    if (isTerminalDurableTaskStatus(record.status)) return record;
    const attempts = this.#attemptsOf(runId);
    if (claims && attempts.length) {
      await Promise.race(attempts.map(({ ended }) => ended));
      return undefined;
    }
    const restMs = claims ? restBeforeNextClaim(record, this.#attemptParts.now()) : 0;
    if (restMs === undefined) throw new Error('Durable Task has no executable Step or recoverable wait condition');
    // Ready but not claimed: others hold the slots or keys. Asking again at once would leave no time for anything else.
    await this.#rest(restMs || this.#resourceContentionDelayMs, round.signal);
    return undefined;
  }

  /** Gives nothing when another task holds a key that is needed, or waits for it longer; then nothing of the pass is stored. */
  async #claim(record: DurableTaskRecord): Promise<DurableTaskClaim[] | undefined> {
    const { copy, leaseDurationMs, now } = this.#attemptParts;
    // Leases of others are judged by this time: the machine may sleep between their renewal and the claim.
    const askedAt = now();
    await Promise.all([...this.#attempts].map((attempt) => attempt.keepLease()));
    const active = new Set(this.#attemptsOf(record.id).map(({ claim }) => claim.item.id));
    const isActive = (itemId: string) => active.has(itemId);
    const prepared = prepareReadySteps(record, { executors: this.#executors, isActive, copy });
    const keys = [...prepared.values()].flatMap((work) => ('resourceKeys' in work ? work.resourceKeys : []));
    if (this.#isBehind(record.id, keys)) return undefined;
    const pass = {
      prepared,
      isActive,
      concurrency: this.#concurrency,
      leaseDurationMs,
      workerId: this.#workerId,
      createLeaseToken: this.#createLeaseToken,
      copy,
      timestamp: now(),
    };
    try {
      const claims = await this.#port.transact(record.id, (current) => claimReadySteps(current, pass), askedAt);
      this.#line.delete(record.id);
      return claims;
    } catch (error) {
      if (!(error instanceof DurableTaskResourceBusyError)) throw error;
      this.#line.set(record.id, keys);
      return undefined;
    }
  }

  /** First come, first served: whoever asks at the right moment does not overtake those who rest. */
  #isBehind(runId: string, keys: readonly string[]): boolean {
    for (const [otherId, wanted] of this.#line) {
      if (otherId === runId) return false;
      if (!wanted.some((key) => keys.includes(key))) continue;
      this.#line.set(runId, keys);
      return true;
    }
    return false;
  }

  #launch(claim: DurableTaskClaim, round: AbortSignal): void {
    const executor = this.#executors.get(claim.item.capability)!;
    const attempt = new DurableTaskAttempt(claim, executor, this.#attemptParts);
    this.#attempts.add(attempt);
    if (round.aborted) attempt.abort(round.reason);
    const forget = () => void this.#attempts.delete(attempt);
    // This observes the failure of an attempt that no loop waits for, too; its step then waits for the lease to expire.
    attempt.ended.then(forget, forget);
  }

  #attemptsOf(runId: string): DurableTaskAttempt[] {
    return [...this.#attempts].filter(({ claim }) => claim.runId === runId);
  }

  #abortAttempts(runId: string, reason: unknown): void {
    for (const attempt of this.#attemptsOf(runId)) attempt.abort(reason);
    this.#rounds.get(runId)?.abort(reason);
  }

  /** Somebody else has ended the step, or taken it over. */
  #abortLostAttempts(record: DurableTaskRecord): void {
    for (const attempt of this.#attemptsOf(record.id)) {
      const { item, lease } = attempt.claim;
      if (record.steps[item.id]?.lease?.token !== lease.token) attempt.abort(leaseLost());
    }
  }

  /** An ordinary timer: the process stays alive for a task that waits. */
  #rest(ms: number, round: AbortSignal): Promise<void> {
    return new Promise((resolve) => {
      const wakeUp = () => {
        clearTimeout(timer);
        resolve();
      };
      const timer = setTimeout(wakeUp, round.aborted ? 0 : Math.min(ms, longestRestMs));
      round.addEventListener('abort', wakeUp, { once: true });
    });
  }

  async #requireRecord(runId: string): Promise<DurableTaskRecord> {
    const record = await this.#port.read(runId);
    if (!record) throw new Error(`Durable Task Run ${runId} does not exist`);
    return record;
  }

  #missingCapability(spec: DurableTaskSpec): string | undefined {
    return spec.items.find(({ capability }) => !this.#executors.has(capability))?.capability;
  }
}

/** Values that are missing, zero or no number give the default. */
function wholeNumber(value: number | undefined, fallback: number, min: number, max = Number.MAX_SAFE_INTEGER): number {
  return Math.min(max, Math.max(min, Math.trunc(Number(value) || fallback)));
}
