/*
 * Takes three cards, two written and one from a dropped folder, through each way of moving them
 * on: paste, undo, paste in another project, save, export and import. The application is real, so
 * results are checked both on the canvas and in the project folders. Each step builds on the card
 * count left by the one before.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

const jar = 'A jar by the window';
const steam = 'Steam in the morning light';

test('files come onto a canvas, and go on from there: as copies in another project, saved, and exported', async () => {
  const application = await openApplication();
  const user = new User(application);
  await user.press('auth.signIn');
  const tea = await user.createProject('Spring tea');
  await user.writeCard(jar);
  await user.writeCard(steam);
  await user.connect(jar, steam);

  const own = join(application.home, 'Pictures');
  mkdirSync(own);
  const picture = sharp({ create: { width: 300, height: 200, channels: 3, background: 'teal' } });
  writeFileSync(join(own, 'teal.png'), await picture.png().toBuffer());
  await user.drop(own);
  await user.cards('teal.png').waitFor();

  await user.page.keyboard.press('Control+a');
  await user.page.keyboard.press('Control+c');
  await user.page.keyboard.press('Control+v');
  // Three cards and their three copies. The connection is copied too, between the copies, which
  // makes two.
  await expect.poll(() => user.cards().count()).toBe(6);
  await expect.poll(() => user.connections().count()).toBe(2);
  await user.press('vevavi.undoShortcutLabel');
  // One undo takes back the whole paste, not a single card.
  await expect.poll(() => user.cards().count()).toBe(3);

  await application.restart();
  await user.createProject('Film');
  // The cards were copied before the restart, so what was copied must outlive the application that
  // copied it.
  await user.page.keyboard.press('Control+v');
  await expect.poll(() => user.cards().count()).toBe(3);
  await expect.poll(() => user.connections().count()).toBe(1);
  const films = join(application.home, 'Film', 'Vevavies', 'Untitled canvas');
  const teas = join(tea, 'Vevavies', 'Untitled canvas');
  const names = readdirSync(teas).filter((name) => !name.startsWith('.'));
  expect(names).toHaveLength(3);
  // Same names and same bytes: a copy in another project changes neither.
  for (const name of names) expect(readFileSync(join(films, name))).toEqual(readFileSync(join(teas, name)));

  await user.page.keyboard.press('Escape');
  await user.cards('teal.png').click({ button: 'right' });
  // The answer to the file dialog is set before the click that opens it.
  application.willChoose(join(own, 'saved.png'));
  await user.page.getByRole('menuitem', { name: user.reads('vevavi.menu.saveAs') }).click();
  await expect.poll(() => readdirSync(own)).toEqual(['saved.png', 'teal.png']);

  const exported = join(application.home, 'film.json');
  application.willChoose(exported);
  await user.chooseOnCanvas('vevavi.menu.export');
  await expect.poll(() => existsSync(exported)).toBe(true);
  application.willChoose(exported);
  await user.chooseOnCanvas('vevavi.menu.import');
  // An import adds to the canvas instead of replacing it: 3 + 3 = 6.
  await expect.poll(() => user.cards().count()).toBe(6);
  expect(application.readTroubles()).toEqual([]);
});
