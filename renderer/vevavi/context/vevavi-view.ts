import type { Point } from '../../../shared/contracts/foundation.js';
import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';
import type { Store } from '../../app/replica/use-slice.js';
import type { SelectionOrigin } from '../rules/effective-selection.js';
import type { GroupDropPreview } from '../rules/group-assignment.js';
import type { ArtifactPreview } from './artifact-preview.js';
import type { CameraAngleRequest, ReferenceGeneration, VevaviMaskRequest } from './dialog-requests.js';
import type { NodeTool } from './node-bar-inputs.js';

// `clientPoint` counts in window pixels, `position` in canvas coordinates.

/** Asks for the menu of nodes; without any it is that of the empty canvas. */
export interface NodeMenuRequest {
  nodeId?: string;
  nodeIds?: string[];
  clientPoint: Point;
  position: Point;
}

export interface CreateNodeRequest {
  position?: Point;
  clientPoint?: Point;
  sourceNodeIds?: string[];
  /** The path of the line that was drawn for it, from its sources to the empty canvas. */
  line?: string;
  /** What the card asks for, where that is known. */
  prompt?: string;
}

/** A tool with the picture for which it was opened. */
export interface OpenTool {
  tool: NodeTool;
  nodeId: string;
  sourceVersionId: string;
  maskNodeId?: string;
}

/** How the user looks at the canvas. Nothing of it is stored. */
export interface VevaviViewState {
  /** The ids in the order in which they were added. */
  selectedNodeIds: string[];
  /** Set while nobody has clicked what is selected, or not again since it was sent. */
  selectionOrigin?: SelectionOrigin;
  /** Ids of drawn edges, each of which may stand for several stored ones. */
  selectedEdgeIds: string[];
  interactionMode: 'select' | 'pan';
  /** Not known before the cards of a new canvas are measured. */
  zoomPercent?: number;
  rubberBandActive: boolean;
  /** Cards hang on the user's hand, or a corner of one. The graph view says so only with the frame after the first. */
  cardsDragged: boolean;
  /** Cards above all others, from the start of a drag until the canvas knows where they lie after it. */
  raisedNodeIds: string[];
  /** The selection that a rubber band made, until another one takes its place. */
  rubberBandSelectionKey?: string;

  dismissedBarNodeId?: string;
  /**
   * What the user has pressed to get to the prompt of the selected card. Nothing else opens one: a click on the card that of an
   * empty card, and a press on its line any. It is folded again when work on the card begins or ends.
   */
  promptCalledAt?: 'card' | 'line';
  /** The tool that is open at a picture, as long as only that is selected. Nothing is stored before it is set to work. */
  openTool?: OpenTool;
  /** The card for which a tool works, also before its run is heard of. */
  workedForNodeId?: string;
  /** Where the user has left each canvas. Snapshots know of it only after the next whole one. */
  viewports: ReadonlyMap<string, VevaviViewport>;

  renamingGroupId?: string;
  groupDropPreview?: GroupDropPreview;
  selectionHandleTargetId?: string;
  recentlyRestoredNodeId?: string;

  contextMenu?: NodeMenuRequest;
  createNodeRequest?: CreateNodeRequest;
  trashOpen: boolean;
  trashLoading: boolean;
  /** How many imports and pastes are under way. */
  arrivingFiles: number;
  /** Cards that the library has put on the canvas while it covers it. */
  placedNodeIds?: string[];
  /** Says what was done just now and cannot be seen on the canvas, and leads to these cards. Each has an object of its own. */
  unseenWork?: { said: string; nodeIds?: string[] };
  /** What the last task in the conversation has made, as long as the user has not seen all of it. `show` goes there. */
  unseenResults?: { runId: string; nodeIds: string[]; show(): void };
  /** What the agent has moved in its last task, once that is over. */
  arrangedNodeIds?: readonly string[];
  /** Cards to which the user wants to be led: whoever sets them shows them and marks them. */
  calledNodeIds?: string[];
  preview?: ArtifactPreview;

  /** Conversations beside which the user begins a new one, by canvas and agent: what is sent next is its first message. */
  newSessionsBeside: Readonly<Record<string, string | undefined>>;
  shortcutsOpen: boolean;
  referenceGeneration: ReferenceGeneration | null;
  cameraAngle: CameraAngleRequest | null;
  vevaviMask: VevaviMaskRequest | null;
}

export interface VevaviViewStore extends Store<VevaviViewState> {
  update(change: Partial<VevaviViewState> | ((state: VevaviViewState) => Partial<VevaviViewState>)): void;
  /** Selects these nodes and no edge. */
  selectNodes(nodeIds: string[], origin?: SelectionOrigin): void;
}
