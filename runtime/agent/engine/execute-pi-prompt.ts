import { DomainError } from '../../kernel/domain-error.js';
import { isRuntimeStopped } from '../../modules/durable-task/runtime-stopped.js';
import type { Services } from '../../store/store-services.js';
import { writeMissedOutcomes } from '../approvals/call-outcomes.js';
import { tellPages } from '../approvals/tell-pages.js';
import { automaticModeOf, composePromptForRun } from '../prompt/run-prompt.js';
import {
  type GenerationExecutionPolicy,
  inferExplicitGenerationExecutionMode,
  inferLatestGenerationExecutionMode,
  takesBackGenerationMode,
} from '../tools/generation-execution-policy.js';
import type { PiRunContext } from '../tools/pi-run-context.js';
import { activePiRuns, activeRunBySession, conversationTaskActive, settlingPiSessions } from './active-pi-runs.js';
import { createPiSession } from './create-pi-session.js';
import { publishBudgetStop, publishFailure, settleModelRequest } from './pi-lifecycle-activity.js';
import { PiRunBudget, PiRunBudgetExceededError } from './pi-run-budget.js';
import { isRunCancelled, type PiRunOutcome, PiRunSegment, type PiSessionFactory } from './pi-run-segment.js';
import { PiSessionCleanupError, refuseQuarantinedSession } from './pi-session-cleanup.js';
import { ownWords, type QueuedInputs, resumeInstruction, steeringBlock } from './run-instructions.js';
import { taskMessage } from './task-message.js';
import { findFirstWords, findUnheardTask, forgetUnheardTask, type RunTask } from './unheard-task.js';

export type { PiRunOutcome, PiSessionFactory } from './pi-run-segment.js';

/**
 * What the model is told first, and what follows at once. It is asked when the model can hear it, and gets what the user
 * has written by then: taken any earlier, those texts would be lost when no session can be opened.
 */
export type RunInstruction = (inputs: QueuedInputs) => { message: string; followUp?: string };

/** Lets the agent work on the task with which the run was created. */
export async function runAgent(context: PiRunContext, createSession?: PiSessionFactory): Promise<PiRunOutcome> {
  const task = findUnheardTask(context.runId, context.services);
  if (!task) throw new Error('Agent Run initial prompt is required');
  return executePiPrompt(context, tellTask(context, task), createSession);
}

/** Lets a run go on that was interrupted. */
export async function resumeQueuedAgent(
  context: PiRunContext,
  createSession?: PiSessionFactory,
): Promise<PiRunOutcome> {
  const { services, runId } = context;
  if (services.agentRuns.getStatus(runId) !== 'queued') {
    throw new Error('Current task cannot continue; send the request again');
  }
  const detail = services.conversationCopy('agent.run.resuming');
  services.agentRunUpdates.update(runId, { status: 'running', detail });
  tellPages(() => context.notifySnapshot());
  const unheardTask = findUnheardTask(runId, services);
  return executePiPrompt(context, unheardTask ? tellTask(context, unheardTask) : resumeInstruction, createSession);
}

/** One go of a run, from the instruction to the answer. */
export async function executePiPrompt(
  context: PiRunContext,
  instruction: RunInstruction,
  createSession: PiSessionFactory = createPiSession,
): Promise<PiRunOutcome> {
  const { runId, sessionId } = context;
  // Nothing may be awaited until the run stands in the table, or two could enter one conversation.
  refuseQuarantinedSession(context);
  if (isOther(settlingPiSessions.get(sessionId)?.runId, runId)) {
    throw new DomainError(
      'conversation_task_active',
      'Current conversation is still cleaning up resources from the previous interrupted Agent run; retry shortly',
    );
  }
  if (isRunCancelled(context)) return 'cancelled';
  if (isOther(activeRunBySession.get(sessionId), runId)) throw conversationTaskActive();
  const budget = new PiRunBudget(context.runBudgetLimits);
  const segment = prepareSegment({ context, instruction, createSession, budget });
  activeRunBySession.set(sessionId, runId);
  try {
    const outcome = await segment.run();
    tellPages(() => publishEnd(context, { outcome }));
    return outcome;
  } catch (error) {
    tellPages(() => publishEnd(context, { error }));
    throw error;
  } finally {
    writeMissedOutcomes(runId);
    budget.dispose();
    if (activeRunBySession.get(sessionId) === runId) activeRunBySession.delete(sessionId);
  }
}

