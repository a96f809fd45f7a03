/*
 * Checks how revisioned deltas are built and applied, and how a stream numbers the states that it
 * is given. The first group runs on plain objects: what building accepts, copies and refuses, then
 * how applying moves a state on or throws a gap error. The last test drives a RevisionStream
 * through repeated and returning states, and takes a delta from it at the end.
 */
import { describe, expect, it } from 'vitest';
import { RevisionStream } from './revision-stream.js';
import { applyRevisionedDelta, defineRevisionedDelta, RevisionedDeltaGapError } from './revisioned-delta.js';

describe('a delta', () => {
  it('has a stream, an advance and a change', () => {
    const changes = ['a'];
    const delta = defineRevisionedDelta({ streamId: ' s ', fromRevision: 3, toRevision: 5, changes });
    // The push comes after the delta was made, so the expected single change proves that the list
    // was copied.
    changes.push('b');
    expect(delta).toEqual({ streamId: 's', fromRevision: 3, toRevision: 5, changes: ['a'] });
    expect(Object.isFrozen(delta) && Object.isFrozen(delta.changes)).toBe(true);
  });

  it.each([
    [{ streamId: '  ' }, 'Revisioned Delta streamId cannot be empty'],
    [{ fromRevision: -1 }, 'Aggregate revision must be a non-negative safe integer'],
    [{ toRevision: 3 }, 'Revisioned Delta must advance the revision'],
    [{ changes: [] }, 'Revisioned Delta changes cannot be empty'],
  ])('is refused with %j', (fault, message) => {
    // Each row above spoils one field of this valid input. With toRevision 3 the advance is from 3
    // to 3, which is refused as no advance at all.
    const sound = { streamId: 's', fromRevision: 3, toRevision: 4, changes: ['a'] };
    expect(() => defineRevisionedDelta({ ...sound, ...fault })).toThrow(message);
  });

  it('continues the revision that it names, and no other', () => {
    const append = (state: string, changes: readonly string[]) => state + changes.join('');
    const delta = { fromRevision: 4, toRevision: 5, changes: ['b'] };
    expect(applyRevisionedDelta({ revision: 4, state: 'a' }, delta, append)).toEqual({ revision: 5, state: 'ab' });
    const apply = () => applyRevisionedDelta({ revision: 3, state: 'a' }, delta, append);
    expect(apply).toThrow(new RevisionedDeltaGapError(3, 4));
    expect(new RevisionedDeltaGapError(3, 4)).toMatchObject({
      code: 'read_model.revision_gap',
      message: 'Read Model delta revision gap: expected 3, received 4',
      details: { expectedRevision: 3, receivedRevision: 4 },
    });
  });
});

it('gives each new state the next revision, also one that was there before', () => {
  const stream = new RevisionStream('s', 'Stream');
  // The first 'a' only sets the digest and the second equals it, so both stay at 0. Then 'b' gives
  // 1, and the returning 'a' gives 2, because only the last state is compared.
  const revisions = ['a', 'a', 'b', 'a', 'a'].map((state) => [stream.advance({ state }), stream.revision]);
  expect(revisions).toEqual([
    [false, 0],
    [false, 0],
    [true, 1],
    [true, 2],
    [false, 2],
  ]);
  expect(stream.delta('change')).toEqual({ streamId: 's', fromRevision: 1, toRevision: 2, changes: ['change'] });
  expect(() => new RevisionStream(' ', 'Stream')).toThrow('Stream cannot be empty');
});
