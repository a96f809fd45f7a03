/*
 * Follows one commission from a folder of notes to a cropped poster on the canvas, with a scripted
 * model and real files, tools and approvals. It goes through the same plan twice: first the user
 * refuses the paid step, then allows it but refuses a copy outside the project. Scripted answers
 * are used up in order, one for each model request, so their sequence must match the steps of the
 * agent. Recorded orders and files on the disk show what a refusal really prevented.
 */
import { copyFileSync, existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import type { ScriptedAnswer } from '../packages/local-services/index.js';
import { openApplication } from './open-application.js';
import { projectRoot } from './project-root.js';
import { User } from './user.js';

const call = (name: string, args: object): ScriptedAnswer => ({
  service: 'chat',
  chat: { parts: [{ toolCall: { name, arguments: args } }] },
});
const answer = (text: string): ScriptedAnswer => ({ service: 'chat', chat: { parts: [{ text }] } });

const prompt = 'A poster for a tea stand, with a jar';
const shape = {
  id: 'aspect-ratio',
  type: 'select',
  label: 'Shape',
  value: '1:1',
  options: [{ value: '1:1', label: '1:1' }],
};
const model = {
  id: 'model',
  type: 'select',
  label: 'Model',
  value: 'z-image',
  options: [{ value: 'z-image', label: 'Z-Image' }],
};
const plan = {
  title: 'A poster',
  steps: [{ id: 'poster', title: 'Poster', prompt, tool: 'ambrel_cli', cost: 'paid', fields: [model, shape] }],
};
/**
 * Uses the model, prompt and shape of the plan above, so the order is the one the user was shown.
 * A change to one belongs in the other.
 */
const generate = call('ambrel_cli', {
  mode: 'execute',
  args: ['z-image', '--prompt', prompt, '--aspect-ratio', '1:1'],
});

test('the agent carries out a brief from a folder of notes and pictures, as far as the user allows', async () => {
  const application = await openApplication();
  const { services, home } = application;
  const user = new User(application);
  await user.press('auth.signIn');
  const project = await user.createProject('Tea stand');
  const material = join(project, 'material');
  mkdirSync(material);
  writeFileSync(join(material, 'brief.md'), 'A poster, half as high as it is wide. The jar must be on it.');
  copyFileSync(join(projectRoot, 'renderer/testing/pictures/jar.webp'), join(material, 'jar.webp'));
  // The last model request as text. It carries the results of earlier tools, so it shows what the
  // agent has learned.
  const heard = async () => JSON.stringify((await services.requests('chat')).at(-1)?.body);
  const ordered = async () => (await services.requests('run-create')).length;

  await services.script(
    call('bash', { command: 'ls material && image-tool info material/jar.webp' }),
    call('read', { path: 'material/brief.md' }),
    call('request_user_interaction', plan),
    generate,
    answer('Then I wait'),
  );
  await user.say('Make what the brief in the folder “material” asks for');
  await user.button('agent.interaction.createAutomatic').waitFor();
  // These words stand only in the file, so the agent must have read it.
  expect(await heard()).toContain('The jar must be on it.');
  await user.press('agent.interaction.createAutomatic');
  await user.press('agent.approval.deny');
  await user.page.getByText('Then I wait').waitFor();
  // Agreeing to the plan is not yet agreeing to pay: after the refusal no order has gone out.
  expect(await ordered()).toBe(0);

  const copy = join(home, 'poster.png');
  // The crop takes 1024 by 512 from 256 below the top. From a square of 1024 that is the middle
  // band, with 256 left off above and below.
  await services.script(
    call('request_user_interaction', plan),
    generate,
    call('bash', {
      command: 'image-tool outputs/images/* poster.png --crop 1024x512+0+256 && image-tool info poster.png',
    }),
    call('project_file_publish', { projectRelativePath: 'poster.png', title: 'Poster' }),
    call('shell_exec', { command: `cp poster.png ${copy}`, reason: 'Keep a copy', hostWritePaths: [copy] }),
    answer('The poster is on the canvas, and there is no copy'),
  );
  await user.say('Go on');
  await user.press('agent.interaction.createAutomatic');
  await user.press('agent.approval.allowOnce');
  // The picture has to be there before the next answer is given, so that the refusal meets the
  // copy and not the paid order.
  await user.cards('Poster').locator('img').waitFor({ timeout: 40_000 });
  await user.press('agent.approval.deny');
  await user.page.getByText('The poster is on the canvas, and there is no copy').waitFor();
  expect(await heard()).toContain('declined');
  expect(existsSync(copy)).toBe(false);
  // One order for both rounds together, as the refused one never counted.
  expect(await ordered()).toBe(1);
  // Half as high as wide, as the brief demands: 512 to 1024.
  expect(await sharp(join(project, 'poster.png')).metadata()).toMatchObject({ width: 1_024, height: 512 });
  expect(application.readTroubles()).toEqual([]);
});
