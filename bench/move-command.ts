import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { AgentRuntimeClient } from '../host/runtime-link/agent-runtime-client.js';
import { createWorkspaceStore, type WorkspaceStore } from '../runtime/store/store.js';
import type { VevaviNodeMove } from '../shared/contracts/vevavi.js';
import type { Benchmark } from './benchmark.js';
import { startRuntime } from './fixtures/start-runtime.js';

const cardCount = 1_000;
/** A round: with the one that warms up, each side makes 1,000 moves. */
const moveCount = 125;
const movesInTurn = 25;

/** One for each side, alike in everything. */
interface Canvas {
  folder: string;
  store: WorkspaceStore;
  sessionId: string;
  /** How many changes pages were told of. */
  changes: number;
}

let direct: Canvas;
let remote: Canvas;
let runtime: AgentRuntimeClient;
let moves = 0;
/** What the remote side of the latest round took. */
let remoteTime = 0;

export default {
  name: '1,000 moves sent by another process, beside calling the service',
  target: 1.3,

  async prepare() {
    direct = openCanvas();
    remote = openCanvas();
    remote.store.close();
    runtime = startRuntime(remote.folder, (event) => {
      if (event.type === 'snapshot.delta' && event.delta.domain === 'vevavi.document') remote.changes += 1;
    });
    await runtime.invoke({ type: 'vevavi.nodes.move', sessionId: remote.sessionId, positions: [nextMove()] });
  },

  /** Both sides take turns within a round, because each move waits for the disk, whose pace changes by the second. */
  async baseline() {
    const before = [direct.changes, remote.changes] as const;
    const times = { direct: [] as number[], remote: [] as number[] };
    for (let turn = 0; turn < moveCount / movesInTurn; turn += 1) {
      times.direct.push(...(await timesOf(moveDirectly)));
      times.remote.push(...(await timesOf(moveRemotely)));
    }
    requireChanges(direct, before[0]);
    requireChanges(remote, before[1]);
    remoteTime = sumOfMost(times.remote);
    // Left to its timer, this work would hold up the client of the other side, and count there.
    direct.store.services.projectPackageProjections.reconcile();
    // A snapshot writes the files of the project first.
    await runtime.invoke({ type: 'bootstrap' });
    return sumOfMost(times.direct);
  },

  subject: () => remoteTime,

  async dispose() {
    await runtime.stopAndWait();
    direct.store.close();
    for (const { folder } of [direct, remote]) rmSync(folder, { recursive: true, force: true });
  },
} satisfies Benchmark;

async function timesOf(move: () => Promise<unknown>): Promise<number[]> {
  const times: number[] = [];
  for (let count = 0; count < movesInTurn; count += 1) {
    const start = performance.now();
    await move();
    times.push(performance.now() - start);
  }
  return times;
}

/** The slowest tenth is left out: it has waited many times as long as others, for the disk or another program. */
function sumOfMost(times: number[]): number {
  const most = times.sort((a, b) => a - b).slice(0, Math.floor(times.length * 0.9));
  return most.reduce((sum, time) => sum + time, 0);
}

async function moveDirectly(): Promise<void> {
  const { store, sessionId } = direct;
  store.services.vevaviNodeGeometryMutations.move({ sessionOrVevaviId: sessionId, positions: [nextMove()] });
  // The runtime writes project files between requests when they are due, and so must this side.
  await setImmediate();
}

function moveRemotely(): Promise<unknown> {
  return runtime.invoke({ type: 'vevavi.nodes.move', sessionId: remote.sessionId, positions: [nextMove()] });
}

/** Another card each time, and each time another place. */
function nextMove(): VevaviNodeMove {
  moves += 1;
  return { nodeId: `card-${moves % cardCount}`, x: moves, y: moves };
}

function requireChanges({ changes }: Canvas, before: number): void {
  if (changes - before !== moveCount) throw new Error(`Pages were told of ${changes - before} moves`);
}

function openCanvas(): Canvas {
  const folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-bench-'));
  const store = createWorkspaceStore(join(folder, 'workspace.sqlite'), {
    managedProjectsRoot: join(folder, 'Projects'),
    agentDataRoot: join(folder, 'agent'),
    onVevaviDocumentDelta() {
      canvas.changes += 1;
    },
  });
  const { workspaceCreation, unitOfWork, vevaviDocuments } = store.services;
  const { sessionId, vevaviId } = workspaceCreation.createManagedProject('Film');
  const canvas: Canvas = { folder, store, sessionId, changes: 0 };
  unitOfWork.run(() => {
    for (let card = 0; card < cardCount; card += 1) {
      const [x, y] = [(card % 40) * 400, Math.floor(card / 40) * 300];
      const data = { eyebrow: 'NOTE', title: `Card ${card}`, description: 'A red sailing boat on a lake at dawn' };
      vevaviDocuments.insertNode({ id: `card-${card}`, vevaviId, kind: 'instruction', x, y, data });
    }
  });
  return canvas;
}
