/*
 * Moves a run into and out of waiting for the user, and closes approved calls that a restart cut
 * off. Pausing checks the request against the stored run, saves the waiting call and puts the
 * request into the run; deciding reads that stored request back, records the answer and lets the
 * run continue. Settlement adds an error result to the context and queues the run again. Each of
 * these works inside one unit of work and throws when a conditional update finds that the state
 * has moved on, so that earlier writes are undone with it.
 */
import { randomUUID } from 'node:crypto';
import { sha256Hex } from '../../../../platform/sha256-hex.js';
import type { ApprovalDecision, ApprovalRequest } from '../../../../shared/contracts/agent-execution.js';
import type { ConversationCopy } from '../../../../shared/copy/persisted-conversation-copy.js';
import { canonicalizeProviderInput } from '../../../kernel/canonicalize-provider-input.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { ConversationTimelineService } from '../../conversation/conversation-timeline-service.js';
import type { SessionSettingsService } from '../../conversation/session-settings-service.js';
import { agentRunProjectsToConversation, isActiveAgentStatus } from '../domain/agent-run.js';
import type { DurableAgentContext } from '../domain/durable-agent-context.js';
import type {
  AgentApprovalRepository,
  ApprovalDecisionKey,
  ApprovalDecisionRecord,
} from '../ports/agent-approval-repository.js';
import type { AgentRunApprovalState, AgentRunRepository } from '../ports/agent-run-repository.js';
import type { AgentToolCallReadRepository, AgentToolCallWriteRepository } from '../ports/agent-tool-call-repository.js';
import { checkedDecisionContext, checkedPauseContext } from './approval-contexts.js';
import {
  type ApprovalPauseDefinition,
  checkedRequest,
  decisionOn,
  type NewApprovalRequest,
  pendingRequest,
  sessionGrantOf,
} from './approval-requests.js';
import { type InterruptedApprovedToolCall, readInterruptedCall, settledContext } from './interrupted-approvals.js';

export interface ApprovalPauseCheckpoint {
  /**
   * Its revision has to fit the run as it will be once paused; an older one is refused.
   */
  approval: NewApprovalRequest;
  /** The new context: it has the call, and everything that the stored one holds. */
  context: DurableAgentContext;
  /**
   * Rounded and held between 0 and 99 before it is stored.
   */
  progress: number;
  detail: string;
  /** What the conversation shows. */
  message: string;
}

export interface ApprovalDecisionInput {
  runId: string;
  /**
   * Must be the id of the request that waits in the run. An answer to any other counts as stale.
   */
  approvalId: string;
  /**
   * A boolean stands for a single permission or a refusal. Only the word allow_session can reach
   * beyond this call.
   */
  decision: ApprovalDecision | boolean;
  checkpoint: {
    /** The stored one and the response. */
    context: DurableAgentContext;
    /**
     * Goes through the same limits as the progress of a pause.
     */
    progress: number;
    detail: string;
    /** The revision of the request that the user saw. */
    expectedRevision?: number;
  };
}

export interface AgentApprovalDependencies {
  unitOfWork: UnitOfWork;
  approvals: AgentApprovalRepository;
  runs: AgentRunRepository;
  toolCallReads: Pick<AgentToolCallReadRepository, 'findByToolCall'>;
  /**
   * Its conditional updates report whether they found the row in the state that they need. The
   * result must be checked, or a lost race would pass for success.
   */
  toolCallWrites: AgentToolCallWriteRepository;
  conversationTimeline: Pick<ConversationTimelineService, 'appendKnownMessage'>;
  sessionSettings: Pick<SessionSettingsService, 'touch'>;
  /**
   * Gives the texts for refusals that have no fixed English reason, and the detail of a run after
   * recovery.
   */
  copy: ConversationCopy;
  /**
   * Asked once in each transaction that writes, so that the run, the call and the decision carry
   * the same time.
   */
  now: () => string;
}

/**
 * Keeps the questions of the agent and the answers of the user. Run, tool call, conversation and decision change in one
 * transaction, so a question survives a restart and is answered once.
 */
