/*
 * Sends problem reports from the settings window, first signed out and then signed in, and reads
 * at the simulated service what arrived. One report is made to fail, so that both the error and
 * the success of a second attempt are seen. At the end a restart shows that the counted events are
 * delivered, including the closing of the application itself.
 */
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

test('a user reports a problem from the settings, with an account and without, and learns whether the report has arrived', async () => {
  const application = await openApplication();
  const user = new User(application);
  await user.button('auth.signIn').waitFor();
  // The wait begins before the window is opened; begun afterwards, it could miss the event.
  const opening = user.page.context().waitForEvent('page');
  await user.page.evaluate(() => window.ambrelDesktop?.openSettings());
  const settings = await opening;

  await settings.getByRole('button', { name: user.reads('auth.report') }).click();
  await settings.getByRole('textbox').fill('I have no account');
  await settings.getByRole('button', { name: user.reads('upgrade.feedback.submit') }).click();
  await settings.getByText(user.reads('upgrade.feedback.success')).waitFor();
  const [anonymous] = await application.services.requests('bug-feedback');
  expect(anonymous?.headers.authorization).toBeUndefined();

  await user.press('auth.signIn');
  await settings.getByRole('button', { name: user.reads('settings.sections.feedback') }).click();
  await settings.getByLabel(user.reads('settings.feedback.description.label')).fill('The canvas stays empty');
  const submit = settings.getByRole('button', { name: user.reads('settings.feedback.submit') });

  // One scripted 503 answers the first click. The second click sends the form again without
  // filling it, so the description has to outlast the failure.
  await application.services.script({ service: 'bug-feedback', status: 503, body: {} });
  await submit.click();
  await settings.getByText(user.reads('settings.feedback.error')).waitFor();
  await submit.click();
  await settings.getByText(user.reads('settings.feedback.success')).waitFor();
  // The list also holds the anonymous report, so the last entry is taken: the attempt that
  // succeeded.
  const report = (await application.services.requests('bug-feedback')).at(-1);
  expect(report?.headers.authorization).toMatch(/^Bearer /);
  expect(report?.body).toMatchObject({
    description: 'The canvas stays empty',
    clientLogs: expect.stringContaining('application.session-start'),
    client: { locale: 'en-US' },
  });

  // What was counted until the end is sent by the next start.
  await settings.close();
  await application.restart();
  // A request carries a list of events, so the bodies are flattened into one list. The check below
  // ignores order and further events.
  const counted = async () =>
    (await application.services.requests('telemetry')).flatMap(({ body }) => body as { eid: string }[]);
  await expect
    .poll(async () => (await counted()).map(({ eid }) => eid))
    .toEqual(expect.arrayContaining(['app.launch', 'app.ready', 'auth.state.changed', 'feedback.submit', 'app.close']));
});
