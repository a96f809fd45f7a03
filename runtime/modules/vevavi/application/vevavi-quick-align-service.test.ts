/*
 * Checks the quick alignment of a canvas with hand-made layouts: rows, columns, captions, pictures
 * lying on one another, and groups with their frames. Each test puts cards and texts at exact
 * places, presses align() for the whole canvas or for named nodes, and compares places or the ids
 * that moved. Many press a second time and expect no movement, so a finished layout must be
 * stable. open() builds a fresh canvas for each call, so the tests share no state. Places are [x,
 * y], and frames are [left, top, width, height].
 */
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import { openVevaviGeometry } from '../../../testing/vevavi-geometry-fixture.js';
import type { VevaviLayoutOptions } from '../layout/vevavi-layout.js';
import { VevaviQuickAlignService } from './vevavi-quick-align-service.js';
import { VevaviStateReadService } from './vevavi-state-read-service.js';

/**
 * Joins the real alignment and state-read services to the geometry fixture. The file scan and the
 * project files are stubs that find nothing, so what the tests see comes from the cards they add.
 */
function open() {
  const canvas = openVevaviGeometry();
  const { geometry, host, vevaviId, documents } = canvas;
  const states = new VevaviStateReadService({
    ...canvas,
    files: { scan: () => false },
    projectFiles: { projectFilesForVersions: () => new Map() },
  });
  const alignment = new VevaviQuickAlignService({
    ...canvas,
    states,
    geometryMutations: geometry,
    copy: (key, values) => host.copy(key, values),
  });
  return {
    ...canvas,
    alignment,
    // Without options the whole canvas is aligned; with the scope 'nodes' just the named ones.
    align: (options?: VevaviLayoutOptions) => alignment.quickAlign(vevaviId, options),
    // The id is made from both ends, so an edge can be recognised, and the direction runs from
    // source to target.
    connect: (source: string, target: string) =>
      documents.insertEdgeIfMissing({ id: `${source}→${target}`, vevaviId, source, target }),
  };
}

it('lays content out by dependency, once until something else happens', () => {
  const { addCard, connect, align, placeOf, revisions, vevaviId, undoReasons } = open();
  addCard('b', 13, 10);
  addCard('a', 700, 900);
  connect('a', 'b');
  const aligned = align();
  // Cards are 200 by 100 unless told otherwise. The bounds run from the left of a at 24 to the
  // right of b at 288 + 200 = 488, which is 464 wide.
  expect(aligned).toEqual({
    movedNodeIds: ['a', 'b'],
    selectedNodeIds: ['b', 'a'],
    componentCount: 1,
    bounds: { x: 24, y: 0, width: 464, height: 100 },
    direction: 'horizontal',
  });
  // The edge a→b puts a first, although b was added first and stood to the left of it. Between
  // them lie 288 - 224 = 64 pixels.
  expect([placeOf('a'), placeOf('b')]).toEqual([
    [24, 0],
    [288, 0],
  ]);
  // The second press gives the same answer but for the moved ids, and the undo list still has one
  // entry, so a press without effect leaves no trace there.
  expect(align()).toEqual({ ...aligned, movedNodeIds: [] });
  expect(undoReasons()).toEqual(['Aligned all cards']);
  // Undo counts as something else happening: the cards are back at their old places, and the next
  // press moves both again.
  revisions.restoreLatest(vevaviId, 'undo');
  expect(align().movedNodeIds).toEqual(['a', 'b']);
});

it('takes in what came without an entry of its own, such as files from the folder', () => {
  const { addCard, align, placeOf, undoReasons } = open();
  addCard('a', 10, 10);
  addCard('c', 300, 40);
  align();
  // This card is 3 pixels off the left edge of a and is added without an undo entry. The alignment
  // has to notice it by the state of the canvas.
  addCard('b', 13, 500);
  expect(align().movedNodeIds).toEqual(['b']);
  expect(placeOf('b')).toEqual([10, 500]);
  // One entry for each of the two presses and none for the added cards.
  expect(undoReasons()).toHaveLength(2);
});

// The group holds a and b, with edges leading in from d and out to c. The dependency layout has to
// treat the group as one block, and d starts on top of its members.
it('moves a group as one, and keeps the others clear of it', () => {
  const { addCard, groups, vevaviId, connect, align, placeOf, frameOf, shown, stored } = open();
  for (const [id, x, y] of [
    ['a', 0, 0],
    ['b', 260, 150],
    ['c', 900, -70],
    // Level with the one before, so that the group comes to them.
    ['e', 1_200, -70],
    ['d', 100, 60],
  ] as const)
    addCard(id, x, y);
  const { groupId } = groups.createGroup(vevaviId, { title: 'Group', nodeIds: ['a', 'b'] });
  connect('b', 'c');
  connect('d', 'a');
  // Places of the members measured from the corner of the frame: axis 0 subtracts its left from x,
  // axis 1 its top from y. They stay equal if the group moved as a whole.
  const inside = () => ['a', 'b'].map((id) => placeOf(id).map((value, axis) => value! - frameOf(groupId)[axis]!));
  const [before, size] = [inside(), frameOf(groupId).slice(2)];
  expect(align().movedNodeIds).toEqual(expect.arrayContaining([groupId, 'a', 'b']));
  expect([inside(), frameOf(groupId).slice(2)]).toEqual([before, size]);
  const [left = 0, top = 0, width = 0, height = 0] = frameOf(groupId);
  // The frame is read again after the press, since the group itself has moved. Then d must lie
  // wholly below it and c wholly to the right of it.
  expect(placeOf('d')[1]).toBeGreaterThan(top + height);
  expect(placeOf('c')[0]).toBeGreaterThan(left + width);
  // What was published has to match what is stored, for the group as well as for its members.
  expect(shown().nodes).toEqual(stored().nodes);
});

it('tidies only the cards that are named, where they stand', () => {
  const { addCard, groups, vevaviId, align, placeOf, frameOf, undoReasons } = open();
  addCard('a', 0, 0);
  addCard('other', 300, 10);
  addCard('b', 600, 30);
  addCard('far', 1_500, 700);
  const named = (...nodeIds: string[]) => ({ scope: 'nodes', nodeIds }) as const;
  // Of the two named cards, b is 30 pixels lower and comes up to a. The card between them is 10
  // pixels off but not named, so it stays.
  expect(align(named('a', 'b')).movedNodeIds).toEqual(['b']);
  expect(['a', 'other', 'b', 'far'].map(placeOf)).toEqual([
    [0, 0],
    [300, 10],
    [600, 0],
    [1_500, 700],
  ]);
  expect(align(named('a', 'b')).movedNodeIds).toEqual([]);
  // The reason counts the cards that were named, which are two, although only b moved.
  expect(undoReasons()[0]).toBe('Aligned 2 cards');
  // All that was left out comes with the next press.
  expect(align().movedNodeIds).toEqual(['other']);

  // Far away from the first cards, so that these do not affect the group that is tested next.
  addCard('c', 5_000, 5_000);
  addCard('d', 5_400, 5_040);
  const { groupId } = groups.createGroup(vevaviId, { title: 'Group', nodeIds: ['c', 'd'] });
  const frame = frameOf(groupId);
  // A frame drawn around a group has caught its cards, too.
  expect(align(named(groupId, 'c', 'd')).movedNodeIds).toEqual(['d']);
  expect([placeOf('c'), placeOf('d'), frameOf(groupId)]).toEqual([[5_000, 5_000], [5_400, 5_000], frame]);
});

