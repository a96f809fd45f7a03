import type { ActiveVevavi, VevaviNode } from '../shared/contracts/vevavi.js';
import type { VevaviDocumentDelta } from '../shared/contracts/vevavi-document.js';
import { applyVevaviDocumentDelta } from '../shared/replica/vevavi-document-delta.js';
import type { Benchmark } from './benchmark.js';

const nodeCount = 5_000;
const moveCount = 1_000;

const nodes: VevaviNode[] = Array.from({ length: nodeCount }, (_, at) => ({
  id: crypto.randomUUID(),
  kind: 'artifact',
  position: { x: at, y: 0 },
  data: { title: `Card ${at}` },
}));

const canvas: ActiveVevavi = {
  id: 'canvas',
  projectId: 'project',
  title: 'Canvas',
  pinned: false,
  archived: false,
  createdAt: '2026-01-01T00:00:00.000Z',
  updatedAt: '2026-01-01T00:00:00.000Z',
  sessionCount: 0,
  nodeCount,
  documentRevision: 0,
  nodes,
  trash: [],
  edges: nodes.slice(1).map(({ id }, at) => ({ id: `edge-${at}`, source: nodes[at]!.id, target: id })),
  vevaviView: { background: 'dots' },
  vevaviHistory: { undoAvailable: false, redoAvailable: false, entries: [] },
};

/** Moves as they arrive from the runtime: nothing in them is an object or a text that the canvas holds. */
const moves = structuredClone(
  Array.from({ length: moveCount }, (_, at) => ({ nodeId: nodes[(at * 7_919) % nodeCount]!.id, x: at, y: 1 })),
);
const deltas = moves.map(
  (move, at): VevaviDocumentDelta => ({ vevaviId: 'canvas', fromRevision: at, toRevision: at + 1, changes: [move] }),
);

export default {
  name: 'apply 1,000 canvas deltas',
  target: 0.5,
  subject() {
    return deltas.reduce<ActiveVevavi | undefined>(applyVevaviDocumentDelta, canvas);
  },
  /** Rebuilding the list of nodes for each move, which is the least that a plain page would do. */
  baseline() {
    return moves.reduce(
      (list, { nodeId, x, y }) => list.map((node) => (node.id === nodeId ? { ...node, position: { x, y } } : node)),
      nodes,
    );
  },
} satisfies Benchmark;
