/*
 * Checks the commands for skills, music, updates and the opening state through the composed
 * runtime. Skills are written to disk for real, while music and updates are replaced by small
 * doubles passed to the fixture. These show when pages are told in relation to the work.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { openCommands, openProject } from './command-fixture.js';

it('writes a skill of the user where the agent looks for it', async () => {
  const { send, sessionId, folder } = await openProject();
  // The quotes and the line break would spoil the front matter if written as they are; the file
  // must hold escaped quotes and a space.
  const create = (name: string, description = 'Says "hello"\nto all') =>
    send({ type: 'skill.create', sessionId, name, description, instructions: ' Wave. ' });
  // Capitals, outer spaces and exclamation marks disappear, and the inner space becomes a hyphen:
  // `my-skill`.
  await create('  My Skill!! ');
  const read = () => readFileSync(join(folder, 'artifacts', 'pi-agent', 'skills', 'my-skill', 'SKILL.md'), 'utf8');
  const written = '---\nname: my-skill\ndescription: "Says \\"hello\\" to all"\n---\n\n# my-skill\n\nWave.\n';
  expect(read()).toBe(written);

  // An existing skill is not overwritten, so the second read must give the first text.
  await expect(create('my-skill', 'Another')).rejects.toThrow('EEXIST');
  expect(read()).toBe(written);
  const wrongName = 'Skill name must contain 1-64 lowercase ASCII letters, digits, or hyphens';
  // Nothing usable remains of `../..`, so no path outside the skills folder comes of it. The next
  // two lines test the limit: 65 letters fail, 64 pass.
  await expect(create('../..')).rejects.toThrow(wrongName);
  await expect(create('a'.repeat(65))).rejects.toThrow(wrongName);
  await expect(create('a'.repeat(64))).resolves.toMatchObject({ status: 'completed' });
  await expect(create('empty', ' ')).rejects.toThrow('Skill purpose and execution instructions are required');
});

it('puts a track on the canvas, and shows it', async () => {
  const use = vi.fn(async ({ trackId }: { trackId: string }) => {
    if (trackId !== 'rain') throw new Error('Music track does not exist');
    return { nodeIds: ['card'] };
  });
  const { send, sessionId, published } = await openProject({ musicPackageForSession: () => ({ use }) });
  published.length = 0;
  const command = { type: 'music.track.use', sessionId, targetNodeId: 'card' } as const;
  // The double throws for any track but `rain`, and a failed command must leave the record empty.
  await expect(send({ ...command, trackId: 'none' })).rejects.toThrow('Music track does not exist');
  expect(published).toEqual([]);
  expect(await send({ ...command, trackId: 'rain' })).toMatchObject({ sessionId, nodeIds: ['card'] });
  expect(published).toEqual(['snapshot']);
});

it('tells pages of updates once they are through', async () => {
  const done: string[] = [];
  // Notes its work only after an `await`, so it is late enough to show whether a handler waits.
  const doing = (what: string) => async () => {
    await Promise.resolve();
    done.push(what);
    return {} as never;
  };
  const { send, published } = openCommands({
    componentUpdates: { check: doing('check'), installMusicPackage: doing('music') },
    skills: { checkPackage: doing('skills checked'), updatePackage: doing('skills updated') },
  });
  const sessionId = 'any';
  await send({ type: 'component.updates.check' });
  await send({ type: 'music.package.install' });
  await send({ type: 'skill.package.check', sessionId });
  await send({ type: 'skill.package.update', sessionId });
  await send({ type: 'model.catalog.refresh' });
  expect(done).toEqual(['check', 'music', 'skills checked', 'skills updated']);
  // Five commands give three entries: updating skills and refreshing models publish nothing here.
  expect(published).toEqual(['runtime.components', 'runtime.components', 'snapshot']);
});

it('answers the whole state at the start of a page', async () => {
  const { send, sessionId, vevaviId } = await openProject();
  // This answer is the state itself, not a completed command.
  expect(await send({ type: 'bootstrap' })).toMatchObject({
    activeSessionId: sessionId,
    activeVevavi: { id: vevaviId },
    componentUpdates: { checking: false },
    activeSession: { agentActivity: [] },
  });
});