// A text on a picture or close under it belongs to that picture. The test presses with ever
// different selections and follows the same six nodes, so each step starts from the result of the
// one before.
it('moves what lies on a picture and its captions along with it, unless only the picture is named', () => {
  const { addCard, addNodes, align, move, placeOf } = open();
  const addText = (id: string, x: number, y: number) =>
    addNodes({ id, kind: 'instruction', x, y, data: { width: 160, height: 44 } });
  addCard('photo', 0, 0, { width: 400, height: 250 });
  // Lies wholly on the photo, which covers 400 by 250 from (0, 0).
  addText('title', 30, 40);
  addText('caption', 9, 255);
  // Closer to the caption than the picture that it belongs to.
  addCard('below', 20, 302);
  // Begins 5 pixels under the lower edge of 'below', at 302 + 100 = 402, and so is the caption of
  // that card. It has to keep this distance.
  addText('price', 26, 407);
  addCard('beside', 500, 12);
  const places = () => ['photo', 'title', 'caption', 'below', 'price', 'beside'].map(placeOf);
  const named = (...nodeIds: string[]) => ({ scope: 'nodes', nodeIds }) as const;

  // Already lying on the photo, the title is not pulled to its left edge, even when both are
  // named.
  expect(align(named('photo', 'title')).movedNodeIds).toEqual([]);
  expect(align(named('photo', 'caption')).movedNodeIds).toEqual(['caption']);
  expect(align(named('photo', 'below', 'beside')).movedNodeIds).toEqual(['below', 'beside']);
  // 'below' was put in line by the press before and now gives way to the caption above it. The
  // price goes along: 331 + 100 + 5 = 436.
  expect(align().movedNodeIds).toEqual(['below', 'price']);
  const inOrder = [
    [0, 0],
    [30, 40],
    [0, 255],
    [0, 331],
    [0, 436],
    [500, 0],
  ];
  expect(places()).toEqual(inOrder);
  // Straight rows with even gaps stay, whatever these are.
  expect(align().movedNodeIds).toEqual([]);
  // Only one card is disturbed, and the press must bring back the very same layout.
  move(['beside', 500, 30]);
  align();
  expect(places()).toEqual(inOrder);
  // Texts that are named without their pictures are put in line themselves.
  expect(align(named('title', 'price')).movedNodeIds).toEqual(['title']);
});

// Four photos stand in a loose pile with captions 8 pixels below them. The caption of fog ends at
// 186 + 155 + 8 + 44 = 393, but jetty begins at 385, so the lower photo has to give way.
it('makes room for captions in a group, whose frame grows, and leaves the card below', () => {
  const { addCard, addNodes, groups, vevaviId, align, placeOf, frameOf, revisions } = open();
  const photos = {
    light: [0, 0, 128, 142],
    stairs: [172, 0, 165, 110],
    fog: [199, 186, 117, 155],
    jetty: [91, 385, 155, 117],
  };
  const captionOf = (id: string) => `below ${id}`;
  for (const [id, [x, y, width, height]] of Object.entries(photos) as [string, [number, number, number, number]][]) {
    addCard(id, x, y, { width, height });
    addNodes({ id: captionOf(id), kind: 'instruction', x: x + 3, y: y + height + 8, data: { width: 80, height: 44 } });
  }
  const ids = Object.keys(photos).flatMap((id) => [id, captionOf(id)]);
  const { groupId } = groups.createGroup(vevaviId, { title: 'Places', nodeIds: ids });
  const [left = 0, top = 0, , height = 0] = frameOf(groupId);
  // Stands 10 pixels below the frame and outside the group. It must stay where it is, even though
  // the frame needs more height.
  addCard('next', left, top + height + 10);
  const before = [...ids, 'next'].map(placeOf);

  align({ scope: 'nodes', nodeIds: [groupId] });
  // The lower edge of a caption, whose height is 44.
  const bottomOf = (id: string) => placeOf(captionOf(id))[1]! + 44;
  expect(placeOf('fog')[1]).toBeGreaterThan(bottomOf('stairs'));
  expect(placeOf('jetty')[1]).toBeGreaterThan(bottomOf('fog'));
  const [, newTop = 0, , newHeight = 0] = frameOf(groupId);
  expect(newTop + newHeight).toBeGreaterThan(bottomOf('jetty'));
  // 'next' was the last in the list of places taken before the press. It has not moved, and the
  // lowest caption still ends above it.
  expect(placeOf('next')).toEqual(before.at(-1));
  expect(placeOf('next')[1]).toBeGreaterThan(bottomOf('jetty'));
  // The larger frame and the new places are a finished layout, so the same press has nothing more
  // to do.
  expect(align({ scope: 'nodes', nodeIds: [groupId] }).movedNodeIds).toEqual([]);
  revisions.restoreLatest(vevaviId, 'undo');
  // One undo takes back the captions and the photos together, as the press was one change.
  expect([...ids, 'next'].map(placeOf)).toEqual(before);
});

// The same layout is tried loose and grouped, since the rules for captions have to hold in both.
it.each([
  ['on the canvas', false],
  ['in a group', true],
])('moves only the caption that has slipped, and none of the pictures that stand in line, %s', (_, areGrouped) => {
  const { addCard, addNodes, groups, vevaviId, align, placeOf, move } = open();
  // The photos end at 508 + 110 = 618. 'first' begins 8 pixels below that, while the two other
  // texts end at 416, far above their photos.
  for (const [at, x] of [0, 260, 520].entries()) addCard(`${at}`, x, 508, { width: 165, height: 110 });
  for (const [id, x, y, width] of [
    ['first', 0, 626, 199],
    ['above 1', 260, 372, 199],
    ['above 2', 520, 372, 150],
  ] as const) {
    addNodes({ id, kind: 'instruction', x, y, data: { width, height: 44 } });
  }
  const nodeIds = ['0', '1', '2', 'first', 'above 1', 'above 2'];
  if (areGrouped) groups.createGroup(vevaviId, { title: 'Places', nodeIds });
  expect(align().movedNodeIds).toEqual([]);
  // Slips 15 pixels to the left at the same height. Only this text may come back; the photos and
  // the two texts above must not follow it.
  move(['first', -15, 626]);
  expect(align().movedNodeIds).toEqual(['first']);
  expect(placeOf('first')).toEqual([0, 626]);
});

it('keeps captions at one distance, also where they lay over the edge of their photos', () => {
  const { addCard, addNodes, align, placeOf } = open();
  // The captions start at 107, 113, 130 and 82. The last one lies 18 pixels over the lower edge of
  // its photo but still counts as its caption.
  for (const [at, gap] of [7, 13, 30, -18].entries()) {
    addCard(`photo${at}`, at * 174, 0, { width: 150, height: 100 });
    addNodes({ id: `${at}`, kind: 'instruction', x: at * 174, y: 100 + gap, data: { width: 100, height: 44 } });
  }
  align();
  // All four take the distance of 13 pixels: 100 + 13 = 113.
  expect(['0', '1', '2', '3'].map((id) => placeOf(id)[1])).toEqual([113, 113, 113, 113]);
  expect(align().movedNodeIds).toEqual([]);
});

