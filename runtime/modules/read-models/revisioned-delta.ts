/*
 * Builds and applies the steps that bring a copy from one revision to a later one. Building checks
 * the input and gives a frozen object with its own list of changes; applying compares the revision
 * of the copy with the one at which the delta starts, and throws the gap error if they differ.
 */
import { aggregateRevision } from '../../kernel/aggregate-revision.js';
import { DomainError } from '../../kernel/domain-error.js';

/** The receiver's copy is not the one that the delta continues; it has to read everything anew. */
export class RevisionedDeltaGapError extends DomainError {
  override readonly name = 'RevisionedDeltaGapError';
  readonly expectedRevision: number;
  readonly receivedRevision: number;

  constructor(expectedRevision: number, receivedRevision: number) {
    super(
      'read_model.revision_gap',
      `Read Model delta revision gap: expected ${expectedRevision}, received ${receivedRevision}`,
      { expectedRevision, receivedRevision },
    );
    this.expectedRevision = expectedRevision;
    this.receivedRevision = receivedRevision;
  }
}

/**
 * An advance may span several revisions, such as 3 to 5. The freeze is shallow: the entries of
 * changes are still shared with the caller.
 */
export function defineRevisionedDelta<Changes extends readonly unknown[]>(input: {
  streamId: string;
  fromRevision: number;
  toRevision: number;
  changes: Changes;
}): Readonly<{ streamId: string; fromRevision: number; toRevision: number; changes: Changes }> {
  const streamId = input.streamId.trim();
  if (!streamId) throw new Error('Revisioned Delta streamId cannot be empty');
  const fromRevision = aggregateRevision(input.fromRevision);
  const toRevision = aggregateRevision(input.toRevision);
  if (toRevision <= fromRevision) throw new Error('Revisioned Delta must advance the revision');
  if (input.changes.length === 0) throw new Error('Revisioned Delta changes cannot be empty');
  const changes = Object.freeze([...input.changes]) as readonly unknown[] as Changes;
  return Object.freeze({ streamId, fromRevision, toRevision, changes });
}

/**
 * The check comes before apply is called, so a gap leaves the state untouched. A copy at 4 takes a
 * delta from 4 to 5 and is then at 5. Streams are not compared here.
 */
export function applyRevisionedDelta<State, Change>(
  current: { revision: number; state: State },
  delta: { fromRevision: number; toRevision: number; changes: readonly Change[] },
  apply: (state: State, changes: readonly Change[]) => State,
): Readonly<{ revision: number; state: State }> {
  if (current.revision !== delta.fromRevision) throw new RevisionedDeltaGapError(current.revision, delta.fromRevision);
  return Object.freeze({ revision: delta.toRevision, state: apply(current.state, delta.changes) });
}
