import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import { ambrelCliModelRoute } from '../ambrel-cli/ambrel-cli-routing.js';
import {
  AmbrelCliProcessStartError,
  type AmbrelCliRunInput,
  type AmbrelCliRunResult,
  type AmbrelCliService,
} from '../ambrel-cli/ambrel-cli-service.js';
import { waitForAmbrelCliExecution } from '../ambrel-cli/wait-for-ambrel-cli-execution.js';
import { DomainError } from '../kernel/domain-error.js';
import { normalizeAgentToolBatchError } from '../kernel/normalize-agent-tool-batch-error.js';
import { outlastOutage } from '../kernel/outlast-outage.js';
import { hashToolJson } from '../kernel/tool-json.js';
import type { AgentApprovalGates } from '../modules/agent-execution/application/agent-approval-gates.js';
import type { AgentToolCallLifecycleService } from '../modules/agent-execution/application/agent-tool-call-lifecycle-service.js';
import type { PiAmbrelExecutionObservationService } from '../modules/agent-execution/application/pi-ambrel-execution-observation-service.js';
import type { AgentRunRepository } from '../modules/agent-execution/ports/agent-run-repository.js';
import type { AgentToolCallReadRepository } from '../modules/agent-execution/ports/agent-tool-call-repository.js';
import type { MaterialLibraryService } from '../modules/artifact-delivery/material-library-service.js';
import { assertRoomForMedia } from '../modules/artifact-store/assert-room-for-media.js';
import { isPageCommandCall } from '../modules/durable-task/durable-task-binding.js';
import type { ProviderExecution } from '../providers/provider-execution.js';
import type { DurableTaskAtomicEffectService } from '../tool-runtime/durable-task-atomic-effect-service.js';
import type { ToolAdapter } from '../tool-runtime/tool-adapter.js';
import type { ToolEffectExecution, ToolEffectHandler, ToolOutcome } from '../tool-runtime/tool-effects.js';
import { servesExecution } from './adapter-shape.js';
import {
  AMBREL_CLI_AGENT_TOOL_NAME,
  AMBREL_CLI_EXECUTE_CAPABILITY,
  type AmbrelCliExecuteInput,
  normalizeAmbrelCliExecuteInput,
  normalizeAmbrelCliExecuteOutput,
  PRIMARY_EFFECT_ORDINAL,
} from './ambrel-cli-execute-contract.js';
import {
  type AmbrelCliDeliveryParts,
  completeProviderAndReceipt,
  type LeasedExecution,
  replayDeliveredExecution,
  stageAndDeliverMedia,
} from './ambrel-cli-execute-delivery.js';
import {
  type AmbrelCliFailure,
  hasRefusedOrder,
  isKeyOutage,
  isQueryOutage,
  judgeAmbrelCliResult,
  judgeMissingMedia,
  lossCodes,
  OrderNotReceivedError,
  orderOfKey,
  UnreachableServiceError,
  uncertainSubmission,
} from './ambrel-cli-execute-result.js';
import { findSameWish } from './fetch-undelivered.js';

export interface AmbrelCliExecuteOptions extends AmbrelCliDeliveryParts {
  ambrelCli: Pick<AmbrelCliService, 'run'>;
  atomicEffects: Pick<DurableTaskAtomicEffectService, 'getToolEffectIdentity'>;
  runs: Pick<AgentRunRepository, 'getStatus'>;
  toolCalls: Pick<AgentToolCallLifecycleService, 'checkpointAgentToolCallExternalExecution'>;
  toolCallReads: Pick<AgentToolCallReadRepository, 'get'>;
  approvals: Pick<AgentApprovalGates, 'requirePiAmbrelCliApproval'>;
  observations: Pick<PiAmbrelExecutionObservationService, 'resolveRetryGate'>;
  materialLibrary: Pick<MaterialLibraryService, 'resolveAccess'>;
  onPowerBalanceObserved?(amount: number): void;
}

/** What is needed to place an order. The materials are looked up when it comes to that, unless they are given. */
interface Order {
  materials: AssetAccessDescriptor[] | undefined;
  approval: AmbrelCliRunInput['approval'];
}

