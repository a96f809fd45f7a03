import type { AssetAccessDescriptor } from './assets.js';
import type { draftApiTool, draftImageTransform, generationSpec, VevaviNodeData } from './card-data.js';
import type { Point, Rectangle, Size } from './foundation.js';
import type { isImageGenerationBrief } from './image-generation-brief.js';
import type { ValueOf } from './value-tests.js';

export type { VevaviNodeData, VevaviNodeDraft } from './card-data.js';
export type ImageGenerationBrief = ValueOf<typeof isImageGenerationBrief>;
export type VevaviNodeGenerationSpec = ValueOf<typeof generationSpec>;
export type DraftImageTransform = ValueOf<typeof draftImageTransform>;
export type DraftApiTool = ValueOf<typeof draftApiTool>;

export type VevaviPastePlacement =
  { type: 'point'; point: Point } | { type: 'viewport'; visibleBounds: Rectangle; isForMessage?: boolean };

export interface VevaviTransferDocument {
  format: 'ambrel-canvas';
  version: 1;
  exportedAt: string;
  title: string;
  nodes: {
    id: string;
    kind: Exclude<VevaviNode['kind'], 'operation'>;
    groupId?: string;
    position: Point;
    data: VevaviNodeData;
  }[];
  edges: VevaviEdge[];
}

export interface VevaviSummary {
  id: string;
  projectId: string;
  title: string;
  pinned: boolean;
  archived: boolean;
  createdAt: string;
  updatedAt: string;
  sessionCount: number;
  nodeCount: number;
  directory?: string;
}

export interface ActiveVevavi extends VevaviSummary {
  documentRevision: number;
  /** The folder of the project could not be found when the canvas was read. */
  isFolderAway?: true;
  nodes: VevaviNode[];
  trash: VevaviNode[];
  edges: VevaviEdge[];
  vevaviView: VevaviView;
  vevaviHistory: VevaviHistory;
}

export interface VevaviHistory {
  undoAvailable: boolean;
  redoAvailable: boolean;
  lastChange?: string;
  entries: VevaviHistoryEntry[];
}

export interface VevaviHistoryEntry {
  id: string;
  direction: 'undo' | 'redo';
  reason: string;
  createdAt: string;
  nodeCount: number;
  edgeCount: number;
}

export interface VevaviEdge {
  id: string;
  source: string;
  target: string;
}

export interface VevaviNode {
  id: string;
  kind: 'source' | 'instruction' | 'collection' | 'artifact' | 'group' | 'operation';
  groupId?: string;
  position: Point;
  size?: Size;
  trashedAt?: string;
  file?: {
    vevaviRelativePath: string;
    currentRevisionId?: string;
    /** The newest first. */
    revisions: NodeRevision[];
    /** Somebody has deleted the file. Its versions are still there. */
    isMissing?: true;
    /** Says in a delta that the revisions which the receiver knows already stay. */
    omitsEarlierRevisions?: true;
  };
  data: VevaviNodeData;
}

export interface NodeRevision {
  id: string;
  nodeId: string;
  number: number;
  origin: 'user' | 'agent' | 'external' | 'import';
  availability: 'workspace' | 'managed' | 'asset' | 'metadata_only';
  contentKind?: string;
  contentHash?: string;
  byteSize?: number;
  locator?: string;
  artifactItemId?: string;
  recipe?: unknown;
  sourceRevisionIds: string[];
  agentRunId?: string;
  createdAt: string;
}

export type VevaviNodeKind = VevaviNode['kind'];
export type VevaviRelation = Pick<VevaviEdge, 'source' | 'target'>;

export interface VevaviViewport {
  x: number;
  y: number;
  zoom: number;
}

/** What a page shows of a canvas. */
export interface VevaviSight {
  /** The part in which a card can come without the view moving to it. */
  visibleBounds: Rectangle;
  zoom: number;
  /** All that can be seen, and the tool bars that lie over it. What the user makes may come close to the edges. */
  stage?: { bounds: Rectangle; bars: Rectangle[] };
  /** Where the user is about to put something: under an open menu, or where dragged cards hang. Nobody else lays cards there. */
  hand?: Rectangle;
}

export interface VevaviView {
  background: 'dots' | 'lines' | 'plain';
  viewport?: VevaviViewport;
}

export interface VevaviNodeMove {
  nodeId: string;
  x: number;
  y: number;
}

export interface VevaviNodeGeometryMeasurement {
  nodeId: string;
  geometryKey: string;
  width: number;
  height: number;
}

export interface VevaviClipboardFileSet {
  vevaviId: string;
  clipboardId: string;
  files: AssetAccessDescriptor[];
  /** What is written on the copied cards, in the order in which one reads them. */
  text: string;
}

export interface VevaviNodeFileLocation {
  sessionId: string;
  vevaviId: string;
  nodeId: string;
  runtimeLocator: string;
}
