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

test('a copied project folder opens with all that was in it', async () => {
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

  await user.press('sidebar.newProject');
  application.willChoose(copy);
  await user.press('project.create.selectFolder');
  await user.page.getByLabel(user.reads('project.create.nameLabel')).fill('From a friend');
  await user.press('project.create.submit');
  await user.cards('A jar by the window').waitFor();
  expect(await user.readCanvas()).toEqual(canvas);
  expect(application.readTroubles()).toEqual([]);
});
