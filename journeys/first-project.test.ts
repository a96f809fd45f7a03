/*
 * Builds a small canvas of two connected cards, groups them, and checks that undo, redo and a
 * restart each give back the state expected. Canvas readings taken along the way serve as the
 * expected values, so the test does not spell out positions or ids. It runs in two languages and
 * appearances.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

/**
 * Each text also serves as the name of its card's file, so it has to be a single line that a file
 * name can hold.
 */
const jar = 'A jar by the window';
const steam = 'Steam in the morning light';

test.each([
  { locale: 'en-US', appearance: 'light', canvas: 'Untitled canvas' },
  { locale: 'zh-CN', appearance: 'dark', canvas: '未命名画布' },
] as const)('a first project is found as it was left, in $locale and $appearance', async ({ canvas, ...settings }) => {
  const application = await openApplication(settings);
  const user = new User(application);
  await user.press('auth.signIn');
  const folder = await user.createProject('Spring tea');
  await user.writeCard(jar);
  await user.writeCard(steam);
  await user.connect(jar, steam);
  // Read before grouping, as undo is compared with it.
  const ungrouped = await user.readCanvas();
  await user.group(jar, steam);
  const grouped = await user.readCanvas();
  await user.press('vevavi.undoShortcutLabel');
  await expect.poll(() => user.readCanvas()).toEqual(ungrouped);
  await user.press('vevavi.redoShortcutLabel');
  await expect.poll(() => user.readCanvas()).toEqual(grouped);

  await application.restart();
  await user.openProject('Spring tea');
  await expect.poll(() => user.readCanvas()).toEqual(grouped);
  expect(await user.readBalance()).toBe(1_000); // still signed in
  for (const text of [jar, steam]) {
    // The folder of the canvas has its name in the user's language, so it comes from the table
    // above.
    expect(readFileSync(join(folder, 'Vevavies', canvas, `${text}.md`), 'utf8').trim()).toBe(text);
  }
  expect(await user.page.evaluate(() => document.documentElement.dataset.theme)).toBe(settings.appearance);
  expect(application.readTroubles()).toEqual([]);
});