export class AgentApprovalService {
  readonly #dependencies: AgentApprovalDependencies;

  constructor(dependencies: AgentApprovalDependencies) {
    this.#dependencies = dependencies;
  }

  /** Gives the id of the waiting tool call. A durable task makes its own once it is approved. */
  pauseAgentRunForApproval(
    runId: string,
    definition: ApprovalPauseDefinition,
    checkpoint: ApprovalPauseCheckpoint,
  ): string | undefined {
    const { unitOfWork, runs, approvals, now } = this.#dependencies;
    return unitOfWork.run(() => {
      const run = this.#requireRun(runId);
      // The run and its batches are checked before anything is written. A finished run must not be
      // brought back by a late question, and an open batch still has results to deliver.
      if (!isActiveAgentStatus(run.status)) throw new Error('A terminal Agent Run cannot enter approval');
      if (approvals.hasActiveToolBatch(runId)) throw new Error('An unsettled Agent Tool batch cannot enter approval');
      const request = checkedRequest(runId, run, definition, checkpoint.approval);
      // Compared with the stored context, so that a caller cannot drop or change what the agent
      // has already done.
      const contextJson = checkedPauseContext(run.contextJson, checkpoint.context, request);
      const timestamp = now();
      // The call is written before the run. Should the run then refuse to pause, the throw below
      // takes the call back too.
      const stepId = this.#pauseToolCall({ runId, sessionId: run.sessionId, definition, timestamp });
      const hasPaused = runs.pauseForApproval({
        runId,
        progress: heldProgress(checkpoint.progress),
        toolName: definition.toolName,
        detail: checkpoint.detail,
        approvalJson: JSON.stringify(request),
        contextJson,
        timestamp,
      });
      if (!hasPaused) throw new Error('Agent Run approval state changed concurrently');
      if (agentRunProjectsToConversation(run.vevaviNodeId)) {
        // Asking again with the same request is harmless here, because the id of the message is
        // derived and not random.
        this.#showRequest(run.sessionId, request, checkpoint.message, timestamp);
      }
      // Undefined for a durable task, which has no step at this point.
      return stepId;
    });
  }

  /** The run goes on either way: the agent learns of a refusal as the result of its call. */
  decideAgentRunApproval({ runId, approvalId, decision: answer, checkpoint }: ApprovalDecisionInput): void {
    const { unitOfWork, runs, approvals, sessionSettings, now } = this.#dependencies;
    unitOfWork.run(() => {
      const run = this.#requireRun(runId);
      const { expectedRevision, progress, detail } = checkpoint;
      // The request comes from the run, not from the caller, who supplies only an id and perhaps a
      // revision to compare. What is approved is thus what was stored at the pause.
      const request = pendingRequest(run, { runId, approvalId, expectedRevision });
      const timestamp = now();
      const decision = decisionOn(request, { sessionId: run.sessionId, answer, decidedAt: timestamp });
      const contextJson = checkedDecisionContext(run.contextJson, checkpoint.context, decision);
      // Comes before the decision is stored, so an approval is not recorded for a durable task
      // that already exists.
      this.#settleToolCall(decision);
      approvals.insertDecision(decision);
      // The decision covers this one call. Only the wider scope also leaves a grant that later
      // calls can look up with hasSessionGrant.
      if (decision.approvalScope === 'session') approvals.insertSessionGrant(sessionGrantOf(request, decision));
      // Updates the run only while it still holds the request and context revision read above. Two
      // answers that both read revision 2 cannot both succeed: the first moves the run on, and the
      // other gets false.
      const hasResumed = runs.resumeFromApproval({
        runId,
        progress: heldProgress(progress),
        detail,
        contextJson,
        timestamp,
        expectedApprovalJson: run.approvalJson!,
        expectedContextRevision: run.contextRevision,
      });
      if (!hasResumed) throw new Error('Another executor already processed the approval decision');
      // A run that belongs to a node does not show in the conversation, so the session must not be
      // marked as running for it.
      if (agentRunProjectsToConversation(run.vevaviNodeId)) sessionSettings.touch(run.sessionId, 'running');
    });
  }

