import { cpSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

test.each([
  { locale: 'en-US', skill: 'Tidy the canvas' },
  { locale: 'zh-CN', skill: '整理画布' },
] as const)(
  'a new installation shows what can be made, and lets the user try it, in $locale',
  async ({ locale, skill }) => {
    const application = await openApplication({ locale });
    const user = new User(application);
    const { page } = user;
    const openVevavi = () => page.locator('[aria-current]').innerText();
    await user.press('auth.signIn');
    await user.press('projects.discovery.openVevavi');
    await user.cards('Autumn campaign').waitFor();
    expect(await openVevavi()).toContain('Product Scenes');

    await user.leaveProject('Sample Workflows');
    await page.getByRole('button', { name: skill }).click();
    await user.press('skills.library.use');
    await user.cards('Where the colours come from').waitFor();
    expect(await openVevavi()).toContain('Tidy the canvas');
    const composer = page.getByRole('textbox', { name: user.reads('agent.composer.inputLabel') });
    await expect.poll(() => composer.innerText()).toContain('organize-vevavi');
    expect(application.readTroubles()).toEqual([]);
  },
);

test('a copied project folder opens with all that was in it, beside the first and on another machine', async () => {
  const application = await openApplication();
  const user = new User(application);
  await user.press('auth.signIn');
  const folder = await user.createProject('Spring tea');
  await user.writeCard('A jar by the window');
  await user.say('What do you see?');
  const canvas = await user.readCanvas();
  const copy = join(application.home, 'From a friend');
  // While the application runs, and the agent may still be at work.
  cpSync(folder, copy, { recursive: true });
  await user.leaveProject('Spring tea');
  await user.openFolder(copy);
  await user.cards('A jar by the window').waitFor();
  expect(await user.readCanvas()).toEqual(canvas);

  await user.say('Add a card: sort the mail');
  await user.page.getByText('The card is on the canvas').waitFor();
  await user.cards('sort the mail').waitFor();
  const grown = await user.readCanvas();
  await application.close();
  expect(application.readTroubles()).toEqual([]);

  const elsewhere = await openApplication();
  const friend = new User(elsewhere);
  const received = join(elsewhere.home, 'Tea');
  cpSync(copy, received, { recursive: true });
  await friend.press('auth.signIn');
  await friend.openFolder(received);
  await friend.cards('sort the mail').waitFor();
  expect(await friend.readCanvas()).toEqual(grown);
  await friend.page.getByText('The card is on the canvas').waitFor();
  expect(elsewhere.readTroubles()).toEqual([]);
});