// A storyboard has two rows of texts with a row of pictures added between them. There is not
// enough room for the pictures, so the second row has to move down as a whole.
it.each([
  ['under its shots', 1_246],
  ['half over the next ones', 1_310],
])('moves the whole next row of a storyboard below pictures that were laid %s', (_, top) => {
  const { addCard, addNodes, groups, vevaviId, align, placeOf } = open();
  const shots = [0, 1, 2, 3].map((shot) => ({ shot, x: 44 + shot * 284 }));
  // Each entry is the top and height of a row. The first ends at 1163 + 64 = 1227, which leaves
  // 153 pixels up to the second at 1380.
  const rows = [
    [1163, 64],
    [1380, 132],
  ] as const;
  for (const [row, [y, height]] of rows.entries()) {
    for (const { shot, x } of shots) {
      const data = { title: `${shot} · A shot`, description: 'What one sees', width: 220, height };
      addNodes({ id: `${row}${shot}`, kind: 'instruction', x, y, data });
    }
  }
  // Every picture begins one pixel lower than the one before. In the first case the last one ends
  // at 1249 + 150 = 1399, over the row at 1380; in the second case all four do.
  for (const [shot, height] of [101, 112, 101, 150].entries())
    addCard(`picture${shot}`, 47 + shot * 284, top + shot, { width: 160, height });
  const nodeIds = shots.flatMap(({ shot }) => [`0${shot}`, `1${shot}`, `picture${shot}`]);
  const { groupId } = groups.createGroup(vevaviId, { title: 'Film', nodeIds });
  align({ scope: 'nodes', nodeIds: [groupId] });
  // A set of tops, so a size of 1 means that the whole row is level.
  const topsOf = (kind: string) => new Set(shots.map(({ shot }) => placeOf(`${kind}${shot}`)[1]!));
  const [pictures, next] = [topsOf('picture'), topsOf('1')];
  expect([pictures.size, next.size]).toEqual([1, 1]);
  // The tallest picture is 150 high, and at least 24 pixels have to stay free between it and the
  // next row.
  expect(Math.min(...next)).toBeGreaterThanOrEqual(Math.max(...pictures) + 150 + 24);
});

it('leaves pictures under their shots where a card below the storyboard keeps the next row from giving way', () => {
  const { addCard, addNodes, groups, vevaviId, align } = open();
  const rows = [0, 180].map((y) => [0, 1, 2, 3].map((shot) => ({ id: `${y} ${shot}`, x: shot * 284, y })));
  for (const { id, x, y } of rows.flat())
    addNodes({
      id,
      kind: 'instruction',
      x,
      y,
      data: { title: id, description: 'What one sees', width: 220, height: 132 },
    });
  const { groupId } = groups.createGroup(vevaviId, { title: 'Film', nodeIds: rows.flat().map(({ id }) => id) });
  // This picture and the guitar cover the gap between the rows, from 132 to 180, and reach over
  // both texts near them.
  addCard('cello', 16, 75, { width: 120, height: 150, groupId });
  addCard('guitar', 282, 111, { width: 155, height: 117, groupId });
  // As wide as a whole row, 3 * 284 + 220 = 1072. The second row ends at 312, so there are just 38
  // pixels for it to move down, and the press leaves all as it is.
  addCard('banner', 0, 350, { width: 1_072, height: 340 });
  expect(align({ scope: 'nodes', nodeIds: [groupId] }).movedNodeIds).toEqual([]);
});

// Eight pictures stand roughly in two rows of four, each with a caption some pixels off. Neither
// the pictures nor the captions share an exact line at the start.
it('makes a grid of a storyboard that was laid by hand, with each caption under its picture', () => {
  const { addCard, addNodes, align, placeOf } = open();
  const pages = [
    [-8, 5, 2, 161, 210],
    [234, 4, 234, 145, 219],
    [497, 10, 500, 150, 219],
    [745, 6, 757, 147, 219],
    [-6, 266, 3, 411, 197],
    [241, 279, 235, 422, 157],
    [495, 255, 492, 427, 219],
    [750, 273, 750, 426, 219],
  ] as const;
  for (const [page, [x, y, left, top, width]] of pages.entries()) {
    addCard(`${page}`, x, y, { width: 155, height: 117 });
    addNodes({ id: `caption ${page}`, kind: 'instruction', x: left, y: top, data: { width, height: 64 } });
  }
  align();
  const [places, captions] = ['', 'caption '].map((kind) => pages.map((_, page) => placeOf(`${kind}${page}`)));
  // Counts the distinct lefts and tops of the pictures: four columns and two rows.
  expect([0, 1].map((axis) => new Set(places!.map((place) => place[axis])).size)).toEqual([4, 2]);
  // The way from each picture to its caption. One single way means the same distance everywhere,
  // and its x of 0 puts the captions on the left edges of the pictures.
  const ways = captions!.map(([x, y], page) => [x! - places![page]![0]!, y! - places![page]![1]!]);
  expect(new Set(ways.map(String)).size).toBe(1);
  expect(ways[0]![0]).toBe(0);
  expect(align().movedNodeIds).toEqual([]);
});

// The last number of each entry is the top of the caption. The gaps below the pictures are 29, 20,
// 27 and 22 pixels, so levelling the pictures alone would not level the captions.
it('makes the captions of a row level, also where one picture is a little lower than the others', () => {
  const { addCard, addNodes, align, placeOf } = open();
  const pictures = [
    [0, 0, 117, 146],
    [238, 18, 101, 139],
    [491, -2, 110, 135],
    [733, 20, 110, 152],
  ] as const;
  for (const [at, [x, y, height, top]] of pictures.entries()) {
    addCard(`${at}`, x, y, { width: 155, height });
    addNodes({ id: `caption ${at}`, kind: 'instruction', x: x + 9, y: top, data: { width: 200, height: 44 } });
  }
  align();
  // An empty kind gives the ids of the pictures themselves.
  const topsOf = (kind: string) => new Set(pictures.map((_, at) => placeOf(`${kind}${at}`)[1]));
  expect([topsOf('').size, topsOf('caption ').size]).toEqual([1, 1]);
  expect(align().movedNodeIds).toEqual([]);
});

it('leaves a caption under its picture when another picture was laid over both', () => {
  const { addCard, addNodes, align, placeOf } = open();
  for (const [at, x] of [0, 251, 500].entries()) {
    addCard(`${at}`, x, at * 4, { width: 155, height: 117 });
    addNodes({ id: `caption ${at}`, kind: 'instruction', x: x + 4, y: 147, data: { width: 200, height: 44 } });
  }
  // Covers x from 590 to 745 and y from 60 to 177, and so lies over both picture 2 and its
  // caption. The pair must still be recognised.
  addCard('new', 590, 60, { width: 155, height: 117 });
  align();
  const [[x, y], [left, top]] = [placeOf('2'), placeOf('caption 2')];
  expect(left).toBe(x);
  // The gap was 147 - 125 = 22 pixels. It may change a little, but the newcomer must not be pushed
  // in between.
  expect(top! - y! - 117).toBeLessThan(40);
});

