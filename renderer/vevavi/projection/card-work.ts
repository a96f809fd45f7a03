import type { AgentRun, OrderState } from '../../../shared/contracts/agent-execution.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { CardWork } from '../context/creative-node-data.js';
import { turnBefore } from '../rules/agent-turns.js';
import { hasFailed, lastOrderFor, runAheadOf } from '../rules/direct-generation-runs.js';
import { nodeDraft, wasFilledSince } from '../rules/node-content.js';
import { conversationRun } from './node-bars.js';

const underWay: ReadonlySet<OrderState['is']> = new Set(['ordered', 'atWork', 'outOfReach', 'uncertain']);

/** What goes on at the cards that something works on. */
export function workAtCards(
  runs: readonly AgentRun[] = [],
  activeNodeIds: readonly string[] = [],
  nodes: readonly VevaviNode[] = [],
): Record<string, CardWork> {
  const work: Record<string, CardWork> = {};
  for (const id of failedCards(runs, nodes)) work[id] = 'failed';
  // With the agent, all cards wait that it works on, unless a run of their own goes on.
  const ofAgent = conversationRun(runs)?.status === 'waiting_approval' ? 'waiting' : 'running';
  for (const id of activeNodeIds) work[id] = ofAgent;
  for (const run of runs) {
    const own = workOf(run, runs);
    if (own && run.vevaviNodeId) work[run.vevaviNodeId] = own;
  }
  return work;
}

/** The cards that look as before since their last order has failed. A draft says so itself, in the place of its content. */
function failedCards(runs: readonly AgentRun[], nodes: readonly VevaviNode[]): string[] {
  return runs.filter(hasFailed).flatMap((run) => {
    const node = nodes.find(({ id }) => id === run.vevaviNodeId);
    if (!node || nodeDraft(node) || wasFilledSince(node, run.createdAt)) return [];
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
