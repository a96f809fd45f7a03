import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type AssetAccessFixture, card, openAssetAccess } from '../host/asset-access/testing/fake-asset-runtime.js';
import type { AppSnapshot } from '../shared/contracts/application.js';
import type { VevaviNode } from '../shared/contracts/vevavi.js';
import type { Benchmark } from './benchmark.js';

const cardCount = 5_000;
const fileCardCount = 500;
/** Snapshots of a round. One takes milliseconds, and several times that when it has to collect the garbage of others. */
const snapshotCount = 20;
const text = 'A red sailing boat on a lake in the mountains at dawn, seen from the shore, in soft light.\n';

let folder: string;
let access: AssetAccessFixture;
/** The snapshot as the runtime sends it: preparing changes a snapshot, so each time takes its own. */
let sent: string;

export default {
  name: 'prepare a snapshot of 5,000 text cards, 500 of files, beside copying it',
  target: 1,

  prepare() {
    folder = mkdtempSync(join(tmpdir(), 'ambrel-bench-'));
    access = openAssetAccess(folder);
    const nodes = Array.from({ length: cardCount }, (_, number) =>
      number < fileCardCount ? fileCard(`card-${number}`) : noteCard(`card-${number}`),
    );
    sent = JSON.stringify({ activeSession: { id: 'session' }, activeVevavi: { id: 'canvas', nodes, trash: [] } });
  },

  /** Only the first round, which does not count, reads the files. So it is while somebody works on a canvas. */
  subject: () =>
    timeForEachSnapshot(async (snapshot) => {
      const { activeVevavi } = await access.snapshots.prepareSnapshot(snapshot);
      const shown = activeVevavi!.nodes.filter(({ data }) => data.items?.[0]?.previewText?.includes(text));
      if (shown.length !== fileCardCount) throw new Error(`Only ${shown.length} cards of files show their text`);
    }),

  baseline: () => timeForEachSnapshot((snapshot) => JSON.parse(JSON.stringify(snapshot))),

  dispose() {
    rmSync(folder, { recursive: true });
  },
} satisfies Benchmark;

async function timeForEachSnapshot(work: (snapshot: AppSnapshot) => unknown): Promise<number> {
  let time = 0;
  for (let count = 0; count < snapshotCount; count += 1) {
    const snapshot: AppSnapshot = JSON.parse(sent);
    const start = performance.now();
    await work(snapshot);
    time += performance.now() - start;
  }
  return time;
}

function noteCard(id: string): VevaviNode {
  return { ...card(id, [], { eyebrow: 'NOTE', description: text.repeat(3) }), kind: 'instruction' };
}

function fileCard(id: string): VevaviNode {
  return card(id, [access.addFile(`${id}.md`, 'file', `# ${id}\n${text.repeat(3)}`)], { description: text });
}
