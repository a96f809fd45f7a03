import type { VevaviNode, VevaviNodeData } from '../../../shared/contracts/vevavi.js';

export interface NodeResize {
  nodeId: string;
  width: number;
  height: number;
  /** The conversation for which the card was drawn: a resize that ends in another one is dropped. */
  geometrySessionId?: string;
}

/** The stored data of a card with what the canvas adds. */
export type CreativeNodeData = Record<string, unknown> &
  VevaviNodeData & {
    kind?: VevaviNode['kind'];
    agentRunning?: boolean;
    /** True while the agent waits for the user's answer. */
    agentWaiting?: boolean;
    /** Something else is being made first. */
    agentQueued?: boolean;
    /** What it orders cannot reach the service for now. */
    agentOffline?: boolean;
    mergedSelection?: boolean;
    multiSelectionDragTarget?: boolean;

    groupPreviewNodes?: VevaviNode[];
    groupReferenceNodeCount?: number;

    geometrySessionId?: string;
    onResize?(resize: NodeResize): void;
  };
