import type { ProjectDeliveryRole } from './project-file-delivery.js';

/** A file of the project folder that holds a version. The user may have changed or removed it since. */
export interface DeliveredProjectFile {
  versionId: string;
  folderId: string;
  /** Inside the project root. */
  relativePath: string;
  totalBytes: number;
  projectRoot: string;
}

/** Each version has one place in the folder of a project. */
export interface ProjectDeliveryKey {
  versionId: string;
  projectId: string;
  folderId: string;
}

/** What a delivery is of. It never changes. */
export interface ProjectDeliveryIdentity {
  role: ProjectDeliveryRole;
  contentHash: string;
  totalBytes: number;
}

/** A delivery as the start finds it. */
export interface StoredProjectDelivery
  extends ProjectDeliveryKey,
    Pick<ProjectDeliveryIdentity, 'role' | 'totalBytes'> {
  projectRoot: string;
  /** Absent while it is pending or after it has failed. */
  relativePath?: string;
  /** A conversation of the project that may read the version. */
  sessionId: string;
}

export interface CardWithoutFile {
  sessionId: string;
  projectId: string;
  kind: string;
  dataJson: string;
}

export interface UndeliveredMaterial extends ProjectDeliveryKey {
  projectRoot: string;
  /** Absent while the project has no canvas. */
  sessionId?: string;
  /** Absent for what was never read. */
  contentHash?: string;
  totalBytes: number;
  places: readonly string[];
}

/** Joins the transaction of the caller. */
export interface ProjectArtifactDeliveryRepository {
  /** Finds those of the versions that were delivered into the folder of the session's project. */
  listCompletedProjectFiles(sessionId: string, versionIds: readonly string[]): DeliveredProjectFile[];
  /** Finds those of the versions that a card of the session's project holds in its own file. */
  listCardFiles(sessionId: string, versionIds: readonly string[]): DeliveredProjectFile[];
  getDeliveryIdentity(key: ProjectDeliveryKey): ProjectDeliveryIdentity | undefined;
  /** Leaves a delivery alone that is completed. */
  upsertPendingDelivery(key: ProjectDeliveryKey, identity: ProjectDeliveryIdentity): void;
  markDeliveryCompleted(key: ProjectDeliveryKey, relativePath: string): void;
  markDeliveryFailed(key: ProjectDeliveryKey, error: string): void;
  /** Lists deliveries, but not those whose file was there until somebody has deleted or changed it. */
  listDeliveries(): StoredProjectDelivery[];
  /** The paths under which the version is known, whoever may read them. */
  listPathsOf(versionId: string): string[];
  /** The cards without a file of their own, in projects that have a folder. */
  listCardsWithoutFile(): CardWithoutFile[];
  /**
   * The materials that would not come back with the folder of their project, and the places where they lie. Those of all
   * projects unless one is named.
   */
  listUndeliveredMaterials(projectId?: string): UndeliveredMaterial[];
}
