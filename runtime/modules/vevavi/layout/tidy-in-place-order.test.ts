/*
 * Runs the tidying on small canvases and compares where the cards end up, mostly as a grid of
 * column numbers and ids rather than in pixels. Cards share a line or a column there only if their
 * coordinates are exactly equal, so a row that is merely almost level fails. The stairs alone are
 * compared by coordinates, since nothing may move there.
 */
import { expect, it } from 'vitest';
import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { tidyInPlace } from './tidy-in-place.js';

const card = (id: string, x: number, y: number, [width, height]: [number, number]): VevaviNode => ({
  id,
  kind: 'instruction',
  position: { x, y },
  data: { title: '', width, height },
});
const edge = (source: string, target: string) => ({ id: `${source}>${target}`, source, target });

/** The cards as one reads them: a line for each height, and in it the column of each card. */
function readingOrder(nodes: VevaviNode[], edges = [edge('none', 'none')]): string[] {
  // The default relation joins no card of these tests, so that places alone decide.
  const { positions } = tidyInPlace({ nodes, edges }, { isAll: true });
  // Columns are numbered across all cards: a single card at an x of its own shifts the numbers of
  // those to its right.
  const columns = [...new Set(positions.map(({ x }) => x))].sort((one, other) => one - other);
  const heights = [...new Set(positions.map(({ y }) => y))].sort((one, other) => one - other);
  return heights.map((height) => {
    const row = positions.filter(({ y }) => y === height).sort((one, other) => one.x - other.x);
    return row.map(({ nodeId, x }) => `${columns.indexOf(x)}:${nodeId}`).join(' ');
  });
}

it('keeps the rows and columns of a storyboard, whatever its relations are', () => {
  // Texts sink by 4 from one to the next and pictures rise by 5, so both rows are only roughly
  // level and have to be straightened.
  const shots = [0, 1, 2].flatMap((at) => [
    card(`text${at}`, at * 262, 230 + at * 4, [240, 90]),
    card(`picture${at}`, at * 262, 350 - at * 5, [180, 117]),
  ]);
  const nodes = [card('look', 0, 0, [220, 112]), ...shots, card('cropped', 262, -190, [155, 117])];
  const edges = [0, 1, 2].flatMap((at) => [edge(`text${at}`, `picture${at}`), edge('look', `picture${at}`)]);
  expect(readingOrder(nodes, [...edges, edge('picture1', 'cropped')])).toEqual([
    '1:cropped',
    '0:look',
    '0:text0 1:text1 2:text2',
    '0:picture0 1:picture1 2:picture2',
  ]);
});

it('leaves cards that follow one another like stairs, each from what it was made', () => {
  const nodes = [
    card('brief', 0, 60, [270, 176]),
    card('photo', 0, 330, [270, 270]),
    card('script', 310, 190, [270, 256]),
    card('shots', 620, 420, [270, 280]),
  ];
  const edges = [edge('brief', 'script'), edge('photo', 'script'), edge('script', 'shots')];
  const { positions } = tidyInPlace({ nodes, edges }, { isAll: true });
  // Positions are expected in the order of the nodes, without any tolerance.
  expect(positions.map(({ x, y }) => ({ x, y }))).toEqual(nodes.map(({ position }) => position));
});

it('keeps notes where they stand among pictures of several sizes', () => {
  // The first of each three is upright, so at steps of 199 the gaps in a row are 82 and then 44,
  // though the columns are regular.
  const size = (at: number): [number, number] => (at % 3 ? [155, 117] : [117, 155]);
  const pictures = [0, 1, 2, 3, 4, 5].map((at) => card(`${at}`, (at % 3) * 199, Math.floor(at / 3) * 199, size(at)));
  const notes = [card('below', 199, 400, [220, 90]), card('high', 640, 0, [220, 360])];
  expect(readingOrder([...notes, ...pictures])).toEqual(['0:0 1:1 2:2 3:high', '0:3 1:4 2:5', '1:below']);
});

it('keeps cards beside one another that stand below a wide one', () => {
  const nodes = [
    card('shots', 0, 0, [1_200, 300]),
    card('note', 0, 350, [220, 90]),
    card('film', 260, 350, [700, 400]),
  ];
  expect(readingOrder(nodes)).toEqual(['0:shots', '0:note 1:film']);
});

it('spreads a pile of cards, what others were made from first', () => {
  // The list and the places both run c, b, a, against the relations, so only these can give the
  // expected order.
  const pile = ['c', 'b', 'a'].map((id, at) => card(id, at * 20, at * 10, [200, 100]));
  const nodes = [...pile, card('other', 900, 0, [200, 100])];
  expect(readingOrder(nodes, [edge('a', 'b'), edge('b', 'c')])).toEqual(['0:a 1:b 2:c 3:other']);
});
