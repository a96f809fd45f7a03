import type { ArtifactItem, ProjectFileLocation } from '../../../../shared/contracts/assets.js';
import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviNodeData, VevaviNodeKind } from '../../../../shared/contracts/vevavi.js';
import type { VevaviDocumentDelta } from '../../../../shared/contracts/vevavi-document.js';
import type { WorkspaceCopy } from '../../../../shared/copy/persisted-workspace-copy.js';
import type { NewCard } from '../../../../shared/vevavi/room-in-sight.js';
import type { ArtifactVersionRecording, ProjectFileCandidateInput } from '../../assets/artifact-version.js';
import type { ProjectWorkspace, VevaviWorkspace } from '../../workspace/project-workspace.js';
import type { ArrivalInParts, ResultOrigin } from '../layout/arrival-rows.js';
import type { Arrangement, PastedCards, PlaceOfCopies, PutByHand } from '../layout/places-at-hand.js';
import type { VevaviNodeContent, VevaviNodeSizes } from '../layout/vevavi-node-size.js';
import type { VevaviFileJournal } from './vevavi-file-binding.js';

export interface VevaviNodeInsert {
  vevaviId: string;
  id: string;
  kind: VevaviNodeKind;
  x: number;
  y: number;
  data: VevaviNodeData;
}

/**
 * What services on the canvas need of one another, where a constructor cannot take the service itself because the two
 * need each other. A service asks for `Pick<VevaviHost, …>` with just what it calls. `vevaviId` also takes a session id.
 */
export interface VevaviHost {
  getVevaviId(sessionOrVevaviId: string): string;
  validateNodeIds(vevaviId: string, nodeIds: readonly string[]): string[];
  expandGroupNodeIds(vevaviId: string, nodeIds: readonly string[]): string[];
  resolveSemanticSourceNodeIds(vevaviId: string, nodeIds: readonly string[]): string[];
  insertNode(input: VevaviNodeInsert): void;
  /** Does nothing when the pair is already connected. */
  insertEdge(vevaviId: string, source: string, target: string): void;

  vevaviWorkspace(vevaviId: string): VevaviWorkspace | undefined;
  persistVevaviWorkspace(vevaviId: string): void;
  /** Call it only after the commit: pages must never see what is rolled back. */
  publishVevaviDocumentDelta(delta: VevaviDocumentDelta): void;

  /** Frames grow around all members, or those that are named. */
  resizeGroupsToMembers(vevaviId: string, groupIds: readonly string[], nodeIds?: readonly string[]): string[];
  measuredVevaviNodeSizes(vevaviId: string, nodes: readonly VevaviNodeContent[]): VevaviNodeSizes;
  clearMeasuredNodeGeometry(vevaviId: string, nodeIds: readonly string[]): void;
  nextVevaviNodePosition(vevaviId: string, sourceNodeIds?: readonly string[], card?: NewCard): Point;
  /** Places for several nodes of these sizes that follow from nothing. */
  nextVevaviNodePositions(vevaviId: string, sizes: readonly Size[], arrival?: ArrivalInParts): Point[];
  /** Finds places for cards that the user puts there, given as they can lie around the hand, the usual way first. */
  vevaviPlacesAtHand(vevaviId: string, arrangements: readonly Arrangement[], put?: PutByHand): Point[];
  /** Finds places for cards that the user brings without pointing anywhere. */
  nextVevaviPlacesTogether(
    vevaviId: string,
    arrangements: readonly Arrangement[],
    sourceNodeIds?: readonly string[],
    isForMessage?: boolean,
  ): Point[];
  /** The part that the user sees, if a page has told of it. */
  seenVevaviPart(vevaviId: string): Rectangle | undefined;
  vevaviPlaceOfCopies(vevaviId: string, copies: PastedCards): PlaceOfCopies;

  nextPlaceForTool(vevaviId: string, sourceNodeId: string, size: Size): Point;
  /** Finds places for results of one work, which lie side by side. The first of them may have a card already. */
  nextResultPositions(vevaviId: string, sizes: readonly Size[], origin: ResultOrigin): Point[];

  commitVevaviFileJournal(journal: VevaviFileJournal): void;
  rollbackVevaviFileJournal(journal: VevaviFileJournal): void;

  /** A copy of the text that the card's file had at the revision. Nobody changes it; nothing when it is lost. */
  findNodeText(vevaviId: string, nodeId: string, revisionId: string): string | undefined;
  /** Makes such a copy anew that was deleted, if the card as it was at the revision still says all that it held. */
  rebuildNodeText(vevaviId: string, nodeId: string, revisionId: string, data: VevaviNodeData): void;
  /**
   * Call it before a file gives way to another content: whatever it holds stays available as a revision of the card.
   */
  keepNodeContent(vevaviId: string, nodeId: string, file: string): void;

  /** Makes another content of a card its current one. Fails when that is lost. */
  showNodeRevision(sessionOrVevaviId: string, nodeId: string, revisionId: string, title: string): void;

  reconcileRestoredVevaviOperations(vevaviId: string): void;
  updateAgentToolCallVevaviNode(stepId: string): void;

  recordArtifactVersion(input: ArtifactVersionRecording): ArtifactItem;
  /** Files that artifacts are read from lie elsewhere now, as in the trash. */
  followArtifactFiles(moves: readonly { source: string; target: string }[]): void;
  createProjectFileArtifactCandidate(sessionId: string, input: ProjectFileCandidateInput): ArtifactItem;
  projectFileForVersion(sessionId: string, versionId: string): ProjectFileLocation | undefined;
  getProjectWorkspace(sessionId: string): ProjectWorkspace;

  addSystemEvent(sessionId: string, content: string): void;
  copy: WorkspaceCopy;
}
