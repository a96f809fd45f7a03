import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import { isContentNode } from '../../../shared/contracts/is-content-node.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { AgentCommands } from '../../vevavi/context/agent-commands.js';
import { type ShownConversation, shownConversation } from '../../vevavi/context/shown-conversation.js';
import type { WindowParts } from '../../vevavi/context/window-parts.js';
import { upstreamGenerationDrafts } from '../../vevavi/rules/generation-nodes.js';
import { nodeContentKind, nodeDraft } from '../../vevavi/rules/node-content.js';

type Window = Pick<WindowParts, 'replica' | 'view'>;

/** The user chose to generate by hand: the card that the run creates for it is still to come. */
interface FollowUp {
  sessionId: string;
  runId: string;
  knownNodeIds: ReadonlySet<string>;
}

/**
 * Answers approvals, and selects the card that a manual answer creates, so that its bar opens. What the user has selected
 * stays so: a prompt or a question may lie open there.
 */
export function answerApprovals(window: Window, respond: AgentCommands['respondApproval']): typeof respond {
  let stopFollowing = () => {};
  return async (answer) => {
    const { replica, view } = window;
    const open = shownConversation(replica.getState().snapshot);
    const isManual = answer.decision === 'allow_once' && answer.interactionResponse?.executionMode === 'manual';
    if (isManual) stopFollowing();
    if (isManual && open && !view.getState().selectedNodeIds.length) {
      stopFollowing = selectCreatedNode(window, {
        sessionId: open.id,
        runId: answer.runId,
        knownNodeIds: new Set(open.nodes.map(({ id }) => id)),
      });
    }
    await respond(answer);
  };
}

/** Waits for the card, until the run has ended without one or the user has gone on to something else. */
function selectCreatedNode({ replica, view }: Window, followUp: FollowUp): () => void {
  const look = () => {
    const conversation = shownConversation(replica.getState().snapshot);
    const { selectedNodeIds } = view.getState();
    const run = conversation?.runs.find(({ id }) => id === followUp.runId);
    const isVoid = conversation?.id !== followUp.sessionId || selectedNodeIds.length > 0;
    const node = isVoid || !run ? undefined : createdNode(run, followUp, conversation);
    if (isVoid || node || run?.status === 'failed' || run?.status === 'cancelled') stop();
    if (!node) return;
    view.selectNodes([node.id], 'agent');
    view.update({ dismissedBarNodeId: undefined });
  };
  const ends = [replica.subscribe(look), view.subscribe(look)];
  const stop = () => {
    for (const end of ends) end();
  };
  return stop;
}

function createdNode(
  run: AgentRun,
  { knownNodeIds }: FollowUp,
  { nodes, edges }: ShownConversation,
): VevaviNode | undefined {
  for (const { toolName, status, output, vevaviNodeId } of run.steps) {
    if (toolName !== 'vevavi_create_node' || status !== 'completed') continue;
    const nodeId = nodeIdIn(output) ?? vevaviNodeId;
    const node = nodeId && !knownNodeIds.has(nodeId) ? nodes.find(({ id }) => id === nodeId) : undefined;
    if (node && canBeGenerated(node) && !upstreamGenerationDrafts(node.id, nodes, edges).length) return node;
  }
  return undefined;
}

/** Tools wrap their answers: the id stands at the top, in `details` or in `result`, each built the same way. */
function nodeIdIn(output: unknown): string | undefined {
  if (typeof output !== 'object' || output === null) return undefined;
  const { nodeId, details, result } = output as Record<string, unknown>;
  return typeof nodeId === 'string' && nodeId ? nodeId : (nodeIdIn(details) ?? nodeIdIn(result));
}

function canBeGenerated(node: VevaviNode): boolean {
  if (node.kind === 'source' || !isContentNode(node)) return false;
  const draft = nodeDraft(node);
  if (draft?.imageTransform || draft?.apiTool) return false;
  const kind = draft?.requestedKind ?? nodeContentKind(node);
  return kind === 'image' || kind === 'video';
}
