import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

test('a user reports a problem from the settings, and learns whether the report has arrived', async () => {
  const application = await openApplication();
  const user = new User(application);
  await user.press('auth.signIn');
  await user.button('sidebar.newProject').waitFor();
  const opening = user.page.context().waitForEvent('page');
  await user.page.evaluate(() => window.ambrelDesktop?.openSettings());
  const settings = await opening;
  await settings.getByRole('button', { name: user.reads('settings.sections.feedback') }).click();
  await settings.getByLabel(user.reads('settings.feedback.description.label')).fill('The canvas stays empty');
  const submit = settings.getByRole('button', { name: user.reads('settings.feedback.submit') });

  await application.services.script({ service: 'bug-feedback', status: 503, body: {} });
  await submit.click();
  await settings.getByText(user.reads('settings.feedback.error')).waitFor();
  await submit.click();
  await settings.getByText(user.reads('settings.feedback.success')).waitFor();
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
  const counted = async () =>
    (await application.services.requests('telemetry')).flatMap(({ body }) => body as { eid: string }[]);
  await expect
    .poll(async () => (await counted()).map(({ eid }) => eid))
    .toEqual(expect.arrayContaining(['app.launch', 'app.ready', 'auth.state.changed', 'feedback.submit', 'app.close']));
});
