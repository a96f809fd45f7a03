/*
 * Checks the measurement service against a canvas from the shared fixture. The tests report sizes
 * for cards and then look in three places: what `sizesFor` gives back, what the stored nodes hold,
 * and what was published or can be undone. `measured` supplies the geometry key that ties a size
 * to the present content of a card, so a test makes a measurement outdated by altering the card or
 * the key.
 */
import { expect, it, vi } from 'vitest';
import { openVevaviGeometry } from '../../../testing/vevavi-geometry-fixture.js';

it('keeps the sizes of cards as pages draw them, until their content changes', () => {
  const { addNodes, measurements, measured, vevaviId, sessionId, node, documents, undoReasons, shown, stored } =
    openVevaviGeometry();
  addNodes({ id: 'a' }, { id: 'b' });
  // The first size sits exactly on both limits, 24 and 8,192, which are allowed. `b` comes twice:
  // both entries are accepted, the later one counts, and its 100.2 is rounded up to 101.
  const report = [measured('a', 24, 8_192), measured('b', 50, 50), measured('b', 100.2, 60)];
  expect(measurements.report(sessionId, report)).toEqual({ acceptedNodeIds: ['a', 'b', 'b'] });
  const sizes = new Map([
    ['a', { width: 24, height: 8_192 }],
    ['b', { width: 101, height: 60 }],
  ]);
  expect(measurements.sizesFor(vevaviId, [node('a'), node('b')])).toEqual(sizes);
  expect([node('a').size, node('b').size]).toEqual([...sizes.values()]);
  expect(shown()).toEqual(stored());
  expect(undoReasons()).toEqual([]);

  // A new title gives `a` another geometry key, so its size no longer counts although nobody
  // cleared it. `b` keeps its own until `clear`.
  documents.updateNodeData(vevaviId, 'a', { title: 'Another title' });
  expect([...measurements.sizesFor(vevaviId, [node('a'), node('b')]).keys()]).toEqual(['b']);
  measurements.clear(vevaviId, 'b');
  expect(measurements.sizesFor(vevaviId, [node('b')])).toEqual(new Map());
});

it('passes over cards that are gone or have changed, whatever size they are said to have', () => {
  const { addNodes, measurements, measured, vevaviId, node, documents, deltas } = openVevaviGeometry();
  addNodes({ id: 'a' }, { id: 'b' });
  const valid = measured('a', 100, 100);
  measurements.report(vevaviId, [valid]);
  const published = deltas.length;
  documents.markNodesTrashed(vevaviId, [{ id: 'a' }], '2030-01-01T00:00:00.000Z');
  // Two of these have sizes that would make the report throw. They are sorted out by node and key
  // before sizes are checked, so they are passed over quietly.
  const passedOver = [
    { ...valid, width: 0 },
    { ...measured('b', 0, 0), geometryKey: 'old' },
    { ...valid, nodeId: 'gone' },
  ];
  expect(measurements.report(vevaviId, passedOver)).toEqual({ acceptedNodeIds: [] });
  expect(deltas).toHaveLength(published);
  // The measurement went with the card.
  expect(measurements.sizesFor(vevaviId, [node('a')])).toEqual(new Map());
});

// Lengths are checked before they are rounded: 23.5 is refused although it would become 24. NaN
// fails every comparison and so is refused as well.
it.each([
  [23.5, 100],
  [100, 8_192.5],
  [Number.NaN, 100],
])('refuses a whole report when a card is said to be %d × %d', (width, height) => {
  const { addNodes, measurements, measured, vevaviId, node, stored } = openVevaviGeometry();
  addNodes({ id: 'a' }, { id: 'b' });
  const before = stored();
  const report = [measured('a', 100, 100), measured('b', width, height)];
  expect(() => measurements.report(vevaviId, report)).toThrow('Vevavi node b has invalid dimensions');
  // `a` was fine and came first, yet nothing of it is kept: the whole report is checked before
  // anything is stored.
  expect(stored()).toEqual(before);
  expect(measurements.sizesFor(vevaviId, [node('a')])).toEqual(new Map());
});

it('takes 500 measurements at a time', () => {
  const { addNodes, measurements, measured, vevaviId } = openVevaviGeometry();
  addNodes({ id: 'a' });
  // The limit counts entries, not different cards, so the same card 500 times fills a report.
  const report = Array.from({ length: 500 }, () => measured('a', 100, 100));
  expect(measurements.report(vevaviId, report).acceptedNodeIds).toHaveLength(500);
  // The canvas `gone` does not matter here, since the length is checked before the id is resolved.
  expect(() => measurements.report('gone', [...report, report[0]!])).toThrow('cannot exceed 500 nodes');
});

it('changes no group, whatever its members have turned out to need', () => {
  const { addCard, groups, measurements, measured, vevaviId, node, shown, stored } = openVevaviGeometry();
  addCard('a', 0, 0);
  addCard('b', 300, 0);
  const { groupId } = groups.createGroup(vevaviId, { title: 'Group', nodeIds: ['a', 'b'] });
  const before = node(groupId);
  // `b` starts at 300 and now reaches to 1,200, but neither the frame nor its membership follows.
  measurements.report(vevaviId, [measured('b', 900, 100)]);
  expect([node(groupId), node('b').groupId]).toEqual([before, groupId]);
  expect(shown()).toEqual(stored());
});

it('makes no revision of sizes that are known, and forgets those of a change that fails', () => {
  const { addNodes, measurements, measured, vevaviId, node, unitOfWork, host, deltas } = openVevaviGeometry();
  addNodes({ id: 'a' });
  measurements.report(vevaviId, [measured('a', 100, 100)]);
  const published = deltas.length;
  // Watched only from here on, so that the first report, which does change something, is not
  // counted.
  const persist = vi.spyOn(host, 'persistVevaviWorkspace');
  measurements.report(vevaviId, [measured('a', 100, 100)]);
  expect(deltas).toHaveLength(published);
  expect(persist).not.toHaveBeenCalled();

  // The report itself succeeds; the change around it fails afterwards. Memory is replaced only
  // after the commit, so 100 × 100 still counts and not 200 × 200.
  const fail = () => {
    measurements.report(vevaviId, [measured('a', 200, 200)]);
    throw new Error('No');
  };
  expect(() => unitOfWork.run(fail)).toThrow('No');
  expect(measurements.sizesFor(vevaviId, [node('a')])).toEqual(new Map([['a', { width: 100, height: 100 }]]));
});
