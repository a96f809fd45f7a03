/*
 * Lets a newcomer make a project on a simulated macOS and a simulated Windows, restart the
 * application and find the same things again. Both tests pass their system to makeAndFindAgain,
 * which holds the steps and the checks. What comes before the restart leaves cards and files
 * behind, what follows it reads them back, and the deletion comes last because it takes the
 * project away.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { type OtherSystem, obstacleToWindows, simulateMacOS, simulateWindows } from './stand-ins/other-system.js';
import { User } from './user.js';

/**
 * Shared by locator waits and expect.poll, which both read a timeout in milliseconds; it stays
 * below the 400 and 600 seconds given to the tests.
 */
const arrives = { timeout: 150_000 };
/**
 * The name becomes a folder name too, so Chinese characters and a space have to survive in the
 * paths of both systems.
 */
const name = '春茶 Spring tea';

if (obstacleToWindows) console.warn(`The journey on Windows is left out: ${obstacleToWindows}`);

test('a newcomer to macOS finds again what they have made', { timeout: 400_000 }, async () => {
  await makeAndFindAgain(simulateMacOS());
});

test.skipIf(obstacleToWindows)(
  'a newcomer to Windows finds again what they have made',
  // Wine itself fails now and then.
  { timeout: 600_000, retry: 2 },
  async () => {
    await makeAndFindAgain(await simulateWindows());
  },
);

async function makeAndFindAgain(system: OtherSystem): Promise<void> {
  const application = await openApplication({ system });
  const user = new User(application);
  await user.press('auth.signIn');
  const folder = await user.createProject(name);
  await user.writeCard('A jar by the window');
  await user.draftCard('image', 'A paper boat on a lake at night');
  await user.press('directGeneration.submitWithPower');
  await user.press('agent.approval.allowOnce');
  // A function, because the same wait is needed again after the restart.
  const pictureArrives = () => user.cards('A paper boat').locator('img').first().waitFor(arrives);
  await pictureArrives();
  // Its file goes into the clipboard of the system, too.
  await user.cards('A paper boat').click();
  await user.page.keyboard.press('ControlOrMeta+c');
  await user.page.keyboard.press('ControlOrMeta+v');
  // The written card, the picture and its pasted copy make three.
  await expect.poll(() => user.cards().count(), arrives).toBe(3);

  await application.restart();
  await user.openProject(name);
  await pictureArrives();
  await user.cards('A jar by the window').waitFor();
  expect(await user.readBalance()).toBe(990); // still signed in
  // The card lies on disk as a Markdown file named after its text; trim tolerates line ends around
  // it.
  const text = readFileSync(join(folder, 'Vevavies', 'Untitled canvas', 'A jar by the window.md'), 'utf8');
  expect(text.trim()).toBe('A jar by the window');

  await user.leaveProject(name);
  await user.press('sidebar.projectMenuFor', { project: name });
  await user.page.getByRole('menuitem', { name: user.reads('projects.menu.delete') }).click();
  await user.page.getByLabel(user.reads('projectDelete.alsoTrashFolder')).check();
  await user.press('projectDelete.confirmWithFolder');
  await expect.poll(() => existsSync(join(application.home, 'trash', name)), arrives).toBe(true);

  // The build has brought only programs of this machine for skills and media. Under Wine a request may fail, and the one for the
  // account is repeated later.
  const expected = /Bundled|not been built or installed|account\.periodic-refresh-failed/;
  // Filtering first means that a failure lists just the unexpected lines.
  expect(application.readTroubles().filter((line) => !expected.test(line))).toEqual([]);
}
