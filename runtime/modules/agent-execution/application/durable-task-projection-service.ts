/*
 * Turns reports about durable task items into tool call rows of an agent run. The check before a
 * task starts only reads; the two reporting methods validate their arguments first and then do all
 * reading and writing inside one unit of work. Both load the run through #requireRun and end in
 * #project, which finds the tool call, proves that it belongs to the item and then updates or
 * inserts it. They differ in the run states they accept: a plain report is refused by a completed
 * or failed run, while recovery exists for the failed one.
 */
import { randomUUID } from 'node:crypto';
import type { AgentToolCall } from '../../../../shared/contracts/agent-execution.js';
import type { ConversationCopy } from '../../../../shared/copy/persisted-conversation-copy.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import { isActiveAgentStatus } from '../domain/agent-run.js';
import type { AgentRunCleanupState, AgentRunRepository } from '../ports/agent-run-repository.js';
import type {
  AgentToolCallProjection,
  AgentToolCallReadRepository,
  AgentToolCallWriteRepository,
} from '../ports/agent-tool-call-repository.js';
import type { DurableTaskProjectionRepository } from '../ports/durable-task-projection-repository.js';
import {
  assertShowsItem,
  checkCapability,
  checkProjection,
  type DurableTaskProjectionBinding,
  type DurableTaskStepSnapshot,
  isSameJson,
  projectionOf,
} from './durable-task-projection.js';

export interface DurableTaskProjectionDependencies {
  unitOfWork: UnitOfWork;
  runs: AgentRunRepository;
  projections: DurableTaskProjectionRepository;
  /**
   * Looked up by run id and tool call id together; the service uses it both to find the call and
   * to read back what was written.
   */
  toolCallReads: Pick<AgentToolCallReadRepository, 'findByToolCall'>;
  toolCallWrites: AgentToolCallWriteRepository;
  copy: ConversationCopy;
  now: () => string;
}

/**
 * Shows the items of durable tasks as tool calls of their run. A tool call only moves forward: once it has ended it stays
 * as it is, however late its task reports.
 */
export class DurableTaskProjectionService {
  readonly #dependencies: DurableTaskProjectionDependencies;

  constructor(dependencies: DurableTaskProjectionDependencies) {
    this.#dependencies = dependencies;
  }

  /** Asked before a task is made. A call that has its task already is given back. */
  assertDurableTaskAgentToolCallCanStart(
    agentRunId: string,
    { toolCallId, toolName, sessionId }: { toolCallId: string; toolName: string; sessionId: string },
  ): { reused: true; step: AgentToolCall } | { reused: false } {
    // Blank ids count as missing, so an id of spaces is refused as well.
    if (![agentRunId, toolCallId, sessionId].every((id) => id.trim())) {
      throw new Error('Durable Task preflight identity is incomplete');
    }
    checkCapability(toolName);
    const { status } = this.#requireRun(agentRunId, sessionId);
    // This comes before the lookup, so an ended run refuses even a call that has its task already.
    if (!isActiveAgentStatus(status)) throw new Error('A terminal Agent Run cannot start a Durable Task');
    const step = this.#dependencies.toolCallReads.findByToolCall(agentRunId, toolCallId);
    if (!step) return { reused: false };
    // A call id that is in use is given back only if a durable task owns it and both the tool and
    // the session agree. Otherwise the new task would report into somebody else's call.
    if (step.executionOwner !== 'durable_task' || step.toolName !== toolName || step.sessionId !== sessionId) {
      throw new Error('Durable Task toolCall is owned by a different execution owner or capability');
    }
    return { reused: true, step };
  }