// The left edges are 156, 166 and 170 pixels apart, and the captions differ in width. If each
// column were as wide as its caption, the photos would end up at uneven distances.
it('keeps photos of one width at one distance, however long their captions are', () => {
  const { addCard, addNodes, align, placeOf } = open();
  const photos = [
    [39, 86, 141],
    [195, 91, 115],
    [361, 82, 128],
    [531, 86, 128],
  ] as const;
  for (const [at, [x, y, width]] of photos.entries()) {
    addCard(`photo${at}`, x, y, { width: 120, height: 150 });
    addNodes({ id: `${at}`, kind: 'instruction', x: x + 2, y: 242, data: { width, height: 44 } });
  }
  align();
  // Steps of 166 from the first photo, which stays: 39, 205, 371, 537. With photos 120 wide this
  // leaves 46 pixels between them.
  expect(photos.map((_, at) => placeOf(`photo${at}`))).toEqual([39, 205, 371, 537].map((x) => [x, 86]));
});

// Four photos with a price 6 pixels below each, and then two hats dropped over the second and
// third. Only the hats came later, so the pairs should survive and the hats should find places of
// their own.
it('leaves prices with their photos when others were laid over them, and the left edge of the group', () => {
  const { addCard, addNodes, groups, vevaviId, align, placeOf, frameOf } = open();
  const photos = [19, 202, 364, 534].map((x, at) => {
    addCard(`photo${at}`, x, 32, { width: 120, height: 150 });
    addNodes({ id: `price${at}`, kind: 'instruction', x, y: 188, data: { width: 115, height: 44 } });
    return [`photo${at}`, `price${at}`] as const;
  });
  const { groupId } = groups.createGroup(vevaviId, { title: 'Jumpers', nodeIds: photos.flat() });
  const [left, top] = frameOf(groupId);
  for (const [at, x] of [182, 361].entries()) addCard(`hat${at}`, x, 85, { width: 135, height: 135, groupId });
  // Stands to the right of the group and is not part of it, so the group cannot simply spread in
  // that direction.
  addCard('page', 823, 32, { width: 291, height: 437 });
  align({ scope: 'nodes', nodeIds: [groupId] });
  // A photo is 150 high and its price began 6 pixels below, so 156 is the distance from top to
  // top.
  for (const [photo, price] of photos) expect(placeOf(price)).toEqual([placeOf(photo)[0], placeOf(photo)[1]! + 156]);
  expect(frameOf(groupId).slice(0, 2)).toEqual([left, top]);
  // The hats join the columns of the photos that they were dropped on, so they end up in line with
  // photo1 and photo2.
  expect(['hat0', 'hat1'].map((id) => placeOf(id)[0])).toEqual(['photo1', 'photo2'].map((id) => placeOf(id)[0]));
});

it('moves only the photo that was dropped over the captions of a neat row', () => {
  const { addCard, addNodes, groups, vevaviId, align } = open();
  const photos = [
    ['boat', -28, 179, 101],
    ['station', 194, 165, 110],
    ['pebbles', 403, 135, 135],
    ['egret', 581, 135, 135],
    ['reeds', 759, 117, 155],
  ] as const;
  for (const [id, x, width, height] of photos) {
    // All photos share the top 875, and each name begins 16 pixels under its photo, so this row is
    // in order apart from the newcomer.
    addCard(id, x, 875, { width, height });
    addNodes({ id: `${id} name`, kind: 'instruction', x, y: 891 + height, data: { width: 90, height: 44 } });
  }
  const nodeIds = photos.flatMap(([id]) => [id, `${id} name`]);
  const { groupId } = groups.createGroup(vevaviId, { title: 'Wall', nodeIds });
  // Covers x from 468 to 633 and y from 1017 to 1127, and so touches the names of pebbles and
  // egret, which begin at 1026. The row was neat before, so it is the new photo that has to go.
  addCard('new', 468, 1_017, { width: 165, height: 110, groupId });
  expect(align({ scope: 'nodes', nodeIds: [groupId] }).movedNodeIds).toEqual(['new']);
});

it('leaves lines beside their photos when others were laid over both', () => {
  const { addCard, addNodes, groups, vevaviId, align } = open();
  const shots = [
    ['wall', 95, 110, 165],
    ['shelf', 306, 165, 110],
    ['wool', 462, 165, 110],
  ] as const;
  for (const [id, y, width, height] of shots) {
    addCard(id, 440, y, { width, height });
    // The lines stand to the right, 17 pixels from their photo and level with its top, so here the
    // pairs lie side by side.
    addNodes({ id: `${id} line`, kind: 'instruction', x: 440 + width + 17, y, data: { width: 120, height: 44 } });
  }
  const nodeIds = shots.flatMap(([id]) => [id, `${id} line`]);
  const { groupId } = groups.createGroup(vevaviId, { title: 'Second day', nodeIds });
  // Lies over the shelf photo and its line at once, as 'stitches' does with wool. Sorting the ids
  // in the expectation keeps the order of the answer out of the test.
  addCard('loom', 574, 222, { width: 135, height: 135, groupId });
  addCard('stitches', 559, 401, { width: 165, height: 110, groupId });
  expect(align({ scope: 'nodes', nodeIds: [groupId] }).movedNodeIds.toSorted()).toEqual(['loom', 'stitches']);
});

// Both texts stand 16 pixels to the right of cook. The upper one also begins 37 pixels under map,
// so it could be taken for the caption of that photo and be pulled away from the other.
it('leaves a line beside its photo where another photo stands above it', () => {
  const { addCard, addNodes, align, placeOf } = open();
  addCard('stall', 0, 0, { width: 165, height: 110 });
  addCard('map', 209, 0, { width: 157, height: 115 });
  addCard('cook', 0, 142, { width: 120, height: 150 });
  for (const [id, y] of [
    ['name', 152],
    ['words', 232],
  ] as const)
    addNodes({ id, kind: 'instruction', x: 136, y, data: { width: 210, height: 44 } });
  align();
  // They shared the left edge 136 before; wherever they go, they have to go together.
  expect(placeOf('name')[0]).toBe(placeOf('words')[0]);
});

it('keeps lines of text together that stand beside photos', () => {
  const { addCard, addNodes, align, placeOf } = open();
  const looks = [
    [30, 90, 100, 150],
    [303, 88, 96, 146],
    [572, 96, 104, 154],
  ] as const;
  // The remaining numbers of an entry are the tops of the two lines of text beside the photo, 6
  // pixels apart when their height of 44 is taken off.
  for (const [at, [x, y, ...lines]] of looks.entries()) {
    addCard(`look${at}`, x, y, { width: 120, height: 150 });
    addCard(`detail${at}`, x, y + 195, { width: 165, height: 110 });
    for (const [line, top] of lines.entries()) {
      addNodes({ id: `${at} ${line}`, kind: 'instruction', x: x + 132, y: top, data: { width: 64, height: 44 } });
    }
  }
  align();
  // Measures the gap between the two lines. The detail photo further below must not stretch them
  // apart to fit its own row.
  for (const at of [0, 1, 2]) expect(placeOf(`${at} 1`)[1]! - placeOf(`${at} 0`)[1]! - 44).toBeLessThan(24);
});