const statusProvider = 'ambrel.cli.status';
const queryTimeoutMs = 120_000;
const dayMs = 24 * 60 * 60 * 1_000;
/** Beyond the time that the CLI has, for storing and delivering. */
const leaseReserveMs = 5 * 60_000;

/**
 * Spends the user's power points. An order whose fate is uncertain is never sent again: each step is in the journal before it
 * is taken, and after a failure the journal decides what happens next.
 */
export function createAmbrelCliExecuteEffectHandler(
  options: AmbrelCliExecuteOptions,
  adapter: Pick<ToolAdapter, 'digest' | 'offers'>,
): ToolEffectHandler {
  return {
    type: 'external.charge',
    supports: (execution) => servesExecution(adapter, execution),
    execute: (execution) => new PaidCall(options, execution).execute(),
  };
}

class PaidCall {
  readonly #options: AmbrelCliExecuteOptions;
  readonly #execution: ToolEffectExecution;
  readonly #input: AmbrelCliExecuteInput;
  readonly #agentRunId: string;
  readonly #agentToolCallId: string;
  readonly #owner: string;
  readonly #leaseMs: number;
  /** `status <id>` fetches what was ordered before. */
  readonly #explicitStatusExecutionId: string | undefined;

  constructor(options: AmbrelCliExecuteOptions, execution: ToolEffectExecution) {
    const { effect, request, inputHash, durableTaskId, itemId, sessionId, receiptId } = execution;
    if (effect.type !== 'external.charge' || effect.ordinal !== PRIMARY_EFFECT_ORDINAL || effect.currency !== 'power') {
      throw new Error('ambrel.cli.execute effect grant is invalid');
    }
    const input = normalizeAmbrelCliExecuteInput(request);
    if (hashToolJson('ambrel.tool-input.v1', input) !== inputHash) {
      throw new Error('ambrel.cli.execute request does not match the frozen inputHash');
    }
    const expected = {
      sessionId,
      capability: AMBREL_CLI_EXECUTE_CAPABILITY,
      modelToolName: AMBREL_CLI_AGENT_TOOL_NAME,
    };
    const identity = options.atomicEffects.getToolEffectIdentity(durableTaskId, itemId, expected);
    this.#options = options;
    this.#execution = execution;
    this.#input = input;
    this.#agentRunId = identity.agentRunId;
    this.#agentToolCallId = identity.agentToolCallId;
    this.#owner = `ambrel-capability:${receiptId}`;
    this.#leaseMs = Math.min(dayMs, input.timeoutMs + leaseReserveMs);
    this.#explicitStatusExecutionId = input.args[0] === 'status' ? input.args[1] : undefined;
  }