  projectDurableTaskAgentToolCall(
    binding: DurableTaskProjectionBinding,
    snapshot: DurableTaskStepSnapshot,
  ): AgentToolCall {
    // Needs no database, so malformed reports are turned away before a unit of work is opened.
    checkProjection(binding, snapshot);
    return this.#dependencies.unitOfWork.run(() => {
      const run = this.#requireRun(binding.agentRunId, binding.sessionId);
      // A cancelled run is let through on purpose of the later steps: #update and #insert then
      // record the call as cancelled, whatever the task reports.
      if (run.status === 'completed' || run.status === 'failed') {
        throw new Error('A terminal Agent Run cannot accept a new Durable Task projection');
      }
      return this.#project(run, binding, snapshot);
    });
  }

  /**
   * Shows the task like `projectDurableTaskAgentToolCall`, and turns a run that has failed although its task succeeded
   * into a completed one.
   */
  recoverFailedRunCompletedDurableTask(
    binding: DurableTaskProjectionBinding,
    snapshot: DurableTaskStepSnapshot,
    detail: string,
  ): AgentToolCall {
    const { unitOfWork, runs, toolCallReads, now } = this.#dependencies;
    // The output is tested against undefined, so null counts as an output.
    if (snapshot.status !== 'completed' || snapshot.output === undefined) {
      throw new Error('Only a completed Durable Task with output can recover a failed Agent Run');
    }
    if (!detail.trim()) throw new Error('Recovered Agent Run detail is required');
    checkProjection(binding, snapshot);
    return unitOfWork.run(() => {
      const { agentRunId, sessionId, toolCallId } = binding;
      const run = this.#requireRun(agentRunId, sessionId);
      // The ordinary path opens a unit of work inside this one, so unitOfWork.run has to bear
      // nesting. It also applies its own check, which means that a run already completed is
      // refused here with an error.
      if (run.status !== 'failed') return this.projectDurableTaskAgentToolCall(binding, snapshot);
      // Recovery never creates the tool call. Without this check #project would insert one into
      // the failed run.
      const toolCall = toolCallReads.findByToolCall(agentRunId, toolCallId);
      if (!toolCall) throw new Error('A recovered failed Agent Run must already have a Durable Task Tool Call');
      // #project leaves an ended call as it is and raises no error, so without this check the run
      // would become completed above a call that still shows a failure. A call that is already
      // completed may pass; #update then compares the outputs.
      if (toolCall.status === 'failed' || toolCall.status === 'cancelled') {
        throw new Error('A failed or cancelled Agent Tool Call cannot recover a failed Agent Run');
      }
      // Calls #project directly, because projectDurableTaskAgentToolCall refuses a failed run.
      const projected = this.#project(run, binding, snapshot);
      // A false result means that the run was not recovered. The error is thrown inside the unit
      // of work that also holds the write to the tool call.
      if (!runs.recoverFailedRun(agentRunId, { detail, timestamp: now() })) {
        throw new Error('Failed Agent Run recovery conflicted with a newer terminal state');
      }
      return projected;
    });
  }

  /**
   * Requires the run to exist and to belong to the given session, so a correct run id with another
   * session's id is not enough.
   */
  #requireRun(agentRunId: string, sessionId: string): AgentRunCleanupState {
    const run = this.#dependencies.runs.getCleanupState(agentRunId);
    if (!run) throw new Error('Durable Task parent Agent Run does not exist');
    if (run.sessionId !== sessionId) {
      throw new Error('Durable Task binding does not belong to the parent Agent Run Session');
    }
    return run;
  }

  /**
   * Callers must already be inside a unit of work and have checked the state of the run, since the
   * lookups here decide which write follows.
   */
  #project(
    run: AgentRunCleanupState,
    binding: DurableTaskProjectionBinding,
    snapshot: DurableTaskStepSnapshot,
  ): AgentToolCall {
    const { projections, toolCallReads } = this.#dependencies;
    const { agentRunId, toolCallId, durableTaskId, durableTaskItemId } = binding;
    const known = toolCallReads.findByToolCall(agentRunId, toolCallId);
    if (known) assertShowsItem(known, binding, snapshot);
    // The item is looked up from the other side as well. If call A shows the item and the report
    // names call B, which does not exist yet, known is undefined while shownBy is the id of A, and
    // the report is refused. For a new item both are undefined, so the repository has to answer
    // undefined, not null, when there is no owner.
    const shownBy = projections.findIdentityOwner(durableTaskId, durableTaskItemId);
    if (shownBy !== known?.id) throw new Error('Durable Task identity is bound to another Agent Tool Call');
    if (known) this.#update(known, run, snapshot);
    else this.#insert(run, binding, snapshot);
    // One of the two branches has run, so the row exists. Reading it again returns the call as
    // stored, also when #update chose to write nothing.
    return toolCallReads.findByToolCall(agentRunId, toolCallId)!;
  }

  /**
   * The order of the checks is the rule: an ended call wins over a cancelled run, a cancelled run
   * over the report, and a newer attempt over an older one.
   */
  #update(toolCall: AgentToolCall, run: AgentRunCleanupState, snapshot: DurableTaskStepSnapshot): void {
    const { toolCallWrites, copy, now } = this.#dependencies;
    if (!isActiveAgentStatus(toolCall.status)) {
      const isCompletedAgain = toolCall.status === 'completed' && snapshot.status === 'completed';
      // Repeated completions are harmless while their outputs agree, regardless of key order. Two
      // different results for one call are a conflict and must not be dropped in silence.
      if (isCompletedAgain && !isSameJson(toolCall.output, snapshot.output)) {
        throw new Error('Agent Tool Call already completed with different output');
      }
      return;
    }
    // Applies even if the task has completed in the meantime; its output is then not stored.
    if (run.status === 'cancelled') {
      toolCallWrites.cancel(toolCall.id, this.#stopDetail(run), now());
      return;
    }
    // An earlier attempt may report after a later one has begun.
    if (snapshot.attempt < toolCall.attempt) return;
    // Reached with an equal or a higher attempt. With attempt 2 stored, a report of attempt 1 has
    // returned above, while another one of attempt 2 is written.
    toolCallWrites.updateDurableTaskProjection({
      ...projectionOf(snapshot, copy),
      stepId: toolCall.id,
      timestamp: now(),
    });
  }

  /**
   * Three members are taken out of the binding because the row names or encodes them differently;
   * the rest, such as the session and the task ids, is spread into the row unchanged.
   */
  #insert(
    run: AgentRunCleanupState,
    { agentRunId: runId, capability: toolName, input, ...binding }: DurableTaskProjectionBinding,
    snapshot: DurableTaskStepSnapshot,
  ): void {
    const { toolCallWrites, copy, now } = this.#dependencies;
    const projection = projectionOf(snapshot, copy);
    // Keeps the attempt numbers of the report but neither its output nor its error. Progress is
    // 100 because the call is over.
    const cancelled: AgentToolCallProjection = {
      status: 'cancelled',
      progress: 100,
      detail: this.#stopDetail(run),
      attempt: projection.attempt,
      maxAttempts: projection.maxAttempts,
      error: 'Agent Run was cancelled',
    };
    toolCallWrites.insertDurableTaskAgentToolCall({
      ...(run.status === 'cancelled' ? cancelled : projection),
      ...binding,
      id: randomUUID(),
      runId,
      toolName,
      inputJson: JSON.stringify(input),
      timestamp: now(),
    });
  }

  /**
   * An empty detail falls back to the standard text too, which is why this uses || and not ??.
   */
  #stopDetail({ detail }: AgentRunCleanupState): string {
    return detail || this.#dependencies.copy('durable.agentStopped');
  }
}
