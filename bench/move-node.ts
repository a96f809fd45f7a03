import type { Statement } from 'better-sqlite3';
import type { Benchmark } from './benchmark.js';
import { type LargeVevavi, openLargeVevavi, vevaviId } from './fixtures/large-vevavi.js';

/** As many as undo goes back: from then on, each change also removes the oldest state. */
const earlierMoves = 30;

let canvas: LargeVevavi;
let keep: Statement<[string]>;
let moves = 0;

export default {
  name: 'move one of 5,000 cards in 50 groups',
  target: 1.5,

  prepare() {
    canvas = openLargeVevavi();
    canvas.database.exec('CREATE TABLE kept_canvas (id INTEGER PRIMARY KEY, json TEXT NOT NULL)');
    keep = canvas.database.prepare('INSERT OR REPLACE INTO kept_canvas (id, json) VALUES (1, ?)');
    for (let count = 0; count < earlierMoves; count += 1) moveCard();
  },

  subject: moveCard,

  /** The canvas as undo keeps it, read, serialised and written once: no change can do with less. */
  baseline() {
    canvas.unitOfWork.run(() => keep.run(JSON.stringify(canvas.vevaviRevisions.snapshot(vevaviId))));
  },

  dispose() {
    canvas.dispose();
  },
} satisfies Benchmark;

function moveCard(): void {
  moves += 1;
  const positions = [{ nodeId: 'card-20-50', x: 500 + moves, y: 3_700 }];
  canvas.vevaviQuickAlign.move({ sessionOrVevaviId: vevaviId, positions });
  if (canvas.deltas.length !== moves) throw new Error('The move was not published');
}
