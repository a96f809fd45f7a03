import { mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { mountDeadDrive } from '../../platform/dead-drive-fixture.js';
import { openDataRoot } from './runtime-process-fixture.js';

/** A runtime with two projects, of which one lies on a drive of its own. */
async function openWithDrive() {
  const { folder, start } = openDataRoot();
  const drive = join(folder, 'drive');
  mkdirSync(join(drive, 'Dogs'), { recursive: true });
  const first = start();
  await first.ready;
  const cats = await first.send({ type: 'project.create', name: 'Cats' });
  const path = join(drive, 'Dogs');
  const dogs = await first.send({ type: 'project.create', name: 'Dogs', folder: { path, name: 'Dogs' } });
  return { drive, path, start, first, cats, dogs };
}

it('opens although the drive of the project in front never answers, and has it back when it does', async ({ skip }) => {
  const { drive, start, first, cats, dogs } = await openWithDrive();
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

it('ends when a drive goes away under its hands, so that the next one can work on', async ({ skip }) => {
  const { drive, path, start, first, cats, dogs } = await openWithDrive();
  // The thread that watches has begun.
  await new Promise((resolve) => setTimeout(resolve, 6_000));
  const end = mountDeadDrive(drive);
  if (!end) skip('only root may mount');
  onTestFinished(() => end?.());
  void first.send({ type: 'vevavi.node.create', sessionId: dogs.sessionId!, kind: 'instruction', title: 'Lost' });
  expect(await first.exit).toMatchObject({ errors: expect.stringContaining(`does not answer: ${path}`) });

  const next = start();
  await next.ready;
  await next.send({ type: 'session.setActive', sessionId: cats.sessionId! });
  await next.send({ type: 'vevavi.node.create', sessionId: cats.sessionId!, kind: 'instruction', title: 'Kept' });
  expect((await next.snapshot()).activeVevavi?.nodes).toMatchObject([{ data: { title: 'Kept' } }]);
}, 90_000);
