import type { VevaviNode, VevaviNodeData } from '../../../shared/contracts/vevavi.js';

export interface NodeResize {
  nodeId: string;
  width: number;
  height: number;
  /** The conversation for which the card was drawn: a resize that ends in another one is dropped. */
  geometrySessionId?: string;
}

/**
 * What an agent or a model does for a card: it waits for the user's answer, until something else is made, or for the service
 * to be in reach again, or it is at work.
 */
export type CardWork = 'waiting' | 'queued' | 'offline' | 'running';

/** The stored data of a card with what the canvas adds. */
export type CreativeNodeData = Record<string, unknown> &
  VevaviNodeData & {
    kind?: VevaviNode['kind'];
    work?: CardWork;
    mergedSelection?: boolean;
    multiSelectionDragTarget?: boolean;

    groupPreviewNodes?: VevaviNode[];
    groupReferenceNodeCount?: number;

    geometrySessionId?: string;
    onResize?(resize: NodeResize): void;
  };
