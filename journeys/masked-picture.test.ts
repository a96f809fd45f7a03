import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { projectRoot } from './project-root.js';
import { User } from './user.js';

test('a part of a picture is painted over, and the agent gets the picture, its mask and the edited request', async () => {
  const application = await openApplication();
  const user = new User(application);
  const { page } = user;
  await user.press('auth.signIn');
  await user.createProject('Spring tea');
  await user.drop(join(projectRoot, 'renderer', 'testing', 'pictures', 'jar.webp'));
  await user.cards('jar').locator('img').waitFor();
  await user.cards('jar').click({ button: 'right' });
  await page.getByRole('menuitem', { name: user.reads('vevavi.menu.maskEdit') }).click();

  const surface = page.getByLabel(user.reads('mask.vevaviLabel'));
  const { x, y, width, height } = (await surface.boundingBox())!;
  await page.mouse.move(x + width * 0.3, y + height * 0.5);
  await page.mouse.down();
  await page.mouse.move(x + width * 0.7, y + height * 0.5, { steps: 8 });
  await page.mouse.up();
  await page.getByLabel(user.reads('mask.requirement')).fill('Paint a swallow on the jar');
  await user.press('cameraAngle.continue');

  const request = page.getByLabel(user.reads('referenceGeneration.requirement'));
  await request.waitFor();
  expect(await request.inputValue()).toContain('Paint a swallow on the jar');
  await request.fill('A swallow in the black area, in blue');
  await user.press('referenceGeneration.submit');
  const asked = page.locator('.turn--user');
  await asked.getByText('A swallow in the black area, in blue').waitFor();
  expect(await asked.innerText()).toMatch(/jar\.webp\s+jar-mask\.png/);
  expect(await user.connections().count()).toBe(1);
  expect(await user.cards().count()).toBe(2);
  expect(application.readTroubles()).toEqual([]);
});
