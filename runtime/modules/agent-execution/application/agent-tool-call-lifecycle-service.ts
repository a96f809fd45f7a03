import { randomUUID } from 'node:crypto';
import type { AgentToolCall, ToolStepKind } from '../../../../shared/contracts/agent-execution.js';
import type { ConversationCopy } from '../../../../shared/copy/persisted-conversation-copy.js';
import { canonicalizeProviderInput } from '../../../kernel/canonicalize-provider-input.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { SessionSettingsService } from '../../conversation/session-settings-service.js';
import type { VevaviHost } from '../../vevavi/ports/vevavi-host.js';
import { agentRunProjectsToConversation } from '../domain/agent-run.js';
import type { AgentRunReadRepository } from '../ports/agent-run-repository.js';
import type { AgentToolCallReadRepository, AgentToolCallWriteRepository } from '../ports/agent-tool-call-repository.js';

/** The cards that show tool calls on the canvas. */
export type OperationNodes = Pick<VevaviHost, 'updateAgentToolCallVevaviNode'>;

export interface ToolLoopCallDefinition {
  /** The model's own id of the call. */
  toolCallId: string;
  toolName: string;
  kind: ToolStepKind;
  input: unknown;
  /** Held to 1 to 5. */
  maxAttempts?: number;
}

export interface AgentToolCallLifecycleDependencies {
  unitOfWork: UnitOfWork;
  runReads: AgentRunReadRepository;
  toolCallReads: AgentToolCallReadRepository;
  toolCallWrites: AgentToolCallWriteRepository;
  operationNodes: OperationNodes;
  sessionSettings: Pick<SessionSettingsService, 'touch'>;
  copy: ConversationCopy;
  now: () => string;
}

/**
 * The tool calls that the agent's own loop carries out. A call whose output is stored is never made again: whoever asks
 * for it gets that output.
 */
export class AgentToolCallLifecycleService {
  readonly #dependencies: AgentToolCallLifecycleDependencies;

  constructor(dependencies: AgentToolCallLifecycleDependencies) {
    this.#dependencies = dependencies;
  }

  beginAgentToolCall(
    runId: string,
    definition: ToolLoopCallDefinition,
  ): { step: AgentToolCall; reused: boolean; output?: unknown } {
    const { toolCallReads } = this.#dependencies;
    const run = this.#dependencies.runReads.get(runId);
    if (!run) throw new Error('Agent Run does not exist');
    const known = toolCallReads.findByToolCall(runId, definition.toolCallId);
    if (!known) return { step: this.#start(run, definition), reused: false };
    assertSameCall(known, definition);
    if (known.status === 'completed') return { step: known, reused: true, output: known.output };
    return { step: this.#startAgain(known), reused: false };
  }

  /** Carries out an effect on the database alone: what it writes and its output are there together or not at all. */
  executeAtomicToolLoopStep<T>(runId: string, definition: ToolLoopCallDefinition, effect: () => T): T {
    const { step, reused, output } = this.beginAgentToolCall(runId, { ...definition, maxAttempts: 1 });
    if (reused) return output as T;
    try {
      return this.#dependencies.unitOfWork.run(() => {
        const result = effect();
        this.completeAgentToolCall(step.id, result);
        return result;
      });
    } catch (error) {
      this.#failAfterEffect(step.id, error, 'Tool effect was rolled back, but');
      throw error;
    }
  }

  /**
   * Runs an effect with a transaction of its own, such as one that also writes files. Inside it the effect calls
   * `settle` with its output, which is then committed with everything else.
   */
  executeCheckpointedToolLoopStep<T>(
    runId: string,
    definition: ToolLoopCallDefinition,
    effect: (settle: (output: unknown) => void) => T,
  ): T {
    const { step, reused, output } = this.beginAgentToolCall(runId, { ...definition, maxAttempts: 1 });
    if (reused) return output as T;
    let isSettled = false;
    const settle = (result: unknown) => {
      if (isSettled) throw new Error('Agent Tool Call cannot be completed more than once');
      this.completeAgentToolCall(step.id, result);
      isSettled = true;
    };
    try {
      const result = effect(settle);
      if (!isSettled) settle(result);
      return result;
    } catch (error) {
      this.#failAfterEffect(step.id, error, 'Tool effect failed, and');
      throw error;
    }
  }

  /** The first output stays. */
  completeAgentToolCall(stepId: string, output?: unknown): void {
    const { unitOfWork, toolCallWrites, operationNodes, sessionSettings, now } = this.#dependencies;
    const step = this.#require(stepId);
    if (step.status === 'cancelled') throw new Error('Agent Tool Call is cancelled');
    if (step.status === 'completed') return;
    unitOfWork.run(() => {
      if (!toolCallWrites.complete(stepId, JSON.stringify(output) ?? null, now())) {
        throw new Error('Agent Tool Call completion state changed');
      }
      operationNodes.updateAgentToolCallVevaviNode(stepId);
      sessionSettings.touch(step.sessionId);
    });
  }

