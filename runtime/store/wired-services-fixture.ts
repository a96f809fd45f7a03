import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { VevaviDocumentDelta } from '../../shared/contracts/vevavi-document.js';
import { SQLiteDomainEventOutboxRepository } from '../infrastructure/sqlite/sqlite-domain-event-outbox-repository.js';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { createWorkspaceStore } from './store.js';

/** For tests: the services of a new workspace. They go with the test. */
export function openWiredServices() {
  const { connection: database, folder, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  const deltas: VevaviDocumentDelta[] = [];
  const { services } = createWorkspaceStore(database, {
    schemaReady: true,
    bootstrap: 'deferred',
    agentDataRoot: join(folder, 'agent'),
    managedProjectsRoot: join(folder, 'Projects'),
    onVevaviDocumentDelta: (delta) => void deltas.push(delta),
  });
  services.setAppLocale('en-US');
  return { database, folder, services, deltas, outbox: new SQLiteDomainEventOutboxRepository(database) };
}
