/*
 * Checks where the placement service puts several results of one order on canvases that are
 * already crowded. Each board gives its cards in pixels of the window; they are turned into canvas
 * units and added as nodes to a canvas opened for that case alone. The service is told what is in
 * sight before it is asked for the places, and the corners it returns become rectangles again by
 * adding the size that was asked for. The checks then treat the first result apart from the block
 * that the others form.
 */
import { expect, it } from 'vitest';
import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import type { FixtureNode } from '../../../testing/vevavi-fixture.js';
import { openVevaviGeometry } from '../../../testing/vevavi-geometry-fixture.js';
import { VevaviNodePlacementService } from '../application/vevavi-node-placement-service.js';
import { boundsOf, overlapOf } from './rectangles.js';

type Place = [x: number, y: number, width: number, height: number];

interface Board {
  zoom: number;
  /** Pixels of the window, as for the cards. */
  groups?: Place[];
  cards: Place[];
  /**
   * Where the instruction node stands that the first result belongs to. Its size only decides
   * whether that node is in a group.
   */
  draft: Place;
  result: [width: number, height: number];
  /** How far the others may lie from the first, where that has no room around it. */
  farthest?: number;
}

/**
 * Shared by all boards and divided by the zoom of each, so its 770 pixels span 770 canvas units at
 * zoom 1 but about 1185 at 0.65.
 */
const stage: Place = [210, 10, 770, 840];
const bars: Place[] = [
  [445, 12, 300, 40],
  [215, 804, 247, 40],
];

/**
 * Farthest is set where the others find no room close to the first. In the wall, the card left out
 * at column 3 and row 2 would begin at 596, 310, and the draft lies in just that gap.
 */
const boards: Record<string, Board> = {
  'two groups with cards between them': {
    zoom: 0.65,
    groups: [
      [245, 30, 643, 125],
      [219, 420, 752, 376],
    ],
    cards: [
      ...[268, 428, 587, 746].map((x): Place => [x, 65, 118, 66]),
      [495, 178, 105, 68],
      [495, 270, 83, 93],
      [607, 270, 83, 93],
      [244, 286, 145, 108],
      ...[244, 430, 616, 802].flatMap((x): Place[] => [
        [x, 455, 144, 60],
        [x, 546, 144, 60],
      ]),
      [244, 651, 144, 86],
      [430, 651, 516, 120],
    ],
    draft: [800, 315, 99, 99],
    result: [88, 88],
  },
  'three groups in a row': {
    zoom: 0.74,
    groups: [
      [245, 227, 222, 239],
      [485, 227, 222, 207],
      [724, 227, 222, 225],
    ],
    cards: [
      [456, 163, 139, 36],
      [339, 267, 101, 100],
      [339, 391, 68, 47],
      [493, 267, 134, 75],
      [493, 363, 164, 63],
      [738, 258, 87, 115],
      [738, 397, 77, 47],
      [316, 495, 133, 75],
      [465, 495, 115, 87],
      [316, 610, 115, 87],
      [465, 610, 115, 87],
      [800, 560, 133, 75],
    ],
    draft: [638, 111, 134, 75],
    result: [134, 75],
  },
  'a price list': {
    zoom: 0.86,
    cards: [
      [326, 115, 116, 116],
      [326, 275, 116, 116],
      [326, 466, 142, 94],
      [326, 656, 133, 100],
      [502, 115, 134, 55],
      [502, 275, 68, 38],
      [502, 466, 101, 55],
      [502, 656, 124, 55],
      ...[115, 275, 466, 656].flatMap((y): Place[] => [
        [673, y, 100, 133],
        [808, y, 56, 38],
      ]),
    ],
    farthest: 360,
    draft: [515, 350, 129, 129],
    result: [100, 133],
  },
  'photos with notes': {
    zoom: 1,
    cards: [
      [243, 213, 155, 117],
      [456, 213, 135, 135],
      [643, 213, 117, 155],
      [243, 475, 165, 110],
      [456, 475, 139, 130],
      [643, 475, 180, 101],
      [808, 213, 220, 64],
      [243, 100, 220, 72],
      [643, 605, 187, 44],
    ],
    draft: [775, 49, 151, 151],
    result: [135, 135],
  },
  'a group full of photos with captions': {
    zoom: 0.59,
    groups: [[201, 71, 482, 371]],
    cards: [
      [218, 104, 69, 91],
      [366, 104, 92, 69],
      [530, 104, 92, 69],
      [218, 207, 130, 38],
      [366, 185, 62, 26],
      [530, 185, 80, 26],
      [218, 290, 82, 76],
      [366, 290, 98, 64],
      [530, 290, 80, 79],
      [218, 381, 80, 27],
      [366, 367, 58, 26],
      [530, 381, 130, 39],
      ...[84, 172, 260].flatMap((y): Place[] => [
        [714, y, 106, 60],
        [858, y, 106, 60],
      ]),
      [714, 348, 106, 40],
      [863, 469, 130, 134],
      [220, 545, 106, 48],
      ...[363, 473, 582].flatMap((x): Place[] => [
        [x, 545, 96, 65],
        [x, 640, 96, 65],
      ]),
      [715, 640, 80, 80],
      [833, 640, 80, 80],
      [950, 640, 80, 80],
      [420, 725, 80, 80],
    ],
    farthest: 780,
    draft: [435, 187, 89, 89],
    result: [106, 60],
  },
  'a gap in a wall of photos': {
    zoom: 0.6,
    cards: [0, 1, 2, 3, 4, 5].flatMap((column) =>
      [0, 1, 2, 3, 4, 5].flatMap((row): Place[] =>
        column === 3 && row === 2 ? [] : [[230 + column * 122, 60 + row * 125, 100, 90]],
      ),
    ),
    farthest: 510,
    draft: [596, 312, 90, 90],
    result: [90, 90],
  },
};