// Everything lies on the poster, which fills the group. The texts and photos on it are lined up
// with one another and not with the edge of the poster.
it('lines up what lies on a poster where it is, and leaves the poster', () => {
  const { addCard, addNodes, groups, vevaviId, align, placeOf, frameOf } = open();
  addCard('poster', 0, 0, { width: 600, height: 800 });
  addNodes({ id: 'title', kind: 'instruction', x: 60, y: 80, data: { width: 300, height: 60 } });
  addNodes({ id: 'date', kind: 'instruction', x: 72, y: 150, data: { width: 200, height: 44 } });
  addCard('photo', 80, 500, { width: 150, height: 100 });
  addCard('next', 300, 512, { width: 150, height: 100 });
  const ids = ['poster', 'title', 'date', 'photo', 'next'];
  const { groupId } = groups.createGroup(vevaviId, { title: 'Poster', nodeIds: ids });
  const frame = frameOf(groupId);
  const named = (...nodeIds: string[]) => ({ scope: 'nodes', nodeIds }) as const;
  // The group is named along with two of its members, so just these are put in line: date goes
  // from 72 to 60. The card 'next' is 12 pixels too low and stays so until it is named.
  expect(align(named(groupId, 'title', 'date')).movedNodeIds).toEqual(['date']);
  expect(align(named('photo', 'next')).movedNodeIds).toEqual(['next']);
  expect(ids.map(placeOf)).toEqual([
    [0, 0],
    [60, 80],
    [60, 150],
    [80, 500],
    [300, 500],
  ]);
  expect(frameOf(groupId)).toEqual(frame);
});

// First one photo is 6 pixels too low, which needs no larger frame. Then a fourth photo comes into
// the row, and the frame has to grow to the right.
it('tidies a group inside, in its frame, which grows only for a row that needs more room', () => {
  const { addCard, groups, vevaviId, align, move, placeOf, frameOf } = open();
  const photo = { width: 150, height: 100 };
  const ids = ['a', 'b', 'c'];
  for (const [at, id] of ids.entries()) addCard(id, at * 174, at === 1 ? 6 : 0, photo);
  const { groupId } = groups.createGroup(vevaviId, { title: 'Day 1', nodeIds: ids });
  const [left, top, width = 0, height] = frameOf(groupId);
  expect(align().movedNodeIds).toEqual(['b']);

  // Laid over the left edge, and over another photo.
  addCard('d', -100, 10, { ...photo, groupId });
  align({ scope: 'nodes', nodeIds: [groupId] });
  // The newcomer stood farthest left and so comes first. The others move on by one step of 174,
  // the width of 150 and a gap of 24.
  expect(['d', ...ids].map(placeOf)).toEqual([0, 174, 348, 522].map((x) => [x, 0]));
  // The first photo stands at 0, so left is minus the margin. Taking it off twice adds the margin
  // on both sides of the row, which ends at 522 + 150.
  expect(frameOf(groupId)).toEqual([left, top, 522 + 150 - 2 * left!, height]);
  expect(width).toBeLessThan(frameOf(groupId)[2]!);
  // Now only 9 pixels too low, in a frame that already has room, so nothing but this photo has to
  // move.
  move(['d', 0, 9]);
  expect(align().movedNodeIds).toEqual(['d']);
});

// The three photos stand in steps of 194 and end at 388 + 165 = 553. The third case, 582,
// continues that step exactly, but lies beyond the old frame.
it.each([
  ['the lower edge', 3, 119],
  ['the upper edge', 560, -80],
  ['the end of the row', 582, 0],
] as const)('draws in a photo that hangs over %s of its group, whose frame grows, and leaves the others', (_, x, y) => {
  // The result has to hold whether the whole canvas is aligned or only the group is named, so each
  // case runs on a fresh canvas for both.
  for (const isAll of [true, false]) {
    const { addCard, groups, vevaviId, align, placeOf, frameOf } = open();
    const photo = { width: 165, height: 110 };
    const ids = ['window', 'cat', 'child'];
    for (const [at, id] of ids.entries()) addCard(id, at * 194, 0, photo);
    const { groupId } = groups.createGroup(vevaviId, { title: 'Corner', nodeIds: ids });
    addCard('new', x, y, { ...photo, groupId });
    const places = ids.map(placeOf);
    const press = () => align(isAll ? {} : { scope: 'nodes', nodeIds: [groupId] });
    // Moved ids may include the new photo or the group; the photos that stood in order must keep
    // their exact places.
    expect(press().movedNodeIds).not.toEqual([]);
    expect(ids.map(placeOf)).toEqual(places);
    const [[left = 0, top = 0, width = 0, height = 0], [newX = 0, newY = 0]] = [frameOf(groupId), placeOf('new')];
    expect(newX).toBeGreaterThanOrEqual(left);
    // The frame keeps 54 pixels free above its cards, so the new photo may not reach into that
    // strip at the top.
    expect(newY).toBeGreaterThanOrEqual(top + 54);
    expect(left + width).toBeGreaterThanOrEqual(newX + 165);
    expect(top + height).toBeGreaterThanOrEqual(newY + 110);
    expect(press().movedNodeIds).toEqual([]);
  }
});

it('puts one newcomer below the other where a card beside the group leaves no room in the row', () => {
  const { addCard, groups, vevaviId, align, placeOf } = open();
  addCard('front', 12, 77, { width: 170, height: 107 });
  addCard('shelf', 221, 77, { width: 120, height: 150 });
  addCard('window', 12, 271, { width: 165, height: 110 });
  addCard('cat', 221, 271, { width: 135, height: 135 });
  const nodeIds = ['front', 'shelf', 'window', 'cat'];
  const { groupId } = groups.createGroup(vevaviId, { title: 'Shop', nodeIds });
  // Laid over window, which reaches from 271 to 381.
  addCard('cup', 40, 350, { width: 120, height: 150, groupId });
  // Overlaps shelf, which ends at 341. To the right of it the lamp would reach at least 341 + 135
  // = 476, over the typewriter at 453, which is not in the group.
  addCard('lamp', 308, 73, { width: 135, height: 135, groupId });
  addCard('typewriter', 453, 78, { width: 135, height: 135 });
  align({ scope: 'nodes', nodeIds: [groupId] });
  // Both newcomers end up in the first column with front and window, which can only be if one of
  // them stands below the other.
  expect(new Set(['front', 'window', 'cup', 'lamp'].map((id) => placeOf(id)[0]))).toEqual(new Set([12]));
});

