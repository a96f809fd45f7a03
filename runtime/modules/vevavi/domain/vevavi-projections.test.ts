/*
 * Checks two views derived from a canvas: the edges between cards once operations in between are
 * passed over, and the summary of the undo and redo stacks. Both are called with plain data.
 */
import { describe, expect, it } from 'vitest';
import type { VevaviHistoryEntry } from '../../../../shared/contracts/vevavi.js';
import { projectVevaviContentEdges } from './project-vevavi-content-edges.js';
import { vevaviHistory } from './vevavi-history.js';

describe('edges between cards with content', () => {
  const nodes = [
    ...['a', 'b', 'c'].map((id) => ({ id, kind: 'artifact' as const })),
    ...['op', 'next'].map((id) => ({ id, kind: 'operation' as const })),
    { id: 'g', kind: 'group' as const },
  ];
  // Writes edges as 'a>b' and numbers them by their place in the list, so 'e2' is the third pair
  // given. Results are compared in order, too.
  const project = (...pairs: string[]) =>
    projectVevaviContentEdges(
      nodes,
      pairs.map((pair, at) => ({ id: `e${at}`, source: pair.split('>')[0]!, target: pair.split('>')[1]! })),
    ).map(({ id, source, target }) => `${id} ${source}>${target}`);

  it.each([
    ['lead through an operation', ['a>op', 'op>b'], ['projected:a:b a>b']],
    ['are those of the card itself where it has one', ['a>op', 'op>b', 'a>b'], ['e2 a>b']],
    ['do not lead back', ['a>op', 'op>a', 'a>a'], []],
    ['do not touch groups and missing nodes', ['a>g', 'g>b', 'a>x', 'x>b'], []],
    ['are in the order in which they were stored', ['c>b', 'a>b'], ['e0 c>b', 'e1 a>b']],
    ['stop at the first card', ['a>b', 'b>op', 'op>c'], ['e0 a>b', 'projected:b:c b>c']],
    [
      'survive operations in a ring',
      ['a>op', 'op>next', 'next>op', 'next>c', 'op>b'],
      ['projected:a:c a>c', 'projected:a:b a>b'],
    ],
  ])('%s', (_, given, expected) => {
    expect(project(...given)).toEqual(expected);
  });
});

describe('the history of a canvas', () => {
  const entry = (direction: 'undo' | 'redo', reason: string): VevaviHistoryEntry => ({
    id: reason,
    direction,
    reason,
    createdAt: '2026-01-01T00:00:00.000Z',
    nodeCount: 1,
    edgeCount: 0,
  });

  it('says what can be undone and what was changed last', () => {
    // The redo entry stands first on purpose: the last change has to be the first undo entry, not
    // the first of the list.
    const entries = [entry('redo', 'undone'), entry('undo', 'newest'), entry('undo', 'older')];
    expect(vevaviHistory(entries)).toEqual({ undoAvailable: true, redoAvailable: true, lastChange: 'newest', entries });
    // Strict equality also fails on a key that holds undefined, so lastChange has to be absent
    // here.
    expect(vevaviHistory([])).toStrictEqual({ undoAvailable: false, redoAvailable: false, entries: [] });
  });
});
