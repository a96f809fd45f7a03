/*
 * Brings a durable task into line with its steps after an effect, and checks that the task has the
 * expected shape and identity. It holds no state but the repository, through which it reads and
 * writes. A write that the repository reports as not done becomes an error, so the caller cannot
 * carry on as if the task had been updated.
 */
import type { DurableTaskAtomicEffectRepository } from '../modules/durable-task/durable-task-atomic-effect-repository.js';
import {
  type DurableTaskStatus,
  type DurableTaskStep,
  isTerminalDurableTaskStep,
} from '../modules/durable-task/durable-task-record.js';

/** The task around an effect that completes its item itself. Runs inside the effect's transaction. */
export class DurableTaskAtomicEffectService {
  readonly #repository: DurableTaskAtomicEffectRepository;

  constructor(repository: DurableTaskAtomicEffectRepository) {
    this.#repository = repository;
  }

  assertTaskTopology(itemCount: number): void {
    if (itemCount !== 1) throw new Error('Atomic Tool effect requires a single-Step Durable Task Scheduler topology');
  }

  /** Derives status and progress of the task from its items. */
  updateRunAfterStep(durableTaskId: string, timestamp: number): void {
    const steps = this.#repository.listAggregateSteps(durableTaskId);
    if (!steps.length) throw new Error('Durable Task has no Steps');
    // The steps hold status and progress, while the weights come from the stored spec, so the two
    // must be joined first.
    const { status, progress } = aggregate(weightedSteps(steps, this.#repository.getSpecJson(durableTaskId)));
    if (!this.#repository.updateRunAggregate({ durableTaskId, status, progress, timestamp })) {
      throw new Error('Durable Task atomic aggregation failed');
    }
  }

  /** Ends a task whose only item is complete. */
  completeCanaryRun(durableTaskId: string, timestamp: number): void {
    if (!this.#repository.completeCanaryRun(durableTaskId, timestamp)) {
      throw new Error('Vevavi effect Durable Task atomic completion failed');
    }
  }

  /** The agent run and the tool call for which an effect works. */
  getToolEffectIdentity(
    durableTaskId: string,
    itemId: string,
    expected: { sessionId: string; capability: string; modelToolName: string },
  ): { agentRunId: string; agentToolCallId: string } {
    const identity = this.#repository.getToolEffectIdentity(durableTaskId, itemId);
    // A missing identity yields undefined for the session, which differs from the expected one and
    // is refused here. The later conditions can therefore read the identity directly.
    if (
      identity?.sessionId !== expected.sessionId ||
      identity.capability !== expected.capability ||
      identity.modelToolName !== expected.modelToolName ||
      identity.agentToolCallId !== identity.projectedAgentToolCallId
    ) {
      throw new Error('Tool effect Durable Task Scheduler binding identity is invalid');
    }
    return { agentRunId: identity.agentRunId, agentToolCallId: identity.agentToolCallId };
  }
}

type AggregateStep = Pick<DurableTaskStep, 'itemId' | 'status' | 'progress'>;

interface WeightedStep extends AggregateStep {
  weight: number;
}

function weightedSteps(steps: readonly AggregateStep[], specJson: string | undefined): WeightedStep[] {
  // A missing spec is read as null and ends in the mismatch error below. Text that is not JSON
  // throws from the parser.
  const items = (JSON.parse(specJson ?? 'null') as { items?: { id?: unknown; weight?: unknown }[] } | null)?.items;
  if (!Array.isArray(items) || items.length !== steps.length) {
    throw new Error('Durable Task Spec does not match its Steps');
  }
  return items.map(({ id, weight }) => {
    if (typeof id !== 'string') throw new Error('Durable Task Spec item identity is invalid');
    const step = steps.find(({ itemId }) => itemId === id);
    if (!step) throw new Error('Durable Task Spec item has no corresponding Step');
    // A weight that is missing, zero, negative or not finite counts as 1. The total is thus above
    // zero when progress is divided by it.
    return { ...step, weight: typeof weight === 'number' && weight > 0 && Number.isFinite(weight) ? weight : 1 };
  });
}

function aggregate(steps: readonly WeightedStep[]): { status: DurableTaskStatus; progress: number } {
  const has = (status: DurableTaskStep['status']) => steps.some((step) => step.status === status);
  // This would also hold for an empty list, which updateRunAfterStep refuses beforehand.
  if (steps.every(isTerminalDurableTaskStep)) {
    // A failure outranks a cancellation: with one failed and two cancelled steps the task is
    // failed. Progress is 100 in each of these cases, since nothing is left to run.
    return { status: has('failed') ? 'failed' : has('cancelled') ? 'cancelled' : 'completed', progress: 100 };
  }
  const total = steps.reduce((sum, { weight }) => sum + weight, 0);
  // Progress is held between 0 and 100 before weighting. Weights 1 and 3 with progress 100 and 50
  // give 250, and 250 / 4 is cut from 62.5 to 62.
  const done = steps.reduce((sum, { weight, progress }) => sum + weight * Math.min(100, Math.max(0, progress)), 0);
  // Stays at 99 at most while a step is unfinished, even if all report 100. With one step
  // completed and another waiting, the task counts as queued.
  return { status: has('running') ? 'running' : 'queued', progress: Math.min(99, Math.trunc(done / total)) };
}
