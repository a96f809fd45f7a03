import { ToolNotStartedError } from '../../../packages/agent-loop/index.js';
import type {
  ApprovalDecision,
  ApprovalRequest,
  InteractionResponse,
} from '../../../shared/contracts/agent-execution.js';
import type { RuntimeCommandOf } from '../../../shared/contracts/runtime-commands.js';
import { userDeclined } from '../../../shared/failures/agent-error-category.js';
import type { NewApprovalRequest } from '../../modules/agent-execution/application/approval-requests.js';
import { agentRunProjectsToConversation } from '../../modules/agent-execution/domain/agent-run.js';
import {
  scanCheckpointToolMessages,
  toolResultMessage,
} from '../../modules/agent-execution/domain/durable-agent-context.js';
import type { Services } from '../../store/store-services.js';
import {
  isErrorOutput,
  readCheckpoint,
  requestMessages,
  responseMessage,
  toolOutput,
  withMessages,
} from './approval-checkpoint.js';
import { ApprovalLane, ApprovalWait } from './approval-lane.js';
import { createApprovalRequest } from './approval-request.js';
import type {
  AllowedApproval,
  ApprovalCompletion,
  ApprovalOutcome,
  ApprovalPhase,
  ApprovalPhaseReport,
  ApprovalRequestInput,
  ApprovalRuntime,
} from './approval-runtime.js';
import { writeOutcome } from './call-outcomes.js';
import { checkInteractionResponse } from './interaction-response-checks.js';
import { grantKeysFor } from './paid-generation-approval.js';
import { tellPages } from './tell-pages.js';

export type * from './approval-runtime.js';

export interface PiApprovalDependencies {
  services: Services<
    'agentRuns' | 'agentRunReads' | 'agentRunUpdates' | 'agentApprovalService' | 'sessionSettings' | 'conversationCopy'
  >;
  /** Shows the runs of a conversation anew. */
  publishState(sessionId: string): void;
  onPhase?(report: ApprovalPhaseReport): void;
  /** Ends the leave that another account has given, if that has happened unheard. Never fails. */
  learnAccount?(): Promise<unknown>;
}

type ApprovalResponse = Omit<RuntimeCommandOf<'approval.respond'>, 'type'>;

interface Answer {
  decision: ApprovalDecision;
  interactionResponse?: InteractionResponse;
}

const closed = 'Agent Runtime is closed';

/**
 * Asks the user before a tool acts: one question at a time for each run, while approved tools work side by side. The
 * question and its answer are stored with the run; only who waits for the answer is kept here, and gone after a restart.
 */
export class PiApprovalService implements ApprovalRuntime {
  readonly #dependencies: PiApprovalDependencies;
  readonly #lane = new ApprovalLane();
  /** The questions that the user sees, and who waits for the answer, by approval id. */
  readonly #waiting = new Map<string, { input: ApprovalRequestInput; answer: ApprovalWait<Answer> }>();
  /** The decided requests by approval id, until their outcome is recorded. */
  readonly #decided = new Map<string, ApprovalRequest>();
  /** Why a question was taken back before the user had answered it, by approval id. */
  readonly #withdrawn = new Map<string, Error>();
  /** The approval ids of all questions that were taken back, for answers that are still on their way. */
  readonly #settled = new Set<string>();
  #isClosed = false;

  constructor(dependencies: PiApprovalDependencies) {
    this.#dependencies = dependencies;
  }

