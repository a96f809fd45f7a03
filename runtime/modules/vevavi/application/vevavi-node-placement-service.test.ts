/*
 * Checks where VevaviNodePlacementService puts cards on a canvas, by comparing the points it
 * answers with literal coordinates, ranges or measures of overlap. A test opens a canvas, stores
 * cards and frames through `addNodes`, builds the service from what the fixture returns, and asks
 * for a place. Where sight matters, `see` comes first, because the view, the hand and the stage
 * that it reports steer the answers after it. No canvas is kept at module level, so the order of
 * the tests does not matter. The later tests mostly set up a crowded view and ask what gives way:
 * distance, sight, a group's frame, or the rule to cover no card.
 */
import { expect, it } from 'vitest';
import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import type { FixtureNode } from '../../../testing/vevavi-fixture.js';
import { openVevaviGeometry } from '../../../testing/vevavi-geometry-fixture.js';
import { overlapOf } from '../layout/rectangles.js';
import { VevaviNodePlacementService } from './vevavi-node-placement-service.js';

/**
 * Width is fixed at 300, so many expected numbers can be read off: a card at x 0 ends at 300, and
 * a neighbour at 364 leaves 64 between them. Below a card of height 100 at y 100, 248 leaves 48.
 */
const card = (id: string, x: number, y: number, height = 100): FixtureNode => ({
  id,
  x,
  y,
  data: { width: 300, height },
});
const rectangle = (x: number, y: number, width: number, height: number): Rectangle => ({ x, y, width, height });
/**
 * The odd top of `b` makes the middle between both tops 150.5, so that a test which expects 151
 * also fixes the rounding.
 */
const [a, b] = [card('a', 0, 100), card('b', 0, 201)];
/**
 * Its left edge at 350 leaves just 50 beside a card that ends at 300, so a new card to the right
 * of `a` runs into the frame. Tests that need a group around their cards override `x` and `data`.
 */
const frame: FixtureNode = { id: 'group', kind: 'group', x: 350, y: 0, data: { width: 2_000, height: 300 } };

/**
 * Builds a canvas, asks once for a place and answers it. Without `view` the service is never told
 * what the user sees, so these cases show the placement that goes by cards and edges alone.
 */
function nextPlace(nodes: FixtureNode[], edges: string[], sourceNodeIds?: string | string[], view?: Rectangle) {
  const { addNodes, documents, vevaviId, sessionId, ...canvas } = openVevaviGeometry();
  if (nodes.length > 0) addNodes(...nodes);
  // An edge's id also spells out its ends: 'a→c' is split at the arrow into source `a` and target
  // `c`. The defaults satisfy the type checker, since a split may yield fewer parts.
  for (const id of edges) {
    const [source = '', target = ''] = id.split('→');
    documents.insertEdgeIfMissing({ id, vevaviId, source, target });
  }
  // `addNodes`, `vevaviId` and `sessionId` were taken out of the fixture above, and `documents` is
  // handed back in here because the edges needed it, too.
  const placement = new VevaviNodePlacementService({ ...canvas, documents });
  // Has to run before `next`, which takes no view of its own and can go only by what was reported
  // for the session.
  if (view) placement.see(sessionId, { visibleBounds: view, zoom: 1 });
  // Brings the three forms of the argument to one list: undefined becomes [], 'a' becomes ['a'],
  // and a list stays as it is.
  return placement.next(sessionId, [sourceNodeIds ?? []].flat());
}

// Cases without a view. With one source, the usual place is 64 to the right and level with it;
// cards that follow from the same sources form a column, with 48 between them. For example, `c` at
// y 40 with height 200 ends at 240, so the next goes to 288. A source named twice counts once: the
// mean of the tops 100 and 201 is 150.5, so 151, whereas counting `a` twice would give 134. An id
// that no card has, such as 'gone', must not fail.
it.each<[string, FixtureNode[], string[], string | string[] | undefined, [x: number, y: number]]>([
  ['on an empty canvas', [], [], ['gone'], [170, 140]],
  ['right of everything', [card('a', 0, 0), card('b', -500, 700)], [], undefined, [364, 0]],
  ['below a full row', [card('a', 0, 0), card('b', 396, 0), card('c', 792, 0, 150)], [], undefined, [0, 198]],
  ['in the last row', [card('a', 0, 0), card('b', 900, 0), card('c', 0, 200)], [], undefined, [364, 200]],
  ['right of its source', [a, card('far', 900, 0)], [], 'a', [364, 100]],
  ['level with the middle of its sources', [a, b], [], ['a', 'b', 'a'], [364, 151]],
  ['below what has the same source', [a, card('c', 500, 40, 200)], ['a→c'], ['a'], [500, 288]],
  [
    'beside its source and not below the text that follows it',
    [a, { ...card('c', 500, 400), kind: 'instruction' }],
    ['a→c'],
    ['a'],
    [364, 100],
  ],
  ['beside a long column with the same source', [a, card('c', 500, 40, 1_000)], ['a→c'], ['a'], [864, 40]],
  [
    'in the last column with the same source',
    [a, card('c', 500, 40, 1_000), card('d', 864, 40)],
    ['a→c', 'a→d'],
    ['a'],
    [864, 188],
  ],
  ['beside what has a further source, and clear of that', [a, b, card('c', 500, 0)], ['a→c', 'b→c'], ['a'], [364, 148]],
  ['beside what has fewer sources', [a, b, card('c', 500, 0)], ['a→c'], ['a', 'b'], [364, 151]],
  ['right of everything when its source is a group', [a, { id: 'group', kind: 'group' }], [], 'group', [364, 100]],
  ['right of a group that is alone', [{ id: 'group', kind: 'group', y: 7 }], [], [], [364, 7]],
  [
    'beside the collapsed group that hides its source',
    [
      { id: 'group', kind: 'group', x: 20, y: 30, data: { width: 2_000, height: 900, collapsed: true } },
      { ...card('hidden', 1_500, 500), groupId: 'group' },
      { ...card('hidden too', 100, 100), groupId: 'group' },
    ],
    [],
    'hidden',
    [264, 30],
  ],
  ['clear of a card beside its source', [a, card('c', 450, 100)], [], 'a', [364, 248]],
  ['clear of a group beside its source', [a, frame], [], 'a', [364, 348]],
])('places a new node %s', (_case, nodes, edges, sourceNodeIds, [x, y]) => {
  // `toEqual` also pins the shape of the answer: a bare point, without a size.
  expect(nextPlace(nodes, edges, sourceNodeIds)).toEqual({ x, y });
});

/**
 * The second card starts at 364, the very place to the right of `a`, so that side is taken.
 */
const row = [card('a', 0, 0), card('b', 364, 0)];
/**
 * The group is stored as 600 wide and 400 high but is collapsed, and its member `a` is hidden in
 * it. A card made from `a` can keep clear either of the small collapsed group or of the room that
 * it takes when opened.
 */
