/*
 * Starts the application with switches that make it operate itself, and checks what it prints and
 * which pictures it leaves. The project is prepared by hand first, because the switches need two
 * cards and a picture with more than one version. A second run with an action that does not exist
 * shows how a failure is told.
 */
import { copyFileSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { projectRoot } from './project-root.js';
import { User } from './user.js';

const pictures = join(projectRoot, 'renderer/testing/pictures');

test('the application uses itself as its switches say, leaves pictures and names what failed', async () => {
  const application = await openApplication();
  const user = new User(application);
  await user.press('auth.signIn');
  const folder = await user.createProject('Spring tea');
  // Both files are the answer to a single dialog, so one import yields two cards.
  application.willChoose(join(pictures, 'jar.webp'), join(pictures, 'ferry.webp'));
  await user.press('vevavi.importNode');
  await expect.poll(() => user.page.locator('.react-flow__node img').count()).toBe(2);
  await application.close();
  // Another program gives the picture a second version.
  copyFileSync(join(pictures, 'ferry.webp'), join(folder, 'Vevavies', 'Untitled canvas', 'jar.webp'));

  const capture = join(application.home, 'pictures', 'window.png');
  // The switches act together in one run: selecting two cards and duplicating them, restoring from
  // the history, searching the library, and previewing and restoring an older version.
  const told = await application.checkItself({
    AMBREL_CAPTURE_PATH: capture,
    AMBREL_VERIFY_HTML_RENDER: '1',
    AMBREL_SELECT_FIRST_TWO: '1',
    AMBREL_SELECTION_ACTION: 'duplicate',
    AMBREL_OPEN_HISTORY: '1',
    AMBREL_HISTORY_ACTION: 'restore',
    AMBREL_LIBRARY_QUERY: 'jar',
    AMBREL_PREVIEW_ARTIFACT_VERSION: 'V1',
    AMBREL_RESTORE_ARTIFACT_VERSION: '1',
  });
  // The whole list is compared, so an additional line or another order fails. Of the middle line
  // just the beginning is fixed.
  expect(told).toEqual([
    `HTML render captured ${capture}.html-render.png`,
    expect.stringContaining('HTML render verified {"renderer":"desktop.webengine"'),
    `Captured ${capture}`,
  ]);
  for (const path of [capture, `${capture}.html-render.png`])
    expect((await sharp(path).metadata()).width).toBeGreaterThan(1_000);
  expect(application.readTroubles()).toEqual([]);

  const failed = join(application.home, 'failed.png');
  // The picture of the window goes beside the requested path with a suffix, so the requested file
  // itself must stay absent.
  expect(await application.checkItself({ AMBREL_CAPTURE_PATH: failed, AMBREL_HISTORY_ACTION: 'forget' })).toEqual([
    'Could not forget changes',
    `The window then: ${failed}.failed.png`,
  ]);
  expect(existsSync(failed)).toBe(false);
  expect(application.readTroubles().join()).toContain('Unknown Vevavi history diagnostic action: forget');
});
