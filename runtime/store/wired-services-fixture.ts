import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { VevaviDocumentDelta } from '../../shared/contracts/vevavi-document.js';
import { openSQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { SQLiteDomainEventOutboxRepository } from '../infrastructure/sqlite/sqlite-domain-event-outbox-repository.js';
import { createWorkspaceDatabase, type TestWorkspaceDatabase } from '../testing/workspace-database.js';
import { createWorkspaceStore } from './store.js';

/** For tests: the services of a new workspace, or of one that is there. They go with the test. */
export function openWiredServices(workspace: TestWorkspaceDatabase = createWorkspaceDatabase()) {
  const { connection: database, path, folder } = workspace;
  const deltas: VevaviDocumentDelta[] = [];
  const canvasListeners: (() => void)[] = [];
  const { services, bootstrap, close } = createWorkspaceStore(database, {
    schemaReady: true,
    bootstrap: 'deferred',
    agentDataRoot: join(folder, 'agent'),
    managedProjectsRoot: join(folder, 'Projects'),
    onVevaviDocumentDelta(delta) {
      deltas.push(delta);
      for (const listener of canvasListeners) queueMicrotask(listener);
    },
  });
  services.setAppLocale('en-US');
  /** Ends this process without a last word. */
  const kill = () => {
    services.vevaviWorkspacePersistence.flush = () => {};
    services.projectPackageSchedule.flush = () => {};
    close();
    database.close();
  };
  const dispose = () => {
    kill();
    workspace.dispose();
  };
  onTestFinished(dispose);
  return {
    database,
    folder,
    services,
    deltas,
    hearCanvasChanges: (listener: () => void) => void canvasListeners.push(listener),
    outbox: new SQLiteDomainEventOutboxRepository(database),
    dispose,
    /** Ends this process, in order or not, and gives what the next one has after its start, with another database or not. */
    startAgain({ isKilled = false, database: putBack }: { isKilled?: boolean; database?: Buffer } = {}) {
      if (!isKilled) close();
      kill();
      if (putBack) writeFileSync(path, putBack);
      const connection = openSQLiteConnection(path);
      const next = openWiredServices({
        ...workspace,
        connection,
        dispose: () => {
          connection.close();
          dispose();
        },
      });
      next.bootstrap();
      return next;
    },
    bootstrap,
  };
}
