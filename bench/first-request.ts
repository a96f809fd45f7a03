/*
 * Measures how long a message takes from the command to the runtime until the model's request
 * arrives at a local gateway, for a canvas with 2,000 cards and an empty one. Each workspace has
 * its own folder, database and runtime process, and both processes share one set of local
 * services. Commands and answers travel as process messages matched by a request id, while the
 * runtime asks for its access token over the same channel.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type LocalServices, startLocalServices } from '../packages/local-services/index.js';
import { createWorkspaceStore } from '../runtime/store/store.js';
import type { RuntimeCommand } from '../shared/contracts/runtime-commands.js';
import type { Benchmark } from './benchmark.js';

const cardCount = 2_000;
const messagesInARow = 5;

/** A workspace with one canvas, and the runtime at work on it. */
interface Workspace {
  folder: string;
  sessionId: string;
  runtime: ChildProcess;
}

let services: LocalServices;
let large: Workspace;
let empty: Workspace;

/** What the user waits for before the model can begin to think. */
export default {
  name: 'from a message to the model, with 2,000 cards beside an empty canvas',
  target: 2,

  async prepare() {
    // Must come first, as the runtimes ask for a token while they open, and signIn takes it from
    // these services.
    services = await startLocalServices({ anyPort: true });
    large = await openWorkspace(cardCount);
    empty = await openWorkspace(0);
  },

  subject: () => timeToModel(large),
  baseline: () => timeToModel(empty),

  async dispose() {
    for (const { runtime, folder } of [large, empty]) {
      runtime.kill('SIGKILL');
      rmSync(folder, { recursive: true, force: true });
    }
    await services.close();
  },
} satisfies Benchmark;

/** Milliseconds until the first request of each run has come to the gateway. */
async function timeToModel({ runtime, sessionId }: Workspace): Promise<number> {
  let total = 0;
  for (let message = 0; message < messagesInARow; message += 1) {
    // The number of requests so far is the index of the next one: with 7 known, the first request
    // of this run is at 7, even if the run makes more.
    const known = (await services.requests('chat')).length;
    // Wall clock time, because it is subtracted from receivedAt, which the gateway notes and not
    // this function.
    const sentAt = Date.now();
    await command(runtime, { type: 'agent.run', sessionId, prompt: 'Hello' });
    const request = (await services.requests('chat'))[known];
    if (!request) throw new Error('The model was not asked');
    total += request.receivedAt - sentAt;
  }
  return total;
}

async function openWorkspace(cards: number): Promise<Workspace> {
  const folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-bench-'));
  const [artifacts, agent, scratch, projects] = ['artifacts', 'agent', 'scratch', 'Projects'].map((name) =>
    join(folder, name),
  ) as [string, string, string, string];
  mkdirSync(agent);
  const databasePath = join(folder, 'workspace.sqlite');
  const store = createWorkspaceStore(databasePath, { managedProjectsRoot: projects, agentDataRoot: agent });
  const { workspaceCreation, unitOfWork, vevaviDocuments } = store.services;
  const { sessionId, vevaviId } = workspaceCreation.createManagedProject('Film');
  unitOfWork.run(() => {
    for (let card = 0; card < cards; card += 1) {
      // Rows of 50 cards: card 123 gets x 9,200 and y 600.
      const [x, y] = [(card % 50) * 400, Math.floor(card / 50) * 300];
      const data = { eyebrow: 'NOTE', title: `Card ${card}`, description: 'A red sailing boat on a lake at dawn' };
      vevaviDocuments.insertNode({ id: `card-${card}`, vevaviId, kind: 'instruction', x, y, data });
    }
  });
  // Closed before the runtime process opens the same database file.
  store.close();

  // The runtime is given these by position, so the order here must stay as its entry point reads
  // it.
  const folders = [process.cwd(), artifacts, agent, scratch, projects, process.execPath];
  const identity = ['bench', '11', '11', '2', randomUUID(), '0.1.0'];
  // The path is relative, so the runtime has to be built and the benchmark started from the root
  // of the repository.
  const runtime = fork('out/runtime/index.js', [databasePath, ...folders, ...identity], { serialization: 'advanced' });
  // Listens from the start and for as long as the process lives, since a token may be asked for at
  // any time, also while a command waits.
  runtime.on('message', (message: { kind?: string; requestId?: string }) => {
    if (message.kind === 'runtime.host.auth-token') void signIn(runtime, message.requestId);
  });
  // As the window does it when it opens.
  const snapshot = await command(runtime, { type: 'bootstrap' });
  const { nodes = [] } = (snapshot as { activeVevavi?: { nodes?: unknown[] } }).activeVevavi ?? {};
  // Makes sure that the runtime really opened the filled canvas; otherwise two empty ones might be
  // compared.
  if (nodes.length !== cards) throw new Error(`The canvas has ${nodes.length} cards`);
  return { folder, sessionId, runtime };
}

async function signIn(runtime: ChildProcess, requestId: string | undefined): Promise<void> {
  const { access_token: accessToken, expires_in } = await services.signIn();
  // expires_in counts seconds and Date.now milliseconds: 3,600 becomes 3,600,000 before it is
  // added.
  const credential = { ...services.addresses, accessToken, expiresAt: Date.now() + expires_in * 1_000 };
  runtime.send({ kind: 'runtime.host.auth-token.result', requestId, ok: true, ...credential });
}

/**
 * Sends one command and settles with its answer: the data, or an error with the runtime's message.
 * If the process ends first, the promise is rejected instead of waiting forever.
 */
function command(runtime: ChildProcess, request: RuntimeCommand): Promise<unknown> {
  const requestId = randomUUID();
  return new Promise((resolve, reject) => {
    const hear = (message: { requestId?: string; ok?: boolean; data?: unknown; error?: string }) => {
      // Other messages, such as requests for a token, pass through the same channel and are left
      // to their own listener.
      if (message.requestId !== requestId) return;
      // Both listeners go with the answer, or they would pile up on the process with every
      // command.
      runtime.off('message', hear).off('exit', fail);
      if (message.ok) resolve(message.data);
      else reject(new Error(message.error));
    };
    const fail = () => reject(new Error('The runtime has ended'));
    runtime.on('message', hear).on('exit', fail);
    runtime.send({ requestId, kind: 'command', command: request });
  });
}
