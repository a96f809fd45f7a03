/** A file that was delivered into a project folder. The user may have changed or removed it since. */
export interface DeliveredProjectFile {
  versionId: string;
  folderId: string;
  /** Inside the project root. */
  relativePath: string;
  totalBytes: number;
  projectRoot: string;
}

export interface ProjectArtifactDeliveryRepository {
  /** Of these versions, those that were delivered into the folder of the session's project. */
  listCompletedProjectFiles(sessionId: string, versionIds: readonly string[]): DeliveredProjectFile[];
}
