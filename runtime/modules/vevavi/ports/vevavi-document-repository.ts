import type { Size } from '../../../../shared/contracts/foundation.js';
import type {
  NodeRevision,
  VevaviEdge,
  VevaviHistory,
  VevaviNode,
  VevaviNodeData,
  VevaviNodeKind,
  VevaviNodeMove,
  VevaviRelation,
  VevaviView,
} from '../../../../shared/contracts/vevavi.js';
import type { AggregateRevision } from '../../../kernel/aggregate-revision.js';
import type { VevaviDocumentNode, VevaviNodeContentChange } from '../domain/vevavi-document.js';

export interface VevaviTrashRestoreNode extends VevaviDocumentNode {
  trashedAt: string;
  trashPath?: string;
}

/**
 * The rows of a canvas. Every call joins the caller's transaction. Lists come in the order of insertion and hold trashed
 * nodes too, unless said otherwise. Writing to a node that is gone fails, unless the write is called silent.
 */
export interface VevaviDocumentRepository {
  getDocumentRevision(vevaviId: string): AggregateRevision;
  /** False when the stored revision is another than the expected one. */
  compareAndSetDocumentRevision(
    vevaviId: string,
    expectedRevision: AggregateRevision,
    nextRevision: AggregateRevision,
  ): boolean;
  vevaviExists(vevaviId: string): boolean;
  getVevaviTitle(vevaviId: string): string | undefined;
  countNodes(vevaviId: string): number;
  readHistory(vevaviId: string): VevaviHistory;
  readView(vevaviId: string): VevaviView;
  writeView(vevaviId: string, view: VevaviView): void;
  /**
   * Writes what nobody has done here: where somebody looks, or what the files say. The package of the project is as good as
   * before, and whoever only looks around has nothing to tell others who use the folder.
   */
  withoutNews<T>(vevaviId: string, write: () => T): T;

  findNodes(vevaviId: string, nodeIds: readonly string[]): { id: string; kind: VevaviNodeKind }[];
  /** The nodes on the canvas, without `filePath`. */
  listActiveDocumentNodes(vevaviId: string): VevaviDocumentNode[];
  findActiveDocumentNode(vevaviId: string, nodeId: string): VevaviDocumentNode | undefined;
  findDocumentNodes(vevaviId: string, nodeIds: readonly string[]): VevaviDocumentNode[];
  findDocumentNode(vevaviId: string, nodeId: string): VevaviDocumentNode | undefined;
  listActiveNodeKinds(vevaviId: string): { id: string; kind: VevaviNodeKind }[];
  /** Nodes as pages get them, with their revisions. */
  findNodeRecords(vevaviId: string, nodeIds: readonly string[]): VevaviNode[];
  findNodeRecord(vevaviId: string, nodeId: string): VevaviNode | undefined;
  /** The revisions of each node. */
  listNodeRevisions(nodeIds: readonly string[]): Map<string, NodeRevision[]>;

  insertNode(node: {
    id: string;
    vevaviId: string;
    kind: VevaviNodeKind;
    x: number;
    y: number;
    data: VevaviNodeData;
    /** The file of a node that begins with one. Record the revision next. */
    file?: { filePath: string; fileMtimeMs: number; currentRevisionId: string };
  }): void;
  updateNodeDocument(vevaviId: string, nodeId: string, change: Omit<VevaviNodeContentChange, 'nodeId'>): void;
  updateNodePositions(vevaviId: string, moves: readonly VevaviNodeMove[]): void;
  updateNodeSize(input: { vevaviId: string; nodeId: string; data: VevaviNodeData } & Size): void;
  /** Silent. */
  updateStoredNodeGeometry(input: { vevaviId: string; nodeId: string } & Size): void;
  updateNodeData(vevaviId: string, nodeId: string, data: VevaviNodeData): void;
  updateNodeDataBatch(vevaviId: string, changes: readonly { nodeId: string; data: VevaviNodeData }[]): void;
  deleteNodes(vevaviId: string, nodeIds: readonly string[]): number;

  setNodeGroup(vevaviId: string, nodeId: string, groupId: string | null): void;
  /** Silent. */
  updateNodeGroups(vevaviId: string, changes: readonly { nodeId: string; groupId: string | null }[]): void;
  listGroupMembers(vevaviId: string, groupIds: readonly string[]): { id: string; groupId: string }[];
  listActiveGroupMembers(vevaviId: string, groupIds: readonly string[]): { id: string; groupId: string }[];

  listEdges(vevaviId: string): VevaviRelation[];
  listDocumentEdges(vevaviId: string): VevaviEdge[];
  listNodeRelations(vevaviId: string, nodeId: string): VevaviRelation[];
  /** False when the pair is already connected. */
  insertEdgeIfMissing(edge: VevaviEdge & { vevaviId: string }): boolean;
  deleteEdges(vevaviId: string, relations: readonly VevaviRelation[]): number;
  deleteNodeRelations(vevaviId: string, nodeId: string): number;

  /** Finds only an active node with a file. */
  findCurrentRevisionNode(
    vevaviId: string,
    nodeId: string,
  ): { filePath: string; currentRevisionId?: string; data: VevaviNodeData } | undefined;
  findNodeFileState(vevaviId: string, nodeId: string): { filePath?: string; data: VevaviNodeData } | undefined;
  /**
   * The files of active nodes, relative to the canvas folder. One may be missing: its card holds the name all the same.
   */
  listCardFileNames(vevaviId: string): { id: string; filePath: string }[];
  updateNodeFileBinding(input: { vevaviId: string; nodeId: string; filePath: string; fileMtimeMs: number }): void;
  updateNodeFileBindingAndData(input: {
    vevaviId: string;
    nodeId: string;
    filePath: string;
    fileMtimeMs: number;
    data: VevaviNodeData;
  }): void;
  /** Silent. `null`: the file is gone. */
  updateNodeFileMtime(vevaviId: string, nodeId: string, fileMtimeMs: number | null): void;
  /** Silent. */
  updateNodeFromExternalFile(
    vevaviId: string,
    nodeId: string,
    change: { kind: VevaviNodeKind; data: VevaviNodeData; fileMtimeMs: number },
  ): void;
  switchCurrentRevision(
    vevaviId: string,
    nodeId: string,
    change: { kind: VevaviNodeKind; revisionId: string; data: VevaviNodeData; filePath: string; fileMtimeMs: number },
  ): void;

  /** The named nodes, whether they are in the trash or not. */
  listTrashNodes(
    vevaviId: string,
    nodeIds: readonly string[],
  ): { id: string; filePath?: string; trashedAt?: string; trashPath?: string }[];
  listTrashRestoreNodes(vevaviId: string, nodeIds: readonly string[]): VevaviTrashRestoreNode[];
  markNodesTrashed(vevaviId: string, nodes: readonly { id: string; trashPath?: string }[], timestamp: string): void;
  restoreNodes(vevaviId: string, nodes: readonly { id: string; x: number; y: number; data: VevaviNodeData }[]): void;
}