const folded: FixtureNode[] = [
  { ...frame, x: 0, data: { width: 600, height: 400, collapsed: true } },
  { ...card('a', 250, 200), groupId: 'group' },
];
/**
 * Three columns and two rows, with gaps of 64 and 48. The card at 0, 0 gets the id 'a', because `x
 * || y` is 0 there; the others are named after their coordinates. This surrounds the source on the
 * left, on the right and below, which leaves the space above it.
 */
const amidOthers = [-364, 0, 364].flatMap((x) => [0, 148].map((y) => card(x || y ? `${x} ${y}` : 'a', x, y)));

// Cases with a view, in which the sides of the source are tried for one that is in sight. The
// numbers fit a new card of 220 by 160: on the left, 0 - 64 - 220 is -284, and above, 100 - 48 -
// 160 is -108. Amid the others the full gap would need y -208, but the view starts at -187, so the
// card goes there with a gap of 27. The folded group is cleared at 600 + 64 = 664 where the view
// reaches that far; in a view that ends at 600 the card goes to 244 instead.
it.each<
  [string, FixtureNode[], string[], view: [x: number, y: number, width: number, height: number], [number, number]]
>([
  ['to the right where that is in sight', [a], [], [0, 0, 700, 500], [364, 100]],
  ['below where the right is out of sight', [a], [], [0, 0, 500, 500], [0, 248]],
  ['to the left where the view ends below, too', [a], [], [-300, 0, 700, 300], [-284, 100]],
  ['above where nothing else is in sight', [a], [], [0, -200, 500, 450], [0, -108]],
  ['above it and not above its neighbours, if a little closer', amidOthers, [], [-364, -187, 1_028, 435], [0, -187]],
  [
    'beside its source where the column of variants leaves the view',
    [a, card('c', 0, 248)],
    ['a→c'],
    [0, 0, 600, 500],
    [364, 100],
  ],
  ['clear of others in sight', [...row, card('c', 0, 148)], [], [0, 0, 700, 500], [364, 150]],
  ['as ever where no side is in sight', [a], [], [0, 0, 400, 240], [364, 100]],
  ['beside the room that its folded group needs when it is open', folded, [], [0, 0, 1_000, 700], [664, 0]],
  ['right beside its folded group where that room fills the view', folded, [], [0, 0, 600, 400], [244, 0]],
])('places a card made from another one %s', (_case, nodes, edges, [x, y, width, height], place) => {
  // The source is `a` in all of these cases, and the view is what varies.
  const found = nextPlace(nodes, edges, 'a', { x, y, width, height });
  expect([found.x, found.y]).toEqual(place);
});

// Fixes that a hand reported with the view keeps the room under it free from cards of an agent,
// and that a draft counts with the size it is going to have.
it('lays what an agent makes beside what the user is about to put down, or writes', () => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const placement = new VevaviNodePlacementService(canvas);
  const sight = { visibleBounds: { x: 0, y: 0, width: 1_000, height: 500 }, zoom: 1 };
  const size = { width: 220, height: 112 };
  // Asks anew at each call and stores nothing, so differences between two answers come from what
  // `see` or `addNodes` did in between. The size is merged in so that the result can be measured
  // with `overlapOf`.
  const place = (isByUser = false) => ({ ...placement.next(sessionId, [], { ...size, isByUser }), ...size });
  placement.see(sessionId, sight);
  const usual = place();
  // Shifted by 100, the hand still overlaps the usual place, whose card is 220 wide. An agent's
  // card therefore has to move.
  const hand = { ...usual, x: usual.x + 100 };
  placement.see(sessionId, { ...sight, hand });
  expect(overlapOf(place(), hand)).toBe(0);
  // Taken while the hand is still reported, to be compared with the same question after the hand
  // is gone.
  const byUser = place(true);
  // A report without a hand replaces the earlier one entirely; a hand that lingered would keep the
  // agent's card away from `usual`.
  placement.see(sessionId, sight);
  // The user's card is at the same place with and without the hand, so one's own hand does not
  // push away what one makes. The agent's card is back where it was at first.
  expect([place(true), place()]).toEqual([byUser, usual]);

  // The note is going to be wider.
  const draft = { requestedKind: 'text' as const };
  // Put 200 to the left of the usual place: at its later width of 220 the note reaches 20 into
  // that place, so the next card has to give way.
  addNodes({ id: 'note', kind: 'instruction', x: usual.x - 200, y: usual.y, data: { draft } });
  expect(overlapOf(place(), { x: usual.x - 200, y: usual.y, width: 220, height: 151 })).toBe(0);
});

// Cards here are 220 by 100, and steps of 284 and 148 leave gaps of 64 and 48. A board keeps a
// wider distance from what was there before: the top row ends at 788 and the board starts at 900,
// which is 112 further, and below a card that ends at 100 it starts at 212. With 60 cards in three
// rows the view is full; the last row ends at 396, so the board starts at 508, at the left edge of
// the view instead of at the far end of the rows.
it.each<[string, { cards: [number, number][]; view: Rectangle; hand?: Point }, Point]>([
  [
    'clear of an earlier one, and not at the end of its last row',
    {
      cards: [0, 1, 2, 3, 4].map((at) => [(at % 3) * 284, Math.trunc(at / 3) * 148]),
      view: rectangle(0, 0, 1_600, 900),
    },
    { x: 900, y: 0 },
  ],
  ['where most of it is in sight', { cards: [[0, 0]], view: rectangle(0, 0, 800, 700) }, { x: 0, y: 212 }],
  [
    'below an open menu, and not above the view',
    { cards: [[0, 0]], view: rectangle(0, 0, 800, 700), hand: { x: 300, y: 250 } },
    { x: 0, y: 428 },
  ],
  [
    'at the nearer end of cards that fill the view',
    {
      cards: Array.from({ length: 60 }, (_, at) => [(at % 20) * 284, Math.trunc(at / 20) * 148]),
      view: rectangle(500, 0, 600, 300),
    },
    { x: 500, y: 508 },
  ],
  [
    'where it begins in sight, if a little higher than the cards beside it',
    {
      cards: [
        [0, 60],
        [0, 400],
        [284, 400],
        [568, 400],
        [852, 400],
      ],
      view: rectangle(0, 0, 700, 600),
    },
    { x: 351, y: 25 },
  ],
  [
    'in sight where the user sees nothing else',
    { cards: [[0, 0]], view: rectangle(-2_000, 0, 1_000, 500) },
    { x: -2_000, y: 0 },
  ],
])('lays a board of an agent %s', (_case, { cards, view, hand }, place) => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const size = { width: 220, height: 100 };
  addNodes(...cards.map(([x, y]) => ({ id: `${x} ${y}`, x, y, data: size })));
  const placement = new VevaviNodePlacementService(canvas);
  // The hand gets the size of a card, so the open menu covers y 250 to 350. A board that began at
  // 212 would run into it, hence the expected 428.
  placement.see(sessionId, { visibleBounds: view, zoom: 1, ...(hand && { hand: { ...hand, ...size } }) });
  // One lone card is tested with a wide board, four cards in its first row, which at 880 for the
  // cards alone cannot fit a view of 800. The others get a board of two cards and one.
  const rows = cards.length > 1 ? [[size, size], [size]] : [Array(4).fill(size), [size], [size]];
  // `nextInRows` takes alternative arrangements, here a single one, and answers a place per card.
  // The first of them is the upper left corner of the board.
  expect(placement.nextInRows(sessionId, [rows])[0]).toEqual(place);
});

