/*
 * Compares moving one card through the geometry service with reading all cards and storing them as
 * one row of JSON. Both are done 30 times in prepare, so the measured writes replace rows instead
 * of adding them.
 */
import type { Statement } from 'better-sqlite3';
import { SQLiteVevaviHistoryRepository } from '../runtime/modules/vevavi/sqlite/sqlite-vevavi-history-repository.js';
import type { Benchmark } from './benchmark.js';
import { type LargeVevavi, openLargeVevavi, vevaviId } from './fixtures/large-vevavi.js';

/** Undo keeps as many states: from then on, each new one takes the place of the oldest. */
const keptStates = 30;

let canvas: LargeVevavi;
let history: SQLiteVevaviHistoryRepository;
let keep: Statement<[number, string]>;
let moves = 0;
let written = 0;

export default {
  name: 'move one of 5,000 cards in 50 groups',
  target: 0.75,

  prepare() {
    canvas = openLargeVevavi();
    history = new SQLiteVevaviHistoryRepository(canvas.database);
    canvas.database.exec('CREATE TABLE kept_canvas (id INTEGER PRIMARY KEY, json TEXT NOT NULL)');
    keep = canvas.database.prepare('INSERT OR REPLACE INTO kept_canvas (id, json) VALUES (?, ?)');
    for (let count = 0; count < keptStates; count += 1) {
      moveCard();
      writeCanvas();
    }
  },

  subject: moveCard,
  baseline: writeCanvas,

  dispose() {
    canvas.dispose();
  },
} satisfies Benchmark;

function moveCard(): void {
  moves += 1;
  // The x grows with each call, 501, 502 and so on, so no move leaves the card where it was.
  const positions = [{ nodeId: 'card-20-50', x: 500 + moves, y: 3_700 }];
  canvas.vevaviNodeGeometryMutations.move({ sessionOrVevaviId: vevaviId, positions });
  // Counts from the opening of the canvas, so a move that publishes nothing fails here, and so
  // does one that publishes twice.
  if (canvas.deltas.length !== moves) throw new Error('The move was not published');
}

/** Reads all cards and writes them into one row. */
function writeCanvas(): void {
  written += 1;
  // The remainder keeps the ids between 0 and 29: the 31st write gets id 1 again and replaces the
  // first.
  canvas.unitOfWork.run(() =>
    keep.run(written % keptStates, JSON.stringify([...history.readRows(vevaviId).nodes.values()])),
  );
}
