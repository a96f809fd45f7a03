import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { VevaviDocumentDelta } from '../../shared/contracts/vevavi-document.js';
import { type ConversationCopy, persistedConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import { persistedWorkspaceCopy, type WorkspaceCopy } from '../../shared/copy/persisted-workspace-copy.js';
import { SQLiteDomainEventOutboxRepository } from '../infrastructure/sqlite/sqlite-domain-event-outbox-repository.js';
import { SQLiteFilesystemCheckpoint } from '../infrastructure/sqlite/sqlite-filesystem-checkpoint.js';
import { SQLiteUnitOfWork } from '../infrastructure/sqlite/sqlite-unit-of-work.js';
import { systemClock } from '../kernel/clock.js';
import { TransactionalDomainEventService } from '../kernel/transactional-domain-event-service.js';
import { SQLiteWorkspaceCatalogRepository } from '../modules/workspace/sqlite-workspace-catalog-repository.js';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { wireAgentExecution } from './agent-execution-wiring.js';
import { wireAssetFoundations } from './asset-foundation-wiring.js';
import { wireConversation } from './conversation-wiring.js';
import { wireProjectPackages } from './project-package-wiring.js';
import { wireReadModels } from './read-model-wiring.js';
import type { StoreContext } from './store-context.js';
import type { StoreServices } from './store-services.js';
import { wireVevaviDocuments } from './vevavi-document-wiring.js';
import { wireVevaviFiles } from './vevavi-file-wiring.js';
import { wireWorkspace } from './workspace-wiring.js';

/** For tests: the services of a new workspace, wired to one another as the store does it. They go with the test. */
export function openWiredServices() {
  const { connection: database, folder, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  const deltas: VevaviDocumentDelta[] = [];
  const unitOfWork = new SQLiteUnitOfWork(database);
  const outbox = new SQLiteDomainEventOutboxRepository(database);
  const services = {
    unitOfWork,
    domainEvents: new TransactionalDomainEventService({ unitOfWork, outbox }),
    filesystemCheckpoint: new SQLiteFilesystemCheckpoint(database),
    workspaceCatalog: new SQLiteWorkspaceCatalogRepository(database),
    workspaceCopy: (...copy: Parameters<WorkspaceCopy>) => persistedWorkspaceCopy('en-US', ...copy),
    conversationCopy: (...copy: Parameters<ConversationCopy>) => persistedConversationCopy('en-US', ...copy),
    // Of modules that are still to come: these projects hold no delivered files.
    projectArtifactDeliveryService: { projectFilesForVersions: () => new Map() },
  } satisfies { [Name in keyof StoreServices]?: Partial<StoreServices[Name]> } as unknown as StoreServices;
  const context: StoreContext = {
    ...{ database, services, clock: systemClock, createId: randomUUID, now: () => new Date().toISOString() },
    options: {
      agentDataRoot: join(folder, 'agent'),
      managedProjectsRoot: join(folder, 'Projects'),
      onVevaviDocumentDelta: (delta) => void deltas.push(delta),
    },
  };
  const wirings = [
    ...[wireAssetFoundations, wireConversation, wireWorkspace, wireVevaviDocuments, wireVevaviFiles],
    ...[wireAgentExecution, wireProjectPackages, wireReadModels],
  ];
  for (const wire of wirings) Object.assign(services, wire(context));
  return { database, folder, services, deltas, outbox };
}
