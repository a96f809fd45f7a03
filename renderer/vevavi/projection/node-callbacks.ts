import type { OpenOrder } from '../../../shared/contracts/application.js';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import type { RuntimeCommand } from '../../../shared/contracts/runtime-commands.js';
import { inChunks } from '../../app/bridge/in-chunks.js';
import { fetchPaidResult } from '../../app/replica/fetch-paid-result.js';
import type { CreativeNodeData } from '../context/creative-node-data.js';
import type { DirectGenerationBarInput, NodeTool, NodeToolActions } from '../context/node-bar-inputs.js';
import { giveUpPaidResult } from '../context/paid-results.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { storeEntries } from '../direct-generation/store-entries.js';
import { moveStart } from '../flow/node-moves.js';
import { connectNodes } from '../flow/use-node-connections.js';
import type { CardResize } from '../node/content-card.js';
import { absoluteNodePositions } from '../rules/group-assignment.js';
import { withGroupMembers } from '../rules/reference-nodes.js';
import { openNodeTool } from './node-tool-commands.js';

/** What any card calls; each call says which card it is about. */
export type SharedNodeCallbacks = Required<
  Pick<
    CreativeNodeData,
    'onToggleGroup' | 'onRequestGroupRename' | 'onFinishGroupRename' | 'onRenameGroup' | 'onResize'
  >
>;

export interface NodeCallbacks
  extends Required<Pick<CreativeNodeData, 'onQuickCreate' | 'onUseGroupAsReference' | 'capabilityTools'>> {
  directGeneration: Pick<
    DirectGenerationBarInput,
    | 'onAddReference'
    | 'onRemoveReference'
    | 'onReferenceOrderChange'
    | 'onEntered'
    | 'onGenerate'
    | 'onDismiss'
    | 'onOpenMembership'
    | 'onFetchPaid'
    | 'onGiveUpPaid'
    | 'onApprovalRespond'
    | 'onStop'
  >;
}

// All of them read the context when they are called: the graph view may keep those of an earlier projection.

export function createSharedNodeCallbacks(context: VevaviContext): SharedNodeCallbacks {
  const send = (make: (sessionId: string) => RuntimeCommand) => {
    const { conversation, invoke } = context;
    if (conversation) void invoke(make(conversation.id));
  };
  return {
    onToggleGroup: (groupId, collapsed) =>
      send((sessionId) => ({ type: 'vevavi.group.setCollapsed', sessionId, groupId, collapsed })),
    onRequestGroupRename: (groupId) => context.view.update({ renamingGroupId: groupId }),
    onFinishGroupRename: (groupId) =>
      context.view.update(({ renamingGroupId }) => (renamingGroupId === groupId ? { renamingGroupId: undefined } : {})),
    onRenameGroup: (nodeId, title) => send((sessionId) => ({ type: 'vevavi.node.update', sessionId, nodeId, title })),
    onResize: (resize) => resizeNode(context, resize),
  };
}

/** A card that grew to the left has also moved. */
function resizeNode(context: VevaviContext, resize: CardResize): void {
  const { nodeId, width, height, geometrySessionId, position } = resize;
  const start = moveStart(context);
  const node = start?.nodes.find(({ id }) => id === nodeId);
  if (!start || !node || context.activeSessionId.current !== geometrySessionId) return;
  const { sessionId } = start;
  const size = { nodeId, width, height };
  // Groups grow to the right and downwards alone.
  const [moved] =
    position && node.kind !== 'group' ? absoluteNodePositions(start.nodes, [{ id: nodeId, position }]) : [];
  const isMoved = moved && (Math.round(moved.x) !== node.position.x || Math.round(moved.y) !== node.position.y);
  const place = isMoved ? { position: { x: moved.x, y: moved.y } } : {};
  const command: RuntimeCommand =
    node.kind === 'group'
      ? { type: 'vevavi.group.resize', sessionId, ...size }
      : { type: 'vevavi.node.resize', sessionId, ...size, ...place };
  void context.geometry.send([command], new Map([[nodeId, { ...place, size: { width, height } }]]));
}

/** One record for a card's life on the canvas. */
export function createNodeCallbacks(context: VevaviContext, nodeId: string): NodeCallbacks {
  const { view } = context;
  return {
    onQuickCreate: (clientPoint) =>
      view.update({ createNodeRequest: { clientPoint, sourceNodeIds: [nodeId] }, contextMenu: undefined }),
    onUseGroupAsReference: (clientPoint) => {
      const sourceNodeIds = withGroupMembers([nodeId], context.conversation?.nodes ?? []);
      view.update({ createNodeRequest: { clientPoint, sourceNodeIds }, contextMenu: undefined });
    },
    // A canvas holds thousands of cards, and only the selected one has bars.
    get capabilityTools() {
      return nodeToolActions(context, nodeId);
    },
    get directGeneration() {
      return directGenerationCallbacks(context, nodeId);
    },
  };
}

const nodeTools: readonly NodeTool[] = [
  'resize',
  'crop',
  'split',
  'upscale',
  'orient',
  'remove-background',
  'expand-image',
];

function nodeToolActions(context: VevaviContext, nodeId: string): NodeToolActions {
  return Object.fromEntries(nodeTools.map((tool) => [tool, () => openNodeTool(context, nodeId, tool)])) as Record<
    NodeTool,
    () => void
  >;
}

function directGenerationCallbacks(context: VevaviContext, nodeId: string): NodeCallbacks['directGeneration'] {
  const { view } = context;
  const withPaidOrder = (act: typeof fetchPaidResult) => async () => {
    const isPaid = ({ state, targetNodeId }: OpenOrder) => state === 'fetchable' && targetNodeId === nodeId;
    const order = context.conversation?.openOrders?.find(isPaid);
    if (order) await act(context.replica, order);
  };
  return {
    onAddReference: (candidateId) => void connectNodes(context, [candidateId], nodeId),
    onRemoveReference: (referenceId) => void disconnect(context, referenceId, nodeId),
    onReferenceOrderChange(sourceNodeIds) {
      const { conversation, invoke } = context;
      if (conversation) void invoke({ type: 'vevavi.node.update', sessionId: conversation.id, nodeId, sourceNodeIds });
    },
    onEntered: () => storeEntries(context, nodeId),
    onGenerate: (request) => context.agent.runDirectGeneration(nodeId, request.referenceNodeIds, request),
    onDismiss: () => view.update({ dismissedBarNodeId: nodeId }),
    onOpenMembership: () => context.openMembership(),
    onFetchPaid: withPaidOrder(fetchPaidResult),
    onGiveUpPaid: withPaidOrder(giveUpPaidResult),
    onApprovalRespond: (answer) => context.respondApproval(answer),
    onStop: async (runId) => void (await context.agent.cancelRun(runId)),
  };
}

async function disconnect({ conversation, invoke }: VevaviContext, source: string, target: string): Promise<void> {
  const edges = conversation?.edges.filter((edge) => edge.source === source && edge.target === target) ?? [];
  if (!conversation || !edges.length) return;
  const relations = edges.map((edge) => ({ source: edge.source, target: edge.target }));
  for (const chunk of inChunks(relations, commandLimits.relations)) {
    await invoke({ type: 'vevavi.edge.disconnect', sessionId: conversation.id, relations: chunk });
  }
}
