/*
 * Exercises the library of materials from both sides. The first test, as a user: pictures copied
 * into a project's folder are found there, put on a second canvas by button and by dragging,
 * marked, deleted and brought back. The second, through the agent: it reads from the chat request
 * which picture the agent was told about, and has the agent keep that one.
 */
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

  const canvas = join(folder, 'Vevavies', 'Untitled canvas');
  // Copied behind the application's back, straight into the folder of the canvas. They become
  // cards once the project is opened again.
  for (const name of ['jar', 'ferry']) copyFileSync(join(pictures, `${name}.webp`), join(canvas, `${name}.webp`));
  const readView = () => page.locator('.react-flow__viewport').getAttribute('style');
  // The style holds how far the canvas is moved and zoomed. It must be the same after reopening,
  // although two pictures have come in meanwhile.
  const leftAt = await readView();
  await user.leaveProject('Spring tea');
  await user.openProject('Spring tea');
  await user.cards('jar').waitFor();
  expect(await readView()).toBe(leftAt);

  await user.press('sidebar.newVevavi');
  await expect.poll(() => user.cards().count()).toBe(0);
  await library();
  await page
    .getByRole('navigation', { name: user.reads('material.sources') })
    .getByText('Spring tea')
    .click();
  // Counts images and not materials, so the text card does not matter: jar and ferry.
  await expect.poll(() => page.locator('.material img').count()).toBe(2);
  await material('jar').hover();
  await material('jar')
    .getByRole('button', { name: user.reads('material.putOnVevavi') })
    .click();
  await material('jar')
    .getByRole('button', { name: user.reads('material.favorites') })
    .click();
  await user.press('material.favorites');
  // Of the two pictures just jar was marked.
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
  // Playwright gives null when the window has no fixed viewport. The middle is then taken as 600,
  // 400.
  const { width, height } = page.viewportSize() ?? { width: 1_200, height: 800 };
  await page.mouse.move(width / 2, height / 2, { steps: 5 });
  // The library makes way for the canvas below it.
  await page.locator('.stage__library.is-aside').waitFor({ state: 'attached' });
  // The same point again, now that the library is out of the way: the canvas needs moves of its
  // own before the drop. The next line goes 20 pixels further.
  await page.mouse.move(width / 2, height / 2, { steps: 5 });
  await page.mouse.move(width / 2 + 20, height / 2, { steps: 5 });
  await page.mouse.up();
  // One goes on where it was carried, with its card in the hand.
  await page.locator('.react-flow__node.selected', { hasText: 'ferry' }).waitFor();
  // The two pictures were put here in separate steps. The first undo takes back ferry, the later
  // one, and leaves jar; the second leaves the canvas empty, as it was new.
  await user.press('vevavi.undoShortcutLabel');
  await user.cards('ferry').waitFor({ state: 'detached' });
  await user.cards('jar').waitFor();
  await user.press('vevavi.undoShortcutLabel');
  await expect.poll(() => user.cards().count()).toBe(0);
  expect(application.readTroubles()).toEqual([]);
});

test("the library's agent knows what the user looks at, and keeps it for other projects when allowed", async () => {
  const application = await openApplication();
  const { services } = application;
  const user = new User(application);
  await user.press('auth.signIn');
  await user.createProject('Spring tea');
  await user.press('sidebar.materialLibrary');
  const picture = join(application.home, 'jar.webp');
  copyFileSync(join(pictures, 'jar.webp'), picture);
  // Has to come before the import is pressed, as it sets the answer for the next dialog.
  application.willChoose(picture);
  await user.press('material.import');
  await user.page.locator('.material', { hasText: 'jar' }).waitFor();

  await services.script({ service: 'chat', chat: { parts: [{ text: 'One of them is soft.' }] } });
  await user.say('Which of these are soft?');
  await user.page.getByText('One of them is soft.').waitFor();
  const asked = JSON.stringify((await services.requests('chat')).at(-1)?.body);
  // Takes the first version id in the text before the first mention of jar.webp. Finding one shows
  // that the request told the agent of the picture on view, though the user did not name it.
  const versionId = /version\.[0-9a-f]+/.exec(asked.slice(0, asked.indexOf('jar.webp')))?.[0];
  expect(versionId).toBeDefined();
  // Uses the id from the request, as the agent itself would have to. A made-up one would not show
  // that the request is enough to act on.
  const collect = { name: 'asset_catalog_collect', arguments: { versionId } };
  await services.script({ service: 'chat', chat: { parts: [{ toolCall: collect }] } });
  await user.say('Keep it for later');
  await user.press('agent.approval.allowOnce');
  // Goes to the personal materials, where the picture must now be, outside the project it was
  // imported into.
  await user.press('common.personal');
  await user.page.locator('.material', { hasText: 'jar' }).waitFor();
  expect(application.readTroubles()).toEqual([]);
});
