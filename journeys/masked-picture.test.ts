/*
 * Paints a stroke over a dropped picture, sends it with a wish to the agent, and follows it to the
 * order and the finished picture. The message has to carry both picture and mask, and so does the
 * order.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { projectRoot } from './project-root.js';
import { User } from './user.js';

test('a part of a picture is painted over, and the agent changes just that after one yes', async () => {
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
  // The stroke runs at half height from 30 to 70 percent of the width: on a surface 200 wide, from
  // 60 to 140. Fractions keep it inside at any size.
  await page.mouse.move(x + width * 0.3, y + height * 0.5);
  await page.mouse.down();
  // The steps send moves in between, as a hand would, and not one jump to the end.
  await page.mouse.move(x + width * 0.7, y + height * 0.5, { steps: 8 });
  await page.mouse.up();
  await page.getByLabel(user.reads('mask.requirement')).fill('Paint a swallow on the jar');
  await user.press('mask.submit');
  const asked = page.locator('.turn--user');
  await asked.getByText('Paint a swallow on the jar').waitFor();
  expect(await asked.innerText()).toMatch(/jar\.webp\s+jar-mask\.png/);
  // Whoever has started it is asked once more, before anything is paid for.
  await user.press('agent.approval.allowOnce');
  await page.getByText('Your picture is on the canvas').waitFor();
  expect(await user.cards().count()).toBe(3);
  // If nothing was ordered, order is undefined and the match below fails. The array there must
  // have exactly two entries, so an order without the mask fails too.
  const [order] = await application.services.requests('run-create');
  expect(order?.body).toMatchObject({ params: { image: [expect.any(String), expect.any(String)] } }); // with its mask
  expect(application.readTroubles()).toEqual([]);
});