/**
 * Holds when the common area is the whole card, so a card that sticks out by one unit is not
 * within. A frame is within itself.
 */
const isWithin = (card: Rectangle, frame: Rectangle) => overlapOf(card, frame) === card.width * card.height;

function place({ zoom, groups = [], cards, draft, result }: Board, count: number) {
  // The canvas begins 200 pixels from the left of the window, but at its top. At zoom 0.65 the
  // stage at 210, 10 comes to 15, 15.
  const scaled = ([x, y, width, height]: Place): Rectangle => ({
    x: Math.round((x - 200) / zoom),
    y: Math.round(y / zoom),
    width: Math.round(width / zoom),
    height: Math.round(height / zoom),
  });
  const frames = groups.map(scaled);
  // The name has to match the id that the frame gets as a node below. A card that is only partly
  // in a frame belongs to no group.
  const groupOf = (card: Rectangle) => {
    const at = frames.findIndex((frame) => isWithin(card, frame));
    return at < 0 ? undefined : `group ${at}`;
  };
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  const node = (card: Rectangle): Partial<FixtureNode> => {
    const { x, y, ...data } = card;
    return { x, y, data, groupId: groupOf(card) };
  };
  const taken = cards.map(scaled);
  // Kept out of the taken cards that are returned, so a result may lie where the draft is.
  const filled = scaled(draft);
  // A frame lies within itself and would become its own member, hence its group is cleared after
  // the spread.
  addNodes(
    ...frames.map((frame, at) => ({ ...node(frame), groupId: undefined, id: `group ${at}`, kind: 'group' as const })),
    ...taken.map((card, at) => ({ ...node(card), id: `card ${at}` })),
    {
      ...node(filled),
      id: 'first',
      kind: 'instruction',
      data: { draft: { requestedKind: 'image' } },
    },
  );
  const placement = new VevaviNodePlacementService(canvas);
  const view = scaled(stage);
  placement.see(sessionId, { visibleBounds: view, zoom, stage: { bounds: view, bars: bars.map(scaled) } });
  // Rounded once and used both for the request and for the rectangles that are checked.
  const size = { width: Math.round(result[0] / zoom), height: Math.round(result[1] / zoom) };
  const origin = { sourceNodeIds: [], firstNodeId: 'first', isOfCard: true };
  const places = placement.nextForResults(sessionId, Array(count).fill(size), origin);
  const [first, ...others] = places.map((corner): Rectangle => ({ ...corner, ...size }));
  return { first: first!, others, taken, frames };
}

// Six boards with five counts each. The smallest count is 2, so there is at least one other result
// beside the first.
it.each(
  Object.entries(boards).flatMap(([name, board]) => [2, 4, 6, 9, 16].map((count) => [name, count, board] as const)),
)('keeps the results of one order together, in order and upon nothing: %s, ×%i', (_name, count, board) => {
  const { first, others, taken, frames } = place(board, count);
  const results = [first, ...others];
  // Leaves out the first. A frame that holds this whole block is no obstacle to it, but one that
  // it only partly enters is.
  const block = boundsOf(others);
  const upon = (one: Rectangle, these: readonly Rectangle[]) => these.filter((other) => overlapOf(one, other) > 0);
  expect(results.flatMap((card) => upon(card, taken))).toEqual([]);
  // Each result meets itself, so a list with just that card means that no two overlap. Touching
  // edges do not count.
  expect(results.map((card) => upon(card, results))).toEqual(results.map((card) => [card]));
  // All of them lie on the same side of each frame, and nothing lies between them.
  expect(
    upon(
      block,
      [...taken, ...frames].filter((frame) => !isWithin(block, frame)),
    ),
  ).toEqual([]);
  // Sorts a copy by rows and then from left to right, so the places have to come in reading order
  // already.
  expect([...others].sort((one, other) => one.y - other.y || one.x - other.x)).toEqual(others);
  // What the common bounds measure beyond both parts is the gap between them. A first card 100
  // wide and a block 300 wide in bounds of 448 lie 48 apart; where they overlap along an axis, the
  // difference is negative and counts as 0.
  const { width, height } = boundsOf([first, block]);
  const way = Math.hypot(
    Math.max(0, width - first.width - block.width),
    Math.max(0, height - first.height - block.height),
  );
  // Measured in canvas units, unlike the places of the board, so the limit does not change with
  // the zoom.
  expect(way).toBeLessThan(board.farthest ?? 70);
});
