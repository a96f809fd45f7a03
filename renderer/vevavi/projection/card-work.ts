import type { AgentRun, OrderState } from '../../../shared/contracts/agent-execution.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { CardWork } from '../context/creative-node-data.js';
import { asksForSame } from '../node-tools/text-prompt.js';
import { turnBefore } from '../rules/agent-turns.js';
import { lastOrderFor, runAheadOf, troubleOf } from '../rules/direct-generation-runs.js';
import { isTextGenerationNode } from '../rules/generation-nodes.js';
import { nodeDraft, wasFilledSince } from '../rules/node-content.js';

const underWay: ReadonlySet<OrderState['is']> = new Set(['ordered', 'atWork', 'outOfReach', 'uncertain']);

/** What goes on at the cards that something works on. */
export function workAtCards(
  snapshot?: Pick<AppSnapshot, 'activeAgentNodeIds' | 'waitingNodeIds' | 'activeSession' | 'activeVevavi'>,
): Record<string, CardWork> {
  const { activeAgentNodeIds = [], waitingNodeIds = [], activeSession, activeVevavi } = snapshot ?? {};
  const { runs = [] } = activeSession ?? {};
  const { nodes = [] } = activeVevavi ?? {};
  const work: Record<string, CardWork> = {};
  for (const id of failedCards(runs, nodes)) work[id] = 'failed';
  // Other conversations work on this canvas, too. Only of the open one are the runs known.
  for (const id of activeAgentNodeIds) work[id] = 'running';
  for (const id of waitingNodeIds) work[id] = 'waiting';
  for (const run of runs) {
    const own = workOf(run, runs);
    if (own && run.vevaviNodeId) work[run.vevaviNodeId] = own;
  }
  return work;
}

/** The finished cards that look as before since their last order has failed. A draft asks for itself. */
function failedCards(runs: readonly AgentRun[], nodes: readonly VevaviNode[]): string[] {
  return runs.filter(troubleOf).flatMap((run) => {
    const node = nodes.find(({ id }) => id === run.vevaviNodeId);
    if (!node || nodeDraft(node) || wasFilledSince(node, run.createdAt)) return [];
    if (isTextGenerationNode(node) && !asksForSame(node, run)) return [];
    return lastOrderFor(node.id, runs) === run ? node.id : [];
  });
}

function workOf(run: AgentRun, runs: readonly AgentRun[]): CardWork | undefined {
  const { status, order } = run;
  if (status === 'waiting_approval') return 'waiting';
  // After a restart orders go on without their runs.
  const goesOn = status === 'running' || (status === 'queued' && order !== undefined && underWay.has(order.is));
  if (!goesOn) return undefined;
  if (order?.is === 'outOfReach') return 'offline';
  return (runAheadOf(run, runs) ?? turnBefore(run, runs)) ? 'queued' : 'running';
}
