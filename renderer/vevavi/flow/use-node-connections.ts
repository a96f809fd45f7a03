import { useMemo } from 'react';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import { DRAFT_NODE_CARD_SIZE } from '../../../shared/vevavi/vevavi-node-geometry.js';
import { inChunks } from '../../app/bridge/in-chunks.js';
import type { VevaviFlowViewProps } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { isCalledOff } from '../rules/drag-ends.js';
import { withGroupMembers } from '../rules/reference-nodes.js';
import { clientPointOf } from './client-point.js';
import { nodeIdAtPoint } from './stage-elements.js';

/** Makes all of them sources of the card in one step; groups stand for their members. */
export async function connectNodes(
  { conversation, invoke }: VevaviContext,
  sourceNodeIds: string[],
  targetNodeId: string,
): Promise<void> {
  if (!conversation) return;
  const sources = withGroupMembers(sourceNodeIds, conversation.nodes).filter((id) => id !== targetNodeId);
  for (const chunk of inChunks(sources, commandLimits.relations)) {
    const relations = chunk.map((source) => ({ source, target: targetNodeId }));
    await invoke({ type: 'vevavi.edge.connect', sessionId: conversation.id, relations });
  }
}

/** Connects cards by a drag from the output of one to another one, or to the empty canvas for a new one. */
export function useNodeConnections(context: VevaviContext): Pick<VevaviFlowViewProps, 'onConnectEnd'> {
  return useMemo(
    () => ({
      onConnectEnd(event, { isValid, fromNode, fromHandle, toNode }) {
        if (!fromNode || isCalledOff(event)) return;
        if (isValid && toNode) {
          const [source, target] = fromHandle?.type === 'source' ? [fromNode, toNode] : [toNode, fromNode];
          void connectNodes(context, [source.id], target.id);
          return;
        }
        // A drag from an input leads nowhere else.
        if (fromHandle?.type !== 'source') return;
        const clientPoint = clientPointOf(event);
        const isCard = (nodeId: string) =>
          context.conversation?.nodes.find(({ id }) => id === nodeId)?.kind !== 'group' && nodeId !== fromNode.id;
        const targetNodeId = nodeIdAtPoint(clientPoint, isCard);
        if (targetNodeId) void connectNodes(context, [fromNode.id], targetNodeId);
        else if (!nodeIdAtPoint(clientPoint)) openCreateMenu(context, fromNode.id, clientPoint);
      },
    }),
    [context],
  );
}

/** The new card will lie around the point at which the connection was let go. */
function openCreateMenu(
  { conversation, flow, view, stage }: VevaviContext,
  sourceNodeId: string,
  clientPoint: { x: number; y: number },
): void {
  const sourceNodeIds = withGroupMembers([sourceNodeId], conversation?.nodes ?? []);
  const point = flow?.screenToFlowPosition(clientPoint);
  if (!sourceNodeIds.length || !point) return;
  const line = stage.current?.querySelector('.react-flow__connection-path')?.getAttribute('d') ?? undefined;
  const half = DRAFT_NODE_CARD_SIZE / 2;
  const position = { x: Math.round(point.x - half), y: Math.round(point.y - half) };
  view.update({ createNodeRequest: { position, clientPoint, sourceNodeIds, line } });
}
