import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

const arrives = { timeout: 40_000 };

test('a picture that was paid for arrives once, whatever crashes, and a film is made from it', async () => {
  const application = await openApplication();
  const { services } = application;
  const user = new User(application);
  await user.press('auth.signIn');
  await user.createProject('Film');
  await user.draftCard('image', 'A paper boat on a lake at night');
  await user.press('directGeneration.submitWithPower');
  await user.press('agent.approval.deny');
  await user.press('directGeneration.submitWithPower');
  expect(await services.requests('run-create')).toEqual([]);

  await services.script({ service: 'run-query', times: 2, delayMs: 1_500 });
  await user.press('agent.approval.allowOnce');
  await expect.poll(async () => (await services.requests('run-query')).length, arrives).toBe(1);
  await application.kill('runtime');
  await user.cards('GPT Image 2').locator('img').waitFor(arrives);
  expect(await services.requests('run-create')).toHaveLength(1);
  expect(await user.readBalance()).toBe(990);

  await user.draftNextCard('GPT Image 2', 'video', 'It drifts to the left');
  await application.restart();
  await user.openProject('Film');
  await user.cards('Video draft').click();
  await user.press('directGeneration.submitWithPower');
  await user.press('agent.approval.allowOnce');
  await user.cards('Kling 3.0').locator('video').waitFor(arrives);
  expect(await user.readBalance()).toBe(940);
  await application.restart();
  await user.openProject('Film');
  await expect.poll(() => user.cards().count()).toBe(2);
});

test('a text card is written by the agent as its bar asks for', async () => {
  const user = new User(await openApplication());
  await user.press('auth.signIn');
  await user.createProject('Film');
  await user.press('vevavi.newNode');
  await user.page.getByRole('menuitem', { name: user.reads('node.draftKind.text') }).click();
  await user.press('artifact.closePreview');
  await user.page
    .getByLabel(user.reads('directGeneration.textPlaceholder'))
    .fill('Write a note: the boat leaves at nine');
  await user.press('directGeneration.submitWithPower');
  await user.cards('the boat leaves at nine').waitFor(arrives);
  expect(await user.cards().count()).toBe(1);
});