  async execute(): Promise<ToolOutcome> {
    const { executions } = this.#options;
    const toolCallId = this.#requireApproved();
    this.#refuseBlockedRoute(toolCallId);
    // What was ordered before needs them no more, and one of them may be gone since.
    const materials = this.#isNew() ? await this.#readyMaterials() : undefined;
    const earlier = this.#findOrdered();
    const found = earlier ?? this.#prepare();
    if (found.externalExecutionId) this.#bind(found.externalExecutionId);
    if (found.phase === 'committed') {
      const leased = { execution: this.#execution, recordId: found.id, owner: this.#owner };
      return completeProviderAndReceipt(this.#options, leased, normalizeAmbrelCliExecuteOutput(found.result));
    }
    this.#refuseEnded(found);
    const leased = this.#lease(found);
    try {
      const replayed = await replayDeliveredExecution(this.#options, leased);
      if (replayed) return replayed;

      const approval = { agentRunId: this.#agentRunId, toolCallId, input: this.#input };
      const first = await this.#orderOrAsk(leased, { materials, approval });
      const known = executions.requireRecord(found.id).externalExecutionId;
      this.#settle(leased, judgeAmbrelCliResult(first, known));
      const result = first.executionId && first.media.length === 0 ? await this.#wait(leased, first) : first;
      this.#settle(leased, judgeAmbrelCliResult(result, known) ?? judgeMissingMedia(result, known));
      const input = earlier?.input ? normalizeAmbrelCliExecuteInput(earlier.input) : this.#input;
      return await stageAndDeliverMedia(this.#options, leased, { agentRunId: this.#agentRunId, input, result });
    } finally {
      // Or whoever asks for the same again would have to wait until the lease has run out.
      executions.releaseLease(found.id, this.#owner);
    }
  }

  #isNew(): boolean {
    if (this.#explicitStatusExecutionId) return false;
    const known = this.#options.executions.getByStepAttempt(this.#agentToolCallId, 1);
    return known === undefined || known.phase === 'prepared';
  }

  /** Fails while nothing is ordered: for what has no room, or cannot be made. */
  async #readyMaterials(): Promise<AssetAccessDescriptor[]> {
    const { materialLibrary, artifactRoot } = this.#options;
    await assertRoomForMedia(artifactRoot);
    return this.#input.assetVersionIds.map((id) => materialLibrary.resolveAccess(this.#execution.sessionId, id));
  }

  #requireApproved(): string {
    const { toolCallReads, approvals } = this.#options;
    const call = toolCallReads.get(this.#agentToolCallId);
    if (!call?.toolCallId) throw new Error('ambrel_cli Agent Tool Call identity is invalid');
    const { sessionId } = this.#execution;
    const { toolCallId } = call;
    approvals.requirePiAmbrelCliApproval({ agentRunId: this.#agentRunId, sessionId, toolCallId, input: this.#input });
    return toolCallId;
  }

  /** Keeps the agent from failing in the same way for ever. Who generates at a card has just decided to try again. */
  #refuseBlockedRoute(toolCallId: string): void {
    if (this.#explicitStatusExecutionId || isPageCommandCall({ toolCallId, capability: AMBREL_CLI_EXECUTE_CAPABILITY }))
      return;
    const { targetNodeId, args } = this.#input;
    const gate = this.#options.observations.resolveRetryGate(this.#execution.sessionId, targetNodeId);
    const route = ambrelCliModelRoute(args);
    if (gate?.command !== route) return;
    throw new Error(
      `${route} failed ${gate.failedAttempts} consecutive times with the same terminal error; another execution is blocked`,
    );
  }

  /** The order that the user asks for by its id: a delivered one, or at least one that says what was ordered. */
  #findOrdered(): ProviderExecution | undefined {
    if (!this.#explicitStatusExecutionId) return undefined;
    const known = this.#options.executions.listByExternalExecution(
      this.#execution.sessionId,
      AMBREL_CLI_EXECUTE_CAPABILITY,
      this.#explicitStatusExecutionId,
    );
    return (
      known.find(({ phase }) => phase === 'committed') ??
      known.find(({ provider }) => provider !== statusProvider) ??
      known[0]
    );
  }

  /** One order for each call, however often it is taken up: another number would be another order. */
  #prepare(): ProviderExecution {
    const { executions } = this.#options;
    const { sessionId } = this.#execution;
    const { targetNodeId, fallback } = this.#input;
    const unanswered = findSameWish(this.#input, executions.listUnanswered(sessionId, targetNodeId));
    return executions.createPreparedExecution({
      sessionId,
      runId: this.#agentRunId,
      agentToolCallId: this.#agentToolCallId,
      attempt: 1,
      provider: `ambrel.cli.${ambrelCliModelRoute(this.#input.args)}`,
      capability: AMBREL_CLI_EXECUTE_CAPABILITY,
      input: this.#input,
      targetNodeId,
      fallback,
      ...(unanswered && { inPlaceOf: unanswered.id }),
    });
  }

  #bind(executionId: string): void {
    this.#options.toolCalls.checkpointAgentToolCallExternalExecution(this.#agentToolCallId, executionId);
  }

  #refuseEnded({ id, phase, errorMessage }: ProviderExecution): void {
    const isEnded = phase === 'failed' || phase === 'cancelled';
    if (!isEnded && !(phase === 'needs_attention' && !this.#explicitStatusExecutionId)) return;
    throw new Error(errorMessage ?? `Provider execution ${id} entered phase ${phase}`);
  }

  #lease(found: ProviderExecution): LeasedExecution {
    const { executions } = this.#options;
    const { id, errorMessage } = found;
    const record = executions.claimLease(id, this.#owner, this.#leaseMs) ?? found;
    if (record.leaseOwner !== this.#owner) {
      throw new Error('Provider execution is being recovered by another Runtime');
    }
    if (record.phase === 'needs_attention') {
      try {
        executions.resumeAttentionForQuery(id, this.#owner);
      } catch (cause) {
        executions.releaseLease(id, this.#owner);
        throw new Error(errorMessage ?? messageOf(cause, 'Provider execution cannot be recovered'), { cause });
      }
    }
    return {
      execution: this.#execution,
      recordId: id,
      owner: this.#owner,
      leaseMs: this.#leaseMs,
      wasLost: lossCodes.has(found.errorCode),
      isInterrupted: () => this.#isInterrupted(),
    };
  }

  /** What the service says first: to the order, or of it when it was placed before. */
  async #orderOrAsk(leased: LeasedExecution, order: Order): Promise<AmbrelCliRunResult> {
    const { executions } = this.#options;
    const { recordId, owner } = leased;
    const { phase, externalExecutionId } = executions.requireRecord(recordId);
    if (phase === 'prepared' && this.#explicitStatusExecutionId) {
      this.#recordKnown(recordId, this.#explicitStatusExecutionId);
      return this.#asked(recordId, () => this.#run({ ...this.#call(), approval: order.approval }));
    }
    if (phase === 'prepared') return this.#order(leased, order);
    if (externalExecutionId) {
      const timeoutMs = Math.min(this.#input.timeoutMs, queryTimeoutMs);
      return this.#asked(recordId, () => this.#query(leased, externalExecutionId, timeoutMs));
    }
    // An earlier attempt was interrupted while it was ordering, as when the user closed the application.
    const { known, result } = await this.#askByKey(leased);
    if (known === 'placed') return result!;
    if (known === 'never placed') {
      executions.prepareAgain(recordId, owner);
      return this.#order(leased, order);
    }
    if (!this.#isInterrupted()) this.#giveUpAsUncertain(leased, 'Nobody could say whether the order has arrived');
    throw new Error(uncertainSubmission);
  }

  async #order(leased: LeasedExecution, { materials, approval }: Order): Promise<AmbrelCliRunResult> {
    const { executions } = this.#options;
    const { recordId: id, owner } = leased;
    let isStarted = false;
    let outcome: AmbrelCliRunResult | Error;
    try {
      const managedAssets = materials ?? (await this.#readyMaterials());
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
        onOrdered: (executionId) => this.#noteOrder(leased, executionId),
      });
      if (outcome.executionId) this.#noteOrder(leased, outcome.executionId);
    } catch (error) {
      outcome = error as Error;
    }
    const { externalExecutionId, phase } = executions.requireRecord(id);
    if (externalExecutionId) {
      if (!(outcome instanceof Error) && !isQueryOutage(outcome)) return outcome;
      return this.#asked(id, () => this.#query(leased, externalExecutionId, queryTimeoutMs));
    }
    if (outcome instanceof Error && (!isStarted || outcome instanceof AmbrelCliProcessStartError)) {
      const message = messageOf(outcome, 'Ambrel CLI process could not start');
      const isOver = this.#isInterrupted() || phase === 'submission_unknown';
      if (!isOver) executions.markFailed({ id, owner, code: 'provider_process_start_failed', message });
      throw outcome;
    }
    if (!(outcome instanceof Error) && hasRefusedOrder(outcome)) return outcome;
    return this.#findLostOrder(leased, outcome);
  }

  /** The order was sent, and nobody knows whether it has arrived. */
  async #findLostOrder(leased: LeasedExecution, outcome: AmbrelCliRunResult | Error): Promise<AmbrelCliRunResult> {
    const { known, result } = await this.#askByKey(leased);
    if (known === 'placed') return result!;
    if (this.#isInterrupted()) throw outcome;
    if (known === 'never placed') {
      const { executions } = this.#options;
      const { recordId, owner, leaseMs } = leased;
      const error = new OrderNotReceivedError(outcome);
      executions.claimLease(recordId, owner, leaseMs);
      executions.markNeverArrived(recordId, owner, error.message);
      throw error;
    }
    // A service without keys: what the program has said is all that there is.
    if (!(outcome instanceof Error)) return outcome;
    this.#giveUpAsUncertain(leased, messageOf(outcome, 'Ambrel CLI submission result is uncertain'));
    throw new Error(uncertainSubmission, { cause: outcome });
  }

  /** Asks for minutes if need be. After that, and for who has been stopped meanwhile, nothing is known. */
  async #askByKey(
    leased: LeasedExecution,
  ): Promise<{ known: ReturnType<typeof orderOfKey>; result?: AmbrelCliRunResult }> {
    const { executions } = this.#options;
    const { idempotencyKey } = executions.requireRecord(leased.recordId);
    const isOutage = isKeyOutage;
    const result = await this.#look(leased, ['--key', idempotencyKey], { timeoutMs: queryTimeoutMs, isOutage });
    if (result instanceof Error) return { known: undefined };
    if (!result.executionId) return { known: orderOfKey(result) };
    const { executionId } = result;
    this.#noteOrder(leased, executionId);
    if (!isQueryOutage(result)) return { known: 'placed', result };
    const asked = () => this.#query(leased, executionId, queryTimeoutMs);
    return { known: 'placed', result: await this.#asked(leased.recordId, asked) };
  }

  #giveUpAsUncertain({ recordId, owner, leaseMs }: LeasedExecution, message: string): void {
    const { executions } = this.#options;
    // It was given up already if the machine has slept.
    if (executions.requireRecord(recordId).phase === 'submission_unknown') return;
    executions.claimLease(recordId, owner, leaseMs);
    executions.markSubmissionUnknown(recordId, owner, message);
  }

  #call(): Pick<AmbrelCliRunInput, 'mode' | 'args' | 'cwdId' | 'timeoutMs'> {
    const { args, cwdId, timeoutMs } = this.#input;
    return { mode: 'execute', args, cwdId, timeoutMs };
  }

  /** From here on a crash costs nothing: the next start fetches what was ordered. */
  #noteOrder({ recordId, owner, leaseMs }: LeasedExecution, executionId: string): void {
    const { executions } = this.#options;
    const { phase } = executions.requireRecord(recordId);
    if (phase !== 'submitting' && phase !== 'submission_unknown') return;
    // The clock may have been set since, or the machine has slept. Then the order was given up for uncertain.
    executions.claimLease(recordId, owner, leaseMs);
    if (phase === 'submitting') executions.recordSubmitted(recordId, owner, executionId);
    else executions.reconcileUnknownSubmission(recordId, owner, executionId);
    this.#bind(executionId);
  }

  #recordKnown(recordId: string, executionId: string): void {
    try {
      this.#options.executions.recordKnownExecution(recordId, this.#owner, executionId);
    } catch (cause) {
      // Each remote execution belongs to one entry of the journal.
      throw new Error(`Execution ${executionId} was already fetched in another conversation`, { cause });
    }
  }

  /** Whoever could not be asked about an order has refused nothing: it can be fetched later on. */
  async #asked(id: string, ask: () => Promise<AmbrelCliRunResult>): Promise<AmbrelCliRunResult> {
    try {
      return await ask();
    } catch (error) {
      if (!this.#isInterrupted()) {
        const message = messageOf(error, 'Ambrel execution query failed');
        this.#options.executions.markNeedsAttention({ id, owner: this.#owner, code: 'provider_query_failed', message });
      }
      throw error;
    }
  }

  async #wait(leased: LeasedExecution, initialResult: AmbrelCliRunResult): Promise<AmbrelCliRunResult> {
    const { executions } = this.#options;
    const { recordId: id, owner, leaseMs } = leased;
    const { externalExecutionId = '' } = executions.requireRecord(id);
    try {
      if (executions.requireRecord(id).phase === 'submitted') {
        executions.recordPolling({ id, owner, remoteStatus: initialResult.providerStatus });
      }
      return await waitForAmbrelCliExecution({
        initialResult,
        timeoutMs: this.#input.timeoutMs,
        signal: this.#execution.signal,
        onProgress: ({ providerStatus }) => {
          executions.recordPolling({ id, owner, remoteStatus: providerStatus });
          executions.renewLease(id, owner, leaseMs);
        },
        poll: () => this.#query(leased, externalExecutionId, queryTimeoutMs),
      });
    } catch (error) {
      throw this.#settleWaiting(id, error);
    }
  }

  /** What takes long, could not be asked for, or was stopped by the user is made and paid for all the same. */
  #settleWaiting(id: string, error: unknown): unknown {
    const { executions } = this.#options;
    if (this.#isInterrupted()) return error;
    const message = normalizeAgentToolBatchError(messageOf(error, 'Ambrel execution polling failed'));
    const { externalExecutionId = 'unknown' } = executions.requireRecord(id);
    const code = error instanceof DomainError ? 'provider_query_failed' : 'polling_incomplete';
    executions.markNeedsAttention({ id, owner: this.#owner, code, message });
    if (error instanceof DomainError) return error;
    return new DomainError(
      'ambrel_remote_recovery_required',
      `Polling remote execution ${externalExecutionId} did not reach a reliable terminal state; recover this execution instead of generating again`,
      undefined,
      { cause: error },
    );
  }

  /** Notes the failure, if it is one, and ends the call with it. */
  #settle({ recordId: id, owner, leaseMs, wasLost }: LeasedExecution, failure: AmbrelCliFailure | undefined): void {
    if (!failure) return;
    const { executions } = this.#options;
    const { kind, code, message, errorFingerprint, reasons, error } = failure;
    if (this.#isInterrupted()) throw error;
    const { phase } = executions.claimLease(id, owner, leaseMs) ?? {};
    if (kind === 'unknown' && phase === 'submission_unknown') throw error;
    const isFinal = kind === 'failed' || (kind === 'lost' && wasLost);
    if (isFinal) executions.markFailed({ id, owner, code, message, errorFingerprint, reasons });
    else if (kind !== 'unknown') executions.markNeedsAttention({ id, owner, code, message });
    else executions.markSubmissionUnknown(id, owner, message);
    throw error;
  }

  /** The order goes on at the service, and what was paid for must not be lost because nobody could ask for it for a while. */
  async #query(leased: LeasedExecution, executionId: string, timeoutMs: number): Promise<AmbrelCliRunResult> {
    const outcome = await this.#look(leased, [executionId], { timeoutMs, isOutage: isQueryOutage });
    if (!this.#execution.signal.aborted && isQueryOutage(outcome)) {
      throw new UnreachableServiceError(executionId, outcome);
    }
    if (outcome instanceof Error) throw outcome;
    return outcome;
  }

  async #look(
    { recordId, owner, leaseMs }: LeasedExecution,
    subject: readonly string[],
    { timeoutMs, isOutage }: { timeoutMs: number; isOutage: typeof isQueryOutage },
  ): Promise<AmbrelCliRunResult | Error> {
    const { executions, pause } = this.#options;
    const { signal } = this.#execution;
    if (signal.aborted) return signal.reason;
    const { accountId } = executions.requireRecord(recordId);
    const look = () => {
      executions.claimLease(recordId, owner, leaseMs);
      const args = ['status', ...subject];
      return this.#run({ mode: 'inspect', args, cwdId: this.#input.cwdId, timeoutMs, accountId });
    };
    return outlastOutage(look, { isOutage, signal, pause }).catch((error: Error) => error);
  }

  async #run(call: Omit<AmbrelCliRunInput, 'sessionId' | 'signal'>): Promise<AmbrelCliRunResult> {
    const { ambrelCli, onPowerBalanceObserved } = this.#options;
    const { sessionId, signal } = this.#execution;
    const result = await ambrelCli.run({ ...call, sessionId, signal });
    try {
      if (result.powerBalanceAmount !== undefined) onPowerBalanceObserved?.(result.powerBalanceAmount);
    } catch (error) {
      console.error(`[Ambrel CLI] Failed to publish power balance: ${messageOf(error, '')}`);
    }
    return result;
  }

  /**
   * The application quits, or a laptop has slept. Neither ends a paid order: what the journal says is true, and the next
   * attempt takes it up.
   */
  #isInterrupted(): boolean {
    return this.#execution.signal.aborted && !this.#isCancelledByUser();
  }

  #isCancelledByUser(): boolean {
    return this.#execution.signal.aborted && this.#options.runs.getStatus(this.#agentRunId) === 'cancelled';
  }
}

const messageOf = (error: unknown, otherwise: string): string => (error instanceof Error && error.message) || otherwise;
