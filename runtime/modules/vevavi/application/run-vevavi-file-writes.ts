import type { VevaviDocumentDelta } from '../../../../shared/contracts/vevavi-document.js';
import type { DomainEventCollector } from '../../../kernel/domain-event.js';
import type { FilesystemCheckpoint } from '../../../kernel/filesystem-checkpoint.js';
import type { TransactionalDomainEventService } from '../../../kernel/transactional-domain-event-service.js';
import type { VevaviFileJournalEntry } from '../ports/vevavi-file-binding.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import { publishVevaviChange } from './publish-vevavi-change.js';

/**
 * A change that writes files together with its rows, and keeps what it replaces until the database has committed. When
 * this throws before, both are as they were. It cannot run inside a transaction.
 */
export function runVevaviFileWrites<T>(
  deps: {
    filesystemCheckpoint: FilesystemCheckpoint;
    domainEvents: TransactionalDomainEventService;
    host: Pick<
      VevaviHost,
      'commitVevaviFileJournal' | 'rollbackVevaviFileJournal' | 'persistVevaviWorkspace' | 'publishVevaviDocumentDelta'
    >;
  },
  change: (
    events: DomainEventCollector,
    fileJournal: VevaviFileJournalEntry[],
  ) => { result: T; delta: VevaviDocumentDelta },
): T {
  const { filesystemCheckpoint, domainEvents, host } = deps;
  const fileJournal: VevaviFileJournalEntry[] = [];
  const { result, delta } = withRollback(host, fileJournal, () =>
    filesystemCheckpoint.run(({ commit }) =>
      domainEvents.runWithExternalCommit((events) => change(events, fileJournal), commit),
    ),
  );
  try {
    host.commitVevaviFileJournal(fileJournal);
  } finally {
    publishVevaviChange(host, delta);
  }
  return result;
}

function withRollback<T>(
  host: Pick<VevaviHost, 'rollbackVevaviFileJournal'>,
  fileJournal: readonly VevaviFileJournalEntry[],
  operation: () => T,
): T {
  try {
    return operation();
  } catch (error) {
    try {
      host.rollbackVevaviFileJournal(fileJournal);
    } catch (rollbackError) {
      // The caller must hear of the cause. The backups stay beside the files, where the next start finds them.
      console.error('Could not put every file of a failed Vevavi change back', rollbackError);
    }
    throw error;
  }
}
