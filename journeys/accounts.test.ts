/*
 * Runs the whole application against scripted services to see what happens to money, projects and
 * pictures when a sign-in changes or fails. Each test signs in, makes a project, then scripts the
 * trouble and restarts or signs in again. What the services recorded shows what was really ordered
 * and with which token, which the screen alone could not tell. Scripts have to be set before the
 * step that causes the request.
 */
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

/**
 * For what takes a paid run or a new sign-in; other waits keep their usual limit.
 */
const arrives = { timeout: 40_000 };

test('who signs in next pays with their own points, and is asked before', async () => {
  const application = await openApplication();
  const { services } = application;
  const user = new User(application);
  const orders = () => services.requests('run-create');
  await user.press('auth.signIn');
  await user.createProject('Film');
  await user.draftCard('image', 'A paper boat on a lake at night');
  await user.press('directGeneration.submitWithPower');
  await user.press('approval.vevaviDirect.generate.allowSession.image');
  await user.cards('A paper boat').locator('img').waitFor(arrives);

  // The service cannot end the first sign-in, so its token stays good.
  await services.script({ service: 'revoke', status: 503 });
  await user.page.locator('.account > button').click();
  await user.page.getByRole('menuitem', { name: user.reads('account.signOut') }).click();
  await user.button('auth.signedOut.signIn').waitFor();
  await services.setAccount({ id: 'ben', powerBalanceAmount: 500 });
  await user.press('auth.signedOut.signIn');
  await expect.poll(() => user.readBalance(), arrives).toBe(500);

  // The project belongs to the machine, not to the account: the second user opens what was made
  // under the first sign-in.
  await user.openProject('Film');
  await user.draftCard('image', 'A lighthouse');
  await user.press('directGeneration.submitWithPower');
  await user.button('agent.approval.allowOnce').waitFor();
  // The first user allowed pictures for the whole session, yet the next one is asked again, and
  // until then the count stays at the one order from before.
  expect(await orders()).toHaveLength(1);
  await user.press('agent.approval.allowOnce');
  await expect.poll(async () => (await orders()).length, arrives).toBe(2);
  const [first, second] = await orders();
  // The first token still works, so an order that wrongly used it would succeed unnoticed. Only
  // the different header shows that the second user pays.
  expect(second!.headers.authorization).not.toBe(first!.headers.authorization);
}, 120_000);

test('on a network that never answers, the projects are there at once, and stay when an answer got lost', async () => {
  const application = await openApplication();
  const { services } = application;
  const user = new User(application);
  const project = () => user.page.getByRole('button', { name: 'Film' }).first();
  await user.press('auth.signIn');
  await user.createProject('Film');
  await user.writeCard('A paper boat');
  await application.close();

  const online = ['token', 'account', 'model-catalog', 'telemetry', 'release-status'] as const;
  // A thousand times, so that a repeated request hangs as well and none of these services ever
  // helps the start along.
  await services.script(...online.map((service) => ({ service, fault: 'hang', times: 1_000 }) as const));
  await application.start();
  // The short limit is the point of the test: a start that waited for one of the hanging answers
  // would miss it.
  await project().waitFor({ timeout: 3_000 });
  await user.openProject('Film');
  await application.close();

  // The service has replaced the token meanwhile, and does not take the old one any more.
  await services.reset();
  await services.script({ service: 'token', status: 400, body: { error: 'invalid_grant' } });
  await application.start();
  await user.openProject('Film');
  await user.say('Write a story');
  await user.press('auth.retry');
  // The button goes only when the new sign-in has worked, so the balance is read after that.
  await expect.poll(() => user.button('auth.retry').count(), arrives).toBe(0);
  expect(await user.readBalance()).toBe(1_000);
  await user.cards('A paper boat').waitFor();
}, 120_000);

test('a picture that was paid for when the sign-in failed says so, and comes by itself at the next start', async () => {
  const application = await openApplication();
  const { services } = application;
  const user = new User(application);
  await user.press('auth.signIn');
  await user.createProject('Film');
  await user.draftCard('image', 'A paper boat on a lake at night');
  // Only asking for the result is refused. The order itself goes through, so the picture is paid
  // for but cannot be fetched.
  await services.script({ service: 'run-query', status: 401, body: {}, times: 1_000 });
  await user.press('directGeneration.submitWithPower');
  await user.press('approval.vevaviDirect.generate.allowSession.image');
  await user.cards(user.reads('directGeneration.notHereYet')).waitFor(arrives);
  await services.reset();
  await application.restart();
  await user.openProject('Film');
  await user.cards().locator('img').waitFor(arrives);
  // The order was made before the reset, so an empty list means that the restart fetched the
  // picture without paying for a second one.
  expect(await services.requests('run-create')).toEqual([]);
}, 120_000);
