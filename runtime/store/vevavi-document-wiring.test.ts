import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { VevaviDocumentDelta } from '../../shared/contracts/vevavi-document.js';
import type { AppLocale } from '../../shared/copy/locale.js';
import { type ConversationCopy, persistedConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import { persistedWorkspaceCopy, type WorkspaceCopy } from '../../shared/copy/persisted-workspace-copy.js';
import { SQLiteDomainEventOutboxRepository } from '../infrastructure/sqlite/sqlite-domain-event-outbox-repository.js';
import { SQLiteFilesystemCheckpoint } from '../infrastructure/sqlite/sqlite-filesystem-checkpoint.js';
import { SQLiteUnitOfWork } from '../infrastructure/sqlite/sqlite-unit-of-work.js';
import { TransactionalDomainEventService } from '../kernel/transactional-domain-event-service.js';
import { addSession } from '../modules/asset-fabric/asset-fabric-fixture.js';
import { ArtifactAssetIngestService } from '../modules/assets/artifact-asset-ingest-service.js';
import { ArtifactVersionRecordingService } from '../modules/assets/artifact-version-recording-service.js';
import { SQLiteWorkspaceCatalogRepository } from '../modules/workspace/sqlite-workspace-catalog-repository.js';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { wireAssetFoundations } from './asset-foundation-wiring.js';
import { wireConversation } from './conversation-wiring.js';
import type { StoreContext } from './store-context.js';
import type { StoreServices } from './store-services.js';
import { wireVevaviDocuments } from './vevavi-document-wiring.js';

const sessionId = 'project/1';
const vevaviId = 'project/canvas';

/** The canvas services among real neighbours, as far as those are wired before them; the project has no folder. */
function openStore() {
  const { connection: database, folder, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  addSession(database, sessionId);
  const deltas: VevaviDocumentDelta[] = [];
  const clock = { now: () => new Date() };
  const now = () => clock.now().toISOString();
  const unitOfWork = new SQLiteUnitOfWork(database);
  const outbox = new SQLiteDomainEventOutboxRepository(database);
  let locale: AppLocale = 'en-US';
  const scan = vi.fn(() => false);
  const services = {
    unitOfWork,
    domainEvents: new TransactionalDomainEventService({ unitOfWork, outbox }),
    filesystemCheckpoint: new SQLiteFilesystemCheckpoint(database),
    workspaceCatalog: new SQLiteWorkspaceCatalogRepository(database),
    workspaceCopy: (...copy: Parameters<WorkspaceCopy>) => persistedWorkspaceCopy(locale, ...copy),
    conversationCopy: (...copy: Parameters<ConversationCopy>) => persistedConversationCopy(locale, ...copy),
    // Wired later; these are the operations that the canvas asks for without a project folder.
    vevaviFileScan: { scan },
    vevaviFileJournal: { commit: () => {}, rollback: () => {} },
    vevaviFileBindings: { bind: () => undefined, bindText: () => undefined },
    vevaviWorkspacePersistence: { get: () => undefined, requestPersist: () => {} },
    vevaviOperations: { reconcile: () => {} },
    projectArtifactDeliveryService: { projectFilesForVersions: () => new Map() },
  } satisfies { [Name in keyof StoreServices]?: Partial<StoreServices[Name]> } as unknown as StoreServices;
  const context: StoreContext = {
    database,
    clock,
    now,
    createId: randomUUID,
    services,
    options: {
      managedImportsRoot: join(folder, 'imports'),
      onVevaviDocumentDelta: (delta) => void deltas.push(delta),
    },
  };
  Object.assign(services, wireAssetFoundations(context, services));
  const assetIngest = new ArtifactAssetIngestService(services.assetFabric);
  Object.assign(services, wireConversation(context, services), {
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
  return {
    services,
    database,
    folder,
    deltas,
    scan,
    speak: (next: AppLocale) => {
      locale = next;
    },
  };
}

it('lets the services of a canvas work on one document', () => {
  const { services, deltas, speak } = openStore();
  const { vevaviNodeCreations, vevaviNodeContentMutations, vevaviRelations, vevaviGrouping } = services;
  const data = { title: 'Plan', description: 'One' };
  const source = vevaviNodeCreations.addNode({ sessionOrVevaviId: sessionId, kind: 'instruction', data });
  const draft = vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, sourceNodeIds: [source] });
  vevaviNodeContentMutations.fillText(sessionId, { nodeId: draft, text: 'Two' });
  vevaviRelations.disconnect(sessionId, [{ source, target: draft }]);
  speak('zh-CN');
  const { groupId } = vevaviGrouping.createGroup(sessionId, { title: 'Group', nodeIds: [source, draft] });
  services.vevaviGeometryMeasurements.report(sessionId, []);
  services.vevaviNodeGeometryMutations.move({
    sessionOrVevaviId: sessionId,
    positions: [{ nodeId: groupId, x: 5_000, y: 0 }],
  });
  services.vevaviNodeTrash.remove(sessionId, [groupId]);
  services.vevaviRevisions.restoreLatest(sessionId, 'undo');

  const { nodes, documentRevision, vevaviHistory } = services.vevaviStateReads.getVevavi(vevaviId);
  expect(nodes.map((node) => [node.id, node.data.description, node.groupId])).toEqual([
    [source, 'One', groupId],
    [draft, 'Two', groupId],
  ]);
  expect(deltas.map(({ toRevision }) => toRevision)).toEqual(deltas.map((_, index) => index + 1));
  expect(documentRevision).toBe(deltas.length);
  expect(vevaviHistory.entries.map(({ reason }) => reason)).toContain('Created a instruction Node');
  expect(vevaviHistory.lastChange).toBe(persistedWorkspaceCopy('zh-CN', 'vevavi.reason.moveNodes'));
});

it('lists imported files as assets, on the canvas and in the library', async () => {
  const { services, database, folder } = openStore();
  const localPath = join(folder, 'sky.png');
  writeFileSync(localPath, 'picture');
  const asset = { id: 'sky', name: 'sky.png', kind: 'image' as const, localPath, size: 7, width: 0, height: 0 };
  const nodeId = services.vevaviNodeCreations.addImportedAssets({ sessionId, assets: [asset] })!;
  const [item] = services.vevaviDocuments.findNodeRecord(vevaviId, nodeId)!.data.items!;
  expect(item).toMatchObject({ id: 'sky', version: 1, assetRef: { shape: 'file' } });
  expect(item).not.toHaveProperty('width');
  expect(database.prepare('SELECT role, kind FROM messages').all()).toEqual([{ role: 'system', kind: 'event' }]);

  const again = [{ ...asset, id: 'again' }];
  const [listed] = await services.vevaviNodeCreations.addImportedAssetsToLibrary(sessionId, again);
  expect(listed).toMatchObject({ shape: 'file' });
});
