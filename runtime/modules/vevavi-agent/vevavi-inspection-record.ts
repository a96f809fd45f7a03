/*
 * Describes the record that `buildVevaviInspection` returns: the shape of the whole canvas, next
 * to one page of its cards. Totals, roots and components cover the full canvas whatever the
 * filter, while nodes and edges depend on the page. Lists that are cut have an `omitted…` count
 * beside them, so a reader can tell a short list from a shortened one.
 */
import type { AssetRef, ProjectFileLocation } from '../../../shared/contracts/assets.js';
import type { MediaKind, Rectangle } from '../../../shared/contracts/foundation.js';
import type { NodeRevision, VevaviEdge, VevaviNodeKind } from '../../../shared/contracts/vevavi.js';

// The answer to the agent's look at a canvas. Members come in this order; counts of what was left out, and whatever else
// has no value, are absent.

export interface VevaviInspection {
  schema: 'ambrel.vevavi-inspection.v4';
  vevavi: { id: string; directory?: string };
  session: { id: string; title?: string; goal?: string; status: string };
  structure: {
    /**
     * Counts neither groups nor operation cards; groups have their own total.
     */
    totalNodes: number;
    totalGroups: number;
    totalEdges: number;
    /**
     * Cards that no edge leads to. One without edges is both a root and a terminal.
     */
    rootNodeIds: string[];
    omittedRootNodeCount?: number;
    terminalNodeIds: string[];
    omittedTerminalNodeCount?: number;
    connectedComponentCount: number;
    undoAvailable: boolean;
    lastChange?: string;
  };
  page: {
    cursor: number;
    limit: number;
    /**
     * Matches before paging, so it can exceed `returnedNodeCount`.
     */
    filteredNodeCount: number;
    returnedNodeCount: number;
    /**
     * Absent once the page reaches the last match. With 41 matches and a limit of 40, the first
     * page says 40 and the second says nothing.
     */
    nextCursor?: number;
  };
  groups: VevaviInspectionGroup[];
  omittedGroupCount?: number;
  nodes: VevaviInspectionNode[];
  /**
   * Edges with at least one end on the page, so the other end may be a card not listed in `nodes`.
   */
  edges: (VevaviEdge & { relation: 'dependency' })[];
  omittedEdgeCount?: number;
}

export interface VevaviInspectionGroup {
  id: string;
  object: 'group';
  frame: Rectangle;
  title?: string;
  description?: string;
  collapsed: boolean;
  memberNodeIds: string[];
  omittedMemberNodeCount?: number;
}

export interface VevaviInspectionNode {
  id: string;
  object: 'node';
  kind: VevaviNodeKind;
  role: string;
  groupId?: string;
  modality: string;
  contentKind?: string;
  frame: Rectangle;
  title?: string;
  description?: string;
  prompt?: string;
  generation?: unknown;
  badge?: string;
  groupMemberCount?: number;
  /**
   * Sources by edge come first, then the owners of the source revisions, each card once.
   */
  currentRevision?: { id: string; origin: NodeRevision['origin']; sourceNodeIds: string[]; createdAt: string };
  file?: { vevaviRelativePath: string; currentRevisionId?: string; revisions: VevaviInspectionRevision[] };
  status?: string;
  relationCounts: { incoming: number; outgoing: number };
  /**
   * Present even when the items themselves were not asked for.
   */
  itemCount: number;
  /** Only on request, like the count of those left out. */
  items?: VevaviInspectionItem[];
  omittedItemCount?: number;
}

/** A revision without the place on this machine. */
export type VevaviInspectionRevision = Pick<
  NodeRevision,
  | 'id'
  | 'number'
  | 'origin'
  | 'availability'
  | 'contentHash'
  | 'byteSize'
  | 'recipe'
  | 'sourceRevisionIds'
  | 'createdAt'
>;

export interface VevaviInspectionItem {
  id: string;
  name?: string;
  kind: MediaKind;
  version?: number;
  dimensions?: { width?: number; height?: number };
  size?: number;
  assetRef?: AssetRef;
  parentVersionCount?: number;
  availableLocally: boolean;
  projectFile?: ProjectFileLocation;
  previewable: boolean;
  isDamaged?: true;
}
