import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

const arrives = { timeout: 40_000 };

test('who signs in next pays with their own points, and is asked before', async () => {
  const application = await openApplication();
  const { services } = application;
  const user = new User(application);
  const orders = () => services.requests('run-create');
  await user.press('auth.signIn');
  await user.createProject('Film');
  await user.draftCard('image', 'A paper boat on a lake at night');
  await user.press('directGeneration.submitWithPower');
  await user.press('agent.approval.allowSession');
  await user.cards('GPT Image 2').locator('img').waitFor(arrives);

  // The service cannot end the first sign-in, so its token stays good.
  await services.script({ service: 'revoke', status: 503 });
  await user.page.locator('.account > button').click();
  await user.page.getByRole('menuitem', { name: user.reads('account.signOut') }).click();
  await user.button('auth.signedOut.signIn').waitFor();
  await services.setAccount({ id: 'ben', powerBalanceAmount: 500 });
  await user.press('auth.signedOut.signIn');
  await expect.poll(() => user.readBalance(), arrives).toBe(500);

  await user.openProject('Film');
  await user.draftCard('image', 'A lighthouse');
  await user.press('directGeneration.submitWithPower');
  await user.button('agent.approval.allowOnce').waitFor();
  expect(await orders()).toHaveLength(1);
  await user.press('agent.approval.allowOnce');
  await expect.poll(async () => (await orders()).length, arrives).toBe(2);
  const [first, second] = await orders();
  expect(second!.headers.authorization).not.toBe(first!.headers.authorization);
}, 120_000);
