import { writeFileSync } from 'node:fs';
import { describe, expect, it } from 'vitest';
import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { openCanvasFolder } from '../../../testing/canvas-folder-fixture.js';
import { openVevaviContent } from '../../../testing/vevavi-content-fixture.js';
import type { FixtureNode } from '../../../testing/vevavi-fixture.js';
import { openVevaviGeometry } from '../../../testing/vevavi-geometry-fixture.js';
import { isWithinVevavi } from '../domain/vevavi-position.js';
import { resolveVevaviNodeSize } from '../layout/vevavi-node-size.js';

type Canvas = Pick<ReturnType<typeof openCanvasFolder>, 'services' | 'vevaviId'>;

const cardsOn = ({ services, vevaviId }: Canvas) =>
  services.vevaviDocuments
    .listActiveDocumentNodes(vevaviId)
    .filter(({ kind }) => kind !== 'group')
    .map((node) => ({ id: node.id, x: node.x, y: node.y, ...resolveVevaviNodeSize(node) }));

function expectOrder(cards: readonly Rectangle[]): void {
  const grid = new RectangleGrid(cards);
  expect(cards.filter((card) => !isWithinVevavi(card))).toEqual([]);
  expect(cards.filter((card) => grid.overlapping(card).length > 1)).toEqual([]);
}

function openWithCards(...nodes: FixtureNode[]) {
  const canvas = openCanvasFolder();
  const { services, vevaviId } = canvas;
  services.unitOfWork.run(() => {
    for (const { id, kind = 'artifact', x = 0, y = 0, data } of nodes) {
      services.vevaviDocuments.insertNode({ id, vevaviId, kind, x, y, data: { title: id, ...data } });
    }
  });
  return canvas;
}

/** A row that reaches over the right edge. */
const fullRow = (y = 0) =>
  Array.from({ length: 5 }, (_, at) => ({
    id: `full ${y} ${at}`,
    x: 98_800 + at * 300,
    y,
    data: { width: 200, height: 100 },
  }));

it('aligns 3,000 cards in rows, and undo puts them back', () => {
  const canvas = openWithCards(...Array.from({ length: 3_000 }, (_, at) => ({ id: `card ${at}`, x: at % 50, y: at })));
  const { services, vevaviId, undo } = canvas;
  const before = cardsOn(canvas);
  const { bounds, componentCount } = services.vevaviQuickAlign.quickAlign(vevaviId);
  const after = cardsOn(canvas);
  expectOrder(after);
  expect(componentCount).toBe(3_000);
  expect(bounds.width / bounds.height).toBeCloseTo(2, 0);
  expect(bounds).toMatchObject({ x: 0, y: 0 });
  undo();
  expect(cardsOn(canvas)).toEqual(before);
});

it('puts 600 new files into rows', () => {
  const canvas = openCanvasFolder();
  const { pathOf, read } = canvas;
  for (let count = 0; count < 600; count += 1) writeFileSync(pathOf(`${count}.png`), `${count}`);
  // They come some at a time.
  while (read().nodes.length < 600);
  const cards = cardsOn(canvas);
  expect(cards).toHaveLength(600);
  expectOrder(cards);
  const { width, height } = cards[0]!;
  const inRow = 25;
  const positionOf = (at: number) => ({
    x: 170 + (at % inRow) * (width + 64),
    y: 140 + Math.floor(at / inRow) * (height + 48),
  });
  expect(cards.map(({ x, y }) => ({ x, y }))).toEqual(cards.map((_, at) => positionOf(at)));
});

describe('on a canvas that is full to the right', () => {
  const asset = (id: string) => ({ id, name: `${id}.png`, kind: 'image' as const, localPath: '', size: 1 });

  it('a new card goes below everything, and so do new files', () => {
    const canvas = openWithCards(...fullRow());
    const { addText, node, pathOf, read } = canvas;
    expect(node(addText('Plan', 'One')).position).toEqual({ x: 98_800, y: 148 });
    for (const name of ['a.png', 'b.png', 'c.png', 'd.png', 'e.png', 'f.png', 'g.png'])
      writeFileSync(pathOf(name), name);
    read();
    expectOrder(cardsOn(canvas));
  });

  it('a new card still finds a place when it is full to the bottom too', () => {
    const canvas = openWithCards(...fullRow(), ...fullRow(99_990));
    for (const name of ['a', 'b', 'c']) canvas.addText(name, name);
    for (const name of ['d.png', 'e.png', 'f.png']) writeFileSync(canvas.pathOf(name), name);
    canvas.read();
    expect(cardsOn(canvas)).toHaveLength(16);
    expectOrder(cardsOn(canvas));
  });

  it('cards that were made from the last ones stand near them', () => {
    const canvas = openWithCards(...fullRow());
    const { services, vevaviId } = canvas;
    for (const title of ['a', 'b', 'c']) {
      services.vevaviNodeCreations.addNodeWithSources({
        sessionOrVevaviId: vevaviId,
        kind: 'artifact',
        data: { title },
        sourceNodeIds: ['full 0 4'],
      });
    }
    const cards = cardsOn(canvas);
    expectOrder(cards);
    for (const { x, y } of cards.slice(5)) expect(Math.hypot(x - 100_000, y)).toBeLessThan(1_000);
  });

  it('files that are dropped there, and the cards of a collection, stand beside one another', () => {
    const { creations, splits, addNodes, documents, sessionId, vevaviId } = openVevaviContent();
    const assets = ['a', 'b', 'c', 'd', 'e', 'f'].map(asset);
    addNodes({ id: 'all', kind: 'collection', x: 99_900, y: 5_000, data: { items: assets } });
    creations.addImportedAssets({ sessionId, assets, position: { x: 99_990, y: 99_990 } });
    splits.split(vevaviId, 'all');
    const nodes = documents.listActiveDocumentNodes(vevaviId);
    expect(nodes).toHaveLength(12);
    expectOrder(nodes.map((node) => ({ x: node.x, y: node.y, ...resolveVevaviNodeSize(node) })));
  });

  it('what a group pushes away stays on the canvas, with all members', () => {
    const { addNodes, addCard, groups, geometry, vevaviId, documents } = openVevaviGeometry();
    addNodes({ id: 'other', kind: 'group', x: 99_500, y: 0, data: { width: 700, height: 200 } });
    addCard('inner', 99_950, 60, { groupId: 'other' });
    addCard('a', 99_300, 0);
    addCard('b', 99_450, 120);
    groups.createGroup(vevaviId, { title: 'New', nodeIds: ['a', 'b'] });
    geometry.move({ sessionOrVevaviId: vevaviId, positions: [{ nodeId: 'a', x: 99_301, y: 0 }], isByAgent: true });
    const nodes = documents.listActiveDocumentNodes(vevaviId);
    expect(nodes.filter((node) => !isWithinVevavi(node))).toEqual([]);
    expectOrder(
      nodes
        .filter(({ kind }) => kind === 'group')
        .map(({ x, y, data }) => ({ x, y, width: data.width as number, height: data.height as number })),
    );
  });
});
