import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { deepEqualIgnoringFunctions as isSame } from './deep-equal.js';

/** A canvas as it was when somebody last looked, and what the agent was doing then. */
export interface SeenVevavi {
  sessionId?: string;
  /** The agent's last task, from one message to its answer. */
  runId?: string;
  isAtWork: boolean;
  /** Whether it works for one card, at which the user follows it. */
  isAtCard?: boolean;
  nodes: readonly VevaviNode[];
  /** The cards on which the agent worked. */
  activeAgentNodeIds: readonly string[];
}

/** What the agent has done on the canvas in the meantime. */
export interface AgentWork {
  added: string[];
  /** Has new content. */
  rewritten: string[];
  /** Has got a picture, a film or a sound in a task of the conversation. */
  filled: string[];
  /** Stands elsewhere, or has another size. */
  arranged: string[];
  hasRemoved: boolean;
  isNewTask: boolean;
}

export const nothingSeen: SeenVevavi = { isAtWork: false, nodes: [], activeAgentNodeIds: [] };

/** Only what happens while the agent is at work: the rest is the user's own doing. */
export function agentWorkSince(
  seen: SeenVevavi,
  now: Pick<SeenVevavi, 'sessionId' | 'runId' | 'isAtCard' | 'nodes' | 'activeAgentNodeIds'>,
): { seen: SeenVevavi; work?: AgentWork } {
  const { sessionId, runId, nodes, activeAgentNodeIds } = now;
  const isAtWork = runId !== undefined;
  const isAtCard = isAtWork ? now.isAtCard : seen.isAtCard;
  const next = { sessionId, runId: runId ?? seen.runId, isAtWork, isAtCard, nodes, activeAgentNodeIds };
  if (!sessionId || sessionId !== seen.sessionId || !(isAtWork || seen.isAtWork)) return { seen: next };
  const known = new Map(seen.nodes.map((node) => [node.id, node]));
  // The change and the end of the call that has made it often come together.
  const active = new Set([...seen.activeAgentNodeIds, ...activeAgentNodeIds]);
  const kept = nodes.flatMap((node) => {
    const before = known.get(node.id);
    return before && before !== node ? [{ node, before }] : [];
  });
  const added = nodes.filter(({ id }) => !known.has(id)).map(({ id }) => id);
  const work: AgentWork = {
    added,
    rewritten: kept.filter(({ node, before }) => active.has(node.id) && isRewritten(before, node)).map(idOf),
    filled: isAtCard ? [] : nodes.filter((node) => hasNewItem(known.get(node.id), node)).map(({ id }) => id),
    arranged: kept.filter(({ node, before }) => isArranged(before, node)).map(idOf),
    hasRemoved: seen.nodes.length + added.length > nodes.length,
    isNewTask: isAtWork && runId !== seen.runId,
  };
  return { seen: next, work };
}

const idOf = ({ node }: { node: VevaviNode }) => node.id;

function isRewritten({ data: before }: VevaviNode, { data }: VevaviNode): boolean {
  return before.description !== data.description || before.items?.at(-1)?.id !== data.items?.at(-1)?.id;
}

function hasNewItem(before: VevaviNode | undefined, { data, file }: VevaviNode): boolean {
  const latest = data.items?.at(-1)?.id;
  if (latest === undefined || latest === before?.data.items?.at(-1)?.id) return false;
  // What the user has changed in another program is often found when the agent begins.
  const revision = file?.revisions.find(({ id }) => id === file.currentRevisionId);
  return before === undefined || revision?.origin !== 'external';
}

function isArranged({ position, data }: VevaviNode, node: VevaviNode): boolean {
  return !isSame([position, data.width, data.height], [node.position, node.data.width, node.data.height]);
}
