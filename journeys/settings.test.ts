/*
 * Opens the settings window from the account menu and checks two things there: that updates,
 * skills and tools are shown, and that a change of language reaches the sample project in the main
 * window. Both tests sign in first, as the menu hangs on the button with the account's address.
 */
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

test('the settings say what is installed and what the agent can do', async () => {
  const application = await openApplication();
  const user = new User(application);
  await user.press('auth.signIn');
  await user.createProject('Spring tea');
  await user.page.getByRole('button', { name: 'guest@ambrel.example' }).click();
  // The wait for the new window starts together with the click that opens it, so its event cannot
  // slip by in between.
  const [settings] = await Promise.all([
    user.page.context().waitForEvent('page'),
    user.page.getByRole('menuitem', { name: user.reads('account.settings') }).click(),
  ]);
  // Takes the first match, since several buttons may bear the same name.
  const press = (name: string) => settings.getByRole('button', { name, exact: true }).first().click();

  await press(user.reads('settings.general.appUpdate.action.check'));
  await settings.getByText(user.reads('settings.general.components.upToDate')).waitFor();

  await press(user.reads('settings.sections.skills'));
  await settings.getByText('organize-vevavi').waitFor();
  await press(user.reads('settings.sections.tools'));
  // Exact, because the name could also occur within a longer text.
  await settings.getByText('vevavi_inspect', { exact: true }).waitFor();
  expect(application.readTroubles()).toEqual([]);
});

test('the sample speaks the language that was chosen, at once', async () => {
  const application = await openApplication();
  const user = new User(application);
  await user.press('auth.signIn');
  await user.press('projects.discovery.openVevavi');
  await user.cards('Autumn campaign').waitFor();
  await user.page.getByRole('button', { name: 'guest@ambrel.example' }).click();
  const [settings] = await Promise.all([
    user.page.context().waitForEvent('page'),
    user.page.getByRole('menuitem', { name: user.reads('account.settings') }).click(),
  ]);
  await settings.getByRole('button', { name: '中文' }).click();
  // The main window is neither reloaded nor touched after the choice, so the translated card shows
  // that the change arrives by itself.
  await user.cards('产品图').waitFor();
  expect(application.readTroubles()).toEqual([]);
});
