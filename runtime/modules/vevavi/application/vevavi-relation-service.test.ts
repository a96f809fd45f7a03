/*
 * Runs the relation service on a canvas from the fixture and checks three things after a request:
 * the stored edges, the last delta for pages and the reasons in the undo history. The open
 * function sets up ordinary cards, a trashed card, a group with one member and a card of agent
 * work, and the tests write relations as short texts such as a→b. Requests that have nothing to do
 * are checked by counting the deltas before and after. Where stored and shown are compared, pages
 * that apply the deltas must end up with the edges that a fresh read gives.
 */
import { expect, it } from 'vitest';
import type { VevaviRelation } from '../../../../shared/contracts/vevavi.js';
import { openVevavi } from '../../../testing/vevavi-fixture.js';
import { VevaviRelationService } from './vevavi-relation-service.js';

function open() {
  const canvas = openVevavi();
  const { vevaviId, documents, deltas } = canvas;
  canvas.addNodes(
    ...['a', 'b', 'c', 'trashed'].map((id) => ({ id })),
    { id: 'group', kind: 'group' },
    { id: 'member', groupId: 'group' },
    { id: 'work', kind: 'operation' },
  );
  // The card is added first and trashed afterwards, so its row still exists and edges can still
  // lead through it.
  documents.markNodesTrashed(vevaviId, [{ id: 'trashed' }], '2030-01-01T00:00:00.000Z');
  const relations = new VevaviRelationService(canvas);
  return {
    ...canvas,
    relations,
    connect: (...pairs: string[]) => relations.connect(vevaviId, pairs.map(pair)).connected,
    edges: () => documents.listDocumentEdges(vevaviId),
    // Leaves out the history change and changes without a type, such as moves, so that an empty
    // list means that pages got no change of edges.
    lastChanges: () =>
      deltas.at(-1)!.changes.filter((change) => 'type' in change && change.type !== 'history.replaced'),
    undoReasons: () => documents.readHistory(vevaviId).entries.map(({ reason }) => reason),
  };
}

function pair(text: string): VevaviRelation {
  // Does not trim, so a text with spaces around the arrow reaches the service with its spaces.
  const [source = '', target = ''] = text.split('→');
  return { source, target };
}

it('connects each pair once, and tells pages of the new edges alone', () => {
  const { connect, edges, lastChanges, undoReasons, deltas } = open();
  expect(connect('a→b')).toEqual([pair('a→b')]);
  // Four pairs give two edges: a→b is already stored, and the third pair equals the second once
  // its spaces are trimmed.
  expect(connect('a→b', 'b→c', ' b → c ', 'a→c')).toEqual([pair('b→c'), pair('a→c')]);
  const [, ...added] = edges();
  expect(new Set(lastChanges())).toEqual(new Set(added.map((edge) => ({ type: 'edge.upsert', edge }))));
  const published = deltas.length;
  expect(connect('a→c')).toEqual([]);
  expect(deltas).toHaveLength(published);
  // Three calls leave two undo steps, because the last one had nothing to connect.
  expect(undoReasons()).toEqual(['Connected cards', 'Connected cards']);
});

// The last case closes a circle: a→trashed→b is stored below, so b→a would lead back to its own
// start.
it.each([
  ['a→a', 'A Vevavi Node cannot connect to itself'],
  ['a→group', 'Groups are spatial containers'],
  ['a→trashed', 'Vevavi Nodes do not exist or do not belong to the current Session: trashed'],
  ['b→a', 'Connecting b → a would create a dependency cycle'],
])('refuses a whole request for %s', (wrong, message) => {
  const { connect, documents, vevaviId, stored } = open();
  // Nodes in the trash may come back, so the way through them counts.
  documents.insertEdgeIfMissing({ id: '1', vevaviId, ...pair('a→trashed') });
  documents.insertEdgeIfMissing({ id: '2', vevaviId, ...pair('trashed→b') });
  const before = stored();
  // The valid pair b→c goes first, so an edge left behind by a half-done request would show in the
  // comparison.
  expect(() => connect('b→c', wrong)).toThrow(message);
  expect(stored()).toEqual(before);
});