  /** Whether the user has allowed this for the rest of the conversation. */
  hasSessionGrant(sessionId: string, capability: string, grantKey: string): boolean {
    // All three values have to match; a grant for one place says nothing about places below it.
    return this.#dependencies.approvals.hasSessionGrant(sessionId, capability, grantKey);
  }

  /** How often the run has been allowed or refused this since then. */
  countDecisions(runId: string, capability: string, since: string): number {
    return this.#dependencies.approvals.countDecisions(runId, capability, since);
  }

  /** Calls that the user approved and a restart cut off. Nobody knows what they did, so they are never made again. */
  listInterruptedApprovedPiToolCalls(runId: string): InterruptedApprovedToolCall[] {
    // One damaged record makes the whole list throw. Recovery then stops instead of passing over a
    // call whose effects are unknown.
    return this.#dependencies.approvals.listInterruptedApprovedToolCalls(runId).map(readInterruptedCall);
  }

  /** Ends such a call with an error, from which the agent can go on. False when it has ended otherwise. */
  settleInterruptedApprovedPiToolCall({
    runId,
    stepId,
    toolCallId,
    toolName,
    error,
  }: {
    runId: string;
    stepId: string;
    toolCallId: string;
    /** The name by which the model knows the tool. */
    toolName: string;
    error: string;
  }): boolean {
    const { unitOfWork, approvals, runs, toolCallWrites, sessionSettings, copy, now } = this.#dependencies;
    return unitOfWork.run(() => {
      // Read inside the transaction, so that the checks and the writes below see the same state.
      const settlement = approvals.getInterruptedApprovalSettlement(stepId, runId, toolCallId);
      // A refused call does not belong here, and the tool name must be the one the model used,
      // because it goes into the result that the model reads.
      if (!settlement?.approved || settlement.modelToolName !== toolName) {
        throw new Error('Interrupted-approval recovery identity is stale');
      }
      // Nothing has been written yet, so settling the same call twice gives true and then false,
      // and adds only one result.
      if (!isActiveAgentStatus(settlement.status)) return false;
      const contextJson = settledContext({ ...settlement, toolCallId }, error);
      const timestamp = now();
      // The call fails before the run is queued. If either update finds a changed row, the throw
      // undoes both, and no run goes on with a call left open.
      if (!toolCallWrites.failInterruptedApproval(stepId, error, timestamp)) {
        throw new Error('Interrupted-approval Agent Tool Call changed concurrently');
      }
      const detail = copy('approval.recoverySettled');
      if (!runs.queueAfterInterruptedApproval({ runId, detail, contextJson, timestamp })) {
        throw new Error('Interrupted-approval Agent Run changed concurrently');
      }
      sessionSettings.touch(settlement.sessionId);
      return true;
    });
  }

