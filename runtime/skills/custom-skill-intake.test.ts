/*
 * Runs the intake on real folders under a temporary root, with the checker of the bundled package
 * started as a plain Node process. `importSkill` lays out one imported skill and hands back the
 * intake with an install function bound to it. The tests then check, install or do both, and
 * compare the returned status with what lies on disk.
 */
import { execFile } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { persistedConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import type { BundledNodeComponentRequest } from '../infrastructure/process/bundled-node-component-runner.js';
import { checkCustomSkillIntake, installCustomSkillIntake } from './custom-skill-intake.js';

/**
 * Passes the check as it stands. Tests spoil it by replacing single catalog lines.
 */
const markdown = `---
name: posts
description: >-
  Writes posts.
---

## Catalog

- Display name: Posts
- Categories: Text
- Status: Ready
- Route label: Write posts
- Tone: Warm
- Short description: Writes posts.

## What this skill does

It writes.

## How to use

\`\`\`text
Write a post.
\`\`\`

## User-facing output

A post.
`;

/** An imported skill, and the checker of the official package, which runs outside of any sandbox here. */
function importSkill({ files = {} as Record<string, string>, name = 'posts' } = {}) {
  const artifactRoot = temporaryFolder();
  cpSync('assets/ambrel-skill-package', join(artifactRoot, 'ambrel-skill-package'), { recursive: true });
  const intakePath = join(artifactRoot, 'pi-agent', 'skill-intake', 'import', name);
  // A `SKILL.md` given by a test comes later in the spread and so replaces the sound one.
  for (const [path, text] of Object.entries({ 'SKILL.md': markdown, ...files })) {
    mkdirSync(dirname(join(intakePath, path)), { recursive: true });
    writeFileSync(join(intakePath, path), text);
  }
  // The real exit code is dropped: the intake refuses only null and takes the verdict from stdout,
  // so a checker that exits with a failure still delivers its report.
  const run = ({ entry, arguments: given }: BundledNodeComponentRequest) =>
    new Promise<{ stdout: string; exitCode: number }>((resolve) =>
      execFile(process.execPath, [entry, ...given], (_error, stdout) => resolve({ stdout, exitCode: 0 })),
    );
  const copy = (key: Parameters<typeof persistedConversationCopy>[1]) => persistedConversationCopy('en-US', key);
  const intake = { artifactRoot, intakePath, nodeComponents: { run }, copy };
  const installed = join(artifactRoot, 'pi-agent', 'skills');
  return { intake, intakePath, installed, install: () => installCustomSkillIntake({ ...intake, expectedName: name }) };
}

it('installs an imported skill without what does not belong to it, and never over another', async () => {
  const files = { '.git/config': 'x', 'intake.md': 'x', 'scripts/write.mjs': 'throw new Error("Nobody may run this")' };
  const { install, intakePath, installed } = importSkill({ files });
  // The copy filter asks `lstat`, which sees the link itself, so it is skipped whether or not its
  // target exists.
  symlinkSync('/etc/hostname', join(intakePath, 'scripts', 'link'));
  // Stands for a staging folder of a process that ended. This process does not have it in its set,
  // so the install clears it and the listing below must not show it.
  mkdirSync(join(installed, '.installing-posts-old'), { recursive: true });
  expect(await install()).toMatchObject({ status: 'installed', destination: join(installed, 'posts') });
  expect(readdirSync(installed, { recursive: true }).sort()).toEqual([
    'posts',
    'posts/SKILL.md',
    'posts/scripts',
    'posts/scripts/write.mjs',
  ]);
  // The destination exists by now, so even a changed import returns before anything is written.
  writeFileSync(join(intakePath, 'SKILL.md'), `${markdown}\nChanged.`);
  expect(await install()).toMatchObject({ status: 'conflict', name: 'posts' });
});

it('says what has to be mended, and installs nothing before', async () => {
  // The catalog pattern wants a non-blank character and at least one more: `x` counts as missing
  // where `Warm` passes. `Kinds` is neither of the accepted labels, Categories and Category.
  const text = markdown.replace('- Tone: Warm', '- Tone: x').replace('- Categories', '- Kinds');
  const { intake, install, installed } = importSkill({ files: { 'SKILL.md': text, '.env': 'SECRET=1' } });
  const check = await checkCustomSkillIntake(intake);
  expect(check).toMatchObject({ verdict: 'Revise', skill: 'posts', directory: 'posts' });
  // Blockers of the checker come first, then those of the catalog in the order of the installer's
  // own list, where Tone precedes Categories.
  expect(check.blockers).toEqual([
    expect.stringContaining('.env'),
    'Catalog is missing Tone.',
    'Catalog is missing Categories.',
  ]);
  expect(await install()).toMatchObject({ status: 'revise' });
  // The verdict is looked at before the skills folder is made, so not even that exists.
  expect(existsSync(installed)).toBe(false);
});

it('installs no skill under a name where nobody could ever use it', async () => {
  // The package has a system skill of this name. The form is sound otherwise, which leaves the
  // name as the only blocker.
  const name = 'local-media-toolchain';
  const files = { 'SKILL.md': markdown.replace('name: posts', `name: ${name}`) };
  const { install, installed } = importSkill({ name, files });
  expect(await install()).toMatchObject({
    status: 'revise',
    check: { blockers: [expect.stringContaining('Choose another name')] },
  });
  expect(existsSync(installed)).toBe(false);
});

it('checks a skill that the agent has written among those of the user, which is installed with that', async () => {
  const { intake, installed, install } = importSkill();
  await install();
  const written = { ...intake, intakePath: join(installed, 'posts') };
  expect(await checkCustomSkillIntake(written)).toMatchObject({ verdict: 'Mechanical pass', blockers: [] });
  // Source and destination are the same path. That is compared before the test for an existing
  // folder, so the answer is `installed` and not `conflict`, and nothing is copied.
  expect(await installCustomSkillIntake({ ...written, expectedName: 'posts' })).toMatchObject({ status: 'installed' });
});

it('takes skills from the place for imports and that of the user alone', async () => {
  const { intake } = importSkill();
  // This folder exists, so its path resolves and the refusal comes from the comparison with the
  // two permitted roots, before the checker starts.
  const elsewhere = { ...intake, intakePath: temporaryFolder() };
  await expect(checkCustomSkillIntake(elsewhere)).rejects.toThrow('outside the managed quarantine directory');
});
