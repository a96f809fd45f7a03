import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

const ideas = ['Who it is for', 'The mood', 'The opening', 'A surprise', 'The opposite'];

/** Each ends with an answer of the model that never comes, so that there is a middle of the task. */
const oneStep = [{ service: 'chat' }, { service: 'chat', fault: 'hang' }] as const;

async function askForBoard() {
  const application = await openApplication();
  const user = new User(application);
  await user.press('auth.signIn');
  await user.createProject('Spring tea');
  await user.say('Make a board of ideas for a tea stand');
  await user.button('agent.interaction.createAutomatic').waitFor();
  return { application, user, services: application.services };
}

async function expectBoard(user: User, titles: readonly string[]): Promise<void> {
  await user.page.getByText('The board is ready, with 5 ideas').waitFor();
  for (const title of [...titles, 'Ideas: a tea stand']) await user.cards(title).waitFor();
  expect(await user.cards().count()).toBe(titles.length + 1);
  expect(await user.connections().count()).toBe(titles.length);
}

test('the agent makes a board of ideas, and can be steered, stopped and sent on', async () => {
  const { user, services } = await askForBoard();
  await services.script({ service: 'chat' }, { service: 'chat', delayMs: 1_500 }, ...oneStep);
  await user.press('agent.interaction.createAutomatic');
  await user.cards(ideas[0]).waitFor();
  await user.say('Also think of the weather');
  await user.cards(ideas[2]).waitFor();
  await user.press('agent.run.stop');
  await user.button('agent.run.stop').waitFor({ state: 'detached' });
  expect(await user.cards().count()).toBe(3);

  await user.say('Go on');
  await expectBoard(user, [...ideas, 'Also think of the weather']);
  const unanswered = 1;
  const answered = (await services.requests('chat')).length - unanswered;
  await expect.poll(() => user.readBalance()).toBe(1_000 - answered);
});

test('a board survives a crash of the runtime, one of the application, and the loss of the network', async () => {
  const { application, user, services } = await askForBoard();
  await services.script(...oneStep);
  await user.press('agent.interaction.createAutomatic');
  await user.cards(ideas[0]).waitFor();
  await application.kill('runtime');

  await services.script(...oneStep);
  await user.press('agent.run.continue');
  await user.cards(ideas[1]).waitFor();
  await application.kill('host');

  await application.start();
  await user.openProject('Spring tea');
  await services.script({ service: 'chat' }, { service: 'chat', times: 100, fault: 'disconnect' });
  await user.press('agent.run.continue');
  await user.page.getByRole('alert').getByText(user.reads('agentError.network_unavailable.title')).waitFor();
  expect(await user.cards().count()).toBe(3);

  await services.reset();
  await user.say('Go on');
  await expectBoard(user, ideas);
});
