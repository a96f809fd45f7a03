import type { Stats } from 'node:fs';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { listsByKey } from '../../../shared/values/lists-by-key.js';
import type { CheckpointRow } from '../../project-folder/project-state-reader.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import type { LibraryArranging } from '../assets/arrange-library.js';
import type { ArtifactAssetIngestService } from '../assets/artifact-asset-ingest-service.js';
import type { ArtifactVersionRecordingService } from '../assets/artifact-version-recording-service.js';
import type { SessionCreationService } from '../conversation/session-creation-service.js';
import type { NodeRevisionRepository } from '../vevavi/ports/node-revision-repository.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import type { PortableIdentities } from './portable-identities.js';
import type { PortableProject } from './portable-project.js';
import type { CardPlace } from './remove-left-files.js';

export type PortableIdentityKind =
  'project' | 'vevavi' | 'node' | 'revision' | 'session' | 'message' | 'run' | 'artifact';

export const restoredTables = [
  'projects',
  'canvases',
  'sessions',
  'session_transcripts',
  'messages',
  'vevavi_views',
  'vevavi_nodes',
  'node_revisions',
  'vevavi_edges',
  'agent_runs',
  'artifact_versions',
  'artifact_lineage',
  'project_artifact_deliveries',
  'memories',
] as const;

export type RestoredTable = (typeof restoredTables)[number];

/** A new row, by column name. Columns that are left out take their defaults. */
export type RestoredRow = Readonly<Record<string, string | number | null>>;

/** Every call joins the caller's transaction. */
export interface PortableProjectRestoreRepository {
  /**
   * Which of the ids something in the workspace has, or had: what was done in a conversation outlives it, and events of a
   * canvas are counted on. Those that the named project has are free for a newer state of it.
   */
  listTakenIds(
    kind: PortableIdentityKind,
    ids: readonly string[],
    options?: { replacedProjectId?: string },
  ): ReadonlySet<string>;
  /** The conversations of the project in which an agent works, or waits for the user. */
  listBusySessions(projectId: string): string[];
  /** Where the files of its cards lie. */
  listCardPlaces(projectId: string): CardPlace[];
  /** The files that the catalog has of the project. */
  listKnownFiles(projectId: string): KnownFiles;
  /**
   * Called before a newer state of the project is written: what that has no more goes. Gives the repository that writes
   * the rest over what is there. All that the package does not bring stays: rows of other tables, and values that belong
   * to this machine.
   */
  forgetRecords(projectId: string, brought: PortableIdentities): PortableProjectRestoreRepository;
  /**
   * Called around the writing of all rows of one project. Its canvases mark its package as outdated, and to mark it again
   * with each card, revision and material would take a sixth of the time.
   */
  markOnce<T>(write: () => T): T;
  insert(table: RestoredTable, row: RestoredRow): void;
  /** The library of the project no longer lists these versions. */
  takeFromLibrary(projectId: string, versionIds: readonly string[]): void;
  /** Conversations are inserted before those that they came from. */
  updateSessionAncestry(sessionId: string, sources: { forkedFrom: string | null; openedFrom: string | null }): void;
  /** Conversations that come back under other ids keep what was paid for in them. */
  bringOrdersAlong(sessionIds: ReadonlyMap<unknown, string>): void;
  /** What a card shows, once its artifacts are there. */
  updateNodeProjection(nodeId: string, change: { kind: string; dataJson: string; fileMtimeMs?: number }): void;
  /** The revision that a file holds, once the file is listed as an artifact. */
  completeNodeRevisionImport(
    revisionId: string,
    content: { contentHash: string | null; byteSize: number | null; artifactItemId: string },
  ): void;
  firstProjectFolderId(projectId: string): string | undefined;
}

/** Files of a project that the catalog had before, so that work under way finds them under the same ids. */
export interface KnownFiles {
  /** The versions of delivered files with their places in the project, by digest: several may have the same content. */
  delivered: ReadonlyMap<string, readonly { versionId: string; path: string }[]>;
  /** What the catalog knows of the artifacts, by their ids. */
  artifacts: ReadonlyMap<string, Pick<ArtifactItem, 'assetRef' | 'localPath' | 'size' | 'contentHash'>>;
}

/** The services through which restored content becomes known to the rest of the workspace. */
export interface PortableRestoreServices {
  repository: PortableProjectRestoreRepository;
  assetFabric: Pick<
    AssetFabricGateway,
    | 'writeTogether'
    | 'ensureSessionProject'
    | 'ensurePersonalCatalog'
    | 'findOwnedFileVersionByDigest'
    | 'ingestAsset'
    | 'recordAvailableFileReplica'
    | 'requireMaterialLibraryVersionForProjection'
    | 'addSessionReference'
    | 'listAvailableReplicas'
    | 'markReplicaOffline'
  > &
    LibraryArranging;
  assetIngest: Pick<ArtifactAssetIngestService, 'ingestArtifactVersion'>;
  versions: Pick<ArtifactVersionRecordingService, 'record'>;
  projectFiles: Pick<VevaviHost, 'createProjectFileArtifactCandidate'>;
  nodeRevisions: Pick<NodeRevisionRepository, 'record'>;
  sessions: Pick<SessionCreationService, 'createRecords'>;
  createId: () => string;
}

/** One restore, as its steps see it. */
export interface PortableRestore {
  services: PortableRestoreServices;
  project: PortableProject;
  ids: PortableIdentities;
  knownFiles: KnownFiles;
  portableSessionsByVevavi: ReadonlyMap<unknown, CheckpointRow[]>;
  /** Puts the new ids into a stored value. */
  remapPortableValue: <Value>(value: Value) => Value;
  projectId: string;
  folderId: string;
  /** What stands at a path: each file is looked at once. */
  statusOf(path: string): Stats | undefined;
  /** Stands where the package has no time. */
  timestamp: string;
  text: {
    restoredConversation: string;
    importedAgentRun: string;
    interruptedAgentRun: string;
    untitledVevavi: string;
  };
}

/** A folder may claim to have very many canvases, so none of them looks through all rows. */
export function rowsByVevavi(rows: readonly CheckpointRow[]): ReadonlyMap<unknown, CheckpointRow[]> {
  return listsByKey(rows.map((row) => [row.vevavi_id, row]));
}
