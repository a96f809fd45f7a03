/*
 * Walks one user through the skill library of a running application. A skill is imported from a
 * folder, a second is made by the agent from an idea, and both must then be listed and the first
 * be usable in a message. The steps share one page, so the final list holds only if both earlier
 * parts succeeded.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

test('a skill is made from files and from an idea, and is offered at once', async () => {
  const application = await openApplication();
  const user = new User(application);
  const { page } = user;
  const openSkills = async () => {
    await user.press('agent.composer.openSkills');
    await page.locator('.skill-card').first().waitFor();
  };
  /** What the library has written into the composer. */
  const send = async () => {
    // Enter goes to whatever has the focus, so the library has to be gone first.
    await page.locator('.skill-library').waitFor({ state: 'detached' });
    await page.keyboard.press('Enter');
  };
  await user.press('auth.signIn');
  await user.createProject('Spring tea');

  const folder = join(application.home, 'house-voice');
  mkdirSync(folder);
  const head = '---\nname: house-voice\ndescription: Writes as the house does.\n---\n';
  writeFileSync(join(folder, 'SKILL.md'), `${head}\n# House voice\n\nWarm and brief.\n`);
  // The choice is set before the press that asks for a folder.
  application.willChoose(folder);
  await openSkills();
  await user.press('skills.create.open');
  await user.press('skills.create.import.folder');
  await send();
  // What the agent writes for every conversation to come is read first, and then allowed.
  const readOn = page.getByRole('button', { name: user.reads('agent.approval.seeWhole') });
  // Each click may reveal a further part, so it goes on until the button is no longer visible 300
  // ms after a click.
  for (await readOn.waitFor(); await readOn.isVisible(); await page.waitForTimeout(300)) await readOn.click();
  await user.press('approval.memory.allowSession');
  await page.getByText('The skill is ready').waitFor();

  await openSkills();
  await user.press('skills.create.open');
  await user.press('skills.create.agent.action');
  await send();
  await page.getByText('What should it do for you?').waitFor();
  await user.say('Name the colours of a picture');
  // The command holds the first four words of the idea, in lower case and joined by hyphens.
  await page.getByText('/skill:name-the-colours-of').waitFor();

  await openSkills();
  await page.getByRole('button', { name: 'My Skills' }).click();
  expect(await page.locator('.skill-card strong').allInnerTexts()).toEqual([
    'House voice',
    'Name the colours of a picture',
  ]);
  await user.press('skills.library.useNamed', { name: 'house-voice' });
  await page.keyboard.type('Greet our guests');
  await page.keyboard.press('Enter');
  // The message shows the skill's title before the typed words, with any white space between.
  await expect.poll(() => user.readOwnWords()).toContainEqual(expect.stringMatching(/House voice\s+Greet our guests/));
  expect(application.readTroubles()).toEqual([]);
});
