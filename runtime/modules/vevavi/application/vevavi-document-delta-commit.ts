import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import type { VevaviChange, VevaviDocumentDelta } from '../../../../shared/contracts/vevavi-document.js';
import {
  type AggregateRevision,
  aggregateRevision,
  OptimisticConcurrencyError,
} from '../../../kernel/aggregate-revision.js';
import type { Clock } from '../../../kernel/clock.js';
import type { DomainEventCollector } from '../../../kernel/domain-event.js';
import { setMember } from '../../../kernel/plain-object.js';
import { withLatestRevisions } from '../domain/told-revisions.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import { listedHistory } from './listed-history.js';

export interface VevaviDeltaCommit {
  vevaviDocuments: Pick<
    VevaviDocumentRepository,
    'compareAndSetDocumentRevision' | 'getDocumentRevision' | 'readHistory' | 'findDocumentNodes'
  >;
  events: DomainEventCollector;
  clock: Clock;
  eventId: () => string;
  vevaviId: string;
  fromRevision: AggregateRevision;
  toRevision: AggregateRevision;
  changes: readonly VevaviChange[];
  /** False when the change wrote no undo entry; otherwise pages also get the new list of changes. */
  withHistory?: boolean;
}

/**
 * Makes what a service has just written the next revision of the canvas. Runs in the service's transaction, so that rows,
 * revision and event are committed together; the delta goes to the pages after the commit.
 */
export function commitVevaviDocumentDelta(commit: VevaviDeltaCommit): VevaviDocumentDelta {
  const { vevaviDocuments, vevaviId, fromRevision, toRevision } = commit;
  // When a change is one that pages do not show, they still hear that it can be undone.
  const delta = { vevaviId, fromRevision, toRevision, changes: [...commit.changes, ...historyChange(commit)] };
  checkEnvelope(delta);
  // A plan that was made at an older revision must not overwrite what came in between.
  if (!vevaviDocuments.compareAndSetDocumentRevision(vevaviId, fromRevision, toRevision)) {
    throw new OptimisticConcurrencyError(fromRevision, vevaviDocuments.getDocumentRevision(vevaviId));
  }
  const [eventId, now] = [commit.eventId(), commit.clock.now()];
  commit.events.collect({
    eventId,
    aggregateType: 'VevaviDocument',
    aggregateId: vevaviId,
    aggregateRevision: toRevision,
    eventType: 'VevaviDocumentChanged',
    schemaVersion: 1,
    payload: delta,
    correlationId: eventId,
    occurredAt: now,
    availableAt: now,
  });
  return delta;
}

function checkEnvelope({ vevaviId, fromRevision, toRevision, changes }: VevaviDocumentDelta): void {
  if (!vevaviId.trim()) throw new Error('Revisioned Delta streamId cannot be empty');
  if (aggregateRevision(toRevision) <= aggregateRevision(fromRevision)) {
    throw new Error('Revisioned Delta must advance the revision');
  }
  if (changes.length === 0) throw new Error('Revisioned Delta changes cannot be empty');
}

/** The change of the history: without it, the undo and redo buttons of open pages would show the state before. */
function historyChange({ vevaviDocuments, vevaviId, changes, withHistory = true }: VevaviDeltaCommit): VevaviChange[] {
  const isIncluded = changes.some(
    (change) => 'type' in change && (change.type === 'history.replaced' || change.type === 'document.replaced'),
  );
  if (!withHistory || isIncluded) return [];
  return [{ type: 'history.replaced', vevaviHistory: listedHistory(vevaviDocuments, vevaviId) }];
}

/** The node as it may leave the runtime: without the places of files on this machine. */
export function vevaviNodeProjection(node: VevaviNode): VevaviNode {
  return withoutLocalPaths(node) as VevaviNode;
}

function withoutLocalPaths(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutLocalPaths);
  if (typeof value !== 'object' || value === null) return value;
  const copy: Record<string, unknown> = {};
  // A loop, because an undo copies thousands of nodes.
  for (const [name, member] of Object.entries(value)) {
    if (name !== 'localPath' && member !== undefined) setMember(copy, name, withoutLocalPaths(member));
  }
  return copy;
}

export function vevaviNodeUpsertChange(node: VevaviNode): VevaviChange {
  return { type: 'node.upsert', node: vevaviNodeProjection(withLatestRevisions(node)) };
}
