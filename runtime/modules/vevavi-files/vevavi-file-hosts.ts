import type { NodeRevision, VevaviEdge, VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';

/** Lists files as artifact versions that somebody else put into the folder of a canvas. */
export type FoundFileHost = Pick<
  VevaviHost,
  'getProjectWorkspace' | 'createProjectFileArtifactCandidate' | 'recordArtifactVersion'
>;

export type VevaviFileBindingHost = FoundFileHost &
  Pick<VevaviHost, 'getVevaviId' | 'vevaviWorkspace' | 'projectFileForVersion' | 'persistVevaviWorkspace'>;

export type VevaviFileScanHost = FoundFileHost &
  Pick<VevaviHost, 'vevaviWorkspace' | 'measuredVevaviNodeSizes' | 'nextVevaviNodePositions' | 'insertNode' | 'copy'>;

export interface ProjectPackageRequests {
  /** Has the package of the project written soon. */
  request(projectId: string): void;
}

export interface StoredVevaviFolder extends Omit<VevaviWorkspace, 'directory' | 'vevaviRoot'> {
  directory?: string;
  /** The time of the last change on the canvas, also of one that is no news for others. */
  updatedAt: string;
}

export interface VevaviFolderSnapshot {
  updatedAt: string;
  /** Trashed ones too, in the order of insertion. */
  contentNodes: (VevaviNode & { trashPath?: string })[];
  nodes: Pick<VevaviNode, 'id' | 'kind'>[];
  edges: VevaviEdge[];
}

/** The file of a card on the canvas, as it was seen last, and what is known of the revision that it holds. */
export interface VevaviCardFile {
  nodeId: string;
  filePath: string;
  /** Null once the file was found missing. */
  fileMtimeMs: number | null;
  revisionId: string | null;
  availability: NodeRevision['availability'] | null;
  contentHash: string | null;
  byteSize: number | null;
}

export interface VevaviWorkspacePersistenceRepository {
  /** Nothing when the project of the canvas has no folder. */
  getWorkspace(vevaviId: string): StoredVevaviFolder | undefined;
  /** The folders of all canvases of the project, whether they are there on disk or not. */
  listDirectories(projectId: string): string[];
  setDirectory(vevaviId: string, directory: string): void;
  /** How far the canvases of the project are, by their ids. */
  listDocumentRevisions(projectId: string): Record<string, number>;
  getSnapshot(vevaviId: string): VevaviFolderSnapshot;
  /** The files without the content of their cards: every read of a canvas asks for them. */
  listFileScanNodes(vevaviId: string): VevaviCardFile[];
}
