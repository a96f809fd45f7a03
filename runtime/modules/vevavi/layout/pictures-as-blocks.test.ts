/*
 * Checks how captions are tied to the pictures above them when a row is laid out. Rows given as
 * tuples become picture and caption nodes, `picturesAsBlocks` folds these into blocks, and
 * `withParts` turns new places of the pictures back into places of the captions too. The last
 * cases look at the block nodes themselves, before anything is placed.
 */
import { expect, it } from 'vitest';
import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { picturesAsBlocks } from './pictures-as-blocks.js';

/** Pictures with captions below them: place and size of the picture, and how far below its upper edge the caption begins. */
type Captioned = [x: number, y: number, width: number, height: number, caption: number, captionWidth?: number];

/**
 * The default width of 90, set in by 7, ends at 97, within even the narrowest picture of the
 * caption cases, 110, so there width plays no part.
 */
function blocksOf(row: readonly Captioned[]) {
  const nodes = row.flatMap(([x, y, width, height, caption, captionWidth = 90], at): VevaviNode[] => [
    { id: `${at}`, kind: 'artifact', position: { x, y }, data: { title: '', width, height } },
    {
      id: `caption ${at}`,
      kind: 'instruction',
      position: { x: x + 7, y: y + caption },
      data: { title: '', width: captionWidth, height: 44 },
    },
  ]);
  return picturesAsBlocks({ nodes, edges: [] });
}

/** How far below the line of pictures each caption comes to begin. */
const captionsOf = (row: readonly Captioned[]) =>
  blocksOf(row)
    .withParts(row.map(([x], at) => ({ nodeId: `${at}`, x, y: 0 })))
    .flatMap(({ nodeId, y }) => (nodeId.startsWith('caption') ? y : []));

// Pictures are put at y 0, so expected values are distances from their upper edges. In the last
// row each caption keeps 16 below its picture, as in 117 - 101.
it.each<[string, Captioned[], number[]]>([
  [
    'in one line that stood so, whatever the heights of their pictures are',
    [
      [0, 15, 135, 135, 167],
      [207, 47, 180, 101, 130],
      [499, 0, 117, 155, 187],
    ],
    [167, 167, 167],
  ],
  [
    'in one line also far below a low picture beside a high one',
    [
      [0, 0, 180, 101, 179],
      [224, 0, 110, 165, 179],
    ],
    [179, 179],
  ],
  [
    'at one distance from pictures that they follow',
    [
      [0, 0, 179, 101, 117],
      [223, 0, 135, 135, 151],
      [402, 0, 117, 155, 171],
    ],
    [117, 151, 171],
  ],
])('puts captions %s', (_, row, expected) => expect(captionsOf(row)).toEqual(expected));

it('makes room for captions only where they would come close to the next picture', () => {
  const { nodes } = blocksOf([
    [0, 0, 117, 155, 171, 130],
    [161, 0, 135, 135, 171, 190],
  ]);
  // The second caption ends at 168 + 190 = 358, past its picture's edge at 296, and its block
  // takes the caption's width.
  expect(nodes.map(({ data }) => data.width)).toEqual([117, 190]);
});

it('leaves a row alone for the sake of a single wide text below one of its pictures', () => {
  const row = [0, 161, 322].map(
    (x, at): VevaviNode => ({
      id: `${at}`,
      kind: 'artifact',
      position: { x, y: 0 },
      data: { title: '', width: 117, height: 155 },
    }),
  );
  // It ends at 381, below the third picture, which starts at 322.
  const text: VevaviNode = {
    id: 'text',
    kind: 'instruction',
    position: { x: 161, y: 180 },
    data: { title: '', width: 220, height: 44 },
  };
  const { nodes } = picturesAsBlocks({ nodes: [...row, text], edges: [] });
  expect(nodes).toEqual([...row, text]);
});
