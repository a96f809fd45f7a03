import type { VevaviDocumentDelta } from '../../../../shared/contracts/vevavi-document.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { VevaviHost } from '../ports/vevavi-host.js';

type PublishingHost = Pick<VevaviHost, 'persistVevaviWorkspace' | 'publishVevaviDocumentDelta'>;

/**
 * After the commit of a change: the canvas folder first, then the pages. They hear of the change also when the folder
 * cannot be written, which is thrown on: what is committed stays.
 */
export function publishVevaviChange(host: PublishingHost, delta: VevaviDocumentDelta): void {
  try {
    host.persistVevaviWorkspace(delta.vevaviId);
  } finally {
    host.publishVevaviDocumentDelta(delta);
  }
}

/** The same for a change of the database alone, which may be part of a larger unit of work. */
export function publishVevaviChangeAfterCommit(
  unitOfWork: UnitOfWork,
  host: PublishingHost,
  delta: VevaviDocumentDelta,
): void {
  unitOfWork.afterCommit(
    () => publishVevaviChange(host, delta),
    (error) => console.error(`Vevavi ${delta.vevaviId} has changed, but not everybody was told`, error),
  );
}
