import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import { messageOf } from '../../shared/values/message-of.js';
import {
  AmbrelCliProcessStartError,
  type AmbrelCliRunInput,
  type AmbrelCliRunResult,
  type AmbrelCliService,
} from '../ambrel-cli/ambrel-cli-service.js';
import { waitForAmbrelCliExecution } from '../ambrel-cli/wait-for-ambrel-cli-execution.js';
import { abortableDelay } from '../kernel/abortable-delay.js';
import { DomainError } from '../kernel/domain-error.js';
import { normalizeAgentToolBatchError } from '../kernel/normalize-agent-tool-batch-error.js';
import { maybeBehind, type OutageOptions, outlastOutage } from '../kernel/outlast-outage.js';
import type { ProviderExecution } from '../providers/provider-execution.js';
import type { AmbrelCliExecuteInput } from './ambrel-cli-execute-contract.js';
import type { AmbrelCliDeliveryParts, LeasedExecution } from './ambrel-cli-execute-delivery.js';
import {
  hasRefusedOrder,
  isKeyOutage,
  isNotFound,
  isQueryOutage,
  OrderNotReceivedError,
  orderOfKey,
  UnreachableServiceError,
  uncertainSubmission,
  unexplainedAnswer,
} from './ambrel-cli-execute-result.js';

export interface AmbrelOrderParts extends Pick<AmbrelCliDeliveryParts, 'executions' | 'pause' | 'notifySnapshot'> {
  ambrelCli: Pick<AmbrelCliService, 'run'>;
  onPowerBalanceObserved?(amount: number): void;
}

export interface AmbrelOrderDetails {
  leased: LeasedExecution;
  input: AmbrelCliExecuteInput;
  approval: AmbrelCliRunInput['approval'];
  /** The id of an order that was placed long ago, and that the user asks for by it. */
  explicitStatusExecutionId: string | undefined;
  /** Fails while nothing is ordered: for what has no room, or cannot be made. */
  readyMaterials(): Promise<AssetAccessDescriptor[]>;
  /** The service has named the order. */
  onPlaced(executionId: string): void;
}

const queryTimeoutMs = 120_000;
/** The pauses before an order is sent once more that the service has not received. The user has agreed to it already. */
const resendPausesMs = [1_000, 5_000, 20_000];

/**
 * One order at the service. It is placed once, and found again by its key when the answer was lost; from then on it is asked
 * for by its id. Whatever breaks, the journal says what is true of it before anybody hears of the failure.
 */
export class AmbrelOrder {
  readonly #parts: AmbrelOrderParts;
  readonly #details: AmbrelOrderDetails;
  /** The service has named the order just now, and has said nothing of it since. */
  #isNew = false;
  /** How often it was sent once more. */
  #resends = 0;

  constructor(parts: AmbrelOrderParts, details: AmbrelOrderDetails) {
    this.#parts = parts;
    this.#details = details;
  }

  /** What the service says first: to the order, or of it when it was placed before. */
  async begin(): Promise<AmbrelCliRunResult> {
    const { executions } = this.#parts;
    const { leased, explicitStatusExecutionId, input, approval } = this.#details;
    const { phase, externalExecutionId } = this.#record();
    if (phase === 'prepared' && explicitStatusExecutionId) {
      this.#recordKnown(explicitStatusExecutionId);
      return this.#asked(() => this.#run({ ...this.#call(), approval }));
    }
    if (phase === 'prepared') return this.#place();
    if (externalExecutionId) {
      return this.#asked(() => this.#query(externalExecutionId, Math.min(input.timeoutMs, queryTimeoutMs)));
    }
    // An earlier attempt was interrupted while it was ordering, as when the user closed the application.
    const found = await this.#askByKey();
    if (found === 'never placed') {
      executions.prepareAgain(leased.recordId, leased.owner);
      return this.#place();
    }
    if (found) return found;
    if (!leased.isInterrupted()) this.#giveUpAsUncertain('Nobody could say whether the order has arrived');
    throw uncertainSubmission();
  }

  /** The last answer of the service, once the order is no longer under way. */
  async waitForEnd(initialResult: AmbrelCliRunResult): Promise<AmbrelCliRunResult> {
    const { executions } = this.#parts;
    const { leased, input } = this.#details;
    const { recordId: id, owner, leaseMs, execution } = leased;
    const { externalExecutionId = '', phase } = this.#record();
    try {
      if (phase === 'submitted') executions.recordPolling({ id, owner, remoteStatus: initialResult.providerStatus });
      return await waitForAmbrelCliExecution({
        initialResult,
        timeoutMs: input.timeoutMs,
        signal: execution.signal,
        onProgress: ({ providerStatus }) => {
          // A lease may have run out while the machine slept.
          executions.claimLease(id, owner, leaseMs);
          executions.recordPolling({ id, owner, remoteStatus: providerStatus });
        },
        poll: () => this.#query(externalExecutionId),
      });
    } catch (error) {
      throw this.#settleWaiting(error);
    }
  }

