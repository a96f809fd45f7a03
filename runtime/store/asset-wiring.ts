import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import type { ArtifactItem } from '../../shared/contracts/assets.js';
import { ArtifactAssetIngestService } from '../modules/assets/artifact-asset-ingest-service.js';
import { ArtifactLibraryQueryService } from '../modules/assets/artifact-library-query-service.js';
import type { ProjectFileCandidateInput } from '../modules/assets/artifact-version.js';
import { ArtifactVersionRecordingService } from '../modules/assets/artifact-version-recording-service.js';
import { RuntimeAssetAccessService } from '../modules/assets/runtime-asset-access-service.js';
import { SQLiteArtifactLibraryReadRepository } from '../modules/assets/sqlite-artifact-library-read-repository.js';
import { SQLiteRuntimeAssetAccessRepository } from '../modules/assets/sqlite-runtime-asset-access-repository.js';
import { inspectRuntimeAssetFile, vevaviFileKind } from '../project-folder/asset-file-guards.js';
import { resolveProjectPath } from '../project-folder/project-paths.js';
import type {
  ArtifactVersionRestoreService,
  MaterialLibraryService,
  PiArtifactCollectionDeliveryService,
  ProjectArtifactDeliveryService,
} from './services-to-come.js';
import { type StoreContext, standIn } from './store-context.js';
import type { Services } from './store-services.js';

export interface AssetServices {
  artifactLibraryQueries: ArtifactLibraryQueryService;
  runtimeAssetAccess: RuntimeAssetAccessService;
  artifactAssetIngest: ArtifactAssetIngestService;
  artifactVersionRecording: ArtifactVersionRecordingService;
  projectArtifactDeliveryService: ProjectArtifactDeliveryService;
  materialLibrary: MaterialLibraryService;
  artifactVersionRestore: ArtifactVersionRestoreService;
  piArtifactCollectionDelivery: PiArtifactCollectionDeliveryService;
}

export function wireAssets({ database, now, services }: StoreContext): AssetServices {
  const { assetFabric, artifactVerifications, artifactVersionWrites: versionWrites, assetLabel } = services;
  const assetIngest = new ArtifactAssetIngestService(assetFabric);
  return {
    artifactLibraryQueries: new ArtifactLibraryQueryService(new SQLiteArtifactLibraryReadRepository(database)),
    runtimeAssetAccess: new RuntimeAssetAccessService({
      repository: new SQLiteRuntimeAssetAccessRepository(database),
      assetFabric,
      resolveVevaviId: (id) => services.vevaviDocumentIdentity.resolveVevaviId(id),
      assetLabel,
    }),
    artifactAssetIngest: assetIngest,
    artifactVersionRecording: new ArtifactVersionRecordingService({
      ...{ versionWrites, artifactVerifications, assetIngest, assetFabric, now },
    }),
    // Nothing is delivered into the folders of projects yet, so nothing lies there or waits for it.
    projectArtifactDeliveryService: standIn<ProjectArtifactDeliveryService>('ProjectArtifactDeliveryService', {
      createProjectFileArtifactCandidate: (sessionId, file) => projectFileCandidate(services, sessionId, file),
      projectFilesForVersions: () => new Map(),
      projectFileForVersion: () => undefined,
      reconcilePendingProjectArtifactDeliveries: () => {},
      reconcileVevaviProjectFiles: () => {},
    }),
    materialLibrary: standIn<MaterialLibraryService>('MaterialLibraryService'),
    artifactVersionRestore: standIn<ArtifactVersionRestoreService>('ArtifactVersionRestoreService'),
    piArtifactCollectionDelivery: standIn<PiArtifactCollectionDeliveryService>('PiArtifactCollectionDeliveryService'),
  };
}

/** Without it, nobody could take over what the user changes in the folder of a canvas. */
function projectFileCandidate(
  { projectWorkspaceQueries, assetLabel }: Services<'projectWorkspaceQueries' | 'assetLabel'>,
  sessionId: string,
  { cwdId, projectRelativePath, name, kind }: ProjectFileCandidateInput,
): ArtifactItem {
  const { folder } = projectWorkspaceQueries.get(sessionId);
  if (folder?.id !== cwdId) throw new Error('Project file cwdId does not belong to the current Project');
  const localPath = resolveProjectPath(folder.path, projectRelativePath);
  return {
    id: randomUUID(),
    name: assetLabel(name?.trim() || basename(projectRelativePath)),
    kind: kind ?? vevaviFileKind(localPath),
    localPath,
    ...inspectRuntimeAssetFile(localPath),
  };
}
