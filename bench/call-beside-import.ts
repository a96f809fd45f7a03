/*
 * Moves one card again and again through the runtime and keeps the longest wait for an answer,
 * once during an import and once without. Both sides return that wait in milliseconds, which the
 * benchmark takes instead of the time of the whole call. The baseline lasts as long as the latest
 * import, so both sides have a similar time in which to meet a slow answer.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AgentRuntimeClient } from '../host/runtime-link/agent-runtime-client.js';
import { createWorkspaceStore } from '../runtime/store/store.js';
import type { Benchmark } from './benchmark.js';
import { createSmallFiles } from './fixtures/small-files.js';
import { startRuntime } from './fixtures/start-runtime.js';

let folder: string;
let runtime: AgentRuntimeClient;
let sessionId: string;
let nodeId: string;
/**
 * Serves the first baseline only, which runs before any import; after that subject overwrites it.
 */
let importMs = 1_000;

export default {
  name: 'the slowest answer to somebody who moves a card while 300 files are imported, over the slowest without them',
  target: 10,

  async prepare() {
    folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-bench-'));
    const store = createWorkspaceStore(join(folder, 'workspace.sqlite'), {
      managedProjectsRoot: join(folder, 'Projects'),
      agentDataRoot: join(folder, 'agent'),
    });
    const { workspaceCreation, vevaviNodeCreations } = store.services;
    sessionId = workspaceCreation.createManagedProject('Film').sessionId;
    nodeId = vevaviNodeCreations.addNode({
      sessionOrVevaviId: sessionId,
      kind: 'instruction',
      data: { title: 'Boat' },
    });
    // The store only sets up the project and the card. It is closed before the runtime starts on
    // the same folder.
    store.close();
    runtime = startRuntime(folder);
    await runtime.invoke({ type: 'bootstrap' });
  },

  async subject() {
    const start = performance.now();
    const importing = runtime.invoke({
      type: 'asset.addMany',
      sessionId,
      assets: createSmallFiles(folder),
      destination: 'library',
    });
    const slowest = await slowestMoveUntil(importing);
    importMs = performance.now() - start;
    return slowest;
  },

  baseline: () => slowestMoveUntil(new Promise((resolve) => setTimeout(resolve, importMs))),

  async dispose() {
    await runtime.stopAndWait();
    rmSync(folder, { recursive: true, force: true });
  },
} satisfies Benchmark;

async function slowestMoveUntil(end: Promise<unknown>): Promise<number> {
  let isOver = false;
  const over = end.finally(() => {
    isOver = true;
  });
  let slowest = 0;
  // Moves follow one another without overlap, each to a new x, so the card really changes place
  // each time.
  for (let x = 0; !isOver; x += 1) {
    const start = performance.now();
    await runtime.invoke({ type: 'vevavi.nodes.move', sessionId, positions: [{ nodeId, x, y: 0 }] });
    slowest = Math.max(slowest, performance.now() - start);
  }
  await over;
  return slowest;
}
