import { useEffect, useMemo, useRef, useState } from 'react';
import type { ProjectedNode } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { type GeometryEditing, withGeometryChanges } from '../flow/geometry-changes.js';
import { useNewest } from '../flow/use-newest.js';
import { type DirectGenerationRunNodes, directGenerationRunNodes } from '../rules/direct-generation-runs.js';
import { type NodeBars, nodeBars } from './node-bars.js';
import { createNodeCallbacks, createSharedNodeCallbacks, type NodeCallbacks } from './node-callbacks.js';
import { type KnownProjections, projectNodes } from './project-nodes.js';

/** The cards of the open canvas as the graph view gets them, with what the user is doing to them. */
export function useNodeProjection(context: VevaviContext, geometry: GeometryEditing): ProjectedNode[] {
  const { conversation, snapshot, locale } = context;
  const { selectedNodeIds, renamingGroupId, groupDropPreview, selectionHandleTargetId, recentlyRestoredNodeId } =
    context.view.state;
  const stored = conversation?.nodes;
  const { changes } = geometry;
  const nodes = useMemo(() => withGeometryChanges(stored ?? [], changes), [stored, changes]);
  const newestGeometry = useNewest(geometry);
  const [sharedCallbacks] = useState(() => createSharedNodeCallbacks(context, () => newestGeometry.current));
  const callbacks = useNodeCallbacks(context);
  const bars = useSelectedNodeBars(context, callbacks);
  const known = useRef<KnownProjections>(new Map());
  const sessionId = conversation?.id;
  const activeAgentNodeIds = snapshot?.activeAgentNodeIds;
  return useMemo(
    () =>
      projectNodes(
        {
          nodes,
          sessionId,
          activeAgentNodeIds: activeAgentNodeIds ?? [],
          locale,
          view: { selectedNodeIds, renamingGroupId, groupDropPreview, selectionHandleTargetId, recentlyRestoredNodeId },
          sharedCallbacks,
          callbacks,
          bars,
        },
        known.current,
      ),
    [
      nodes,
      sessionId,
      activeAgentNodeIds,
      locale,
      selectedNodeIds,
      renamingGroupId,
      groupDropPreview,
      selectionHandleTargetId,
      recentlyRestoredNodeId,
      sharedCallbacks,
      callbacks,
      bars,
    ],
  );
}

/** A card keeps its record until it leaves the canvas, and then also loses the order of its references. */
function useNodeCallbacks(context: VevaviContext): (nodeId: string) => NodeCallbacks {
  const [records] = useState(() => new Map<string, NodeCallbacks>());
  const nodes = context.conversation?.nodes;
  useEffect(() => {
    const present = new Set(nodes?.map(({ id }) => id));
    for (const id of records.keys()) if (!present.has(id)) records.delete(id);
    const { referenceOrders } = context.view.current();
    const kept = [...referenceOrders].filter(([id]) => present.has(id));
    if (kept.length < referenceOrders.size) context.view.update({ referenceOrders: new Map(kept) });
  }, [context, records, nodes]);
  return useMemo(
    () => (nodeId) => {
      const record = records.get(nodeId) ?? createNodeCallbacks(context, nodeId);
      records.set(nodeId, record);
      return record;
    },
    [context, records],
  );
}

function useSelectedNodeBars(
  context: VevaviContext,
  callbacks: (nodeId: string) => NodeCallbacks,
): NodeBars | undefined {
  const { conversation, snapshot, view } = context;
  const runNodes = useDirectGenerationRunNodes(context);
  const { state } = view;
  const [nodeId] = state.selectedNodeIds.length === 1 ? state.selectedNodeIds : [];
  const { nodes, edges, runs, modelId } = conversation ?? {};
  const { providers, activeAgentNodeIds } = snapshot ?? {};
  // While the agent writes, the conversation changes with every word, and none of these does.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the bars read these through the context.
  return useMemo(() => {
    const node = nodes?.find(({ id }) => id === nodeId);
    return node && nodeBars({ context, node, callbacks: callbacks(node.id), runNodes });
  }, [context, callbacks, nodeId, state, nodes, edges, runs, modelId, providers, activeAgentNodeIds, runNodes]);
}

const noRunNodes: DirectGenerationRunNodes = new Map();

/** Which card each paid generation of the open conversation fills. */
function useDirectGenerationRunNodes({ conversation }: VevaviContext): DirectGenerationRunNodes {
  const known = useRef({ sessionId: conversation?.id, runNodes: noRunNodes });
  if (known.current.sessionId !== conversation?.id)
    known.current = { sessionId: conversation?.id, runNodes: noRunNodes };
  const runs = conversation?.runs;
  known.current.runNodes = useMemo(() => directGenerationRunNodes(runs ?? [], known.current.runNodes), [runs]);
  return known.current.runNodes;
}