it('aligns a group between others, which stay, also where its frame needs a little of their room', () => {
  const { addCard, groups, vevaviId, align, frameOf, placeOf } = open();
  const photo = { width: 150, height: 100 };
  const days = [0, 1, 2, 3, 4, 5].map((day) => {
    // Three groups to a row, 416 pixels apart, and two rows, 208 apart. Group 1 therefore has
    // neighbours to its left, to its right and below.
    const [x, y] = [(day % 3) * 416, Math.floor(day / 3) * 208];
    addCard(`a${day}`, x, y, photo);
    addCard(`b${day}`, x + 174, y, photo);
    return groups.createGroup(vevaviId, { title: `Day ${day}`, nodeIds: [`a${day}`, `b${day}`] }).groupId;
  });
  const before = days.map(frameOf);
  // Over the edge of the last photo, so that the row becomes longer than its frame.
  addCard('new', 726, 4, { ...photo, width: 64, groupId: days[1] });
  align({ scope: 'nodes', nodeIds: [days[1]!] });
  // The row needs 150 + 24 + 150 + 24 + 64 = 412 pixels. It begins 4 pixels farther left than
  // before and ends at 824, short of the next group's first photo at 832.
  expect(['a1', 'b1', 'new'].map(placeOf)).toEqual([412, 586, 760].map((x) => [x, 0]));
  const after = days.map(frameOf);
  // Group 1 is taken out of both lists, so the frames of the five others are compared and must not
  // have changed.
  expect(after.toSpliced(1, 1)).toEqual(before.toSpliced(1, 1));
});

// The named cards are at tops 0, 180 and 60. 'list' is not named and covers 420 to 520 from the
// top down to 150, so b cannot come up without lying on it, while c can.
it('puts all that is named in one row, but for what would come upon others there', () => {
  const { addCard, align, placeOf } = open();
  addCard('a', 0, 0, { width: 300, height: 400 });
  addCard('b', 400, 180, { width: 300, height: 400 });
  addCard('c', 800, 60, { width: 300, height: 400 });
  addCard('list', 420, 0, { width: 100, height: 150 });
  align({ scope: 'nodes', nodeIds: ['a', 'b', 'c'] });
  expect(['a', 'b', 'c', 'list'].map(placeOf)).toEqual([
    [0, 0],
    [400, 180],
    [800, 0],
    [420, 0],
  ]);
});

// The dune is now 260 by 174, so it lies under its caption at 144 and under the footprints at 170.
// Both have to be pushed out, and the dune stays.
it('makes room in a group for a photo that was made larger until it reached under the next ones', () => {
  const { addCard, addNodes, groups, vevaviId, align, placeOf } = open();
  addCard('dune', 0, 0, { width: 260, height: 174 });
  addNodes({ id: 'caption', kind: 'instruction', x: 0, y: 144, data: { width: 100, height: 44 } });
  addCard('footprints', 170, 4, { width: 110, height: 76 });
  const { groupId } = groups.createGroup(vevaviId, { title: 'Day 3', nodeIds: ['dune', 'caption', 'footprints'] });
  align({ scope: 'nodes', nodeIds: [groupId] });
  // The caption goes 8 pixels under the photo, 174 + 8 = 182, and the footprints 24 pixels beside
  // it, 260 + 24 = 284.
  expect(['dune', 'caption', 'footprints'].map(placeOf)).toEqual([
    [0, 0],
    [0, 182],
    [284, 0],
  ]);
});

it('leaves a single card in its group that was marked along with others outside of it', () => {
  const { addCard, groups, vevaviId, align, placeOf } = open();
  addCard('in group', 1_200, 100);
  addCard('beside it', 1_500, 100);
  groups.createGroup(vevaviId, { title: 'Visitors', nodeIds: ['in group', 'beside it'] });
  // Each card is 9 pixels lower than the one before, so the loose row has something to straighten.
  for (const [at, id] of ['a', 'b', 'c'].entries()) addCard(id, at * 240, 100 + at * 9);
  // One of the four is in a group whose other member is not named. It must not be drawn over to
  // the loose cards.
  align({ scope: 'nodes', nodeIds: ['a', 'b', 'c', 'in group'] });
  expect(['a', 'b', 'c', 'in group'].map(placeOf)).toEqual([
    [0, 100],
    [240, 100],
    [480, 100],
    [1_200, 100],
  ]);
});

// The three cases differ in what surrounds the texts. The outcome is the same, so neither another
// card nor a shared group may influence the column.
it.each(['alone on the canvas', 'beside others', 'with another one in a group'])(
  'makes one column with equal gaps of the texts that are named, %s',
  (where) => {
    const { addCard, addNodes, groups, vevaviId, align, placeOf } = open();
    const texts = {
      dawn: [420, 150, 220, 64],
      gull: [415, 262, 220, 64],
      fog: [440, 429, 206, 44],
      end: [338, 513, 168, 44],
    };
    const nodeIds = Object.keys(texts);
    for (const [id, [x = 0, y = 0, width, height]] of Object.entries(texts)) {
      addNodes({ id, kind: 'instruction', x, y, data: { width, height } });
    }
    if (!where.startsWith('alone')) addCard('other', 900, 700);
    if (where.endsWith('group')) groups.createGroup(vevaviId, { title: 'Ferry', nodeIds: [...nodeIds, 'other'] });
    align({ scope: 'nodes', nodeIds });
    // The gaps were 48, 103 and 40 pixels and all become 48: the first text ends at 214, so the
    // second stays at 262, the third goes to 374 and the last to 466. The common left edge is that
    // of gull.
    expect(nodeIds.map(placeOf)).toEqual([150, 262, 374, 466].map((y) => [415, y]));
    expect(align({ scope: 'nodes', nodeIds }).movedNodeIds).toEqual([]);
  },
);

// A property test: the nodes are thrown on one another at random, a random part of them is named,
// and the rest must keep their places.
it('never moves what is not named', async () => {
  const { addCard, groups, vevaviId, align, documents, node } = open();
  const ids = Array.from({ length: 12 }, (_, at) => `${at}`);
  // Three widths in turn, with heights of three quarters, so that overlaps of many kinds come up.
  for (const [at, id] of ids.entries()) {
    const width = [60, 120, 300][at % 3]!;
    addCard(id, at * 400, 0, { width, height: 0.75 * width });
  }
  // The first group has three cards and the second four; the remaining five are loose.
  const groupIds = [ids.slice(0, 3), ids.slice(3, 7)].map(
    (nodeIds) => groups.createGroup(vevaviId, { title: 'Group', nodeIds }).groupId,
  );
  const all = [...groupIds, ...ids];
  const place = fc.record({ x: fc.integer({ min: 0, max: 900 }), y: fc.integer({ min: 0, max: 600 }) });
  const places = fc.array(place, { minLength: all.length, maxLength: all.length });
  let alignedCount = 0;
  await fc.assert(
    fc.property(places, fc.subarray(all, { minLength: 1 }), (laid, nodeIds) => {
      // Writes the random places straight to the documents. Groups get a place of their own too,
      // so members can lie far outside their frame.
      documents.updateNodePositions(
        vevaviId,
        laid.map((position, at) => ({ nodeId: all[at]!, ...position })),
      );
      // Taken after the random places are written, as each run starts from a new layout.
      const before = new Map(ids.map((id) => [id, node(id).position]));
      alignedCount += align({ scope: 'nodes', nodeIds }).movedNodeIds.length;
      // Named groups take in what lies across their edges.
      const staying = ids.filter((id) => !nodeIds.includes(id) && !nodeIds.includes(node(id).groupId ?? ''));
      expect(staying.map((id) => node(id).position)).toEqual(staying.map((id) => before.get(id)));
    }),
    { numRuns: 60 },
  );
  // Guards against an empty proof: a service that never moved anything would pass the check above.
  expect(alignedCount).toBeGreaterThan(0);
});

