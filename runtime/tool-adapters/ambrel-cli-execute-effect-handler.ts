/*
 * Carries out one paid Ambrel CLI call as the handler of an `external.charge` effect. Each
 * execution gets its own `PaidCall`, which checks the grant, finds or prepares a journal record,
 * leases it, lets an `AmbrelOrder` place the order or ask for it, judges the answers and hands the
 * media to delivery. The record behind `executions` is the state shared by all these steps, and it
 * is read again where a step may have changed it. Approval and the retry gate come before the
 * record, and the lease comes before the service is asked.
 */
import { messageOf } from '../../shared/values/message-of.js';
import { ambrelCliModelRoute } from '../ambrel-cli/ambrel-cli-routing.js';
import { isUnderWay } from '../ambrel-cli/wait-for-ambrel-cli-execution.js';
import { hashToolJson } from '../kernel/tool-json.js';
import type { AgentApprovalGates } from '../modules/agent-execution/application/agent-approval-gates.js';
import type { AgentToolCallLifecycleService } from '../modules/agent-execution/application/agent-tool-call-lifecycle-service.js';
import type { PiAmbrelExecutionObservationService } from '../modules/agent-execution/application/pi-ambrel-execution-observation-service.js';
import type { AgentRunRepository } from '../modules/agent-execution/ports/agent-run-repository.js';
import type { AgentToolCallReadRepository } from '../modules/agent-execution/ports/agent-tool-call-repository.js';
import type { MaterialLibraryService } from '../modules/artifact-delivery/material-library-service.js';
import { assertRoomForMedia } from '../modules/artifact-store/assert-room-for-media.js';
import { isPageCommandCall } from '../modules/durable-task/durable-task-binding.js';
import { lossCodes } from '../providers/order-state.js';
import { type ProviderExecution, terminalPhases } from '../providers/provider-execution.js';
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
import { AmbrelOrder, type AmbrelOrderParts } from './ambrel-cli-execute-order.js';
import { type AmbrelCliFailure, judgeAmbrelCliResult, judgeMissingMedia } from './ambrel-cli-execute-result.js';
import { findSameWish } from './fetch-undelivered.js';

/**
 * One object serves three readers: this handler, the delivery functions and `AmbrelOrder` get it
 * whole, so it has to satisfy the parts of all three.
 */
export interface AmbrelCliExecuteOptions extends AmbrelCliDeliveryParts, AmbrelOrderParts {
  atomicEffects: Pick<DurableTaskAtomicEffectService, 'getToolEffectIdentity'>;
  runs: Pick<AgentRunRepository, 'getStatus'>;
  toolCalls: Pick<AgentToolCallLifecycleService, 'checkpointAgentToolCallExternalExecution'>;
  toolCallReads: Pick<AgentToolCallReadRepository, 'get'>;
  approvals: Pick<AgentApprovalGates, 'requirePiAmbrelCliApproval'>;
  observations: Pick<PiAmbrelExecutionObservationService, 'resolveRetryGate'>;
  materialLibrary: Pick<MaterialLibraryService, 'resolveAccess'>;
  /** Refuses an order when what it was made from has changed. */
  assertBasis(order: { sessionId: string; agentRunId: string; input: AmbrelCliExecuteInput }): void;
}

/**
 * Has to keep the form that `#prepare` builds, `ambrel.cli.` plus the route, as `#findOrdered`
 * compares it with the provider of stored records.
 */
