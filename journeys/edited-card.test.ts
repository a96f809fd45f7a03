/*
 * Follows a text card through changes from outside and by hand. The first test overwrites its
 * file, reopens the project, and then moves between versions with the history panel and with undo,
 * checking card, editor and file against each other. The second drags the corner of a card and
 * measures it.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

test('what another program wrote into the file of a card is on the canvas, and the earlier text can be had back', async () => {
  const application = await openApplication();
  const user = new User(application);
  await user.press('auth.signIn');
  const folder = await user.createProject('Spring tea');
  await user.writeCard('A jar by the window');

  const file = join(folder, 'Vevavies', 'Untitled canvas', 'A jar by the window.md');
  writeFileSync(file, 'Two jars, and a cup');
  // The project is left and opened again before the new text is looked for.
  await user.leaveProject('Spring tea');
  await user.openProject('Spring tea');
  const card = user.cards('Two jars, and a cup');
  await card.click({ button: 'right' });
  await user.page.getByRole('menuitem', { name: user.reads('artifact.versionHistory') }).click();
  await user.press('node.revisions.setCurrent');
  await card.waitFor({ state: 'detached' });
  await user.cards('A jar by the window').waitFor();
  // The earlier text replaces the later one on the same card and does not make a second card.
  expect(await user.cards().count()).toBe(1);
  expect(readFileSync(file, 'utf8').trim()).toBe('A jar by the window');

  // What was written becomes a version before another one is shown. Undo leads back to it, and not to what was done before.
  const text = user.page.getByLabel(user.reads('artifact.textEditorLabel'));
  await text.fill('One jar');
  await user.press('node.revisions.setCurrent');
  await expect.poll(() => text.inputValue()).toBe('Two jars, and a cup');
  await user.page.keyboard.press('Control+z');
  await expect.poll(() => text.inputValue()).toBe('One jar');
  // There must be nothing further to undo here. If this went one step further back, the redo below
  // would stop at "One jar" and not reach "Two jars, and a cup".
  await user.page.keyboard.press('Control+z');
  await user.page.keyboard.press('Control+y');
  await expect.poll(() => text.inputValue()).toBe('Two jars, and a cup');
  expect(application.readTroubles()).toEqual([]);
});

test('a short text follows the hand that pulls at its corner', async () => {
  const application = await openApplication();
  const user = new User(application);
  await user.press('auth.signIn');
  await user.createProject('Spring tea');
  await user.writeCard('A jar by the window');
  const { mouse } = user.page;
  const card = user.cards('A jar by the window');
  const { x, y, width, height } = (await card.boundingBox())!;
  await mouse.move(x + width, y + height);
  await mouse.down();
  await mouse.move(x + width + 20, y + height + 10);
  // Measured while the button is still down, so the card has to follow during the drag. The upper
  // left corner stays, and the size grows by exactly the 20 and 10 pixels of the pointer.
  await expect.poll(() => card.boundingBox()).toEqual({ x, y, width: width + 20, height: height + 10 });
  await mouse.up();
});