// Six cards are offered in rows of four, three or two, and the width of the view decides. Four
// bare cards take 880, yet a view of 900 gets three columns, so the gaps have to be reckoned with.
it.each([
  ['four columns where the user sees room for them', 1_200, 4],
  ['three in a narrower view', 900, 3],
  ['two in one that is narrower still', 600, 2],
  ['the usual four where it ends out of sight in any case', 200, 4],
])('lays a board of an agent in %s', (_case, width, columns) => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const size = { width: 220, height: 100 };
  addNodes({ id: 'photo', x: 0, y: 0, data: size });
  const placement = new VevaviNodePlacementService(canvas);
  // The narrowest view is also just 150 high, so no arrangement can be wholly in sight and the
  // first one offered wins.
  const view = { x: 0, y: 0, width, height: width > 200 ? 900 : 150 };
  placement.see(sessionId, { visibleBounds: view, zoom: 1 });
  // Always cuts three rows, of which the last may be empty: by four, six cards give rows of 4, 2
  // and 0.
  const inRowsOf = (length: number) =>
    [0, 1, 2].map((row) =>
      Array(6)
        .fill(size)
        .slice(row * length, (row + 1) * length),
    );
  // The empty rows are dropped here. The widest arrangement comes first, which makes it the one to
  // fall back on.
  const arrangements = [4, 3, 2].map((length) => inRowsOf(length).filter((row) => row.length > 0));
  const places = placement.nextInRows(sessionId, arrangements);
  // Counts columns by their distinct left edges, which works because cards below each other share
  // the same x.
  expect(new Set(places.map(({ x }) => x)).size).toBe(columns);
});

// The first card ends at 800, exactly at the right edge of the view, so the others cannot follow
// behind it and have to form a column below.
it('keeps several cards together where the user sees them', () => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  addNodes(card('a', 0, 0), { ...card('first', 700, 0), data: { width: 100, height: 100 } });
  const placement = new VevaviNodePlacementService(canvas);
  placement.see(sessionId, { visibleBounds: { x: 0, y: 0, width: 800, height: 600 }, zoom: 1 });
  const size = { width: 100, height: 100 };
  // Wants both cards exactly under the first, in order from top to bottom, with the lower one
  // ending within the view's height of 600.
  const isColumnInSight = ([upper, lower]: Point[]) =>
    upper!.x === 700 && lower!.x === 700 && upper!.y > 0 && upper!.y < lower!.y && lower!.y + size.height <= 600;

  const origin = { sourceNodeIds: [], firstNodeId: 'first' };
  // The answer begins with the place of the first card itself, which is cut off before the check.
  expect(placement.nextForResults(sessionId, [size, size, size], origin).slice(1)).toSatisfy(isColumnInSight);
});

// Results are 100 by 100, and the view is 600 wide unless stated. From x 250, full gaps of 64
// would put the last at 578, ending at 678 and out of sight; gaps of 24 put it at 498, ending at
// 598. In a view of 580 even that does not fit, so the second result keeps the full gap at 414 and
// the third begins a line below the first, at 200 + 100 + 48 = 348.
it.each<[string, { x: number; walls?: number[]; view?: number }, [number, number][]]>([
  [
    'behind the first where there is room',
    { x: 0 },
    [
      [164, 200],
      [328, 200],
    ],
  ],
  [
    'below it at the edge of the view',
    { x: 500 },
    [
      [500, 348],
      [500, 496],
    ],
  ],
  [
    'behind it and closer together, rather than on both sides of it',
    { x: 250 },
    [
      [374, 200],
      [498, 200],
    ],
  ],
  [
    'closer together between others',
    { x: 250, walls: [0] },
    [
      [374, 200],
      [498, 200],
    ],
  ],
  [
    'in a second line where one has no room',
    { x: 250, walls: [20], view: 580 },
    [
      [414, 200],
      [250, 348],
    ],
  ],
])('puts results in line with the first: %s', (_case, { x, walls = [], view = 600 }, places) => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const size = { width: 100, height: 100 };
  // Tells the cards apart by their left edge: the one at `x` is the first result, any other is a
  // wall. The size replaces the width of 300 that `card` sets.
  addNodes(...[x, ...walls].map((left) => ({ ...card(left === x ? 'first' : 'wall', left, 200), data: size })));
  const placement = new VevaviNodePlacementService(canvas);
  placement.see(sessionId, { visibleBounds: { x: 0, y: 0, width: view, height: 600 }, zoom: 1 });
  const origin = { sourceNodeIds: [], firstNodeId: 'first' };
  const [first, ...others] = placement.nextForResults(sessionId, [size, size, size], origin);
  expect([first, ...others].map((place) => [place!.x, place!.y])).toEqual([[x, 200], ...places]);
});

// The first card is still a draft and gets a result 179 wide and 101 high. From 449 it would end
// at 628: clear of a source at 664, but 8 over one at 620, so there it moves to 421 and ends at
// 600. The others then follow from the moved corner, not from the old one: down by 101 + 48 = 149,
// or to the right by 179 + 64 = 243.
it.each<[string, { source: [number, number]; wall?: number; width: number }, (number | string)[]]>([
  [
    'keeps its corner, also beside a source on its right',
    { source: [664, 200], width: 179 },
    [449, '449 349', '449 498'],
  ],
  ['grows away from a source that it would cover', { source: [620, 200], width: 179 }, [421, '421 349', '421 498']],
  ['grows to the right behind its source', { source: [200, 200], width: 179 }, [449, 692, 935]],
  ['does not grow over another card', { source: [664, 200], wall: 430, width: 179 }, [449, '449 349', '449 498']],
])('keeps results of one order at even distances: the first %s', (_case, { source, wall, width }, places) => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const size = { width: 100, height: 100 };
  addNodes(
    { id: 'first', kind: 'instruction', x: 449, y: 200, data: { draft: { requestedKind: 'image' } } },
    { id: 'source', x: source[0], y: source[1], data: size },
    ...(wall === undefined ? [] : [{ id: 'wall', x: wall - 100, y: 200, data: size }]),
  );
  const placement = new VevaviNodePlacementService(canvas);
  placement.see(sessionId, { visibleBounds: { x: -200, y: 0, width: 2_000, height: 600 }, zoom: 1 });
  const result = { width, height: 101 };
  const origin = { sourceNodeIds: ['source'], firstNodeId: 'first', isOfCard: true };
  const found = placement.nextForResults(sessionId, [result, result, result], origin);
  // Results in the line of the first appear as plain numbers, and those in other lines as 'x y',
  // so one list shows both the places and the direction.
  expect(found.map(({ x, y }) => (y === 200 ? x : `${x} ${y}`))).toEqual(places);
});