const statusProvider = 'ambrel.cli.status';
const dayMs = 24 * 60 * 60 * 1_000;
/** Time beyond that of the CLI, for storing and delivering. */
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
    // A new object for each execution, so that an attempt takes over nothing from the one before
    // except what the journal says.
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

  /**
   * Throws before any record exists, so a call with a wrong grant or a changed request leaves no
   * trace in the journal.
   */
  constructor(options: AmbrelCliExecuteOptions, execution: ToolEffectExecution) {
    const { effect, request, inputHash, durableTaskId, itemId, sessionId, receiptId } = execution;
    if (effect.type !== 'external.charge' || effect.ordinal !== PRIMARY_EFFECT_ORDINAL || effect.currency !== 'power') {
      throw new Error('ambrel.cli.execute effect grant is invalid');
    }
    const input = normalizeAmbrelCliExecuteInput(request);
    // The hash is taken of the normalized input. If normalization starts to give another result
    // for the same request, calls frozen before that are refused here.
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
    // Derived from the receipt, so the same receipt taken up again has the same owner name and
    // passes the check in `#lease` even if its earlier lease still stands.
    this.#owner = `ambrel-capability:${receiptId}`;
    // A timeout of 10 minutes gives 600,000 + 300,000 = 900,000 ms, a lease of 15 minutes. One of
    // 23 h 58 min would give 24 h 3 min and is cut to 24 h.
    this.#leaseMs = Math.min(dayMs, input.timeoutMs + leaseReserveMs);
    this.#explicitStatusExecutionId = input.args[0] === 'status' ? input.args[1] : undefined;
  }

  async execute(): Promise<ToolOutcome> {
    const { executions } = this.#options;
    const toolCallId = this.#requireApproved();
    this.#refuseBlockedRoute(toolCallId);
    const earlier = this.#findOrdered();
    const found = earlier ?? this.#prepare();
    // A record that has its id already is tied to this tool call at once. A new order gets there
    // later, through `onPlaced`.
    if (found.externalExecutionId) this.#bind(found.externalExecutionId);
    // What is committed needs neither a lease nor a question to the service: the stored result is
    // enough to finish the receipt.
    if (found.phase === 'committed') {
      const leased = {
        execution: this.#execution,
        recordId: found.id,
        owner: this.#owner,
        isStopped: () => this.#isStopped(),
      };
      return completeProviderAndReceipt(this.#options, leased, normalizeAmbrelCliExecuteOutput(found.result));
    }
    this.#refuseEnded(found);
    // Stands outside the `try`, so that a refused lease reaches neither `#leaveFetchable` nor the
    // release in `finally`.
    const leased = this.#lease(found);
    try {
      const replayed = await replayDeliveredExecution(this.#options, leased);
      if (replayed) return replayed;

      const order = this.#orderOf(leased, toolCallId);
      const first = await order.begin();
      // Read afresh, because `begin` may have written the id; `found` is a snapshot from before
      // and lacks it for a new order.
      const known = executions.requireRecord(found.id).externalExecutionId;
      // `#settle` throws on a failure, so an order that was refused at once is never waited for.
      this.#settle(leased, judgeAmbrelCliResult(first, known));
      const result = first.executionId && isUnderWay(first) ? await order.waitForEnd(first) : first;
      // Media are looked for only if the result itself has passed, so a failure keeps its own
      // reason and is not reported as missing media.
      this.#settle(leased, judgeAmbrelCliResult(result, known) ?? judgeMissingMedia(result, known));
      // A `status` call says only which id to fetch. The input of the record found for that id
      // goes to delivery instead of its own.
      const input = earlier?.input ? normalizeAmbrelCliExecuteInput(earlier.input) : this.#input;
      // The `await` matters: without it `finally` would release the lease while delivery is still
      // running, and `catch` would miss its failure.
      return await stageAndDeliverMedia(this.#options, leased, {
        agentRunId: this.#agentRunId,
        input,
        result,
        isOfCard: isOfCard(toolCallId),
      });
    } catch (error) {
      // Comes before the release, since it claims the lease again to write its note. Failures that
      // `#settle` has noted pass through here too and are left as they are.
      this.#leaveFetchable(found.id, error);
      throw error;
    } finally {
      // Or whoever asks for the same again would have to wait until the lease has run out.
      executions.releaseLease(found.id, this.#owner);
    }
  }

  #orderOf(leased: LeasedExecution, toolCallId: string): AmbrelOrder {
    const { materialLibrary, artifactRoot, assertBasis } = this.#options;
    return new AmbrelOrder(this.#options, {
      leased,
      input: this.#input,
      approval: { agentRunId: this.#agentRunId, toolCallId, input: this.#input },
      explicitStatusExecutionId: this.#explicitStatusExecutionId,
      // `AmbrelOrder` calls this before each submission, also before one that is sent once more.
      // Whatever throws here does so while that submission has not begun.
      readyMaterials: async () => {
        await assertRoomForMedia(artifactRoot);
        const { sessionId } = this.#execution;
        assertBasis({ sessionId, agentRunId: this.#agentRunId, input: this.#input });
        return this.#input.assetVersionIds.map((id) => materialLibrary.resolveAccess(sessionId, id));
      },
      onPlaced: (executionId) => this.#bind(executionId),
    });
  }

  /**
   * Returns the id of the call as the approval knows it, which is not the `#agentToolCallId` that
   * the record is read by. A refused approval can show itself only by throwing, as nothing is made
   * of a return value.
   */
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
    if (this.#explicitStatusExecutionId || isOfCard(toolCallId)) return;
    const { targetNodeId, args } = this.#input;
    const gate = this.#options.observations.resolveRetryGate(this.#execution.sessionId, targetNodeId);
    const route = ambrelCliModelRoute(args);
    // A gate on route A stops another A but lets B through; with no gate, `undefined` differs from
    // the route and the call goes on.
    if (gate?.command !== route) return;
    throw new Error(
      `${route} failed ${gate.failedAttempts} consecutive times with the same terminal error; another execution is blocked`,
    );
  }

  /** The order that the user asks for by its id: a delivered one, or at least one that says what was ordered. */
  #findOrdered(): ProviderExecution | undefined {
    if (!this.#explicitStatusExecutionId) return undefined;
    // Several records may carry the same id. Given a `status` record that needs attention and the
    // record of the order itself, the second is taken; a committed one goes before both. An empty
    // list gives `undefined`, and `execute` then prepares a new record.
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
    // Looks among the unanswered orders of the same session and target node. A match is linked
    // through `inPlaceOf`; without one the key is left out altogether.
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

  /**
   * May run again with the same id, when a later attempt finds the record already named, so the
   * checkpoint has to accept a repetition.
   */
  #bind(executionId: string): void {
    this.#options.toolCalls.checkpointAgentToolCallExternalExecution(this.#agentToolCallId, executionId);
  }

  #refuseEnded({ id, phase, errorMessage }: ProviderExecution): void {
    const isEnded = phase === 'failed' || phase === 'cancelled';
    // `needs_attention` ends an ordinary call but not `status <id>`, which is the way to fetch
    // such an order. `failed` and `cancelled` end both.
    if (!isEnded && !(phase === 'needs_attention' && !this.#explicitStatusExecutionId)) return;
    throw new Error(errorMessage ?? `Provider execution ${id} entered phase ${phase}`);
  }

  #lease(found: ProviderExecution): LeasedExecution {
    const { executions } = this.#options;
    const { id, errorMessage } = found;
    // If no lease is granted, the snapshot decides: it passes only if its lease already belongs to
    // this owner.
    const record = executions.claimLease(id, this.#owner, this.#leaseMs) ?? found;
    if (record.leaseOwner !== this.#owner) {
      throw new Error('Provider execution is being recovered by another Runtime');
    }
    if (record.phase === 'needs_attention') {
      try {
        executions.resumeAttentionForQuery(id, this.#owner);
      } catch (cause) {
        // The `finally` of `execute` does not cover this step yet, so the lease has to be given
        // back here.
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
      // Functions and not values, because the answer can change during the work. As arrows they
      // keep `this` when `AmbrelOrder` takes them out of the object.
      isInterrupted: () => this.#isInterrupted(),
      isStopped: () => this.#isStopped(),
    };
  }

  /**
   * Leaves an order fetchable after a failure that nobody has foreseen: one that seems to be under way would be placed
   * once more.
   */
  #leaveFetchable(id: string, error: unknown): void {
    const { executions } = this.#options;
    const { phase, externalExecutionId } = executions.requireRecord(id);
    // A settled record already says what happened, and one without an id has nothing to fetch.
    // Both are left alone.
    const isSettled = terminalPhases.has(phase) || phase === 'needs_attention';
    if (!externalExecutionId || isSettled || this.#isInterrupted()) return;
    const message = messageOf(error, 'The generation was broken off');
    try {
      // The lease may have run out during the work. If claiming or marking fails, that is only
      // logged, so the caller still gets the first error.
      executions.claimLease(id, this.#owner, this.#leaseMs);
      executions.markNeedsAttention({ id, owner: this.#owner, code: 'provider_query_failed', message });
    } catch (reason) {
      console.warn(`[Ambrel CLI] The order ${id} is left for later without a note`, reason);
    }
  }

  /** Notes the failure, if it is one, and ends the call with it. */
  #settle({ recordId: id, owner, leaseMs, wasLost }: LeasedExecution, failure: AmbrelCliFailure | undefined): void {
    if (!failure) return;
    const { executions } = this.#options;
    const { kind, code, message, errorFingerprint, reasons, error } = failure;
    // An interruption writes nothing: the phase stays as it was for the next attempt.
    if (this.#isInterrupted()) throw error;
    const { phase } = executions.claimLease(id, owner, leaseMs) ?? {};
    // The order object may have noted the uncertainty itself, and it is not noted twice.
    if (kind === 'unknown' && phase === 'submission_unknown') throw error;
    // A loss is final only the second time. At first `lost` leads to `needs_attention`; if the
    // record carried a loss code when this attempt began, `wasLost` is true and the same answer
    // marks it failed.
    const isFinal = kind === 'failed' || (kind === 'lost' && wasLost);
    if (isFinal) executions.markFailed({ id, owner, code, message, errorFingerprint, reasons });
    else if (kind !== 'unknown') executions.markNeedsAttention({ id, owner, code, message });
    else executions.markSubmissionUnknown(id, owner, message);
    throw error;
  }

  /**
   * The application quits, or a laptop has slept. Neither ends a paid order: what the journal says is true, and the next
   * attempt takes it up.
   */
  #isInterrupted(): boolean {
    // An abort counts as the user's stop only once the run's status says `cancelled`; until then
    // it is an interruption.
    return this.#execution.signal.aborted && !this.#isStopped();
  }

  #isStopped(): boolean {
    return this.#options.runs.getStatus(this.#agentRunId) === 'cancelled';
  }
}

/**
 * Calls that come from a page command skip the retry gate, and delivery is told of them.
 */
const isOfCard = (toolCallId: string): boolean =>
  isPageCommandCall({ toolCallId, capability: AMBREL_CLI_EXECUTE_CAPABILITY });
