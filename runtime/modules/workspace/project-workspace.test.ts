/*
 * Tests the project queries and the record of shell commands together with their SQLite
 * repositories, on a database made anew for each test. A clock that moves on by one second per
 * call makes the recorded times and their order predictable.
 */
import { expect, it } from 'vitest';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { ProjectShellRunService } from './project-shell-run-service.js';
import { ProjectWorkspaceQueryService } from './project-workspace-query-service.js';
import { SQLiteProjectShellRunRepository } from './sqlite-project-shell-run-repository.js';
import { SQLiteProjectWorkspaceReadRepository } from './sqlite-project-workspace-read-repository.js';
import { workspaceIn } from './workspace-fixture.js';

it('finds the project of a conversation with its folder', () => {
  const { database, createProject, creation } = workspaceIn(createWorkspaceDatabase());
  const queries = new ProjectWorkspaceQueryService(new SQLiteProjectWorkspaceReadRepository(database));
  const { projectId, sessionId, projectRoot } = createProject('Cats?');
  // The project keeps the name as typed, while its folder is called `Cats-`, as the question mark
  // is replaced.
  expect(queries.get(sessionId)).toEqual({
    id: projectId,
    name: 'Cats?',
    folder: { id: expect.any(String), name: 'Cats-', path: projectRoot, addedAt: expect.any(String) },
  });
  expect(queries.getByProjectId(projectId)).toEqual(queries.get(sessionId));
  // A project without a folder is still found; the result then has no `folder`.
  expect(queries.get(creation.createVevavi('', 'other').sessionId)).toEqual({ id: 'other', name: 'other' });
  expect(() => queries.get('gone')).toThrow('Session or Project does not exist');
  expect(() => queries.getByProjectId('gone')).toThrow('Project does not exist');
});

it('records each command and its first outcome', () => {
  const { database, createProject } = workspaceIn(createWorkspaceDatabase());
  const { projectId, sessionId } = createProject('Campaign');
  // Each call of `now` uses up a second: the two creations get 10 and 11, the first finish gets
  // 12. The refused finish takes 13, which is stored nowhere.
  let second = 10;
  const now = () => `2030-01-01T00:00:${second++}.000Z`;
  const runs = new ProjectShellRunService({ repository: new SQLiteProjectShellRunRepository(database), now });
  const command = {
    sessionId,
    projectId,
    command: 'ls',
    cwdId: 'folder',
    cwdLabel: 'Campaign',
    access: 'read',
  } as const;
  runs.create({ id: 'ls', ...command });
  runs.create({ id: 'sleep', ...command });
  runs.finish('ls', { status: 'completed', exitCode: 0, output: 'a.png' });
  // The second outcome must not replace the first, so the list below still shows `completed` with
  // its output.
  expect(() => runs.finish('ls', { status: 'failed', output: '' })).toThrow('Shell Run has ended or does not exist');
  expect(runs.list(sessionId)).toEqual([
    { id: 'sleep', ...command, status: 'running', output: '', startedAt: '2030-01-01T00:00:11.000Z' },
    {
      id: 'ls',
      ...command,
      status: 'completed',
      exitCode: 0,
      output: 'a.png',
      startedAt: '2030-01-01T00:00:10.000Z',
      finishedAt: '2030-01-01T00:00:12.000Z',
    },
  ]);
  // With the two from before there are 62 runs, more than the largest limit, so the lengths below
  // come from the limits and not from a lack of runs.
  for (let count = 0; count < 60; count += 1) runs.create({ id: `run ${count}`, ...command });
  expect([undefined, 0, 100].map((limit) => runs.list(sessionId, limit).length)).toEqual([16, 1, 50]);
});
