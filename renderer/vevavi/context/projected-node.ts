import type { Edge, Node, NodeChangeset, ReactFlowInstance, ReactFlowProps } from '@xyflow/react';
import type { VevaviEdge, VevaviNode, VevaviViewport } from '../../../shared/contracts/vevavi.js';
import type { CreativeNodeData } from './creative-node-data.js';

/** A card as the graph view gets it: members of a group are placed relative to it. */
export type ProjectedNode = Node<CreativeNodeData, 'creative'>;
export type DrawnEdge = Edge<{ originalEdgeIds: string[] }>;
export type FlowControl = ReactFlowInstance<ProjectedNode, DrawnEdge>;

export interface VevaviFlowViewProps
  extends Omit<ReactFlowProps<ProjectedNode, DrawnEdge>, 'nodes' | 'edges' | 'onNodesChange' | 'onInit'> {
  vevaviId: string;
  projectedNodes: ProjectedNode[];
  vevaviNodes: VevaviNode[];
  vevaviEdges: VevaviEdge[];
  selectedNodeIds: string[];
  selectedEdgeIds: string[];
  persistedViewport?: VevaviViewport;
  viewportTransitionMs: number;
  onViewportApplied(zoomPercent: number): void;
  /** The next move is the view's own and is not to be stored. */
  onViewportPersistenceSuppressed(): void;
  /** What the user sees of a canvas with cards whose view was never moved by hand. They are to find it again. */
  onViewportSeen(viewport: VevaviViewport): void;
  /** Where the user was looking last, whoever has moved the view there. */
  onViewportLeft(viewport: VevaviViewport): void;
  onNodesChange(changes: NodeChangeset<ProjectedNode>): void;
  onFlowControl(control: FlowControl | undefined): void;
}
