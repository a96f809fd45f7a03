/*
 * Checks what committing a delta leaves in the database and what it answers, and that a refused
 * commit leaves nothing. `open` supplies a commit that is valid on a fresh canvas, and each case
 * overrides just the fields it is about, then looks at the revision and the outbox. The last test
 * covers the projection of a node, which has to drop local paths at any depth that it tries.
 */
import { describe, expect, it } from 'vitest';
import type { VevaviNodeData } from '../../../../shared/contracts/vevavi.js';
import type { VevaviChange } from '../../../../shared/contracts/vevavi-document.js';
import { openVevavi } from '../../../testing/vevavi-fixture.js';
import {
  commitVevaviDocumentDelta,
  type VevaviDeltaCommit,
  vevaviNodeProjection,
} from './vevavi-document-delta-commit.js';

function open() {
  const canvas = openVevavi();
  const { vevaviId, documents, domainEvents, clock, database } = canvas;
  const geometry: VevaviChange = { nodeId: 'a', x: 1, y: 2 };
  return {
    ...canvas,
    geometry,
    // The overrides are spread last and so win over the defaults, which lead from revision 0,
    // where a new canvas stands, to 1. It runs within `domainEvents.run`, whose collector the
    // commit needs for its event.
    commit: (commit: Partial<VevaviDeltaCommit>) =>
      domainEvents.run((events) =>
        commitVevaviDocumentDelta({
          vevaviDocuments: documents,
          events,
          clock,
          // A fixed id lets the test see that the event also becomes its own correlation id.
          eventId: () => 'event',
          vevaviId,
          fromRevision: 0,
          toRevision: 1,
          changes: [geometry],
          ...commit,
        }),
      ),
    revision: () => documents.getDocumentRevision(vevaviId),
    outbox: () => database.prepare('SELECT * FROM domain_event_outbox').all() as { payload_json: string }[],
  };
}

describe('a commit', () => {
  it('writes the revision and one event with the delta, and adds the list of changes', () => {
    const { commit, revision, outbox, vevaviId, documents, geometry } = open();
    const delta = commit({});
    expect(delta).toEqual({
      vevaviId,
      fromRevision: 0,
      toRevision: 1,
      changes: [geometry, { type: 'history.replaced', vevaviHistory: documents.readHistory(vevaviId) }],
    });
    expect(revision()).toBe(1);
    const [event] = outbox();
    expect(event).toMatchObject({
      event_id: 'event',
      correlation_id: 'event',
      causation_id: null,
      schema_version: 1,
      aggregate_type: 'VevaviDocument',
      aggregate_id: vevaviId,
      aggregate_revision: 1,
      event_type: 'VevaviDocumentChanged',
    });
    // The stored payload has to equal the answer, history entry included, so that readers of the
    // outbox and the caller learn the same.
    expect(JSON.parse(event!.payload_json)).toEqual(delta);
  });

  it('leaves the list of changes out when no undo entry was written', () => {
    const { commit, geometry } = open();
    expect(commit({ withHistory: false }).changes).toEqual([geometry]);
  });

  // Each row spoils one thing. The empty list also turns history off, as a commit with history
  // adds a change of its own. Half a revision does advance from 0, so it is refused for not being
  // an integer. The `token` field lies within `dataPatch.set`, which shows that nested names are
  // looked at too.
  it.each<[string, Partial<VevaviDeltaCommit>, string]>([
    ['without changes', { changes: [], withHistory: false }, 'Revisioned Delta changes cannot be empty'],
    ['that goes nowhere', { toRevision: 0 }, 'Revisioned Delta must advance the revision'],
    ['of half a revision', { toRevision: 0.5 }, 'Aggregate revision must be a non-negative safe integer'],
    ['without a canvas', { vevaviId: ' ' }, 'Revisioned Delta streamId cannot be empty'],
    ['to a canvas that is gone', { vevaviId: 'gone' }, 'Vevavi does not exist'],
    ['planned at an older revision', { fromRevision: 4, toRevision: 5 }, 'expected 4, received 0'],
    [
      'with a secret',
      { changes: [{ nodeId: 'a', x: 0, y: 0, dataPatch: { set: { token: '' } } }] },
      'Domain Event payload must not persist sensitive field: token',
    ],
  ])('%s is refused and writes nothing', (_case, change, message) => {
    const { commit, revision, outbox } = open();
    expect(() => commit(change)).toThrow(message);
    // Both are compared, since a revision without its event, or an event without its revision,
    // would be a commit half done.
    expect([revision(), outbox()]).toEqual([0, []]);
  });
});

it('keeps the places of files on this machine to the runtime', () => {
  const item = { id: 'item', name: 'Sky', kind: 'image' as const };
  const node = { id: 'a', kind: 'artifact' as const, position: { x: 0, y: 0 } };
  const data = { title: 'Sky', extra: { list: [null, { count: 0 }] } };
  // `localPath` is given on the data, on an item and inside a list in `extra`, and must go from
  // all three, while `null` and 0 stay. `toStrictEqual` also demands that the undefined `groupId`
  // is absent, which `toEqual` would let pass.
  expect(
    vevaviNodeProjection({
      ...node,
      groupId: undefined,
      data: {
        ...data,
        localPath: '/home/a',
        items: [{ ...item, localPath: '/home/a' }],
        extra: { list: [null, { count: 0, localPath: '/home/a' }] },
      } as VevaviNodeData,
    }),
  ).toStrictEqual({ ...node, data: { ...data, items: [item] } });
});
