import type { DomainEventCollector } from '../../../kernel/domain-event.js';
import type { FilesystemCheckpoint } from '../../../kernel/filesystem-checkpoint.js';
import type { TransactionalDomainEventService } from '../../../kernel/transactional-domain-event-service.js';
import { type VevaviFileChange, type VevaviFileMovePlan, VevaviFileMoves } from './vevavi-file-moves.js';

export type MoveVevaviFiles = (plan: VevaviFileMovePlan, changes: readonly VevaviFileChange[]) => void;

/**
 * A change that moves files together with its rows: both are done when this returns, and neither when it throws. It cannot
 * run inside a transaction.
 */
export function runVevaviFileChange<T>(
  deps: { filesystemCheckpoint: FilesystemCheckpoint; domainEvents: TransactionalDomainEventService },
  change: (events: DomainEventCollector, moveFiles: MoveVevaviFiles) => T,
): T {
  const moved: VevaviFileMoves[] = [];
  const moveFiles: MoveVevaviFiles = (plan, changes) => {
    const files = new VevaviFileMoves(plan);
    moved.push(files);
    files.apply(changes);
  };
  let result: T;
  try {
    result = deps.filesystemCheckpoint.run(({ commit }) =>
      deps.domainEvents.runWithExternalCommit((events) => change(events, moveFiles), commit),
    );
  } catch (error) {
    for (const files of moved.toReversed()) files.rollback();
    throw error;
  }
  for (const files of moved) files.commit();
  return result;
}
