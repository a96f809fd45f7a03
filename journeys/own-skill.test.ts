/*
 * Takes a skill from a plain folder to a finished file: the folder is imported, the agent installs
 * it, and a later message makes its script write a letter into the project. The model's part is
 * played by scripted tool calls, and such a call has to be in place before the message that sets
 * it off is sent. The test then looks at the project folder on disk for the result.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

/**
 * The name in the front matter is the one that the installation, the script call and the /skill:
 * message use below, so they have to change together.
 */
const skill = `---
name: letters
description: Writes letters.
---

## Catalog

- Display name: Letters
- Categories: Text
- Status: Ready
- Route label: Write letters
- Tone: Warm
- Short description: Writes letters.

## What this skill does

It writes a letter.

## How to use

\`\`\`text
Write a letter.
\`\`\`

## User-facing output

A letter.
`;
/**
 * The first argument after the script's own path is argv[2], so 'Lin' gives 'Dear Lin'. The
 * relative path makes the letter land in the working directory, which the test expects to be the
 * project folder.
 */
const script = `const { writeFileSync } = require('node:fs');
writeFileSync('letter.txt', 'Dear ' + process.argv[2]);
console.log('Written');`;

test('a skill from a folder is installed and writes a file with the next message, in Chinese and in the dark', async () => {
  const application = await openApplication({ locale: 'zh-CN', appearance: 'dark' });
  const user = new User(application);
  const { services } = application;
  const call = (name: string, args: object) => services.script(toolCall(name, args));
  await user.press('auth.signIn');
  const project = await user.createProject('Mail');
  const folder = join(application.home, 'letters');
  mkdirSync(folder);
  writeFileSync(join(folder, 'SKILL.md'), skill);
  writeFileSync(join(folder, 'write.js'), script);

  await user.press('agent.composer.openSkills');
  await user.press('skills.create.open');
  // The answer to the folder dialog is set before the press that needs it.
  application.willChoose(folder);
  await user.press('skills.create.import.folder');
  const field = user.page.getByRole('textbox', { name: user.reads('agent.composer.inputLabel') });
  // The import leaves a message in the composer that names the tool. Waiting for it also ensures
  // that the intake folder is read after the import.
  await expect.poll(() => field.textContent()).toContain('custom_skill_intake');
  const intake = join(application.home, 'data', 'artifacts', 'pi-agent', 'skill-intake');
  // The name of this folder is not known beforehand, so it is read from disk. The default merely
  // satisfies the type.
  const [imported = ''] = readdirSync(intake);
  const intakePath = join(intake, imported, 'letters');
  await call('custom_skill_intake', { action: 'install', intakePath, name: 'letters' });
  await field.press('Enter');
  await user.page.getByText('Skill 已经做好').waitFor();

  await call('skill_script', {
    action: 'run',
    skillName: 'letters',
    language: 'javascript',
    entry: 'write.js',
    arguments: ['Lin'],
  });
  await field.fill('/skill:letters 给林写封信');
  await field.press('Enter');
  await expect.poll(() => readdirSync(project)).toContain('letter.txt');
  expect(readFileSync(join(project, 'letter.txt'), 'utf8')).toBe('Dear Lin');
  expect(application.readTroubles()).toEqual([]);
});

/**
 * A const may stand below its use here, because the test body runs after the whole module has been
 * evaluated.
 */
const toolCall = (name: string, args: object) => ({
  service: 'chat' as const,
  chat: { parts: [{ toolCall: { name, arguments: args } }] },
});
