/*
 * Starts the built runtime as a separate process and judges it from outside: by its messages, its
 * error output, its exit code and the files it leaves. The tests follow its life from the first
 * announcement through refused starts, upgrades and refused requests to crashes, a second process
 * on the same data and an orderly end. Each test has a data root of its own, and a second start on
 * the same root plays the next launch.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { describe, expect, it, vi } from 'vitest';
import { currentWorkspaceSchemaVersion } from '../../shared/compatibility/workspace-schema-version.js';
import { writeEarlierWorkspace } from '../testing/earlier-workspace.js';
import { openDataRoot, runtimeProgram, startRuntime } from './runtime-process-fixture.js';

it('announces itself on a new data root and shows a new workspace', async () => {
  const { launchArguments, start } = openDataRoot();
  const { ready, snapshot, ask } = start();
  expect(await ready).toMatchObject({ protocolVersion: 2, sessionNonce: launchArguments[11] });
  expect(await snapshot()).toMatchObject({ projects: [{ name: 'Sample Workflows' }] });
  const report = await ask({ kind: 'query', query: { type: 'runtime.migration.report' } });
  expect(report).toMatchObject({
    ok: true,
    data: { resource: 'workspace-db', targetVersion: currentWorkspaceSchemaVersion },
  });
});

it('says on its error output why it does not start', async () => {
  const { launchArguments } = openDataRoot();
  // Entry 10 is the protocol version, '2' by default. `exit` is awaited instead of `ready`, which
  // rejects here.
  const { code, errors } = await startRuntime(launchArguments.with(10, '3')).exit;
  expect(code).not.toBe(0);
  expect(errors).toContain('Agent Runtime Host protocol identity is invalid');
});

it.each([
  [
    'newer',
    `UPDATE metadata SET value = ${currentWorkspaceSchemaVersion + 1} WHERE key = 'workspace_schema_version'`,
    'Workspace data version is too new',
  ],
  ['unknown', 'CREATE TABLE agent_runs (id)', 'detected unknown targets: agent_runs'],
])('leaves %s data byte for byte as they were', async (_, change, reason) => {
  const { folder, launchArguments } = openDataRoot();
  const [path = ''] = launchArguments;
  writeEarlierWorkspace(path, { schemaVersion: 4 });
  const database = new Database(path);
  database.exec(change);
  database.pragma('journal_mode = DELETE'); // not the one that we use
  database.close();
  // Read after `close`, so the bytes include all that this connection has written. The rollback
  // journal leaves them in one file, with no write-ahead log beside it.
  const before = readFileSync(path);
  expect((await startRuntime(launchArguments.with(8, '1')).exit).errors).toContain(reason);
  expect(readFileSync(path).equals(before)).toBe(true);
  // Lock files may stay, but anything else beside the database, such as a journal or a copy, means
  // that the runtime has begun work on data it refuses.
  expect(readdirSync(join(folder, 'state')).filter((name) => !name.endsWith('.lock'))).toEqual(['workspace.sqlite']);
});

it.each([1, 4, 9])('opens a workspace of schema %i, in which the user can go on', async (schemaVersion) => {
  const { folder, launchArguments } = openDataRoot();
  const [path = ''] = launchArguments;
  writeEarlierWorkspace(path, { schemaVersion, projectFolder: join(folder, 'Projects', 'Herons') });
  const { ready, ask, send, snapshot } = startRuntime(launchArguments.with(8, `${schemaVersion}`));
  await ready;
  const report = await ask({ kind: 'query', query: { type: 'runtime.migration.report' } });
  expect(report).toMatchObject({
    ok: true,
    data: { sourceVersion: schemaVersion, targetVersion: currentWorkspaceSchemaVersion },
  });

  await send({ type: 'session.setActive', sessionId: 'talk' });
  const titles = async () => (await snapshot()).activeVevavi!.nodes.map(({ data }) => data.title);
  expect(await titles()).toEqual(['Heron', 'Reeds']);
  // Undoes a step that was recorded under the earlier schema: no card was changed since the start,
  // so only a history that came through the upgrade can take 'Reeds' away.
  await send({ type: 'vevavi.undo', sessionId: 'talk' });
  expect(await titles()).toEqual(['Heron']);
});

it('goes on after requests that nobody can carry out, and says what is wrong with each', async () => {
  const { ready, ask, post, snapshot } = openDataRoot().start();
  await ready;
  // None of these has a `requestId`, so no answer can come and nothing is awaited. The last looks
  // like an answer of the host, yet names no question.
  for (const message of [null, 'hello', 7, [], { kind: 'runtime.host.auth-token.result' }]) post(message);
  const command = (type: string, fields = {}) => ({ kind: 'command', command: { type, ...fields } });
  const query = (type: string, fields = {}) => ({ kind: 'query', query: { type, ...fields } });
  // `ask` adds only the `requestId`. An empty request thus has no `kind`, and the message loop
  // treats whatever is not a command as a query, hence the first text.
  const refusals: [object, string][] = [
    [{}, 'The Agent Runtime was sent a query without a type'],
    [{ kind: 'command' }, 'The Agent Runtime was sent a command without a type'],
    [command('vevavi.fly'), 'Agent Runtime does not support command: vevavi.fly'],
    [command('vevavi.nodes.move'), 'The command vevavi.nodes.move has no valid "sessionId"'],
    [command('project.rename', { projectId: 'none', name: 'Cats' }), 'Project does not exist'],
    [
      command('agent.run', { sessionId: 'none', prompt: 'Draw' }),
      'Conversation does not exist or its Vevavi is archived',
    ],
    [query('vevavi.colour'), 'Agent Runtime does not support query: vevavi.colour'],
    [query('project.folder.resolve', { projectId: 'none' }), 'Project does not exist'],
  ];
  for (const [request, error] of refusals) expect(await ask(request)).toMatchObject({ ok: false, error });
  // The host goes by this code: it ends the deletion of a project that is gone already.
  const missing = await ask(query('project.folder.resolve', { projectId: 'none' }));
  expect(missing).toMatchObject({ failure: { error: { detail: { code: 'project_missing' } } } });
  expect(await snapshot()).toMatchObject({ projects: [{ name: 'Sample Workflows' }] });
});

it('tells of every change before it answers', async () => {
  const { ready, send, snapshot, told } = openDataRoot().start();
  await ready;
  await snapshot();
  const { sessionId = '' } = await send({ type: 'project.create', name: 'Cats' });
  // No wait is needed: messages arrive in the order sent, so events posted before the answer are
  // already in the list. Exactly three also show that the start and the snapshot told of nothing.
  expect(told()).toEqual(['workspace.catalog.delta', 'conversation.sessions.delta', 'workspace.active.delta']);
  await send({ type: 'vevavi.node.create', sessionId, kind: 'instruction', title: 'Note' });
  expect(told()).toEqual(['vevavi.document', 'workspace.catalog.delta', 'conversation.sessions.delta']);
});

it('shows after a crash all that it has answered', async () => {
  const { start } = openDataRoot();
  let runtime = start();
  await runtime.ready;
  const { sessionId = '' } = await runtime.send({ type: 'project.create', name: 'Cats' });
  const create = (title: string) =>
    runtime.send({ type: 'vevavi.node.create', sessionId, kind: 'instruction', title, description: 'A text' });
  const answered: string[] = [];
  // Each round stores one card, gets its answer, then kills the process at another point, so the
  // list expected after the restart grows from one title to three.
  for (const moment of ['before the change', 'before the answer', 'at rest']) {
    await create(`Card ${moment}`);
    answered.push(`Card ${moment}`);
    const { child, exit } = runtime;
    // Kills at the first message from here on, be it an event or the answer itself, so the runtime
    // has at least begun to tell of the change.
    if (moment === 'before the answer') child.on('message', () => child.kill());
    if (moment !== 'at rest') void create(`Unanswered ${moment}`);
    if (moment !== 'before the answer') child.kill();
    await exit;

    runtime = start();
    await runtime.ready;
    const { activeVevavi } = await runtime.snapshot();
    const titles = activeVevavi!.nodes.map(({ data }) => data.title);
    // A card without an answer may or may not have been stored, so both outcomes count as right.
    expect(titles.filter((title) => !title?.startsWith('Unanswered'))).toEqual(answered);
  }
});

describe('the workspace', () => {
  it('belongs to one runtime at a time: the next one waits for its predecessor, which may be busy', async () => {
    const { start } = openDataRoot();
    const first = start();
    await first.ready;
    const next = start();
    const ready = vi.fn();
    void next.ready.then(ready);
    // The waiting process shows itself on its error output; its announcement comes only once the
    // first has let go of the data.
    await vi.waitFor(() => expect(next.errorsSoFar()).toContain('Waiting for process'), 30_000);
    await first.send({ type: 'project.create', name: 'Cats' });
    expect(ready).not.toHaveBeenCalled();
    first.child.kill();
    await next.ready;
    expect(await next.snapshot()).toMatchObject({ projects: [{ name: 'Cats' }, {}] });
  });

  it.each<[string, (child: ChildProcess) => unknown]>([
    ['the host asks for it', (child) => child.send({ kind: 'runtime.control.shutdown' })],
    ['the host has gone', (child) => child.disconnect()],
    ['the system asks for it', (child) => child.kill('SIGTERM')],
  ])('is closed in order when %s', async (_, end) => {
    const { folder, launchArguments } = openDataRoot();
    const child = fork(runtimeProgram, launchArguments, { serialization: 'advanced' });
    child.on('message', (message: { type?: string }) => {
      if (message.type === 'runtime.protocol.ready') end(child);
    });
    // Code and signal of the exit: 0 with null means that the process ended itself. Death by the
    // signal would give null and 'SIGTERM'.
    expect(await once(child, 'exit')).toEqual([0, null]);
    // Stricter than after a refused start: here the lock file has to be gone, too.
    expect(readdirSync(join(folder, 'state'))).toEqual(['workspace.sqlite']);
  });
});