// A card of 180 by 101 becomes 101 by 180 and should move no more than it has to. In a group that
// ends at 270 it would reach 280, so it rises to 78 and ends 12 above the frame's edge. A card
// below that starts at 250 lifts it to 44. It keeps its corner if the group is too low anyway, if
// its size stays the same, or if it already overlapped another card before.
it.each<[string, { groupHeight?: number; others?: Rectangle[]; size: [number, number] }, [number, number]]>([
  ['keeps its corner', { others: [rectangle(100, 400, 180, 101)], size: [101, 180] }, [100, 100]],
  ['stays in its group', { groupHeight: 250, size: [101, 180] }, [100, 78]],
  ['sticks out of a group without room', { groupHeight: 219, size: [101, 180] }, [100, 100]],
  ['gives way to what is below', { others: [rectangle(100, 250, 180, 101)], size: [101, 180] }, [100, 44]],
  ['is as large', { others: [rectangle(120, 120, 180, 101)], size: [180, 101] }, [100, 100]],
  ['lay upon others', { others: [rectangle(120, 120, 180, 101)], size: [101, 180] }, [100, 100]],
])('leaves a card that gets a picture of another shape where it is, if it %s', (_case, given, place) => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const { groupHeight, others = [], size } = given;
  const [width, height] = size;
  const group: FixtureNode = { id: 'group', kind: 'group', x: 60, y: 20, data: { width: 500, height: groupHeight } };
  // The group and the membership are added together or not at all. An absent `groupHeight` makes
  // the second spread add nothing.
  addNodes(
    ...(groupHeight ? [group] : []),
    { id: 'card', x: 100, y: 100, data: { width: 180, height: 101 }, ...(groupHeight && { groupId: 'group' }) },
    ...others.map(({ x, y, ...data }, at) => ({ id: `${at}`, x, y, data })),
  );
  const placement = new VevaviNodePlacementService(canvas);
  const origin = { sourceNodeIds: [], firstNodeId: 'card', isOfCard: true };
  const [found] = placement.nextForResults(sessionId, [{ width, height }], origin);
  expect([found!.x, found!.y]).toEqual(place);
});

// The cards end at y 650 and the view at 800, so no free strip in sight is high enough for posters
// of 300.
it('lays further results partly out of sight rather than upon other cards', () => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const poster = { width: 200, height: 300 };
  const photos = [0, 1, 2, 3, 4, 5].map((at) => ({
    id: `${at}`,
    x: 240 + (at % 3) * 220,
    y: Math.floor(at / 3) * 340,
    data: { width: 200, height: 310 },
  }));
  addNodes({ id: 'first', x: 20, y: 20, data: poster }, { id: 'below', x: 0, y: 350, data: poster }, ...photos);
  const placement = new VevaviNodePlacementService(canvas);
  placement.see(sessionId, { visibleBounds: { x: 0, y: 0, width: 880, height: 800 }, zoom: 1 });
  const origin = { sourceNodeIds: [], firstNodeId: 'first', isOfCard: true };
  const [, ...others] = placement.nextForResults(sessionId, [poster, poster, poster], origin);
  // The places have to begin below the cards but still within the view, so that the upper part of
  // the posters shows and leads the user to the rest.
  for (const place of others) {
    expect(place.y).toBeGreaterThan(650);
    expect(place.y).toBeLessThan(800);
  }
});

// The wall covers the whole view, and another card lies at x 9000. The answer stays next to the
// view: at -268 a card 220 wide ends 48 before the wall, whereas following the far card would lead
// the user thousands of pixels away.
it('leads the view not far away where it is full', () => {
  const wall = card('wall', 0, 0, 900);
  const view = { x: 0, y: 0, width: 300, height: 300 };
  expect(nextPlace([wall, card('far', 9_000, 0)], [], [], view)).toEqual({ x: -268, y: 300 });
});

it('lays the result of a tool at the nearest free place to its picture where the view is full', () => {
  // Spreads of a book, each filled by a photo, and room for one card between two of them.
  const spreads = [0, 400, 800, 1_400, 1_800].flatMap((y, at): FixtureNode[] => [
    { id: `spread ${at}`, kind: 'group', x: 0, y, data: { width: 900, height: 350 } },
    { id: `photo ${at}`, x: 40, y: y + 60, data: { width: 820, height: 250 }, groupId: `spread ${at}` },
  ]);
  // The view is taken up by the spreads, and the room between the third and fourth, from y 1150 to
  // 1400, lies further down than the view goes. The result goes 24 to the right of the frame that
  // ends at 900, level with its photo at 460.
  const place = nextPlace(spreads, [], 'photo 1', { x: 0, y: 380, width: 880, height: 600 });
  expect(place).toEqual({ x: 924, y: 460 });
});

// At 424 a new card fits between `a` and the right edge of the group. With `b` from 400 to 700
// that place is taken, and the card goes below the frame, which ends at 300, instead of squeezing
// in.
it('puts what follows from a card beside it in its group where that has room, or else outside', () => {
  const place = (...others: FixtureNode[]) => {
    const group: FixtureNode = { ...frame, x: 0, data: { width: 1_100, height: 300 } };
    const source = { ...card('a', 60, 60), groupId: 'group' };
    return nextPlace([group, source, ...others], [], 'a', { x: -100, y: -100, width: 1_500, height: 1_000 });
  };
  expect(place()).toEqual({ x: 424, y: 60 });
  expect(place({ ...card('b', 400, 60), groupId: 'group' }).y).toBeGreaterThan(300);
});

// Between `a`, which ends at 360, and `b` at 644 there are 284 free. A crop 190 wide leaves 47 on
// both sides and may stay there; one of 260 would leave 12, which counts as wedged. That one goes
// below `a`, at 160 + 24 = 184, and still ends at 284, inside the frame. The large card below
// keeps the space under the group from being an easy way out.
it('lays the result of a tool close to its picture, and not wedged between the others of its group', () => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  addNodes(
    { ...frame, x: 0, data: { width: 1_000, height: 300 } },
    { ...card('a', 60, 60), groupId: 'group' },
    { ...card('b', 644, 60), groupId: 'group' },
    { ...card('below', -100, 330), data: { width: 1_100, height: 600 } },
  );
  const placement = new VevaviNodePlacementService(canvas);
  const visibleBounds = { x: -100, y: -100, width: 1_500, height: 1_000 };
  placement.see(sessionId, { visibleBounds, zoom: 1 });
  const crop = (width: number) => placement.nextForTool(sessionId, 'a', { width, height: 100 });
  expect(crop(190).x).toBeLessThan(500);
  expect(crop(260)).toEqual({ x: 60, y: 184 });
});

