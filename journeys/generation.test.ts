import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

const arrives = { timeout: 40_000 };

// It starts the application three times and kills its runtime twice, which takes long on a busy machine.
test('a picture that was paid for arrives once, whatever crashes, gets better, is cut out, and becomes a film', async () => {
  const application = await openApplication();
  const { services } = application;
  const user = new User(application);
  const { page } = user;
  const ordered = async () => (await services.requests('run-create')).length;
  const generate = async () => {
    await user.press('directGeneration.submitWithPower');
    await user.press('agent.approval.allowOnce');
  };
  await user.press('auth.signIn');
  await user.createProject('Film');
  await user.draftCard('image', 'A paper boat on a lake at night');
  await user.press('directGeneration.submitWithPower');
  await user.press('agent.approval.deny');
  await user.press('directGeneration.submitWithPower');
  expect(await ordered()).toBe(0);

  await services.script({ service: 'run-query', times: 2, delayMs: 1_500 });
  await user.press('agent.approval.allowOnce');
  await expect.poll(async () => (await services.requests('run-query')).length, arrives).toBe(1);
  await application.kill('runtime');
  const picture = user.cards('A paper boat');
  await picture.locator('img').waitFor(arrives);
  expect(await ordered()).toBe(1);
  expect(await user.readBalance()).toBe(990);

  // This time the answer to the order is lost, but the order itself has arrived.
  await services.script({ service: 'run-create', delayMs: 5_000 });
  await picture.click();
  // Its prompt is one line until then. Before the order has settled, a button to close its form has such a name, too.
  await page.getByRole('button', { name: new RegExp(`^${user.reads('directGeneration.label')}`) }).click();
  await page.keyboard.type(', with a red sail');
  await user.press('directGeneration.submitWithPower');
  await user.press('agent.approval.deny');
  // The words that were not sent come back, and with them the place where they are undone.
  await page.locator('.generation-bar [contenteditable]:focus').waitFor();
  await generate();
  await expect.poll(ordered, arrives).toBe(2);
  await application.kill('runtime');
  await expect.poll(() => user.readBalance(), arrives).toBe(980);
  expect(await ordered()).toBe(2);
  await picture.click({ button: 'right' });
  await page.getByRole('menuitem', { name: user.reads('artifact.versionHistory') }).waitFor(arrives);
  await page.keyboard.press('Escape');

  await user.press('vevavi.nodeTools.removeBackground');
  // Until then the button to generate is that of the picture.
  await page.getByRole('form', { name: user.reads('removeBackground.label') }).waitFor();
  await generate();
  const cutOut = 'without background';
  await user.cards(cutOut).locator('img').waitFor(arrives);
  // Longer than the name of a file may be.
  const film = 'It drifts slowly to the left, and small rings spread on the dark water behind it. '.repeat(4);
  await user.draftNextCard(cutOut, 'video', film);
  await application.restart();
  await user.openProject('Film');
  await user.cards('Video draft').click();
  await generate();
  await user.cards('It drifts slowly').locator('video').waitFor(arrives);
  expect(await user.readBalance()).toBe(920);
  await application.restart();
  await user.openProject('Film');
  await expect.poll(() => user.cards().count()).toBe(3);
}, 300_000);

test('a text card is written by the agent as its bar asks for', async () => {
  const user = new User(await openApplication());
  await user.press('auth.signIn');
  await user.createProject('Film');
  await user.press('vevavi.newNode');
  await user.page.getByRole('menuitem', { name: user.reads('node.draftKind.text') }).click();
  await user.press('artifact.closePreview');
  const placeholder = user.reads('directGeneration.textPlaceholder');
  await user.page.getByRole('button', { name: placeholder }).click();
  await user.page.getByRole('textbox', { name: placeholder }).fill('Write a note: the boat leaves at nine');
  await user.press('directGeneration.submitWithPower');
  await user.cards('the boat leaves at nine').waitFor(arrives);
  expect(await user.cards().count()).toBe(1);
});
