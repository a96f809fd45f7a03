import { mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { mountDeadDrive } from '../../platform/dead-drive-fixture.js';
import { openDataRoot } from './runtime-process-fixture.js';

it('opens although the drive of the project in front never answers, and has it back when it does', async ({ skip }) => {
  const { folder, start } = openDataRoot();
  const drive = join(folder, 'drive');
  mkdirSync(join(drive, 'Dogs'), { recursive: true });
  const first = start();
  await first.ready;
  const cats = await first.send({ type: 'project.create', name: 'Cats' });
  const dogs = await first.send({
    type: 'project.create',
    name: 'Dogs',
    folder: { path: join(drive, 'Dogs'), name: 'Dogs' },
  });
  const note = (runtime: typeof first, { sessionId = '' }: typeof cats, title: string) =>
    runtime.send({ type: 'vevavi.node.create', sessionId, kind: 'instruction', title, description: title });
  await note(first, dogs, 'Before');
  first.post({ kind: 'runtime.control.shutdown' });
  await first.exit;

  renameSync(drive, `${drive} away`);
  mkdirSync(drive);
  const end = mountDeadDrive(drive);
  if (!end) skip('only root may mount');
  onTestFinished(() => end?.());
  const next = start();
  await next.ready;
  const { projects, activeVevavi } = await next.snapshot();
  expect(projects.map(({ name }) => name)).toEqual(expect.arrayContaining(['Cats', 'Dogs']));
  expect(activeVevavi?.nodes).toMatchObject([{ data: { title: 'Before' } }]);
  await next.send({ type: 'session.setActive', sessionId: cats.sessionId! });
  await note(next, cats, 'Meanwhile');
  next.told();

  end?.();
  renameSync(`${drive} away/Dogs`, join(drive, 'Dogs'));
  await vi.waitFor(() => expect(next.told()).toContain('snapshot.changed'), 10_000);
  await next.send({ type: 'session.setActive', sessionId: dogs.sessionId! });
  await note(next, dogs, 'After');
  expect((await next.snapshot()).activeVevavi?.nodes.map(({ data }) => data.title)).toEqual(['Before', 'After']);
}, 60_000);