// Four photos enclose a draft at 0, 0 whose result is 180 wide. With the right photo at 181 it
// fits where it is, 1 short of that photo. At 175 it would reach 5 over it and has to move.
it('lets a result give way to the cards over which it would grow, and go elsewhere where it has no room', () => {
  const filled = (gap: number) => {
    const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
    const photos = [card('above', 0, -300, 290), card('left', -310, 0, 400), card('right', gap, 0, 400)];
    const draft = { id: 'first', kind: 'instruction' as const, x: 0, y: 0, data: { draft: {} } };
    addNodes(...photos, draft, card('below', 0, 160, 240));
    const placement = new VevaviNodePlacementService(canvas);
    placement.see(sessionId, { visibleBounds: { x: -400, y: -400, width: 1_500, height: 1_200 }, zoom: 1 });
    const size = { width: 180, height: 101 };
    const origin = { sourceNodeIds: [], firstNodeId: 'first', isOfCard: true };
    const [place] = placement.nextForResults(sessionId, [size], origin);
    // Free means that the result overlaps none of the four photos. The draft is left out, since
    // the result takes its place.
    const isFree = [...photos, card('below', 0, 160, 240)].every(
      ({ x = 0, y = 0, data }) => overlapOf({ ...place!, ...size }, { ...(data as Rectangle), x, y }) === 0,
    );
    return { ...place!, isFree };
  };
  expect(filled(181)).toEqual({ x: 0, y: 0, isFree: true });
  // Asks just that no card is covered and leaves the place itself open, as moving aside and going
  // elsewhere are both acceptable.
  expect(filled(175)).toMatchObject({ isFree: true });
});

// The measured width of 800 wins over the stored 300: 800 + 64 is 864. The question is asked with
// the id of the canvas instead of a session, which has to work, too.
it('goes by the measured size of cards', () => {
  const { addNodes, measurements, measured, vevaviId, ...canvas } = openVevaviGeometry();
  addNodes(a);
  measurements.report(vevaviId, [measured('a', 800, 50)]);
  expect(new VevaviNodePlacementService({ ...canvas, measurements }).next(vevaviId)).toEqual({ x: 864, y: 100 });
});

// The dropped card is 100 by 100 at 400, 100. An open group is no obstacle, so it stays there
// inside the frame, while a collapsed one counts like a card and pushes it to 444. The member
// stored at 350, 50 would lie under the hand, but it is hidden in a group collapsed at x 2000 and
// must not count.
it.each<[string, FixtureNode[], Point]>([
  ['into the open group under the hand', [{ ...frame, x: 0 }], { x: 400, y: 100 }],
  ['beside a collapsed one', [{ ...frame, x: 250, y: 50, data: { collapsed: true } }], { x: 444, y: 100 }],
  [
    'where the members of a collapsed group are hidden',
    [
      { ...frame, x: 2_000, data: { collapsed: true } },
      { ...card('a', 350, 50), groupId: 'group' },
    ],
    { x: 400, y: 100 },
  ],
])('lays what the user brings %s', (_case, nodes, place) => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  addNodes(...nodes);
  const placement = new VevaviNodePlacementService(canvas);
  placement.see(sessionId, { visibleBounds: { x: 0, y: 0, width: 1_000, height: 700 }, zoom: 1 });
  const dropped = { x: 400, y: 100, width: 100, height: 100 };
  expect(placement.atHand(sessionId, [[dropped]])).toEqual([place]);
});

// The caption lies under the dropped rectangle, so the first card has to give way. The same drop
// repeated must then go on from where that card came to lie, not from the hand.
it('goes on by even steps from what the hand has put there before, also where that had to give way', () => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  addNodes({ id: 'caption', x: 450, y: 330, data: { width: 100, height: 44 } }, card('photo', 400, 200, 100));
  const placement = new VevaviNodePlacementService(canvas);
  placement.see(sessionId, { visibleBounds: { x: 0, y: 0, width: 1_000, height: 700 }, zoom: 1 });
  // Stores the card before the next drop, so that the following call finds the place taken.
  const put = (id: string) => {
    const [place] = placement.atHand(sessionId, [[rectangle(420, 300, 180, 100)]]);
    addNodes({ id, ...place, data: { width: 180, height: 100 } });
    return place!;
  };
  const first = put('first');
  expect(first).not.toEqual({ x: 420, y: 300 });
  // Both steps are measured from the first card: 24 for the second and 48 for the third, to the
  // right and down alike.
  for (const [id, step] of [
    ['second', 24],
    ['third', 48],
  ] as const) {
    expect(put(id)).toEqual({ x: first.x + step, y: first.y + step });
  }
});

// `forCopies` answers how far the copied cards are shifted as a whole. Here they begin at 0, 0, so
// the shift is also the corner of the copy.
it('puts copies at the hand, or beside their originals for who has not moved it from there', () => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  addNodes({ ...frame, x: 0, data: { width: 400, height: 300 } }, { ...card('a', 50, 80), groupId: 'group' });
  const placement = new VevaviNodePlacementService(canvas);
  placement.see(sessionId, { visibleBounds: { x: 0, y: 0, width: 1_000, height: 700 }, zoom: 1 });
  const paste = (originalId: string, hand?: Point) => {
    const cards = [{ x: 0, y: 0, width: 300, height: 100 }];
    const copies = { cards, originalIds: [originalId], hand, isGroup: originalId === 'group' };
    const { x, y } = placement.forCopies(sessionId, copies);
    return [x, y];
  };
  // Centred at the hand: 700 - 150 and 500 - 50.
  expect(paste('a', { x: 700, y: 500 })).toEqual([550, 450]);
  // Centred, this copy would lie at 50, 80, exactly on card `a`, and hide it. It is set off by 24
  // both ways. As its original is not on this canvas, there is nothing to put it beside.
  expect(paste('elsewhere', { x: 200, y: 130 })).toEqual([74, 104]);
  // The hand still rests on the original, which covers 50 to 350 and 80 to 180, so it counts as
  // not moved. The copy goes to the right of the original and also clear of the frame that ends at
  // 400. Without a hand, as in the next line, the answer is the same.
  expect(paste('a', { x: 200, y: 130 })).toEqual([428, 80]);
  expect(paste('a')).toEqual([428, 80]);
  // A copied group goes beside the frame, at 400 + 64, because the hand is still within the
  // original group.
  expect(paste('group', { x: 200, y: 20 })).toEqual([464, 0]);
});