// Two prices belong to photos of the group by their place but not by their groupId. Aligning has
// to make them members, both for the whole canvas and for the named group.
it.each([
  ['nothing', undefined],
  ['the group', { scope: 'nodes', nodeIds: ['group'] }],
] as const)('takes captions into a group that stand under its photos across its edge, with %s marked', (_, options) => {
  const { addCard, addNodes, align, placeOf, frameOf, node, revisions, vevaviId } = open();
  const frame = { width: 745, height: 456 };
  // The frame ends at 456, so the prices of e and f, at 441 and 436 with a height of 44, reach
  // across the lower edge.
  addNodes({ id: 'group', kind: 'group', x: 0, y: 0, data: frame });
  for (const [id, x, y, width, height] of [
    ['a', 38, 54, 120, 150],
    ['b', 222, 54, 110, 165],
    ['c', 396, 54, 135, 135],
    ['d', 595, 54, 117, 155],
    ['e', 222, 253, 110, 165],
    ['f', 396, 253, 120, 150],
  ] as const)
    addCard(id, x, y, { width, height, groupId: 'group' });
  // Without a group the id is empty, which is why the checks below compare with an empty text.
  const addPrice = (id: string, x: number, y: number, groupId = '') =>
    addNodes({ id, kind: 'instruction', x, y, groupId, data: { width: 150, height: 44 } });
  addPrice('price of a', 21, 246, 'group');
  addPrice('price of c', 399, 203, 'group');
  addPrice('price of e', 202, 441);
  addPrice('price of f', 382, 436);
  align(options);
  expect(['a', 'b', 'c', 'd'].map(placeOf)).toEqual([38, 222, 396, 595].map((x) => [x, 54]));
  const [[left = 0, top = 0], [, topOfNext]] = [placeOf('e'), placeOf('f')];
  expect([left, topOfNext]).toEqual([222, top]);
  // Both prices are level, 188 pixels under the common top of the photos. The taller photo, e, is
  // 165 high, which leaves 23 pixels beneath it.
  expect([placeOf('price of e'), placeOf('price of f')]).toEqual([222, 396].map((x) => [x, top + 188]));
  expect(node('price of e').groupId).toBe('group');
  // The frame now has to enclose the prices entirely, lower edge included.
  expect(frameOf('group')[3]).toBeGreaterThan(top + 188 + 44);
  expect(align(options).movedNodeIds).toEqual([]);
  // Membership, place and frame size were changed in one press, so one undo has to bring back all
  // three.
  revisions.restoreLatest(vevaviId, 'undo');
  expect([node('price of e').groupId ?? '', placeOf('price of e'), frameOf('group')]).toEqual([
    '',
    [202, 441],
    [0, 0, frame.width, frame.height],
  ]);
});

it('keeps the columns that groups share, and cards beside a group level with those in it', () => {
  const { addCard, addNodes, align, placeOf } = open();
  const starts = [0, 207, 414, 576, 783];
  const rows = ['a', 'b', 'c'].map((id, row) => {
    // The middle group begins 26 pixels farther right than the two others, and the last one stands
    // 30 pixels lower. All three frames still end at x 980.
    const [x, y] = [row === 1 ? -12 : -38, 260 * row + (row === 2 ? 30 : 0)];
    addNodes({ id, kind: 'group', x, y: y - 54, data: { width: 980 - x, height: 230 } });
    return starts.map((start, at) => {
      const card = `${id}${at}`;
      // Widths of 155, 131 and 107 take turns, shifted by one from row to row. Spacing each row by
      // its own widths would therefore break the shared columns.
      addCard(card, start, y, { width: 155 - 24 * ((at + row) % 3), height: 110, groupId: id });
      return card;
    });
  });
  addCard('film', 1_060, 260, { width: 180, height: 100 });
  addCard('title', 1_060, -100, { width: 180, height: 100 });
  align();
  for (const row of rows) expect(row.map((card) => placeOf(card)[0])).toEqual(starts);
  // The film stood level with the middle row, outside of its group, and has to remain so.
  expect(placeOf('film')[1]).toBe(placeOf('b0')[1]);
});

it('lets a frame grow for cards that come to touch it', () => {
  const { addCard, addNodes, align, placeOf, frameOf } = open();
  addNodes({ id: 'group', kind: 'group', x: 0, y: 0, data: { width: 500, height: 290 } });
  // The upper cards end at 154 and the lower ones begin at 160, so there are just 6 pixels between
  // the rows, and spreading them pushes the lower row towards the frame's edge.
  for (const [id, x, y] of [
    ['a', 38, 54],
    ['b', 262, 54],
    ['c', 38, 160],
    ['d', 262, 160],
  ] as const)
    addCard(id, x, y, { groupId: 'group' });
  align();
  const bottom = placeOf('c')[1]! + 100;
  expect(bottom).toBeGreaterThan(260);
  // Below the lowest card 38 pixels stay free, where it was 290 - 260 = 30 before.
  expect(frameOf('group')[3]! - bottom).toBe(38);
});

it('takes groups apart that reach over one another a little, no farther than they must', () => {
  const { addCard, groups, vevaviId, align, frameOf } = open();
  const days = [0, 600, 1_200, 1_570].map((x, day) => {
    // Each group holds two photos, and the cards of the third end at 1200 + 324 = 1524. The last
    // group starts at 1570, too near for the margins of both frames.
    for (const at of [0, 1]) addCard(`${day} ${at}`, x + at * 174, 0, { width: 150, height: 100 });
    return groups.createGroup(vevaviId, { title: `Day ${day}`, nodeIds: [`${day} 0`, `${day} 1`] }).groupId;
  });
  const before = days.map(frameOf);
  align();
  const ways = days.map(frameOf).map(([x = 0, y = 0], at) => [x - before[at]![0]!, y - before[at]![1]!]);
  const [[x = 0, , width = 0], [next = 0]] = [before[2]!, before[3]!];
  // Makes sure that the frames did overlap before the press, as otherwise the test would show
  // nothing.
  expect(x + width).toBeGreaterThan(next);
  // Only the last group moves, by the overlap plus a gap of 24, and not up or down.
  expect(ways).toEqual([
    [0, 0],
    [0, 0],
    [0, 0],
    [x + width + 24 - next, 0],
  ]);
});

it('leaves a poster level with its neighbour whose group has a low head for want of room', () => {
  const { addNodes, align } = open();
  const size = { width: 200, height: 300 };
  addNodes(
    { id: 'group', kind: 'group', x: 0, y: 0, data: { width: 300, height: 380 } },
    { id: 'poster', x: 38, y: 42, data: size, groupId: 'group' },
  );
  // The poster stands 42 pixels under the top of the frame and not 54 as cards do in the other
  // groups here. That alone is no reason to move it.
  expect(align({ scope: 'nodes', nodeIds: ['group'] }).movedNodeIds).toEqual([]);
});

