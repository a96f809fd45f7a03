/*
 * Plays a whole task of the agent, from the request to a finished board, and interrupts it in the
 * middle by steering, stopping, crashes and a lost network. Both tests begin at the agent's
 * question, script the next model answers, and only then let it continue. An answer that hangs
 * holds the task still while the test interferes. After each interruption the cards are counted,
 * so that lost and doubled ones both show.
 */
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

/**
 * Six cards for a board of “5 ideas”, as the heading has a card too. The tests compare counts with
 * this length.
 */
const board = ['Ideas: a tea stand', 'Who it is for', 'The mood', 'The opening', 'A surprise', 'The opposite'];

/** Each ends with an answer of the model that never comes, so that there is a middle of the task. */
const oneStep = [{ service: 'chat' }, { service: 'chat', fault: 'hang' }] as const;
/** An answer that leaves time to say something in between, also on a busy machine. */
const slowStep = { service: 'chat', delayMs: 3_000 } as const;

/**
 * Stops where the agent waits for the user, so no model request is under way and the caller can
 * script the next ones before continuing.
 */
async function askForBoard() {
  const application = await openApplication();
  const user = new User(application);
  await user.press('auth.signIn');
  await user.createProject('Spring tea');
  await user.say('Make a board of ideas for a tea stand');
  await user.button('agent.interaction.continue').waitFor();
  return { application, user, services: application.services };
}

/**
 * The closing sentence is awaited first because the count is read only once. The titles must be
 * the complete list: one card more, such as a repeated one, fails.
 */
async function expectBoard(user: User, titles: readonly string[]): Promise<void> {
  await user.page.getByText('The board is ready, with 5 ideas').waitFor();
  for (const title of titles) await user.cards(title).waitFor();
  expect(await user.cards().count()).toBe(titles.length);
}

/** Expects a pause after a crash. What is on the canvas by then stays, and nothing happens until the user says so. */
async function expectPause(user: User, titles: readonly string[]): Promise<void> {
  await user.page.getByRole('status', { name: user.reads('agent.run.paused') }).waitFor();
  for (const title of titles) await user.cards(title).waitFor();
  expect(await user.cards().count()).toBe(titles.length);
}

test('the agent makes a board of ideas, and can be steered, stopped and sent on', async () => {
  const { application, user, services } = await askForBoard();
  // Three answers in order: a slow one to speak into, one that makes the cards, and one that never
  // comes, during which the user stops the agent.
  await services.script(slowStep, ...oneStep);
  await user.press('agent.interaction.continue');
  await user.say('Also think of the weather');
  await user.cards('Also think of the weather').waitFor();
  // The agent has passed it on to the model, before anybody stops it.
  const lastRequest = async () => JSON.stringify((await services.requests('chat')).at(-1)?.body);
  await expect.poll(lastRequest).toContain('Also think of the weather');
  await user.press('agent.run.stop');
  await user.button('agent.run.stop').waitFor({ state: 'detached' });
  // The steering words became a card as well: 6 + 1 = 7.
  expect(await user.cards().count()).toBe(board.length + 1);

  await user.say('Go on');
  await expectBoard(user, [...board, 'Also think of the weather']);
  // The request that hung was recorded but got no answer, and costs nothing. With 8 requests on
  // record, 7 points are gone and the balance is 993.
  const unanswered = 1;
  const answered = (await services.requests('chat')).length - unanswered;
  await expect.poll(() => user.readBalance()).toBe(1_000 - answered);
  expect(await user.readOwnWords()).toEqual([
    'Make a board of ideas for a tea stand',
    'Also think of the weather',
    'Go on',
  ]);
  expect(application.readTroubles()).toEqual([]);
});

test('a board survives a crash of the runtime, one of the application, and the loss of the network', async () => {
  const { application, user, services } = await askForBoard();
  await services.script(...oneStep);
  await user.press('agent.interaction.continue');
  // The last title is awaited so that the crash comes after the board is made, and the same six
  // cards can be expected afterwards.
  await user.cards(board.at(-1)).waitFor();
  await application.kill('runtime');
  await expectPause(user, board);

  const countRequests = async () => (await services.requests('chat')).length;
  const before = await countRequests();
  await services.script({ service: 'chat', fault: 'hang' });
  await user.press('agent.run.continue');
  // Without this wait the host could be killed before the run had resumed, and the second crash
  // would test nothing new.
  await expect.poll(countRequests).toBeGreaterThan(before);
  await application.kill('host');

  await application.start();
  await user.openProject('Spring tea');
  await expectPause(user, board);
  // Many times over, so that repeated attempts fail too and the error reaches the user.
  await services.script({ service: 'chat', times: 100, fault: 'disconnect' });
  await user.press('agent.run.continue');
  await user.page.getByRole('alert').getByText(user.reads('agentError.network_unavailable.title')).waitFor();
  expect(await user.cards().count()).toBe(board.length);

  await services.reset();
  await user.say('Go on');
  await expectBoard(user, board);
  // Continuing after a crash adds no words of the user's, and repeats none.
  expect(await user.readOwnWords()).toEqual(['Make a board of ideas for a tea stand', 'Go on']);
});
