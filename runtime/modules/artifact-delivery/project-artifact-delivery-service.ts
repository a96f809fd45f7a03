import { randomUUID } from 'node:crypto';
import { posix } from 'node:path';
import type { ArtifactItem, ProjectFileLocation } from '../../../shared/contracts/assets.js';
import { type AssetLabel, inspectRuntimeAssetFile, vevaviFileKind } from '../../project-folder/asset-file-guards.js';
import { canonicalProjectRoot } from '../../project-folder/project-paths.js';
import type { ProjectFileCandidateInput } from '../assets/artifact-version.js';
import type { ProjectWorkspace } from '../workspace/project-workspace.js';
import type {
  DeliveredProjectFile,
  ProjectArtifactDeliveryRepository,
} from './project-artifact-delivery-repository.js';
import { findProjectFile, normalizeProjectFilePath } from './project-file.js';

export interface ProjectArtifactDeliveryDependencies {
  repository: ProjectArtifactDeliveryRepository;
  projectWorkspaces: { get(sessionId: string): ProjectWorkspace };
  assetLabel: AssetLabel;
}

/** Keeps files of the project folder and versions of artifacts together. */
export class ProjectArtifactDeliveryService {
  readonly #deps: ProjectArtifactDeliveryDependencies;

  constructor(deps: ProjectArtifactDeliveryDependencies) {
    this.#deps = deps;
  }

  /** A file of the project folder as an item that can be recorded as a version. Records nothing itself. */
  createProjectFileArtifactCandidate(
    sessionId: string,
    { cwdId, projectRelativePath, name, kind }: ProjectFileCandidateInput,
  ): ArtifactItem {
    const { folder } = this.#deps.projectWorkspaces.get(sessionId);
    if (folder?.id !== cwdId) throw new Error('Project file cwdId does not belong to the current Project');
    const path = normalizeProjectFilePath(projectRelativePath);
    const { canonicalPath: localPath } = findProjectFile(canonicalProjectRoot(folder.path), path);
    return {
      id: randomUUID(),
      name: this.#deps.assetLabel(name?.trim() || posix.basename(path)),
      kind: kind ?? vevaviFileKind(localPath),
      localPath,
      ...inspectRuntimeAssetFile(localPath),
    };
  }

  /** Where the versions lie in the folder of the session's project. Those that do not are left out. */
  projectFilesForVersions(sessionId: string, versionIds: readonly string[]): Map<string, ProjectFileLocation> {
    const files = this.#deps.repository.listCompletedProjectFiles(sessionId, versionIds);
    // A project has one folder.
    const root = files[0] && availableRoot(files[0].projectRoot);
    return new Map(root === undefined ? [] : files.flatMap((file) => locate(root, file)));
  }

  projectFileForVersion(sessionId: string, versionId: string): ProjectFileLocation | undefined {
    return this.projectFilesForVersions(sessionId, [versionId]).get(versionId);
  }
}

/** Nothing while the drive is not connected. */
function availableRoot(projectRoot: string): string | undefined {
  try {
    return canonicalProjectRoot(projectRoot);
  } catch {
    return undefined;
  }
}

/** Goes by the size alone: hashing every file whenever a canvas is read would take too long. */
function locate(
  canonicalRoot: string,
  { versionId, folderId, relativePath, totalBytes }: DeliveredProjectFile,
): [string, ProjectFileLocation][] {
  try {
    const projectRelativePath = normalizeProjectFilePath(relativePath);
    const { size } = findProjectFile(canonicalRoot, projectRelativePath);
    return size === totalBytes ? [[versionId, { cwdId: folderId, projectRelativePath }]] : [];
  } catch {
    // The folder belongs to the user, who may have moved, replaced or deleted the file.
    return [];
  }
}