  async request(input: ApprovalRequestInput): Promise<AllowedApproval> {
    const { sessionId, signal } = input;
    signal?.throwIfAborted();
    if (this.#isClosed) throw new Error(closed);
    const request = createApprovalRequest(input);
    const { id: approvalId, runId } = request;
    const turn = this.#lane.enter(runId, signal);
    try {
      if (!turn.isOver) this.#reportPhase(request, sessionId, 'queued_approval');
      await turn.ended;
      await this.#confirmAccount(request, input);
      signal?.throwIfAborted();
      this.#hearUserFirst(request, input);
      input.assertCurrent?.();
      if (input.noticeInTurn) request.notice = input.noticeInTurn();
      this.#reportPhase(request, sessionId, 'waiting_approval');
      const { agentToolCallId, answer } = this.#ask(request, input);
      const { decision, interactionResponse } = await answer;
      if (decision === 'deny') {
        const reason = this.#withdrawn.get(approvalId);
        const result = reason?.message ?? this.#dependencies.services.conversationCopy('approval.userDenied');
        writeOutcome(runId, () => this.complete({ runId, approvalId, result, isError: true }));
        if (reason) throw reason;
        throw Object.assign(new Error('The user declined the operation'), { code: userDeclined });
      }
      return {
        approvalId,
        ...(agentToolCallId !== undefined && { agentToolCallId }),
        ...(interactionResponse && { interactionResponse }),
        ...(answer instanceof Promise && { isAnswered: true }),
      };
    } finally {
      this.#withdrawn.delete(approvalId);
      // The next question may come while this effect is still under way.
      this.#lane.leave(runId, turn);
    }
  }

  /** Records the user's answer, whether or not somebody still waits for it. */
  respond(response: ApprovalResponse): ApprovalOutcome {
    const { sessionId, runId, approvalId, expectedRevision, decision, interactionResponse } = response;
    const request = this.#pendingRequest(response);
    checkDecision(request, response);
    const { agentRuns, agentApprovalService, conversationCopy } = this.#dependencies.services;
    const context = readCheckpoint(agentRuns.getContext(runId));
    if (!context) throw new Error('Approval checkpoint is missing');

    const approved = decision !== 'deny';
    const detail = conversationCopy(approved ? 'approval.userAllowed' : 'approval.userDenied');
    agentApprovalService.decideAgentRunApproval({
      runId,
      approvalId,
      decision,
      checkpoint: {
        context: withMessages(context, responseMessage(approvalId, approved, detail)),
        progress: approved ? 28 : 35,
        detail,
        expectedRevision,
      },
    });
    // From here on nothing may fail: the answer is stored and cannot be given again.
    this.#decided.set(approvalId, request);
    const continuedInProcess = this.#waiting.get(approvalId)?.answer.end({ decision, interactionResponse }) ?? false;
    if (approved) this.#reportPhase(request, sessionId, 'executing');
    if (decision === 'allow_session') this.#allowWhatElseIsCovered(request, sessionId);
    tellPages(() => this.#dependencies.publishState(sessionId));
    return {
      request,
      approved,
      continuedInProcess,
      ...(interactionResponse && { interactionResponse }),
    };
  }

  /** A question that waits already would not be asked any more. The user has nothing to say to it. */
  #allowWhatElseIsCovered({ capability, sessionGrant }: ApprovalRequest, sessionId: string): void {
    for (const { input } of [...this.#waiting.values()]) {
      const { id: runId, approval } = this.#dependencies.services.agentRunReads.get(input.agentRunId) ?? {};
      const keys = approval?.sessionGrant ? grantKeysFor(approval.sessionGrant.key) : [];
      const isCovered = approval?.capability === capability && sessionGrant && keys.includes(sessionGrant.key);
      if (!runId || !isCovered || input.sessionId !== sessionId) continue;
      const { id: approvalId, revision: expectedRevision } = approval;
      try {
        this.respond({ sessionId, runId, approvalId, expectedRevision, decision: 'allow_session' });
      } catch (error) {
        console.warn(`[Agent Runtime] The question ${approvalId} waits on, although it is allowed`, error);
      }
    }
  }

  withdrawPaid(runId: string, reason: string): void {
    const { notice } = this.#dependencies.services.agentRunReads.get(runId)?.approval ?? {};
    // What was paid for before costs nothing now.
    if (notice?.kind !== 'ambrelCli.generate' || notice.isPaid) return;
    this.#withdraw(runId, new ToolNotStartedError(reason));
  }

  /** Takes back the questions that a change of the canvas has settled. */
  reconsider(): void {
    for (const { input } of [...this.#waiting.values()]) {
      try {
        input.assertCurrent?.();
      } catch (reason) {
        this.#withdraw(input.agentRunId, reason as Error);
      }
    }
  }

  #withdraw(runId: string, reason: Error): void {
    const { sessionId, status, approval } = this.#dependencies.services.agentRunReads.get(runId) ?? {};
    if (status !== 'waiting_approval' || !sessionId || !approval) return;
    const { id: approvalId, revision: expectedRevision } = approval;
    // After a restart only the user's answer goes on from here.
    if (!this.#waiting.has(approvalId)) return;
    this.#withdrawn.set(approvalId, reason);
    this.#settled.add(approvalId);
    this.respond({ sessionId, runId, approvalId, expectedRevision, decision: 'deny' });
  }

  wasTakenBack(approvalId: string): boolean {
    return this.#settled.has(approvalId);
  }

  /** Keeps what came of an approved call with its run, unless the task that carried it out has done so already. */
  complete({ runId, approvalId, result, isError }: ApprovalCompletion): void {
    const { agentRuns, agentRunUpdates } = this.#dependencies.services;
    // Nobody goes on from a run that the user has stopped.
    if (agentRuns.getStatus(runId) === 'cancelled') return;
    const request = this.#decided.get(approvalId);
    if (request?.runId !== runId || !request.toolCallId) {
      throw new Error('Approval completion receipt does not match the approved request');
    }
    const context = readCheckpoint(agentRuns.getContext(runId));
    if (!context) throw new Error('Approval completion checkpoint is missing');
    const known = scanCheckpointToolMessages(context.messages).results.get(request.toolCallId);
    if (!known) {
      const message = toolResultMessage(request, toolOutput(result, isError));
      agentRunUpdates.update(runId, { context: withMessages(context, message) });
    } else if (known.toolName !== request.toolName || isErrorOutput(known.output) !== isError) {
      throw new Error('Approval completion receipt does not match the Durable Task result');
    }
    this.#decided.delete(approvalId);
  }

  /** Sends away whoever asks for this run. What is stored of the run is the caller's. */
  cancelRun(runId: string): void {
    this.#cancel(runId);
  }

  close(): void {
    this.#isClosed = true;
    this.#cancel(undefined, closed);
  }

  /**
   * Stores the question and waits for its answer. Nothing in it may be awaited: another run could start in between, or an
   * answer come before anybody waits for it.
   */
  #ask(
    request: NewApprovalRequest,
    asked: ApprovalRequestInput,
  ): { agentToolCallId: string | undefined; answer: Answer | Promise<Answer> } {
    const { sessionId, ignoreSessionApprovalMode, isAgreed, signal } = asked;
    const { agentRuns, agentRunReads, agentApprovalService, conversationCopy } = this.#dependencies.services;
    const { id: approvalId, runId, toolCallId, capability, input, executionOwner, summary } = request;
    const run = agentRunReads.get(runId);
    if (run?.kernel !== 'pi' || run.sessionId !== sessionId) throw new Error('Approval parent Agent Run is invalid');
    if (run.status !== 'running') throw new Error('Only a running Agent Run can request approval');
    const context = withMessages(readCheckpoint(agentRuns.getContext(runId)), ...requestMessages(request));
    const agentToolCallId = agentApprovalService.pauseAgentRunForApproval(
      runId,
      { toolCallId, toolName: capability, kind: 'creative', input, executionOwner },
      { approval: request, context, progress: 24, detail: conversationCopy('approval.waiting'), message: summary },
    );
    const expectedRevision = agentRunReads.get(runId)?.approval?.revision;
    if (!expectedRevision) throw new Error('Approval revision was not persisted');

    const decision = isAgreed ? 'allow_once' : this.#standingDecision(request, sessionId, ignoreSessionApprovalMode);
    if (decision) {
      this.respond({ sessionId, runId, approvalId, expectedRevision, decision });
      return { agentToolCallId, answer: { decision } };
    }
    const answer = new ApprovalWait<Answer>(signal);
    this.#waiting.set(approvalId, { input: asked, answer });
    tellPages(() => this.#dependencies.publishState(sessionId));
    return { agentToolCallId, answer: answer.ended.finally(() => this.#waiting.delete(approvalId)) };
  }

  /** Points may be spent without a question only for the account that has allowed it. */
  async #confirmAccount(request: NewApprovalRequest, input: ApprovalRequestInput): Promise<void> {
    const { learnAccount } = this.#dependencies;
    if (!learnAccount || !isPaid(request)) return;
    if (this.#standingDecision(request, input.sessionId, input.ignoreSessionApprovalMode)) await learnAccount();
  }

  /** The call may be the very one that the user has just called off. After the text, the model can make it again. */
  #hearUserFirst(request: NewApprovalRequest, input: ApprovalRequestInput): void {
    if (!input.hasUnheardText?.()) return;
    const asksNobody = this.#standingDecision(request, input.sessionId, input.ignoreSessionApprovalMode) !== undefined;
    if (asksNobody && !isPaid(request)) return;
    throw new ToolNotStartedError('Not started: the user has written something new');
  }

  /** The answer that the user has given for the whole conversation, if any. */
  #standingDecision(
    { capability, sessionGrant }: NewApprovalRequest,
    sessionId: string,
    ignoresMode = false,
  ): ApprovalDecision | undefined {
    const { sessionSettings, agentApprovalService } = this.#dependencies.services;
    if (!ignoresMode && sessionSettings.getApprovalMode(sessionId) === 'allow_all') return 'allow_once';
    const keys = sessionGrant ? grantKeysFor(sessionGrant.key) : [];
    const isGranted = keys.some((key) => agentApprovalService.hasSessionGrant(sessionId, capability, key));
    return isGranted ? 'allow_session' : undefined;
  }

  /** The question that the run waits with, if it is the one that the user has seen. */
  #pendingRequest({ sessionId, runId, approvalId, expectedRevision }: ApprovalResponse): ApprovalRequest {
    const run = this.#dependencies.services.agentRunReads.get(runId);
    const request = run?.approval;
    const isCurrent =
      run?.kernel === 'pi' &&
      run.sessionId === sessionId &&
      run.status === 'waiting_approval' &&
      request?.id === approvalId &&
      request.runId === runId &&
      request.revision === expectedRevision;
    if (!isCurrent) throw new Error('The approval request is stale; refresh and try again');
    return request;
  }

  #cancel(runId: string | undefined, reason?: string): void {
    const isMeant = (otherId: string) => runId === undefined || otherId === runId;
    for (const [approvalId, request] of this.#decided) if (isMeant(request.runId)) this.#decided.delete(approvalId);
    for (const { input, answer } of this.#waiting.values()) if (isMeant(input.agentRunId)) answer.cancel(reason);
    this.#lane.cancel(reason, runId);
  }

  /** Runs that work for a card are shown on the card. */
  #reportPhase(request: NewApprovalRequest, sessionId: string, phase: ApprovalPhase): void {
    const { services, onPhase } = this.#dependencies;
    const { id: approvalId, runId, toolCallId, toolName, input } = request;
    tellPages(() => {
      const run = services.agentRunReads.get(runId);
      if (!run || !agentRunProjectsToConversation(run.vevaviNodeId)) return;
      onPhase?.({ approvalId, runId, sessionId, toolCallId, toolName, input, phase });
    });
  }
}

function isPaid({ externalDataUse = [] }: NewApprovalRequest): boolean {
  return externalDataUse.some(({ purpose }) => purpose === 'generate');
}

function checkDecision(request: ApprovalRequest, { decision, interactionResponse }: ApprovalResponse): void {
  // Requests of older versions have no list.
  const { allowedDecisions = ['deny', 'allow_once'], capability, sessionGrant, input } = request;
  if (!allowedDecisions.includes(decision)) {
    throw new Error('This approval does not allow the requested decision scope');
  }
  const needsResponse = capability === 'agent.request_user_interaction' && decision !== 'deny';
  if (needsResponse !== (interactionResponse !== undefined)) {
    throw new Error('The interaction response does not match the current confirmation request');
  }
  if (interactionResponse) checkInteractionResponse(input, interactionResponse);
  if (decision === 'allow_session' && !sessionGrant) throw new Error('Approval is missing a reusable Session grant');
}