it('shows the user a new card even where the view is full, in a group with room or else on top', () => {
  const place = (nodes: FixtureNode[], isByUser: boolean) => {
    const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
    addNodes(...nodes);
    const placement = new VevaviNodePlacementService(canvas);
    placement.see(sessionId, { visibleBounds: { x: 0, y: 0, width: 1_000, height: 700 }, zoom: 1 });
    return placement.next(sessionId, [], { width: 220, height: 160, isByUser });
  };
  const group: FixtureNode = { ...frame, x: -100, y: -100, data: { width: 1_300, height: 1_000 } };
  const member = { ...card('a', 300, 200, 300), groupId: 'group' };
  const wall: FixtureNode = { id: 'wall', x: -100, y: -100, data: { width: 900, height: 1_000 } };
  // The member ends at 600 and the view at 1000, so a card of 220 is wholly in sight and clear of
  // the member from 624 to 780. The frame fills the view but gives room inside.
  expect(place([group, member], true)).toSatisfy(({ x }: Point) => x >= 624 && x <= 780);
  // The wall leaves 200 free, 20 less than the card needs. For the user, the card overlaps the
  // wall a little and is wholly in sight.
  expect(place([wall], true)).toSatisfy(({ x }: Point) => x >= 770 && x <= 780);
  // For an agent the same canvas is decided the other way round: the card covers nothing and
  // sticks out of the view.
  expect(place([wall], false).x).toBeGreaterThan(800);
});

// Six cards in a block of 850 by 450 keep their arrangement, so the block as a whole needs free
// ground. It is tried both as copies and as new files.
it.each<[string, Rectangle[], copied: string[], hand?: Point]>([
  ['among others', [rectangle(100, 100, 160, 110), rectangle(700, 100, 160, 110), rectangle(400, 400, 160, 110)], []],
  ['in a full view', [rectangle(0, 0, 1_000, 700)], []],
  ['beside their originals', [rectangle(0, 0, 900, 600)], ['0']],
  ['at the hand', [rectangle(100, 100, 160, 110), rectangle(400, 400, 160, 110)], [], { x: 450, y: 400 }],
])('lays many cards upon no other %s', (_case, others, originalIds, hand) => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  addNodes(...others.map(({ x, y, width, height }, at) => ({ id: `${at}`, x, y, data: { width, height } })));
  const placement = new VevaviNodePlacementService(canvas);
  placement.see(sessionId, { visibleBounds: rectangle(0, 0, 1_000, 700), zoom: 1 });
  const cards = [0, 1, 2, 3, 4, 5].map((at) => rectangle((at % 3) * 300, Math.floor(at / 3) * 250, 250, 200));
  const { x, y } = placement.forCopies(sessionId, { cards, originalIds, hand, isGroup: false });
  // The answer for copies is one shift for all cards, so it is added to each. `nextTogether`
  // answers a place per card instead, which replaces the corner below.
  const copies = cards.map((one) => ({ ...one, x: one.x + x, y: one.y + y }));
  const files = placement.nextTogether(sessionId, [cards]).map((place, at) => ({ ...cards[at]!, ...place }));
  for (const came of [copies, files]) {
    expect(came.filter((one) => others.some((other) => overlapOf(one, other) > 0))).toEqual([]);
  }
});

// A wall fills the view exactly. Otherwise both ways of adding cards prefer being seen and cover
// it; for a message they have to leave it uncovered, even if that leads out of sight.
it('lays what is for a message over nothing, although the view is full', () => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const wall = { ...card('wall', 0, 0, 700), data: { width: 1_000, height: 700 } };
  addNodes(wall);
  const placement = new VevaviNodePlacementService(canvas);
  placement.see(sessionId, { visibleBounds: { x: 0, y: 0, width: 1_000, height: 700 }, zoom: 1 });
  const files = [{ x: 0, y: 0, width: 900, height: 600 }];
  const copies = { cards: files, originalIds: ['wall'], isGroup: false };
  // Answers two flags, for new files first and for copies second. The file begins at 0, 0, so the
  // shift from `forCopies` can be used as a place.
  const coverWall = (isForMessage: boolean) =>
    [
      ...placement.nextTogether(sessionId, [files], [], isForMessage),
      placement.forCopies(sessionId, { ...copies, isForMessage }),
    ].map((place) => overlapOf({ ...files[0]!, ...place }, { x: 0, y: 0, ...wall.data }) > 0);
  expect(coverWall(false)).toEqual([true, true]);
  expect(coverWall(true)).toEqual([false, false]);
});

// Eight pieces, four in a row, are asked for one by one, yet they have to form one block. Below
// the photos 400 pixels are free in the first case. In the second there are 200, while two rows of
// the draft's height of 90 with a gap of 24 take 204, so the block is just partly in sight.
it.each([
  ['in sight', 380],
  ['partly in sight, where the rest is full', 600],
])('lays all pieces of a picture side by side on free ground %s', (_, freeBelow) => {
  const pieces = [0, 1, 2, 3, 4, 5, 6, 7].map((at) => ({
    left: (at % 4) * 400,
    top: Math.floor(at / 4) * 200,
    width: 400,
    height: 200,
  }));
  const photos = [0, 1, 2].map((column) => card(`${column}`, column * 340, 0, freeBelow - 20));
  const draft = { id: 'first', x: 850, y: 200, data: { width: 180, height: 90 } };
  // Answers a function that asks for the place of one piece. With `place`, the draft stands where
  // the first piece has been laid, as it does when the later ones are asked for.
  const canvasWith = (place?: Point) => {
    const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
    addNodes(...photos, { ...draft, ...place });
    const placement = new VevaviNodePlacementService(canvas);
    placement.see(sessionId, { visibleBounds: { x: 0, y: 0, width: 1_020, height: 780 }, zoom: 1 });
    return (index: number) => placement.nextForPiece(sessionId, { pieces, index, firstNodeId: 'first' })!;
  };
  const first = canvasWith()(0);
  // The other pieces are never stored, so each place has to follow from the first card and the
  // index alone. If the ground were chosen anew for each piece, the block would fall apart.
  const placeOf = canvasWith(first);
  const laid = [first, ...[1, 2, 3, 4, 5, 6, 7].map(placeOf)];
  expect(first.y).toBeGreaterThan(freeBelow - 20);
  expect(first.y).toBeLessThan(780);
  expect(new Set(laid.map(({ x }) => x)).size).toBe(4);
  // Pieces 0 to 3 share the y of the first and 4 to 7 that of the fifth, so both rows are level.
  expect(laid.map(({ y }) => y)).toEqual([0, 1, 2, 3, 4, 5, 6, 7].map((at) => laid[at < 4 ? 0 : 4]!.y));
});

