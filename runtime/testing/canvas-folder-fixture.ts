import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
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
import { inspectRuntimeAssetFile, vevaviFileKind } from '../project-folder/asset-file-guards.js';
import { vevaviManifestFileName } from '../project-folder/portable-manifests.js';
import { resolveProjectPath } from '../project-folder/project-paths.js';
import { wireAssetFoundations } from '../store/asset-foundation-wiring.js';
import { wireConversation } from '../store/conversation-wiring.js';
import type { StoreContext } from '../store/store-context.js';
import type { StoreServices } from '../store/store-services.js';
import { wireVevaviDocuments } from '../store/vevavi-document-wiring.js';
import { wireVevaviFiles } from '../store/vevavi-file-wiring.js';
import { wireWorkspace } from '../store/workspace-wiring.js';
import { createWorkspaceDatabase } from './workspace-database.js';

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
    ...{ database, services, clock: systemClock, now, createId: randomUUID },
    options: {
      managedImportsRoot: join(folder, 'imports'),
      managedProjectsRoot: join(folder, 'Projects'),
      onVevaviDocumentDelta: (delta) => void deltas.push(delta),
    },
  };
  Object.assign(services, wireAssetFoundations(context));
  Object.assign(services, wireConversation(context));
  Object.assign(services, wireWorkspace(context));
  const assetIngest = new ArtifactAssetIngestService(services.assetFabric);
  Object.assign(services, {
    artifactAssetIngest: assetIngest,
    artifactVersionRecording: new ArtifactVersionRecordingService({
      ...{ versionWrites: services.artifactVersionWrites, artifactVerifications: new Map() },
      ...{ assetIngest, assetFabric: services.assetFabric, now },
    }),
  });
  Object.assign(services, wireVevaviDocuments(context));
  Object.assign(services, wireVevaviFiles(context));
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

/** For tests: a project with a folder and one canvas, over real rows and files. */
export function openCanvasFolder() {
  const { connection: database, folder, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  const started = startCanvasServices(database, folder);
  const { services } = started;
  const { vevaviId, sessionId } = services.workspaceCreation.createManagedProject('Project');
  const workspace = services.vevaviWorkspacePersistence.get(vevaviId)!;
  const { vevaviRoot, projectRoot } = workspace;
  const pathOf = (name: string) => join(vevaviRoot, name);
  const assetElsewhere = (name: string, content: string) => {
    const localPath = join(folder, 'elsewhere', name);
    mkdirSync(join(folder, 'elsewhere'), { recursive: true });
    writeFileSync(localPath, content);
    return { id: randomUUID(), name, kind: vevaviFileKind(name), localPath, ...inspectRuntimeAssetFile(localPath) };
  };

  return {
    ...started,
    ...{ database, folder, vevaviId, sessionId, workspace, vevaviRoot, projectRoot, pathOf },
    /** The canvas as its pages get it, after what was changed in its folder has been taken over. */
    read: () => services.vevaviStateReads.getVevavi(vevaviId),
    node: (nodeId: string) => services.vevaviDocuments.findNodeRecord(vevaviId, nodeId)!,
    addText: (title: string, description: string) =>
      services.vevaviNodeCreations.addNode({
        sessionOrVevaviId: vevaviId,
        kind: 'instruction',
        data: { title, description },
      }),
    fillText: (nodeId: string, text: string) =>
      services.vevaviNodeContentMutations.fillText(vevaviId, { nodeId, text }),
    /** Gives the card back what it held at the revision of this number. */
    setCurrent: (nodeId: string, number: number) => {
      const revisions = services.vevaviDocuments.listNodeRevisions([nodeId]).get(nodeId)!;
      const revisionId = revisions.find((revision) => revision.number === number)!.id;
      return services.vevaviNodeCurrentRevisions.setCurrent({ sessionId, nodeId, revisionId });
    },
    /** A new card for a file that lies elsewhere. */
    importFile: (name: string, content: string) =>
      services.vevaviNodeCreations.addImportedAssets({ sessionId, assets: [assetElsewhere(name, content)] })!,
    /** Gives the card another file, as a delivery does after its own rows. */
    bind: (nodeId: string, name: string, content: string) => {
      const asset = assetElsewhere(name, content);
      const metadata = { provider: 'test' };
      const item = services.artifactVersionRecording.record({ sessionId, vevaviNodeId: nodeId, item: asset, metadata });
      return services.vevaviFileBindings.bind({ sessionId, nodeId, item, origin: 'agent' });
    },
    /** What users see in the folder of the canvas, by name. */
    files: () => filesIn(vevaviRoot),
    undoReasons: () => services.vevaviDocuments.readHistory(vevaviId).entries.map(({ reason }) => reason),
  };
}

export function filesIn(folder: string): Record<string, string> {
  return Object.fromEntries(
    readdirSync(folder)
      .filter((name) => name !== vevaviManifestFileName)
      .map((name) => [name, readFileSync(join(folder, name), 'utf8')]),
  );
}
