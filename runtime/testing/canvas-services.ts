import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { ArtifactItem } from '../../shared/contracts/assets.js';
import type { VevaviDocumentDelta } from '../../shared/contracts/vevavi-document.js';
import { type ConversationCopy, persistedConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import { persistedWorkspaceCopy, type WorkspaceCopy } from '../../shared/copy/persisted-workspace-copy.js';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { SQLiteDomainEventOutboxRepository } from '../infrastructure/sqlite/sqlite-domain-event-outbox-repository.js';
import { SQLiteFilesystemCheckpoint } from '../infrastructure/sqlite/sqlite-filesystem-checkpoint.js';
import { SQLiteUnitOfWork } from '../infrastructure/sqlite/sqlite-unit-of-work.js';
import { systemClock } from '../kernel/clock.js';
import { TransactionalDomainEventService } from '../kernel/transactional-domain-event-service.js';
import { ArtifactAssetIngestService } from '../modules/assets/artifact-asset-ingest-service.js';
import type { ProjectFileCandidateInput } from '../modules/assets/artifact-version.js';
import { ArtifactVersionRecordingService } from '../modules/assets/artifact-version-recording-service.js';
import { SQLiteWorkspaceCatalogRepository } from '../modules/workspace/sqlite-workspace-catalog-repository.js';
import { inspectRuntimeAssetFile } from '../project-folder/asset-file-guards.js';
import { resolveProjectPath } from '../project-folder/project-paths.js';
import { wireAssetFoundations } from '../store/asset-foundation-wiring.js';
import { wireConversation } from '../store/conversation-wiring.js';
import type { StoreContext } from '../store/store-context.js';
import type { StoreServices } from '../store/store-services.js';
import { wireVevaviDocuments } from '../store/vevavi-document-wiring.js';
import { wireVevaviFiles } from '../store/vevavi-file-wiring.js';
import { wireWorkspace } from '../store/workspace-wiring.js';

/**
 * The services of a canvas and its folder as the store builds them, on any database: as after a start of the runtime.
 * What later rooms add is reduced to what the folder of a canvas needs of it.
 */
export function startCanvasServices(database: SQLiteConnection, folder: string) {
  const unitOfWork = new SQLiteUnitOfWork(database);
  const now = () => new Date().toISOString();
  const deltas: VevaviDocumentDelta[] = [];
  const requestedPackages: string[] = [];
  const services: StoreServices = {
    unitOfWork,
    domainEvents: new TransactionalDomainEventService({
      unitOfWork,
      outbox: new SQLiteDomainEventOutboxRepository(database),
    }),
    filesystemCheckpoint: new SQLiteFilesystemCheckpoint(database),
    workspaceCatalog: new SQLiteWorkspaceCatalogRepository(database),
    workspaceCopy: (...text: Parameters<WorkspaceCopy>) => persistedWorkspaceCopy('en-US', ...text),
    conversationCopy: (...text: Parameters<ConversationCopy>) => persistedConversationCopy('en-US', ...text),
    projectPackageSchedule: {
      request: (projectId: string) => void requestedPackages.push(projectId),
      flush: () => {},
    },
    projectArtifactDeliveryService: {
      projectFilesForVersions: () => new Map(),
      projectFileForVersion: () => undefined,
      createProjectFileArtifactCandidate: (sessionId: string, file: ProjectFileCandidateInput) =>
        projectFileCandidate(services, sessionId, file),
    },
  } satisfies { [Name in keyof StoreServices]?: Partial<StoreServices[Name]> } as unknown as StoreServices;
  const context: StoreContext = {
    database,
    services,
    clock: systemClock,
    now,
    createId: randomUUID,
    options: {
      managedImportsRoot: join(folder, 'imports'),
      managedProjectsRoot: join(folder, 'Projects'),
      onVevaviDocumentDelta: (delta) => void deltas.push(delta),
    },
  };
  Object.assign(services, wireAssetFoundations(context, services));
  Object.assign(services, wireConversation(context, services));
  Object.assign(services, wireWorkspace(context, services));
  const assetIngest = new ArtifactAssetIngestService(services.assetFabric);
  Object.assign(services, {
    artifactAssetIngest: assetIngest,
    artifactVersionRecording: new ArtifactVersionRecordingService({
      versionWrites: services.artifactVersionWrites,
      artifactVerifications: new Map(),
      assetIngest,
      assetFabric: services.assetFabric,
      now,
    }),
  });
  Object.assign(services, wireVevaviDocuments(context, services));
  Object.assign(services, wireVevaviFiles(context, services));
  return { services, deltas, requestedPackages };
}

function projectFileCandidate(
  { projectWorkspaceQueries }: StoreServices,
  sessionId: string,
  { projectRelativePath, name = '', kind = 'file' }: ProjectFileCandidateInput,
): ArtifactItem {
  const { folder } = projectWorkspaceQueries.get(sessionId);
  const localPath = resolveProjectPath(folder!.path, projectRelativePath);
  return { id: randomUUID(), name, kind, localPath, ...inspectRuntimeAssetFile(localPath) };
}
