/*
 * Runs the runtime as a real child process for tests and plays its host. One function prepares a
 * temporary data root with the launch arguments, the other forks the program and sorts what it
 * sends: questions go to the host callback, answers to whoever waits for their `requestId`, the
 * rest into a list of events. Commands and snapshots build on that one request path. Cleanup is
 * registered with the running test, so both functions must be called inside one.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { onTestFinished } from 'vitest';
import { forkBackgroundProcess } from '../../packages/desktop-shell/index.js';
import { currentWorkspaceSchemaVersion } from '../../shared/compatibility/workspace-schema-version.js';
import type { AppSnapshot } from '../../shared/contracts/application.js';
import type { RuntimeCommand, RuntimeCommandCompleted } from '../../shared/contracts/runtime-commands.js';
import type { RuntimeEvent, RuntimeProtocolReady, RuntimeResponse } from '../../shared/contracts/runtime-messages.js';

/** The built one. */
export const runtimeProgram = fileURLToPath(new URL('../index.ts', import.meta.url));

/** For tests: a data root on which the built runtime can be started, as often as needed. */
export function openDataRoot() {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'ambrel-runtime-')));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const [state, artifacts, agent, scratch, projects] = ['state', 'artifacts', 'agent', 'scratch', 'Projects'].map(
    (name) => join(folder, name),
  ) as [string, string, string, string, string];
  // Only this folder has to exist before the start: SQLite creates a database file, but not the
  // folder around it.
  mkdirSync(state);
  const schemaVersion = String(currentWorkspaceSchemaVersion);
  // Tests replace or read single entries by position: 8 is the source schema version, 9 the
  // target, 10 the protocol version and 11 the session nonce.
  const launchArguments = [
    // A folder without the sample project.
    ...[
      join(state, 'workspace.sqlite'),
      join(folder, 'application'),
      artifacts,
      agent,
      scratch,
      projects,
      process.execPath,
    ],
    ...['run', schemaVersion, schemaVersion, '2', randomUUID(), '0.1.0'],
  ];
  return { folder, launchArguments, start: (host?: Host) => startRuntime(launchArguments, host) };
}

/** Answers what the runtime asks for. */
type Host = (question: { kind: string }) => object | Promise<object>;

export const notSignedIn = () => ({ ok: false, error: 'Ambrel sign-in is required' });

/** Plays the host. */
export function startRuntime(launchArguments: readonly string[], host: Host = notSignedIn) {
  const child = forkBackgroundProcess({
    modulePath: runtimeProgram,
    arguments: launchArguments,
    serviceName: 'runtime',
  });
  const events: RuntimeEvent[] = [];
  const waiting = new Map<string, (response: RuntimeResponse) => void>();
  let errors = '';
  child.on('stderr', (text) => {
    errors += text;
  });
  const exit = new Promise<{ code: number | undefined; errors: string }>((resolve) => {
    child.on('exit', (code) => resolve({ code, errors }));
  });
  // Vitest runs these hooks in reverse order, so the process has ended before the hook of
  // `openDataRoot` deletes the folder it works in.
  onTestFinished(async () => {
    child.kill();
    await exit;
  });

  // Settles once: when the process ends after its announcement, the rejection has no effect.
  const ready = new Promise<RuntimeProtocolReady>((resolve, reject) => {
    void exit.then(() => reject(new Error(`The runtime has ended before it was ready: ${errors}`)));
    child.on('message', (message) => {
      const received = message as RuntimeProtocolReady | RuntimeEvent | RuntimeResponse | { kind: string };
      // Has to come first: a question of the runtime carries a `requestId` as well and would
      // otherwise be taken for an answer.
      if ('kind' in received) {
        const { kind, requestId } = received as { kind: string; requestId?: string };
        Promise.resolve(host(received))
          .then((answer) => child.post({ kind: `${kind}.result`, requestId, ...answer }))
          .catch(() => {}); // it has ended by now
      } else if ('requestId' in received) {
        waiting.get(received.requestId)?.(received);
      } else if (received.type === 'runtime.protocol.ready') {
        resolve(received);
      } else {
        events.push(received);
      }
    });
  });

  // Some tests only wait for the end.
  ready.catch(() => {});

  /** Never settles when the process is killed. */
  const ask = (request: object) => {
    const requestId = randomUUID();
    return new Promise<RuntimeResponse>((resolve) => {
      waiting.set(requestId, resolve);
      child.post({ requestId, ...request });
    });
  };
  // Turns a refusal into a thrown error; a test that expects one uses `ask` and looks at the
  // response.
  const command = async (command: RuntimeCommand) => {
    const response = await ask({ kind: 'command', command });
    if (!response.ok) throw new Error(response.error);
    return response.data;
  };
  return {
    child,
    exit,
    ready,
    // A function, because `errors` grows with each chunk; a plain property would keep the text of
    // this moment, which is empty.
    errorsSoFar: () => errors,
    ask,
    post: (message: unknown) => child.post(message),
    /** What pages have heard since the last call, by the parts of the state. */
    told: () => events.splice(0).map((event) => (event.type === 'snapshot.delta' ? event.delta.domain : event.type)),
    send: async (request: Exclude<RuntimeCommand, { type: 'bootstrap' }>) =>
      (await command(request)) as RuntimeCommandCompleted,
    snapshot: async () => (await command({ type: 'bootstrap' })) as AppSnapshot,
  };
}