// The block is three drafts of 155 by 117 each way with gaps of 24: 3 × 155 + 48 is 513, and 3 ×
// 117 + 48 is 399. A group's frame may lie under it, cards may not, even if the block then has to
// leave the view.
it.each<[where: string, others: FixtureNode[], isInSight: boolean]>([
  // 520 pixels are free beside the source, and the three columns take 513.
  ['in a narrow part that is just wide enough', [], true],
  [
    'on the frame of a group that fills the view',
    [{ ...frame, x: -500, y: -500, data: { width: 3_000, height: 3_000 } }],
    true,
  ],
  [
    'out of sight, rather than on cards that fill the view',
    [0, 1, 2, 3, 4].map((row) => card(`${row}`, 100, row * 180, 150)),
    false,
  ],
])('lays nine pieces wholly %s', (_, others, isInSight) => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const source = { id: 'source', x: 560, y: 300, data: { width: 240, height: 117 } };
  const nodes: FixtureNode[] = [...others, source, { id: 'first', x: 590, y: 440, data: { width: 155, height: 117 } }];
  addNodes(...nodes);
  const placement = new VevaviNodePlacementService(canvas);
  const view = rectangle(0, 0, 820, 860);
  placement.see(sessionId, { visibleBounds: view, zoom: 1 });
  const pieces = [0, 300, 600].flatMap((top) => [0, 400, 800].map((left) => ({ left, top, width: 400, height: 300 })));
  const block = {
    ...placement.nextForPiece(sessionId, { pieces, index: 0, firstNodeId: 'first' })!,
    width: 513,
    height: 399,
  };
  // The overlap equals the area of the block exactly when all of it is in sight; being partly in
  // sight counts as false.
  expect(overlapOf(block, view) === block.width * block.height).toBe(isInSight);
  // The first card is left out because the first piece takes its place, and groups because the
  // block may lie on their frames.
  const covered = nodes.filter(
    ({ id, kind, x = 0, y = 0, data }) =>
      id !== 'first' && kind !== 'group' && overlapOf(block, { ...(data as Rectangle), x, y }) > 0,
  );
  expect(covered).toEqual([]);
});

// The photos stand 40 apart and fill the view, so no card of 300 by 100 finds free room in it.
// What the user makes stays within reach of its source, whereas further results go below the last
// row, which ends at 660.
it('leaves a card that follows from one of the user near that where nothing is free, and results beside all others', () => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const photos = [0, 1, 2, 3, 4].flatMap((row) =>
    [0, 1, 2, 3, 4, 5].map((column) => ({ ...card(`${column} ${row}`, column * 340, row * 140) })),
  );
  addNodes(...photos);
  const placement = new VevaviNodePlacementService(canvas);
  const view = { x: 0, y: 0, width: 1_980, height: 660 };
  placement.see(sessionId, { visibleBounds: view, zoom: 1 });
  const size = { width: 300, height: 100 };
  const [x, y] = [2 * 340, 2 * 140];
  const isNear = (place: Point) => Math.abs(place.x - x) < 700 && Math.abs(place.y - y) < 200;
  expect(placement.next(sessionId, ['2 2'], { ...size, isByUser: true })).toSatisfy(isNear);
  const origin = { sourceNodeIds: [], firstNodeId: '2 2', isOfCard: true };
  expect(placement.nextForResults(sessionId, [size, size], origin)).toEqual([
    { x, y },
    { x, y: 728 },
  ]);
});

// Four rows end at 550 and leave 300 free down to the edge of the view, enough for a result 150
// high. Six rows end at 850, exactly at that edge, so nothing is free in sight.
it('lays what a tool makes from a photo upon no other: into free room in sight, or else close to that photo', () => {
  const place = (rows: number, source: string) => {
    const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
    const tops = Array.from({ length: rows }, (_, row) => row * 150);
    const photos = tops.flatMap((y, row) => [0, 1, 2].map((column) => card(`${column} ${row}`, column * 330, y)));
    addNodes(...photos);
    const placement = new VevaviNodePlacementService(canvas);
    const view = { x: 0, y: 0, width: 960, height: 850 };
    placement.see(sessionId, { visibleBounds: view, zoom: 1 });
    const size = { width: 300, height: 150 };
    const found = { ...size, ...placement.nextForTool(sessionId, source, size) };
    const isFree = photos.every(({ x = 0, y = 0 }) => overlapOf(found, { x, y, width: 300, height: 100 }) === 0);
    // `seen` is the share of the result within the view: 1 is wholly in sight and 0 not at all.
    return { isFree, seen: overlapOf(found, view) / (size.width * size.height) };
  };
  expect(place(4, '1 0')).toEqual({ isFree: true, seen: 1 });
  for (const source of ['0 0', '1 2', '2 5']) expect(place(6, source)).toEqual({ isFree: true, seen: 0 });
});

// The stage reaches further than the visible bounds, which end at 702 and 791, whereas the stage
// ends at 737 and 857. The result may use that margin.
it('puts what a tool makes close to the edge of the view rather than partly beyond it', () => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const cards = {
    source: rectangle(317, 441, 179, 101),
    teapot: rectangle(152, 596, 117, 154),
    flower: rectangle(568, 483, 135, 134),
    text: rectangle(375, 685, 220, 64),
  };
  addNodes(
    { id: 'group', kind: 'group', x: 49, y: 120, data: { width: 647, height: 310 } },
    ...Object.entries(cards).map(([id, { x, y, ...data }]) => ({ id, x, y, data })),
  );
  const placement = new VevaviNodePlacementService(canvas);
  const bounds = rectangle(13, 26, 724, 831);
  placement.see(sessionId, { visibleBounds: rectangle(48, 91, 654, 700), zoom: 0.92, stage: { bounds, bars: [] } });
  const size = { width: 143, height: 126 };
  const found = { ...size, ...placement.nextForTool(sessionId, 'source', size) };
  expect(Object.values(cards).every((card) => overlapOf(card, found) === 0)).toBe(true);
  // The rectangle is slightly larger than the stage, so the check tolerates a few pixels but not a
  // result cut off by the edge.
  expect(overlapOf(found, rectangle(0, 0, 750, 870))).toBe(size.width * size.height);
});

// The member ends at 330 and the frame at 400, so a strip of 70 is left for files 100 wide. The
// row would lie across the member; the column fits beside it if it sticks out by 30 to 50.
it('lays several files that are dropped on a full group where that has room, and if they stick out of it', () => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const group: FixtureNode = { id: 'group', kind: 'group', x: 0, y: 0, data: { width: 400, height: 600 } };
  addNodes(group, { ...card('a', 30, 80, 450), groupId: 'group' });
  const placement = new VevaviNodePlacementService(canvas);
  placement.see(sessionId, { visibleBounds: { x: 0, y: 0, width: 600, height: 700 }, zoom: 1 });
  const files = [0, 1, 2].map((row) => ({ x: 280, y: 100 + row * 140, width: 100, height: 100 }));
  const inRow = [0, 1, 2].map((column) => ({ x: 140 + column * 140, y: 240, width: 100, height: 100 }));
  // Two arrangements of the same files are offered, the row first. That all of them end up in the
  // narrow range of x shows that the column was taken.
  const places = placement.atHand(sessionId, [inRow, files]);
  expect(places.every(({ x }) => x >= 330 && x <= 350)).toBe(true);
});

