import { activePiRuns } from '../agent/engine/active-pi-runs.js';
import type { CardAtWork } from '../modules/agent-execution/ports/agent-run-repository.js';
import type { Services } from '../store/store-services.js';
import type { DurableTaskRuntimeCoordinator } from '../tool-tasks/durable-task-runtime-coordinator.js';
import { type RunStopping, stopRun } from './stop-run.js';

interface LostCardParts extends RunStopping {
  services: RunStopping['services'] & Services<'agentRuns' | 'agentToolCallReads' | 'vevaviDocuments'>;
  tasks: RunStopping['tasks'] & Pick<DurableTaskRuntimeCoordinator, 'cancelTask'>;
}

/**
 * Whoever deletes a card, or undoes it, does not want what is being made for it: that would bring it back. A run that makes
 * other cards as well goes on with those.
 */
export async function stopWorkForLostCards(parts: LostCardParts): Promise<void> {
  const work = parts.services.agentRuns.listCardsAtWork();
  const runIds = new Set(work.flatMap(({ runId, isGone }) => (isGone ? runId : [])));
  const ofRun = (runId: string) => work.filter((card) => card.runId === runId);
  await Promise.all([...runIds].map((runId) => stopForLost(parts, ofRun(runId))));
}

async function stopForLost(parts: LostCardParts, cards: readonly CardAtWork[]): Promise<void> {
  const [run] = cards as [CardAtWork];
  const hasOthers = cards.some(({ nodeId, isGone }) => nodeId && !isGone) || hasOtherDrafts(parts.services, run);
  if (run.isBound || !hasOthers) {
    await stopRun(parts, run);
    return;
  }
  // A question about a card that is gone is taken back by itself.
  const taskIds = cards.flatMap(({ isGone, durableTaskId }) => (isGone && durableTaskId) || []);
  await Promise.all(taskIds.map((taskId) => parts.tasks.cancelTask(taskId)));
}

/** Cards that the run has planned or has in hand, and that still wait for their pictures. */
function hasOtherDrafts(
  { agentToolCallReads, vevaviDocuments }: LostCardParts['services'],
  { runId, vevaviId }: CardAtWork,
): boolean {
  const planned = agentToolCallReads
    .listByToolName(runId, 'vevavi_create_node')
    .map(({ output }) => (output as { nodeId?: string } | undefined)?.nodeId);
  const inHand = activePiRuns.get(runId)?.nodeIds ?? [];
  return [...planned, ...inHand].some((nodeId) => {
    const draft = nodeId ? vevaviDocuments.findActiveDocumentNode(vevaviId, nodeId)?.data.draft : undefined;
    return draft !== undefined && draft.requestedKind !== 'text';
  });
}
