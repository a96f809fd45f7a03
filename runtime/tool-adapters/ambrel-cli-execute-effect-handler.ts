import { ambrelCliModelRoute, ambrelTerminalErrorFingerprint } from '../ambrel-cli/ambrel-cli-routing.js';
import { ambrelCliRuntimeErrorDetail } from '../ambrel-cli/ambrel-cli-runtime-error-detail.js';
import {
  AmbrelCliProcessStartError,
  type AmbrelCliRunInput,
  type AmbrelCliRunResult,
  type AmbrelCliService,
} from '../ambrel-cli/ambrel-cli-service.js';
import { providerFailed } from '../ambrel-cli/parse-ambrel-cli-output.js';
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
  ambrelApiFailureDiagnostic,
  isQueryOutage,
  judgeAmbrelCliResult,
  judgeMissingMedia,
  UnreachableServiceError,
  uncertainSubmission,
} from './ambrel-cli-execute-result.js';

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
    const { executions, materialLibrary, artifactRoot } = this.#options;
    const { sessionId } = this.#execution;
    const toolCallId = this.#requireApproved();
    this.#refuseBlockedRoute(toolCallId);
    const isToBeOrdered = this.#isToBeOrdered();
    if (isToBeOrdered) await assertRoomForMedia(artifactRoot);
    // What was ordered before needs them no more, and one of them may be gone since.
    const wanted = isToBeOrdered ? this.#input.assetVersionIds : [];
    const managedAssets = wanted.map((id) => materialLibrary.resolveAccess(sessionId, id));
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
      const first = await this.#submitOrQuery(leased, { managedAssets, approval });
      const known = executions.requireRecord(found.id).externalExecutionId;
      this.#settle(leased, judgeAmbrelCliResult(first, known));
      const result = first.executionId && first.media.length === 0 ? await this.#wait(leased, first) : first;
      this.#settle(leased, judgeMissingMedia(result));
      const input = earlier ? normalizeAmbrelCliExecuteInput(earlier.input) : this.#input;
      return await stageAndDeliverMedia(this.#options, leased, { agentRunId: this.#agentRunId, input, result });
    } finally {
      // Or whoever asks for the same again would have to wait until the lease has run out.
      executions.releaseLease(found.id, this.#owner);
    }
  }

  #isToBeOrdered(): boolean {
    if (this.#explicitStatusExecutionId) return false;
    const known = this.#options.executions.getByStepAttempt(this.#agentToolCallId, 1);
    return known === undefined || known.phase === 'prepared';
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
    const { targetNodeId, fallback } = this.#input;
    return this.#options.executions.createPreparedExecution({
      sessionId: this.#execution.sessionId,
      runId: this.#agentRunId,
      agentToolCallId: this.#agentToolCallId,
      attempt: 1,
      provider: `ambrel.cli.${ambrelCliModelRoute(this.#input.args)}`,
      capability: AMBREL_CLI_EXECUTE_CAPABILITY,
      input: this.#input,
      targetNodeId,
      fallback,
    });
  }

  #bind(executionId: string): void {
    this.#options.toolCalls.checkpointAgentToolCallExternalExecution(this.#agentToolCallId, executionId);
  }

  #refuseEnded({ id, phase, errorMessage }: ProviderExecution): void {
    const isEnded = phase === 'submission_unknown' || phase === 'failed' || phase === 'cancelled';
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
      isInterrupted: () => this.#isInterrupted(),
    };
  }

  async #submitOrQuery(
    leased: LeasedExecution,
    order: Pick<AmbrelCliRunInput, 'managedAssets' | 'approval'>,
  ): Promise<AmbrelCliRunResult> {
    const { executions } = this.#options;
    const { recordId, owner } = leased;
    const { phase, externalExecutionId } = executions.requireRecord(recordId);
    /** An earlier attempt may have got that far, as before a laptop slept. */
    let isStarted = phase !== 'prepared';
    const onStart = () => {
      isStarted = true;
    };
    try {
      if (phase !== 'prepared') {
        if (!externalExecutionId) throw new Error('Provider execution is missing its remote executionId');
        return await this.#query(leased, externalExecutionId, Math.min(this.#input.timeoutMs, queryTimeoutMs));
      }
      if (this.#explicitStatusExecutionId) this.#recordKnown(recordId, this.#explicitStatusExecutionId);
      else executions.beginSubmission(recordId, owner);
      const { args, cwdId, timeoutMs } = this.#input;
      const onOrdered = (executionId: string) => this.#noteOrder(leased, executionId);
      const result = await this.#run({ ...order, mode: 'execute', args, cwdId, timeoutMs, onStart, onOrdered });
      if (result.executionId) onOrdered(result.executionId);
      const orderedId = executions.requireRecord(recordId).externalExecutionId;
      return orderedId && isQueryOutage(result) ? await this.#query(leased, orderedId, queryTimeoutMs) : result;
    } catch (error) {
      throw this.#settleException(recordId, error, isStarted);
    }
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

  /** Gives what the caller is to hear. */
  #settleException(id: string, error: unknown, isStarted: boolean): unknown {
    const { executions } = this.#options;
    const owner = this.#owner;
    const { phase, externalExecutionId } = executions.requireRecord(id);
    if (this.#isInterrupted()) return error;
    if (phase === 'submitting' && (!isStarted || error instanceof AmbrelCliProcessStartError)) {
      const message = messageOf(error, 'Ambrel CLI process could not start');
      executions.markFailed({ id, owner, code: 'provider_process_start_failed', message });
      return error;
    }
    // Given up while the machine slept.
    if (phase === 'submission_unknown') return new Error(uncertainSubmission, { cause: error });
    if (phase === 'submitting' && !externalExecutionId) {
      executions.markSubmissionUnknown(id, owner, messageOf(error, 'Ambrel CLI submission result is uncertain'));
      return new Error(uncertainSubmission, { cause: error });
    }
    const message = messageOf(error, 'Ambrel execution query failed');
    // The service has not been asked, so it has refused nothing. But who stops an order twice wants another one.
    const isUnreachable = !this.#isCancelledByUser();
    executions.markNeedsAttention({ id, owner, code: 'provider_query_failed', message, isUnreachable });
    return error;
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
        poll: async () => {
          const result = await this.#query(leased, externalExecutionId, queryTimeoutMs);
          const detail = ambrelCliRuntimeErrorDetail(result);
          if (detail) throw new DomainError(detail.code, ambrelApiFailureDiagnostic(result));
          return result;
        },
      });
    } catch (error) {
      throw this.#settleWaiting(id, initialResult, error);
    }
  }

  #settleWaiting(id: string, initialResult: AmbrelCliRunResult, error: unknown): unknown {
    const { executions } = this.#options;
    const owner = this.#owner;
    if (this.#isInterrupted()) return error;
    const message = normalizeAgentToolBatchError(messageOf(error, 'Ambrel execution polling failed'));
    const { remoteStatus, externalExecutionId = 'unknown' } = executions.requireRecord(id);
    // What the user has stopped is made and paid for all the same, so it can still be fetched.
    if (error instanceof DomainError) {
      const isUnreachable = error instanceof UnreachableServiceError;
      executions.markNeedsAttention({ id, owner, code: 'provider_query_failed', message, isUnreachable });
    } else if (providerFailed(remoteStatus)) {
      const errorFingerprint = ambrelTerminalErrorFingerprint(initialResult, message);
      executions.markFailed({ id, owner, code: 'provider_terminal_failure', message, errorFingerprint });
    } else executions.markNeedsAttention({ id, owner, code: 'polling_incomplete', message });
    if (error instanceof DomainError) return error;
    return new DomainError(
      'ambrel_remote_recovery_required',
      `Polling remote execution ${externalExecutionId} did not reach a reliable terminal state; recover this execution instead of generating again`,
      undefined,
      { cause: error },
    );
  }

  /** Notes the failure, if it is one, and ends the call with it. */
  #settle({ recordId: id, owner, leaseMs }: LeasedExecution, failure: AmbrelCliFailure | undefined): void {
    if (!failure) return;
    const { executions } = this.#options;
    const { kind, code, message, errorFingerprint, error } = failure;
    if (this.#isInterrupted()) throw error;
    const { phase } = executions.claimLease(id, owner, leaseMs) ?? {};
    if (kind === 'unknown' && phase === 'submission_unknown') throw error;
    if (kind === 'failed') executions.markFailed({ id, owner, code, message, errorFingerprint });
    else if (kind === 'attention') executions.markNeedsAttention({ id, owner, code, message });
    else executions.markSubmissionUnknown(id, owner, message);
    throw error;
  }

  /** The order goes on at the service, and what was paid for must not be lost because nobody could ask for it for a while. */
  async #query(
    { recordId, owner, leaseMs }: LeasedExecution,
    executionId: string,
    timeoutMs: number,
  ): Promise<AmbrelCliRunResult> {
    const { executions, pause } = this.#options;
    const { signal } = this.#execution;
    const look = () => {
      executions.claimLease(recordId, owner, leaseMs);
      return this.#run({ mode: 'inspect', args: ['status', executionId], cwdId: this.#input.cwdId, timeoutMs });
    };
    const outcome = await outlastOutage(look, { isOutage: isQueryOutage, signal, pause }).catch(
      (error: Error) => error,
    );
    if (!signal.aborted && isQueryOutage(outcome)) throw new UnreachableServiceError(executionId, outcome);
    if (outcome instanceof Error) throw outcome;
    return outcome;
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