  async #place(): Promise<AmbrelCliRunResult> {
    const { executions } = this.#parts;
    const { leased, approval, readyMaterials } = this.#details;
    const { recordId: id, owner } = leased;
    const wasSent = this.#record().submitStartedAt !== undefined;
    let isStarted = false;
    let outcome: AmbrelCliRunResult | Error;
    try {
      const managedAssets = await readyMaterials();
      const { idempotencyKey, accountId } = executions.beginSubmission(id, owner);
      outcome = await this.#run({
        ...this.#call(),
        managedAssets,
        approval,
        idempotencyKey,
        accountId,
        onStart: () => {
          isStarted = true;
        },
        onOrdered: (executionId) => this.#notePlaced(executionId),
      });
      if (outcome.executionId) this.#notePlaced(outcome.executionId);
    } catch (error) {
      outcome = error as Error;
    }
    const { externalExecutionId, phase } = this.#record();
    if (externalExecutionId) {
      // An error after the name of the order is one of the question that followed, and says nothing of the order.
      if (!(outcome instanceof Error) && !outcome.apiError && !this.#isOutage(outcome)) return outcome;
      return this.#asked(() => this.#query(externalExecutionId));
    }
    if (outcome instanceof Error && (!isStarted || outcome instanceof AmbrelCliProcessStartError)) {
      const message = messageOf(outcome, 'Ambrel CLI process could not start');
      const isOver = leased.isInterrupted() || phase === 'submission_unknown';
      // What was sent the time before may still arrive.
      if (!isOver && wasSent) executions.markNeverArrived(id, owner, message);
      else if (!isOver) executions.markFailed({ id, owner, code: 'provider_process_start_failed', message });
      throw outcome;
    }
    if (!(outcome instanceof Error) && hasRefusedOrder(outcome)) return outcome;
    return this.#findLost(outcome);
  }

  /** The order was sent, and nobody knows whether it has arrived. */
  async #findLost(outcome: AmbrelCliRunResult | Error): Promise<AmbrelCliRunResult> {
    const { executions } = this.#parts;
    const { recordId, owner, leaseMs, isInterrupted, execution } = this.#details.leased;
    const found = await this.#askByKey();
    if (found === 'never placed') {
      const pauseMs = resendPausesMs[this.#resends++];
      if (pauseMs !== undefined && (await this.#hasPaused(pauseMs))) {
        executions.claimLease(recordId, owner, leaseMs);
        executions.prepareAgain(recordId, owner);
        return this.#place();
      }
      if (isInterrupted()) throw execution.signal.reason;
      const error = new OrderNotReceivedError(outcome);
      executions.claimLease(recordId, owner, leaseMs);
      executions.markNeverArrived(recordId, owner, error.message);
      throw error;
    }
    if (found) return found;
    // A service without keys, or nobody to ask: what the program has said is all that there is.
    if (!(outcome instanceof Error)) return outcome;
    if (isInterrupted()) throw outcome;
    this.#giveUpAsUncertain(messageOf(outcome, 'Ambrel CLI submission result is uncertain'));
    throw uncertainSubmission(outcome);
  }

  /** False when somebody has stopped it meanwhile. */
  async #hasPaused(pauseMs: number): Promise<boolean> {
    const { pause = abortableDelay } = this.#parts;
    const { signal } = this.#details.leased.execution;
    await pause(pauseMs, signal).catch(() => {});
    return !signal.aborted;
  }

  /** Asks for minutes if need be. After that, and for who has been stopped meanwhile, nothing is known. */
  async #askByKey(): Promise<AmbrelCliRunResult | 'never placed' | undefined> {
    const result = await this.#look(['--key', this.#record().idempotencyKey], { isOutage: isKeyOutage });
    if (result instanceof Error) return undefined;
    const { executionId } = result;
    if (!executionId) return orderOfKey(result) === 'never placed' ? 'never placed' : undefined;
    this.#notePlaced(executionId);
    return this.#isOutage(result) ? this.#asked(() => this.#query(executionId)) : result;
  }

  #giveUpAsUncertain(message: string): void {
    const { executions } = this.#parts;
    const { recordId, owner, leaseMs } = this.#details.leased;
    // It was given up already if the machine has slept.
    if (this.#record().phase === 'submission_unknown') return;
    executions.claimLease(recordId, owner, leaseMs);
    executions.markSubmissionUnknown(recordId, owner, message);
  }

  /** Notes the order: from here on a crash costs nothing, as the next start fetches what was ordered. */
  #notePlaced(executionId: string): void {
    const { executions } = this.#parts;
    const { leased, onPlaced } = this.#details;
    const { recordId, owner, leaseMs } = leased;
    const { phase } = this.#record();
    if (phase !== 'submitting' && phase !== 'submission_unknown') return;
    // The clock may have been set since, or the machine has slept. Then the order was given up for uncertain.
    executions.claimLease(recordId, owner, leaseMs);
    if (phase === 'submitting') executions.recordSubmitted(recordId, owner, executionId);
    else executions.reconcileUnknownSubmission(recordId, owner, executionId);
    this.#isNew = true;
    onPlaced(executionId);
  }

  #recordKnown(executionId: string): void {
    const { recordId, owner } = this.#details.leased;
    try {
      this.#parts.executions.recordKnownExecution(recordId, owner, executionId);
    } catch (cause) {
      // Each remote execution belongs to one entry of the journal.
      throw new Error(`Execution ${executionId} was already fetched in another conversation`, { cause });
    }
  }

  /** Whoever could not be asked about an order has refused nothing: it can be fetched later on. */
  async #asked(ask: () => Promise<AmbrelCliRunResult>): Promise<AmbrelCliRunResult> {
    try {
      return await ask();
    } catch (error) {
      this.#leaveForLater('provider_query_failed', messageOf(error, 'Ambrel execution query failed'), error);
      throw error;
    }
  }

  /** What takes long, could not be asked for, or was stopped by the user is made and paid for all the same. */
  #settleWaiting(error: unknown): unknown {
    const { externalExecutionId = 'unknown' } = this.#record();
    const message = normalizeAgentToolBatchError(messageOf(error, 'Ambrel execution polling failed'));
    this.#leaveForLater(error instanceof DomainError ? 'provider_query_failed' : 'polling_incomplete', message, error);
    if (error instanceof DomainError || this.#details.leased.isInterrupted()) return error;
    return new DomainError(
      'ambrel_remote_recovery_required',
      `Polling remote execution ${externalExecutionId} did not reach a reliable terminal state; recover this execution instead of generating again`,
      undefined,
      { cause: error },
    );
  }

  #leaveForLater(code: 'provider_query_failed' | 'polling_incomplete', message: string, error: unknown): void {
    const { recordId: id, owner, isInterrupted } = this.#details.leased;
    const { answer } = error instanceof UnreachableServiceError ? error : {};
    if (!isInterrupted()) this.#parts.executions.markNeedsAttention({ id, owner, code, message, answer });
  }

  /** The order goes on at the service, and what was paid for must not be lost because nobody could ask for it for a while. */
  async #query(executionId: string, timeoutMs = queryTimeoutMs): Promise<AmbrelCliRunResult> {
    const outcome = await this.#look([executionId], {
      isOutage: (answer, triesBefore) => this.#isOutage(answer, triesBefore),
      timeoutMs,
    });
    this.#isNew = false;
    const { signal } = this.#details.leased.execution;
    if (!signal.aborted && isQueryOutage(outcome)) throw new UnreachableServiceError(executionId, outcome);
    if (outcome instanceof Error) throw outcome;
    return outcome;
  }

  /** Services that have several machines know an order on one of them first. */
  #isOutage(outcome: unknown, triesBefore = 0): boolean {
    if (isNotFound(outcome as AmbrelCliRunResult | Error)) return this.#isNew || maybeBehind(triesBefore);
    return isQueryOutage(outcome) && (unexplainedAnswer(outcome) === undefined || maybeBehind(triesBefore));
  }

  async #look(
    subject: readonly string[],
    { isOutage, timeoutMs = queryTimeoutMs }: { isOutage: OutageOptions['isOutage']; timeoutMs?: number },
  ): Promise<AmbrelCliRunResult | Error> {
    const { executions, pause, notifySnapshot } = this.#parts;
    const { leased, input } = this.#details;
    const { recordId, owner, leaseMs, execution } = leased;
    const { signal } = execution;
    if (signal.aborted) return signal.reason;
    const { accountId } = this.#record();
    const look = () => {
      executions.claimLease(recordId, owner, leaseMs);
      return this.#run({ mode: 'inspect', args: ['status', ...subject], cwdId: input.cwdId, timeoutMs, accountId });
    };
    const noteReach = (isInReach: boolean) => {
      if (executions.noteReach(recordId, isInReach)) notifySnapshot(execution.sessionId);
    };
    const isTriedAgain = (outcome: unknown, triesBefore: number) => {
      const isSilent = outcome instanceof Error || !(outcome as AmbrelCliRunResult).apiError;
      const isAway = isOutage(outcome, triesBefore);
      noteReach(!(isAway && isSilent));
      return isAway;
    };
    return outlastOutage(look, { isOutage: isTriedAgain, signal, pause }).catch((error: Error) => error);
  }

  #call(): Pick<AmbrelCliRunInput, 'mode' | 'args' | 'cwdId' | 'timeoutMs'> {
    const { args, cwdId, timeoutMs } = this.#details.input;
    return { mode: 'execute', args, cwdId, timeoutMs };
  }

  async #run(call: Omit<AmbrelCliRunInput, 'sessionId' | 'signal'>): Promise<AmbrelCliRunResult> {
    const { ambrelCli, onPowerBalanceObserved } = this.#parts;
    const { sessionId, signal } = this.#details.leased.execution;
    const result = await ambrelCli.run({ ...call, sessionId, signal });
    try {
      if (result.powerBalanceAmount !== undefined) onPowerBalanceObserved?.(result.powerBalanceAmount);
    } catch (error) {
      console.error(`[Ambrel CLI] Failed to publish power balance: ${messageOf(error, '')}`);
    }
    return result;
  }

  #record(): ProviderExecution {
    return this.#parts.executions.requireRecord(this.#details.leased.recordId);
  }
}
