import { copyFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { projectRoot } from './project-root.js';
import { User } from './user.js';

const pictures = join(projectRoot, 'renderer/testing/pictures');

test('a picture of one canvas is found in the library, put on another and taken back', async () => {
  const application = await openApplication();
  const user = new User(application);
  const { page } = user;
  const material = (name: string) => page.locator('.material', { hasText: name });
  const library = () => user.press('sidebar.materialLibrary');
  await user.press('auth.signIn');
  const folder = await user.createProject('Spring tea');
  await user.writeCard('The glaze stays');

  const canvas = join(folder, 'Vevavies', 'Untitled Vevavi');
  for (const name of ['jar', 'ferry']) copyFileSync(join(pictures, `${name}.webp`), join(canvas, `${name}.webp`));
  await user.leaveProject('Spring tea');
  await user.openProject('Spring tea');
  await user.cards('jar').waitFor();

  await user.press('sidebar.newVevavi');
  await expect.poll(() => user.cards().count()).toBe(0);
  await library();
  await page
    .getByRole('navigation', { name: user.reads('material.sources') })
    .getByText('Spring tea')
    .click();
  await expect.poll(() => page.locator('.material img').count()).toBe(2);
  await material('jar').hover();
  await material('jar')
    .getByRole('button', { name: user.reads('material.putOnVevavi') })
    .click();
  await material('jar')
    .getByRole('button', { name: user.reads('material.favorites') })
    .click();
  await user.press('material.favorites');
  await expect.poll(() => page.locator('.material').count()).toBe(1);
  await user.press('material.allAssets');

  await material('ferry').hover();
  await material('ferry')
    .getByRole('button', { name: user.reads('material.moreActions', { name: 'ferry' }) })
    .click();
  await page.getByRole('menuitem', { name: user.reads('common.delete') }).click();
  await material('ferry').waitFor({ state: 'detached' });
  await user.press('common.undo');
  await material('ferry').waitFor();

  await material('ferry').hover();
  await page.mouse.down();
  const { width, height } = page.viewportSize() ?? { width: 1_200, height: 800 };
  await page.mouse.move(width / 2, height / 2, { steps: 5 });
  // The library makes way for the canvas below it.
  await page.locator('.stage__library.is-aside').waitFor({ state: 'attached' });
  await page.mouse.move(width / 2 + 20, height / 2, { steps: 5 });
  await page.mouse.up();
  await library();
  await user.cards('ferry').waitFor();
  await user.press('vevavi.undoShortcutLabel');
  await user.cards('ferry').waitFor({ state: 'detached' });
  await user.cards('jar').waitFor();
  await user.press('vevavi.undoShortcutLabel');
  await expect.poll(() => user.cards().count()).toBe(0);
  expect(application.readTroubles()).toEqual([]);
});