  /** Notes the provider's own id as soon as it is known: after a crash, the paid result is found by it. */
  checkpointAgentToolCallExternalExecution(stepId: string, executionId: string): AgentToolCall {
    const { unitOfWork, toolCallWrites, sessionSettings, copy, now } = this.#dependencies;
    const trimmedId = executionId.trim();
    if (!trimmedId) throw new Error('Provider execution ID cannot be empty');
    const { sessionId, externalExecutionId = trimmedId } = this.#require(stepId);
    if (externalExecutionId !== trimmedId) {
      throw new Error('Agent Tool Call is already bound to a different Provider execution ID');
    }
    unitOfWork.run(() => {
      const detail = copy('agent.tool.remoteWaiting');
      if (!toolCallWrites.bindExternalExecution({ stepId, executionId: trimmedId, detail, timestamp: now() })) {
        throw new Error('Agent Tool Call does not exist');
      }
      sessionSettings.touch(sessionId);
    });
    return this.#require(stepId);
  }

  /** Shows that the result of a paid execution is still being fetched. An ended call stays as it is. */
  markAgentToolCallProviderRecovery(stepId: string, progress: number, detail: string): AgentToolCall {
    const { unitOfWork, toolCallWrites, operationNodes, now } = this.#dependencies;
    const step = this.#require(stepId);
    if (isSettled(step)) return step;
    unitOfWork.run(() => {
      toolCallWrites.markProviderRecovery({
        stepId,
        runId: step.runId,
        progress: Math.min(Math.max(Math.round(progress), 8), 99),
        detail,
        timestamp: now(),
      });
      operationNodes.updateAgentToolCallVevaviNode(stepId);
      this.#showRunning(step);
    });
    return this.#require(stepId);
  }

  /** An ended call stays as it is. With `retryable` it waits for its next attempt, if there is one left. */
  failAgentToolCall(stepId: string, error: string, retryable = false): void {
    const { unitOfWork, toolCallWrites, operationNodes, sessionSettings, now } = this.#dependencies;
    const step = this.#require(stepId);
    if (isSettled(step)) return;
    const outcome =
      retryable && step.attempt < step.maxAttempts
        ? ({ status: 'queued', progress: 8 } as const)
        : ({ status: 'failed', progress: 100 } as const);
    unitOfWork.run(() => {
      if (!toolCallWrites.fail({ stepId, ...outcome, error, timestamp: now() })) return;
      operationNodes.updateAgentToolCallVevaviNode(stepId);
      sessionSettings.touch(step.sessionId);
    });
  }

  #require(stepId: string): AgentToolCall {
    const step = this.#dependencies.toolCallReads.get(stepId);
    if (!step) throw new Error('Agent Tool Call does not exist');
    return step;
  }

  #start(run: { id: string; sessionId: string }, definition: ToolLoopCallDefinition): AgentToolCall {
    const { unitOfWork, toolCallWrites, now } = this.#dependencies;
    const { toolCallId, toolName, kind, input, maxAttempts } = definition;
    const id = randomUUID();
    unitOfWork.run(() => {
      toolCallWrites.insertToolLoopStep({
        id,
        runId: run.id,
        sessionId: run.sessionId,
        toolCallId,
        toolName,
        kind,
        maxAttempts: Math.min(Math.max(maxAttempts || 1, 1), 5),
        inputJson: JSON.stringify(input),
        timestamp: now(),
      });
      this.#showRunning({ runId: run.id, sessionId: run.sessionId });
    });
    return this.#require(id);
  }

  #startAgain({ id, status, attempt, maxAttempts }: AgentToolCall): AgentToolCall {
    if (status === 'cancelled') throw new Error('This Agent Tool Call was cancelled by the user');
    if (attempt >= maxAttempts) throw new Error('This Agent Tool Call reached its maximum attempt count');
    this.#dependencies.toolCallWrites.restart(id, this.#dependencies.now());
    return this.#require(id);
  }

  /** The work of a node, and a run that was not revived, leave the status of the conversation alone. */
  #showRunning({ runId, sessionId }: Pick<AgentToolCall, 'runId' | 'sessionId'>): void {
    const { runReads, sessionSettings } = this.#dependencies;
    const run = runReads.get(runId);
    const isShown = run?.status === 'running' && agentRunProjectsToConversation(run.vevaviNodeId);
    sessionSettings.touch(sessionId, isShown ? 'running' : undefined);
  }

  #failAfterEffect(stepId: string, effectError: unknown, whatHappened: string): void {
    const message = effectError instanceof Error ? effectError.message : '';
    try {
      this.failAgentToolCall(stepId, message || 'Tool effect execution failed');
    } catch (stateError) {
      throw new AggregateError(
        [effectError, stateError],
        `${whatHappened} the Agent Tool Call failure state could not be persisted`,
      );
    }
  }
}

function isSettled({ status }: AgentToolCall): boolean {
  return status === 'completed' || status === 'cancelled';
}

/** The output of one call must never answer another. */
function assertSameCall(known: AgentToolCall, { toolName, kind, input }: ToolLoopCallDefinition): void {
  if (known.executionOwner !== 'tool_loop') {
    throw new Error('This Agent Tool Call is managed by a Durable Task and cannot be executed by ToolLoop');
  }
  const isSame =
    known.toolName === toolName && known.kind === kind && canonicalInput(known.input ?? {}) === canonicalInput(input);
  if (!isSame) throw new Error('The same toolCallId is already bound to a different Tool identity or input');
}

function canonicalInput(input: unknown): string {
  try {
    return canonicalizeProviderInput(input);
  } catch {
    throw new Error('Agent Tool Call input identity is invalid');
  }
}
