import type { Point } from '../../../shared/contracts/foundation.js';
import type { VevaviNode, VevaviNodeData } from '../../../shared/contracts/vevavi.js';

export interface NodeResize {
  nodeId: string;
  width: number;
  height: number;
  /** The conversation for which the card was drawn: a resize that ends in another one is dropped. */
  geometrySessionId?: string;
  /** A card that was made larger to the left or upwards has also moved. In the coordinates of its group, if it has one. */
  position?: Point;
  /** Set when the card gets as high as its text, which lies on top then. */
  showsAllText?: boolean;
}

/**
 * What an agent or a model does for a card: it waits for the user's answer, until something else is made, or for the service
 * to be in reach again, or it is at work. What was ordered last for a finished card has failed.
 */
export type CardWork = 'waiting' | 'queued' | 'offline' | 'running' | 'failed';

export const isUnderWayAt = (work: CardWork | undefined): boolean =>
  work !== undefined && work !== 'waiting' && work !== 'failed';

/** The stored data of a card with what the canvas adds. */
export type CreativeNodeData = Record<string, unknown> &
  VevaviNodeData & {
    kind?: VevaviNode['kind'];
    work?: CardWork;
    mergedSelection?: boolean;
    multiSelectionDragTarget?: boolean;

    groupPreviewNodes?: VevaviNode[];
    groupReferenceNodeCount?: number;
    /** What the cards of a group leave free below its upper edge, as far as its name has to know. */
    groupHeadRoom?: number;

    geometrySessionId?: string;
    onResize?(resize: NodeResize): void;
  };

/** What of a node is drawn anew. */
export interface DrawnNode {
  id: string;
  data: CreativeNodeData;
  selected: boolean;
}