it('plans connections without making them', () => {
  const { relations, connect, vevaviId, stored } = open();
  connect('a→b');
  const before = stored();
  expect(relations.planConnections(vevaviId, [pair('a→b'), pair('b→c')])).toEqual([pair('b→c')]);
  expect(stored()).toEqual(before);
});

it('disconnects what is connected, and passes over the rest', () => {
  const { relations, connect, vevaviId, edges, lastChanges, undoReasons, deltas } = open();
  connect('a→b', 'b→c');
  const [removed, kept] = edges();
  // The first pair runs against the stored direction and the last names an unknown card. Both are
  // passed over without an error, and only a→b goes.
  const { disconnected } = relations.disconnect(vevaviId, ['b→a', ' a →b', 'gone→a'].map(pair));
  expect(disconnected).toEqual([pair('a→b')]);
  expect(edges()).toEqual([kept]);
  expect(lastChanges()).toEqual([{ type: 'edges.removed', edgeIds: [removed!.id] }]);
  expect(undoReasons()[0]).toBe('Disconnected cards');
  const published = deltas.length;
  expect(relations.disconnect(vevaviId, [pair('a→b')])).toEqual({ disconnected: [] });
  expect(deltas).toHaveLength(published);
});

it('tells pages of the relations that they show, which lead through agent work', () => {
  const { connect, relations, vevaviId, shown, stored, lastChanges } = open();
  connect('a→work');
  // A relation that ends at agent work joins no two cards that pages show. The second edge
  // completes a→work→b, which pages get as a→b.
  expect(lastChanges()).toEqual([]);
  connect('work→b');
  expect(lastChanges()).toMatchObject([{ type: 'edge.upsert', edge: pair('a→b') }]);
  relations.disconnect(vevaviId, [pair('a→work')]);
  expect(lastChanges()).toEqual([{ type: 'edges.removed', edgeIds: ['projected:a:b'] }]);
  expect(shown().edges).toEqual(stored().edges);
});

it('links agent work to its sources as they are added, to members in place of their group', () => {
  const { relations, vevaviId, edges, documents, deltas } = open();
  relations.connectSourcesToOperation(vevaviId, 'work', ['a', 'work']);
  // Here a is already linked, and the group stands for its member, so a single edge is added.
  relations.connectSourcesToOperation(vevaviId, 'work', ['a', 'group']);
  expect(edges()).toMatchObject(['a→work', 'member→work'].map(pair));
  const published = deltas.length;
  relations.connectSourcesToOperation(vevaviId, 'work', ['member', 'a']);
  expect(deltas).toHaveLength(published);
  // The group now brings a trashed card along. The whole request is refused, so b gets no edge
  // either.
  documents.setNodeGroup(vevaviId, 'trashed', 'group');
  expect(() => relations.connectSourcesToOperation(vevaviId, 'work', ['b', 'group'])).toThrow('trashed');
  expect(edges()).toHaveLength(2);
});

it('puts the sources of a card into another order, and tells pages of it', () => {
  const { relations, connect, documents, vevaviId, undoReasons, deltas, shown, stored } = open();
  connect('a→c', 'b→c', 'work→c', 'member→work');
  const sources = () =>
    shown()
      .edges.filter(({ target }) => target === 'c')
      .map(({ source }) => source);
  expect(sources()).toEqual(['a', 'b', 'member']);
  // The unknown source is skipped, and member can be placed although it reaches c through the
  // agent's work.
  relations.order(vevaviId, 'c', ['member', 'b', 'gone', 'a']);
  expect(sources()).toEqual(['member', 'b', 'a']);
  expect(shown().edges).toEqual(stored().edges);
  expect(undoReasons()[0]).toBe('Changed the order of references');
  const published = deltas.length;
  relations.order(vevaviId, 'c', ['member', 'b', 'a']);
  // Repeating the same order publishes nothing. The five edges are member→c, b→c and a→c, beside
  // work→c and member→work, which stay.
  expect([deltas.length, documents.listDocumentEdges(vevaviId).length]).toEqual([published, 5]);
});