  /**
   * Called inside the transaction of a pause or a decision, whose later checks rest on the state
   * that it gives.
   */
  #requireRun(runId: string): AgentRunApprovalState {
    const run = this.#dependencies.runs.getApprovalState(runId);
    if (!run) throw new Error('Agent Run does not exist');
    return run;
  }

  /**
   * Finds or makes the step that waits. A known step is reused when it is the same call, which
   * lets a request be repeated after a restart without a second step.
   */
  #pauseToolCall({
    runId,
    sessionId,
    definition,
    timestamp,
  }: {
    runId: string;
    sessionId: string;
    definition: ApprovalPauseDefinition;
    timestamp: string;
  }): string | undefined {
    const { approvals, toolCallReads, toolCallWrites } = this.#dependencies;
    const { toolCallId, toolName, kind, input, executionOwner } = definition;
    const known = toolCallReads.findByToolCall(runId, toolCallId);
    // Nothing is written for a durable task. The call must have neither a step nor a binding, as
    // either could mean that work began before the user was asked.
    if (executionOwner === 'durable_task') {
      if (known) throw new Error('Agent Tool Call must not exist before approval');
      if (approvals.hasDurableTaskBinding(runId, toolCallId)) {
        throw new Error('Durable Task Scheduler binding must not exist before approval');
      }
      return undefined;
    }
    // The new and the stored input are compared as text in the same canonical form, so both must
    // go through this function.
    const inputJson = canonicalizeProviderInput(input);
    if (!known) {
      const id = randomUUID();
      toolCallWrites.insertWaitingApprovalStep({
        id,
        runId,
        sessionId,
        timestamp,
        toolCallId,
        toolName,
        kind,
        inputJson,
      });
      return id;
    }
    // The same id is not enough: tool, kind, owner and input must agree too, or the user would
    // approve something other than the step holds. A stored step without input counts as {}.
    const isSame =
      known.toolName === toolName &&
      known.kind === kind &&
      known.executionOwner === 'tool_loop' &&
      canonicalizeProviderInput(known.input ?? {}) === inputJson;
    if (!isSame) throw new Error('Approval Agent Tool Call identity or input conflicts with persisted state');
    // A step that has ended keeps its outcome; pausing it would open it for another run.
    if (!isActiveAgentStatus(known.status)) throw new Error('A terminal Agent Tool Call cannot enter approval');
    toolCallWrites.pauseForApproval(known.id, inputJson, timestamp);
    return known.id;
  }

  /**
   * Has three outcomes. A durable task is only checked for traces, a refused call is cancelled
   * with its reason, and an approved call is left as it is for the agent to carry out.
   */
  #settleToolCall(decision: ApprovalDecisionKey & ApprovalDecisionRecord): void {
    const { approvals, toolCallReads, toolCallWrites, copy } = this.#dependencies;
    const { runId, toolCallId, capability, executionOwner, approved, decidedAt: timestamp } = decision;
    if (executionOwner === 'durable_task') {
      // Were there a task, it could have acted without the approval.
      if (toolCallReads.findByToolCall(runId, toolCallId) || approvals.hasDurableTaskBinding(runId, toolCallId)) {
        throw new Error('Durable Task Scheduler execution record must not exist before approval');
      }
    } else if (!approved) {
      // For example, image.generate finds its own text, while system.file.write.external is not in
      // the table and takes the general one.
      const reason = denialReasons.get(capability) ?? copy('approval.userDenied');
      // False means that no waiting call could be cancelled. Throwing keeps the refusal from being
      // stored beside a call that went another way.
      if (!toolCallWrites.cancelByToolCall({ runId, toolCallId, reason, timestamp })) {
        throw new Error('Approval Agent Tool Call changed concurrently');
      }
    }
  }

  /**
   * Adds the question to the conversation and sets the session to waiting in the same step.
   */
  #showRequest(sessionId: string, { id, runId }: ApprovalRequest, content: string, createdAt: string): void {
    // The zero characters keep the parts apart: without them, run "r1" with request "2" and run
    // "r" with request "12" would both be hashed as "r12" and share a message.
    const messageId = sha256Hex(`ambrel.approval-message.v1\0${runId}\0${id}`);
    this.#dependencies.conversationTimeline.appendKnownMessage(
      sessionId,
      { id: messageId, role: 'assistant', kind: 'approval', content, createdAt },
      'waiting_approval',
    );
  }
}

/**
 * Two capabilities share this text. It has to stand above the table, which reads it while the
 * module loads.
 */
const paidGenerationDenied = 'The user declined paid generation and external visual verification';
const commandDenied = 'The user chose not to run the current system command';

/** What the model reads after a refusal, by capability. It is always English. */
const denialReasons = new Map([
  ['image.transform', 'The user declined local image processing and external visual verification'],
  ['system.shell.exec', commandDenied],
  ['system.shell.exec.elevated', commandDenied],
  ['image.generate', paidGenerationDenied],
  ['ambrel.cli.execute', paidGenerationDenied],
]);

/** A run that waits is never shown as complete. */
function heldProgress(progress: number): number {
  // Rounding comes first, so 99.6 becomes 100 and is then held at 99. A negative value becomes 0.
  return Math.min(Math.max(Math.round(progress), 0), 99);
}
