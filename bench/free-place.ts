/*
 * Times restoredPositions placing one returning card among the active nodes of a large canvas,
 * beside a plain read of the rows. The nodes are read once in prepare, so the subject measures the
 * search without the database.
 */
import { restoredPositions } from '../runtime/modules/vevavi/application/restored-positions.js';
import type { VevaviDocumentNode } from '../runtime/modules/vevavi/domain/vevavi-document.js';
import type { Benchmark } from './benchmark.js';
import { type LargeVevavi, openLargeVevavi, vevaviId } from './fixtures/large-vevavi.js';

let canvas: LargeVevavi;
let nodes: VevaviDocumentNode[];
/**
 * A copy of card-20-50 under another id, so the place it asks for is still held by the original.
 */
let returning: VevaviDocumentNode;

export default {
  name: 'find a free place for a card among 5,000',
  target: 1,

  prepare() {
    canvas = openLargeVevavi();
    nodes = canvas.vevaviDocuments.listActiveDocumentNodes(vevaviId);
    // In the middle of a group, where everything around is taken.
    returning = { ...nodes.find(({ id }) => id === 'card-20-50')!, id: 'returning' };
  },

  subject() {
    restoredPositions(nodes, [returning]);
  },

  /** The rows alone, without making nodes of them. */
  baseline() {
    canvas.database.prepare('SELECT * FROM vevavi_nodes WHERE vevavi_id = ?').all(vevaviId);
  },

  dispose() {
    canvas.dispose();
  },
} satisfies Benchmark;