/** What the conversation keeps of the end of this stretch, beside the answer. */
function publishEnd(context: PiRunContext, end: { outcome: PiRunOutcome } | { error: unknown }): void {
  // The next start takes the run up, and knows that it was interrupted.
  if (isRuntimeStopped(context.signal?.reason)) return;
  if ('outcome' in end) settleModelRequest(context, end.outcome);
  else if (end.error instanceof PiRunBudgetExceededError) {
    settleModelRequest(context, 'cancelled');
    publishBudgetStop(context, end.error);
  } else if (isRunCancelled(context)) settleModelRequest(context, 'cancelled');
  else if (!(end.error instanceof PiSessionCleanupError)) publishFailure(context, end.error);
}

function tellTask(context: PiRunContext, task: RunTask): RunInstruction {
  return (inputs) => {
    const message = taskMessage(context, task);
    forgetUnheardTask(context.runId, context.services);
    return { message, ...(inputs.length > 0 && { followUp: steeringBlock(inputs) }) };
  };
}

function prepareSegment(input: {
  context: PiRunContext;
  instruction: RunInstruction;
  createSession: PiSessionFactory;
  budget: PiRunBudget;
}): PiRunSegment {
  const { context, instruction, createSession, budget } = input;
  const { sessionId, services, approvalRuntime } = context;
  const agentDefinition = services.sessionSettings.getAgentDefinition(sessionId);
  const wantsTitle = services.sessionSettings.shouldRefineTitle(sessionId);
  const generationExecutionPolicy = statedGenerationPolicy(context.runId, services);
  const hasUnheardText = () => activePiRuns.get(context.runId)?.session.hasUnheardText ?? false;
  const executionContext: PiRunContext & { signal: AbortSignal } = {
    ...context,
    generationExecutionPolicy,
    signal: budget.signal(context.signal),
    approvalRuntime: {
      async request(request) {
        const ask = () => approvalRuntime.request({ ...request, hasUnheardText });
        const approval = await budget.withoutUserWaitDuration(ask);
        if (approval.isAnswered) goOnFromAnswer(executionContext);
        return approval;
      },
      complete: (completion) => approvalRuntime.complete(completion),
      withdrawPaid: (runId, reason) => approvalRuntime.withdrawPaid(runId, reason),
    },
  };
  return new PiRunSegment({
    context,
    createSession,
    budget,
    wantsTitle,
    executionContext,
    firstPrompt: (inputs) => {
      const { message, followUp } = instruction(inputs);
      const { explicitMode, withdrawnAt } = generationExecutionPolicy;
      const prompt = composePromptForRun({ agentDefinition }, message, {
        refineSessionTitle: wantsTitle,
        // An earlier message of this task may have stated one.
        generationMode: explicitMode ?? (withdrawnAt ? 'none' : undefined),
      });
      return followUp === undefined ? [prompt] : [prompt, followUp];
    },
  });
}

/** Undo takes back together what the agent has done before an answer and after it, unless the user has changed anything since. */
function goOnFromAnswer(context: PiRunContext): void {
  const { services, vevaviId, begunAt } = context;
  if (services.vevaviRevisions.isChangedByUserSince(vevaviId, begunAt)) context.begunAt = new Date().toISOString();
}

const isOther = (known: string | undefined, runId: string): boolean => known !== undefined && known !== runId;

/**
 * How the user wants paid generation to run, by all that they have written in this run and nothing else. Read anew each
 * time: a word that takes it back holds before the model hears it, and after a restart.
 */
function statedGenerationPolicy(
  runId: string,
  services: Services<'agentRuns' | 'agentRunUpdates' | 'agentInputs'>,
): GenerationExecutionPolicy {
  const listAdded = () =>
    services.agentInputs.listAll(runId).map(({ content, createdAt }) => {
      const chosen = automaticModeOf(content);
      return {
        words: ownWords(content),
        createdAt,
        // What the user has started in a dialog says nothing of the task that it has joined.
        ownNodeIds: chosen?.nodeIds.length ? chosen.nodeIds : undefined,
        ...(chosen && { chosenMode: 'automatic' as const }),
      };
    });
  const listOfTask = () => listAdded().filter(({ ownNodeIds }) => !ownNodeIds);
  return {
    get explicitMode() {
      return inferLatestGenerationExecutionMode([findFirstWords(runId, services), ...listOfTask()]);
    },
    get automaticNodeIds() {
      const added = listAdded();
      const isOver = ({ words, ownNodeIds }: (typeof added)[number]) =>
        !ownNodeIds && (takesBackGenerationMode(words) || inferExplicitGenerationExecutionMode(words) === 'manual');
      return added.slice(added.findLastIndex(isOver) + 1).flatMap(({ ownNodeIds = [] }) => ownNodeIds);
    },
    get withdrawnAt() {
      return listOfTask().findLast(({ words }) => takesBackGenerationMode(words))?.createdAt;
    },
  };
}
