import type { VevaviChange, VevaviDocumentDelta } from '../../../../shared/contracts/vevavi-document.js';
import type { DomainEventCollector } from '../../../kernel/domain-event.js';
import type { TransactionalDomainEventService } from '../../../kernel/transactional-domain-event-service.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { VevaviMutationPlan } from '../domain/vevavi-document.js';
import type { VevaviHost, VevaviMutation } from '../ports/vevavi-host.js';
import { publishVevaviChangeAfterCommit } from './publish-vevavi-change.js';
import { commitVevaviDocumentDelta, type VevaviCommitDeps } from './vevavi-document-delta-commit.js';

export interface VevaviChangeOutcome<T> {
  result: T;
  /** Absent when the canvas stays as it was. */
  delta?: VevaviDocumentDelta;
}

/** A change of the database alone. Within a larger unit of work, everybody is told once that has committed. */
export function runVevaviChange<T>(
  deps: {
    unitOfWork: UnitOfWork;
    domainEvents: TransactionalDomainEventService;
    host: Pick<VevaviHost, 'persistVevaviWorkspace' | 'publishVevaviDocumentDelta'>;
  },
  change: (events: DomainEventCollector) => VevaviChangeOutcome<T>,
): T {
  const { result, delta } = deps.domainEvents.run(change);
  if (delta) publishVevaviChangeAfterCommit(deps.unitOfWork, deps.host, delta);
  return result;
}

export interface PlannedVevaviChange {
  plan: VevaviMutationPlan;
  reason: string;
  recordHistory?: boolean;
  rewrittenTexts?: VevaviMutation<unknown>['rewrittenTexts'];
  /** Writes the rows, and answers what pages are to hear of them. */
  write: () => readonly VevaviChange[];
}

/** Carries out a plan in the caller's transaction: the undo entry, the rows, and the revision that they make. */
export function applyVevaviPlan(
  deps: VevaviCommitDeps & { host: Pick<VevaviHost, 'mutateVevaviDatabase'> },
  events: DomainEventCollector,
  {
    plan: { vevaviId, fromRevision, toRevision },
    reason,
    recordHistory = true,
    rewrittenTexts,
    write,
  }: PlannedVevaviChange,
): VevaviDocumentDelta {
  const { documents, clock, createEventId, host } = deps;
  return host.mutateVevaviDatabase({
    vevaviId,
    reason,
    recordHistory,
    rewrittenTexts,
    mutation: () =>
      commitVevaviDocumentDelta({
        vevaviDocuments: documents,
        events,
        clock,
        eventId: createEventId,
        vevaviId,
        fromRevision,
        toRevision,
        changes: write(),
        withHistory: recordHistory,
      }),
  });
}