it('takes a card wholly into the group under the hand where that has room close by', () => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  addNodes(
    { id: 'group', kind: 'group', x: 0, y: 0, data: { width: 700, height: 400 } },
    { ...card('photo', 20, 60, 320), groupId: 'group' },
  );
  const placement = new VevaviNodePlacementService(canvas);
  placement.see(sessionId, { visibleBounds: rectangle(-100, -100, 1_000, 800), zoom: 1 });
  const put = (x: number, y: number) => {
    const wished = rectangle(x - 75, y - 100, 150, 200);
    return placement.atHand(sessionId, [[wished]], { hand: { x, y } })[0];
  };
  // The wished card would end at 480, beyond the frame's edge at 400. It moves straight up to 188
  // and ends at 388, 12 inside the frame, without leaving the hand sideways.
  expect(put(600, 380)).toEqual({ x: 525, y: 188 });
  const onPhoto = { x: 150, y: 250 };
  // On the photo, the free room of the group lies to the right of 320, too far from the hand. The
  // card begins left of the hand instead of being carried there.
  expect(put(onPhoto.x, onPhoto.y)!.x).toBeLessThan(onPhoto.x);
});

// Between the edge of the stage at 10 and the photo at 170 there is a strip of 160, and a tool bar
// covers it down to y 600. The crop of 140 by 100 fits below that bar, and from y 690 at the
// latest, since the stage ends at 790.
it('lets what a tool makes come close to the edges of the view, clear of its tool bars', () => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const photo = { ...card('photo', 170, 100, 700), data: { width: 830, height: 700 } };
  addNodes(photo);
  const placement = new VevaviNodePlacementService(canvas);
  const stage = { bounds: rectangle(10, 10, 980, 780), bars: [rectangle(0, 0, 150, 600)] };
  placement.see(sessionId, { visibleBounds: rectangle(50, 80, 900, 640), zoom: 1, stage });
  const size = { width: 140, height: 100 };
  const crop = placement.nextForTool(sessionId, 'photo', size);
  expect(crop).toSatisfy(({ x, y }: Point) => x >= 10 && x <= 22 && y >= 620 && y <= 690);
  // Who drops a photo wants it there.
  const dropped = rectangle(15, 20, 140, 50);
  expect(placement.atHand(sessionId, [[dropped]])).toEqual([{ x: 15, y: 20 }]);
});

// There is free room in sight above the other cards, from y 0 to 180, but that is far from the
// first result at 500. Below it, y 640 to 680 is close, though a card of 120 then ends beyond the
// view's edge at 750.
it('puts results a little out of sight, rather than far away from the first', () => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const size = { width: 120, height: 120 };
  addNodes(
    { id: 'first', x: 0, y: 500, data: size },
    { id: 'wall', x: 150, y: 180, data: { width: 850, height: 440 } },
    { id: 'other', x: 0, y: 180, data: { width: 120, height: 280 } },
  );
  const placement = new VevaviNodePlacementService(canvas);
  placement.see(sessionId, { visibleBounds: rectangle(0, 0, 1_000, 750), zoom: 1 });
  const origin = { sourceNodeIds: [], firstNodeId: 'first', isOfCard: true };
  const [, ...others] = placement.nextForResults(sessionId, [size, size, size], origin);
  expect(others.every(({ y }) => y > 640 && y < 680)).toBe(true);
});

// The hand is at 180, 140, where the gaps of 40 between the cards cross. A card of 150 centred
// there covers its neighbours. With a source it has to find free ground; without one it stays
// under the hand.
it('leads a line that is let go of between cards into free room, and leaves what is dropped there at the hand', () => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const places = [0, 200, 400].flatMap((x) => [0, 160].map((y) => rectangle(x, y, 160, 120)));
  addNodes(...places.map(({ x, y, ...data }, at) => ({ id: `${at}`, x, y, data })));
  const placement = new VevaviNodePlacementService(canvas);
  placement.see(sessionId, { visibleBounds: rectangle(-20, -20, 800, 700), zoom: 1 });
  const put = (sourceNodeIds: string[]) => {
    const [place] = placement.atHand(sessionId, [[rectangle(105, 65, 150, 150)]], { sourceNodeIds });
    const card = { ...place!, width: 150, height: 150 };
    return { card, covered: places.filter((other) => overlapOf(card, other) > 0).length };
  };
  expect(put(['0']).covered).toBe(0);
  // A rectangle of one pixel at the hand is covered entirely if the overlap is 1, so the card
  // still lies there.
  expect(overlapOf(put([]).card, rectangle(180, 140, 1, 1))).toBe(1);
});

// The frame ends at 744 and a loose card follows at 801, so the room right behind the group is
// narrow, while the left of the view is wide open. The result still has to go to the right, nearer
// to its photo in the middle column.
it('lays what a tool makes from a photo in a group rather close behind that group than before all of its photos', () => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const member = (x: number, y = 0) => ({ id: `${x} ${y}`, x, y, groupId: 'group', data: { width: 180, height: 100 } });
  addNodes(
    { id: 'group', kind: 'group', x: -36, y: -53, data: { width: 780, height: 320 } },
    ...[0, 244, 488].flatMap((x) => [member(x), member(x, 165)]),
    ...[801, 1_043].map((x) => ({ ...member(x), groupId: undefined })),
    { id: 'above', x: -36, y: -517, data: { width: 1_010, height: 390 } },
  );
  const placement = new VevaviNodePlacementService(canvas);
  placement.see(sessionId, { visibleBounds: rectangle(-490, -600, 1_735, 980), zoom: 0.5 });
  expect(placement.nextForTool(sessionId, '244 0', { width: 180, height: 100 }).x).toBeGreaterThan(744);
});

// Between the rows, from y 100 to 220, a text 44 high would fit, but there it would seem to belong
// to the photo above it. As it has no source, it goes below the lower row, which ends at 480.
it('lays a text that belongs to no photo below all of them rather than close below one', () => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const sizes = [
    [0, 100],
    [220, 260],
  ] as const;
  const photos = sizes.flatMap(([y, height]) => [0, 240, 480].map((x) => ({ x, y, data: { width: 180, height } })));
  addNodes(...photos.map((photo, at) => ({ ...photo, id: `${at}` })));
  const placement = new VevaviNodePlacementService(canvas);
  placement.see(sessionId, { visibleBounds: rectangle(-20, -20, 720, 720), zoom: 1 });
  expect(placement.next(sessionId, [], { width: 220, height: 44 }).y).toBeGreaterThan(480);
});