// The logo lies 20 pixels over the photo, while the text is 260 pixels below the logo. That wide
// gap must not be taken as the distance for parting the two.
it('parts cards that lie on one another no farther because another one stands alone', () => {
  const { addCard, align, placeOf } = open();
  addCard('photo', 0, 0, { width: 300, height: 260 });
  addCard('logo', 0, 240, { width: 200, height: 100 });
  addCard('text', 0, 600, { width: 200, height: 60 });
  align();
  const [top, next] = [placeOf('photo')[1]! + 260, placeOf('logo')[1]!];
  expect(next - top).toBeGreaterThan(0);
  expect(next - top).toBeLessThan(130);
});

it('puts groups that stand side by side level with the nearest one, and takes none far away', () => {
  const { addCard, groups, vevaviId, align, frameOf } = open();
  // Builds a column of cards at the given tops and groups them, and answers the id of the group.
  const group = (title: string, x: number, tops: readonly number[]) => {
    for (const y of tops) addCard(`${title}${y}`, x, y);
    return groups.createGroup(vevaviId, { title, nodeIds: tops.map((y) => `${title}${y}`) }).groupId;
  };
  addCard('boat', -300, 776, { width: 135, height: 135 });
  const posters = group('posters', 0, [806, 986, 1_166, 1_346]);
  const film = group('film', 500, [626, 806, 986, 1_166]);
  // Begins 54 pixels higher than film, whose second card is level with the first one of posters.
  // So film already agrees with posters, and shots has film as its nearest neighbour.
  const shots = group('shots', 1_000, [572, 752, 932]);
  const places = [posters, film].map(frameOf);
  align();
  expect([posters, film].map(frameOf)).toEqual(places);
  // Shots may end level with film or above it, but must not be drawn down towards the posters,
  // which begin 180 pixels lower.
  expect(frameOf(shots)[1]).toBeLessThanOrEqual(frameOf(film)[1]!);
});

it.each([28, 60, -28])('brings a photo back into its column in a marked group from %i pixels beside it', (way) => {
  const { addNodes, addCard, align, placeOf } = open();
  addNodes({ id: 'page', kind: 'group', x: 0, y: 0, data: { width: 536, height: 549 } });
  for (const [id, x, y, aside] of [
    ['a', 38, 54, 0],
    ['b', 281, 54, 0],
    ['c', 38, 321, 0],
    ['d', 281, 321, way],
  ] as const) {
    // Only photo d is shifted; its name keeps the proper column. The cases put it at 309, 341 and
    // 253 where 281 is right.
    addCard(id, x + aside, y, { width: 165, height: 110, groupId: 'page' });
    const data = { width: 170, height: 64 };
    addNodes({ id: `${id} name`, kind: 'instruction', x, y: y + 123, groupId: 'page', data });
  }
  align({ scope: 'nodes', nodeIds: ['page'] });
  expect(['b', 'd', 'd name'].map((id) => placeOf(id)[0])).toEqual([281, 281, 281]);
});

it('takes a photo into a group that lies across its edge beside a text of it', () => {
  const { addNodes, addCard, align, placeOf, node } = open();
  addNodes({ id: 'page', kind: 'group', x: 0, y: 0, data: { width: 572, height: 706 } });
  addCard('first', 38, 54, { width: 165, height: 110, groupId: 'page' });
  // Reaches from 653 to 763 over the lower edge of the frame at 706, and stands beside the text
  // 'across', which is in the group and crosses the same edge.
  addCard('last', 48, 653, { width: 165, height: 110 });
  for (const [id, y] of [
    ['above', 54],
    ['across', 647],
  ] as const)
    addNodes({ id, kind: 'instruction', x: 316, y, groupId: 'page', data: { width: 220, height: 104, title: 'News' } });
  addCard('below', 40, 1_000);
  align({ scope: 'nodes', nodeIds: ['page'] });
  // The card at 1000 lies well below the frame and must not be taken in along with the other.
  expect([node('last').groupId, node('below').groupId ?? '']).toEqual(['page', '']);
  // Taken in, the photo goes to the left edge of the first photo and level with the text beside
  // it.
  expect(placeOf('last')).toEqual([38, placeOf('across')[1]]);
});

it('makes a grid of loose photos, also beside a group, which stays', () => {
  const { addNodes, addCard, align, placeOf, frameOf } = open();
  addNodes({ id: 'group', kind: 'group', x: 1_400, y: 0, data: { width: 400, height: 300 } });
  addCard('member', 1_438, 54, { width: 165, height: 110, groupId: 'group' });
  // Roughly two rows, of four and of three photos. The tops in the first range from 0 to 137, and
  // no photo is in line with another.
  const photos = [
    [77, 30, 155, 117],
    [262, 41, 117, 155],
    [398, 0, 135, 135],
    [570, 137, 165, 110],
    [0, 261, 165, 110],
    [176, 291, 165, 110],
    [396, 318, 180, 101],
  ] as const;
  for (const [at, [x, y, width, height]] of photos.entries()) addCard(`${at}`, x, y, { width, height });
  align();
  const [lefts, tops] = [0, 1].map((axis) => photos.map((_, at) => placeOf(`${at}`)[axis]));
  expect([new Set(tops!.slice(0, 4)).size, new Set(tops!.slice(4)).size]).toEqual([1, 1]);
  // The second row uses the first three columns of the row above, so this is a grid and not two
  // separate rows.
  expect(lefts!.slice(4)).toEqual(lefts!.slice(0, 3));
  expect(frameOf('group')).toEqual([1_400, 0, 400, 300]);
});

it('puts the captions of a row into one line, though its photos are not of one height', () => {
  const { addNodes, addCard, align, placeOf } = open();
  const row = [
    [0, 155, 117, 124],
    [199, 180, 101, 115],
    [424, 165, 110, 120],
    [632, 135, 135, 146],
  ] as const;
  // The captions begin 7, 14, 10 and 11 pixels under photos of different heights. Keeping those
  // gaps would leave four levels where one is wanted.
  for (const [x, width, height, y] of row) {
    addCard(`${x}`, x, 0, { width, height });
    addNodes({ id: `under ${x}`, kind: 'instruction', x, y, data: { width: 157, height: 64 } });
  }
  align();
  expect(new Set(row.map(([x]) => placeOf(`under ${x}`)[1])).size).toBe(1);
});

it('changes nothing where there is nothing to do', () => {
  const { addNodes, addCard, align, deltas } = open();
  addNodes({ id: 'group', kind: 'group' });
  // A group without cards is no content to align, so the answer is empty with zero bounds and just
  // repeats the direction that was asked for.
  expect(align({ direction: 'vertical' })).toEqual({
    movedNodeIds: [],
    selectedNodeIds: [],
    componentCount: 0,
    bounds: { x: 0, y: 0, width: 0, height: 0 },
    direction: 'vertical',
  });
  // A single card has nothing to be aligned with. Its fractional x must not be rounded either,
  // since that would count as a move and publish a change.
  addCard('a', 1_200.2, 24);
  const published = deltas.length;
  expect(align().movedNodeIds).toEqual([]);
  expect(deltas).toHaveLength(published);
});
