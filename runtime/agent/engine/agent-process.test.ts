import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { ScriptedAnswer } from '../../../packages/local-services/index.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import { detectHostRuntimes } from '../../infrastructure/process/host-runtimes.js';
import { lastRun, openAgentProcess } from './agent-process-fixture.js';

const cards = ({ activeVevavi }: AppSnapshot) => activeVevavi!.nodes.map(({ data }) => data.title);
/**
 * Undefined while the conversation has no run, which `once` takes as a reason to look again.
 */
const status = (state: AppSnapshot) => lastRun(state)?.status;
/**
 * Gives the run itself, or false in any other status, so that `once` polls on until the question
 * is there and then hands over the run to answer.
 */
const asked = (state: AppSnapshot) => status(state) === 'waiting_approval' && lastRun(state);
const waiting = (state: AppSnapshot) => status(state) === 'queued' && lastRun(state);

/**
 * The body as one line of JSON: line breaks in texts are escaped, so a pattern with `.*` can reach
 * across them.
 */
const lastRequest = async ({ services }: Awaited<ReturnType<typeof openAgentProcess>>) =>
  JSON.stringify((await services.requests('chat')).at(-1)!.body);

/**
 * The step has no fields, so `submit` answers it with an empty set of values.
 */
const form = { name: 'request_user_interaction', arguments: { title: 'Plan', steps: [{ id: 'a', title: 'A' }] } };

it('asks the user, works on the canvas, and names the conversation', async () => {
  const agent = await openAgentProcess();
  // Not awaited yet: the command ends with the run, and the run waits for the answer given below.
  const done = agent.say('Make a board of ideas for a summer party');
  await agent.submit(await agent.once(asked));
  await done;
  const state = await agent.snapshot();
  expect(cards(state)).toHaveLength(6);
  expect(state.activeSession).toMatchObject({ title: 'A summer party', status: 'completed' });
  expect(state.activeSession!.messages.at(-1)!.content).toContain('The board is ready');
});

it('hears what the user says in the middle of its work, before it asks anything more', async () => {
  const agent = await openAgentProcess();
  // Both calls come in one model answer, but a run asks one question at a time. The second is
  // still queued while the first is on the user's screen.
  await agent.services.script({ service: 'chat', chat: { parts: [{ toolCall: form }, { toolCall: form }] } });
  const done = agent.say('Hello');
  const run = await agent.once(asked);
  // Has to come before the answer. The first answer frees the turn for the second call, which is
  // refused only if the text is already there unheard.
  await agent.tell(run, 'Add a card: milk');
  await agent.submit(run);
  await done;
  expect(cards(await agent.snapshot())).toEqual(['milk']);
  expect(await lastRequest(agent)).toContain('Not started: the user has written something new');
});

it('takes what the user says just after its last word as the next task', async () => {
  const agent = await openAgentProcess();
  await agent.say('Hello');
  const run = lastRun(await agent.snapshot())!;
  // The run named here has already completed, so the text cannot join it and becomes a run with a
  // title of its own.
  await agent.tell(run, 'Add a card: milk');
  const state = await agent.snapshot();
  expect(cards(state)).toEqual(['milk']);
  expect(lastRun(state)).toMatchObject({ title: 'Add a card: milk', status: 'completed' });
});

it('learns of a task that nobody could begin, when the user speaks again', async () => {
  const agent = await openAgentProcess();
  agent.signOut();
  await expect(agent.say('Add a card: milk')).rejects.toThrow();
  agent.signIn();
  for (const words of ['Go on', 'Thank you']) await agent.say(words);
  // The failed task is told once, ahead of the next message, and is not repeated before the one
  // after that.
  expect((await lastRequest(agent)).match(/"text":"(?:\[AMBREL_FAILED_REQUEST|Go on|Thank you)/g)).toEqual([
    '"text":"[AMBREL_FAILED_REQUEST',
    '"text":"Go on',
    '"text":"Thank you',
  ]);
  expect(cards(await agent.snapshot())).toEqual(['milk']);
});

it('tries a failed message again, with its cards as they are by now', async () => {
  const agent = await openAgentProcess();
  const { sessionId } = agent;
  await agent.say('Add a card: milk');
  await agent.say('Add a card: bread');
  const [milk, bread] = (await agent.snapshot()).activeVevavi!.nodes.map(({ id }) => id) as [string, string];
  await agent.services.script({ service: 'chat', status: 400, body: { error: { message: 'Bad request' } } });
  // The marker counts from one in the selection: milk is 1 and bread is 2. Once milk is removed,
  // bread has to keep `[^2]`, or the prompt would point at nothing.
  const ask = { prompt: 'Translate [^2]', selectedNodeIds: [milk, bread] };
  await expect(agent.send({ type: 'agent.run', sessionId, ...ask })).rejects.toThrow();
  await agent.send({ type: 'vevavi.node.remove', sessionId, nodeIds: [milk] });
  const { id: runId } = lastRun(await agent.snapshot())!;
  await agent.send({ type: 'agent.retry', sessionId, runId });
  const { messages, runs } = (await agent.snapshot()).activeSession!;
  expect(runs[0]).toMatchObject({ title: 'Translate [^2]', status: 'completed' });
  expect(messages.findLast(({ role }) => role === 'user')).toMatchObject({
    content: 'Translate [^2]',
    references: [{ nodeId: bread, marker: '[^2]' }],
  });
  // The newest run is now the completed second try, and only a failed one can be tried again.
  await expect(agent.send({ type: 'agent.retry', sessionId, runId: runs[0]!.id })).rejects.toThrow('failed Agent Run');
});

it('stops at any moment, and then listens again', async () => {
  const agent = await openAgentProcess();
  const { script, requests } = agent.services;
  // A moment without an answer is the one before any request to the model: there the sign-in is
  // held back instead.
  const answers: [moment: string, answer: ScriptedAnswer | undefined][] = [
    ['it signs in', undefined],
    ['the model is silent', { service: 'chat', fault: 'hang' }],
    ['the model speaks', { service: 'chat', chat: { parts: [{ text: 'Well, now' }], hangAfterEvents: 1 } }],
    ['the user is asked', { service: 'chat', chat: { parts: [{ toolCall: form }] } }],
  ];
  for (const [moment, answer] of answers) {
    // Counted before the prompt, so that the wait below ends with this round's request and not
    // with one of an earlier round.
    const known = (await requests('chat')).length;
    const shown = agent.shown('Well,');
    if (answer) await script(answer);
    else agent.holdSignIn();
    const done = agent.say(`Stop while ${moment}`);
    // Until the new run exists, the newest one is still that of the round before. The end of the
    // title tells them apart.
    const run = await agent.once((state) => lastRun(state)?.title.endsWith(moment) && lastRun(state));
    if (answer) await agent.once(async () => (await requests('chat')).length > known);
    // Pages see the answer grow.
    if (moment === 'the model speaks') await shown;
    if (moment === 'the user is asked') await agent.tell((await agent.once(asked)) || run, 'And a film');
    const startedAt = performance.now();
    const { unheardTexts } = await agent.stop(run);
    // The command itself would give up then.
    expect(performance.now() - startedAt).toBeLessThan(2_500);
    await done;
    // Text that the agent has not heard goes back to whoever stops the run. Only the last round
    // has sent any.
    expect(unheardTexts).toEqual(moment === 'the user is asked' ? ['And a film'] : undefined);
    expect(status(await agent.snapshot())).toBe('cancelled');
    // Without effect in the later rounds, where the sign-in was not held again.
    agent.letSignIn();
    await agent.say('Thank you');
    expect(status(await agent.snapshot())).toBe('completed');
  }
  const steps = (await agent.snapshot()).activeSession!.agentActivity.filter(({ kind }) => kind === 'tool');
  expect(steps).toMatchObject([{ status: 'failed', error: { category: 'cancelled' } }]);
  // What the user had asked for and then stopped is not done with the next task.
  expect(await lastRequest(agent)).toContain('The user stopped this before it ran.');
  expect(await lastRequest(agent)).not.toContain('And a film');
});

it.skipIf(!detectHostRuntimes().sandbox().available)('shows what a command prints before it is stopped', async () => {
  const agent = await openAgentProcess();
  // The sleep keeps the command running after its first line, so the stop meets it half done.
  const bash = { name: 'bash', arguments: { command: 'echo 3 of 9 files; sleep 100' } };
  await agent.services.script({ service: 'chat', chat: { parts: [{ toolCall: bash }] } });
  const shown = agent.shown('3 of 9 files');
  const done = agent.say('Copy them');
  await shown;
  await agent.stop((await agent.once(lastRun))!);
  await done;
  const [step] = (await agent.snapshot()).activeSession!.agentActivity.filter(({ kind }) => kind === 'tool');
  expect(step).toMatchObject({ error: { category: 'cancelled' }, output: '3 of 9 files\n' });
  await agent.say('Thank you');
  expect(await lastRequest(agent)).toMatch(/The user stopped this while it ran.*3 of 9 files/);
});

it('has the page before it that it has opened for the last message', async () => {
  // The user's proxy, which answers in place of the web.
  const web = createServer((_request, response) => response.end('Green tea')).listen(0, '127.0.0.1');
  onTestFinished(() => void web.close());
  await vi.waitFor(() => expect(web.listening).toBe(true));
  // Set before the runtime starts, because a process gets its environment at its start. Loopback
  // addresses are exempt below.
  vi.stubEnv('HTTP_PROXY', `http://127.0.0.1:${(web.address() as AddressInfo).port}`);
  vi.stubEnv('NO_PROXY', '127.0.0.1,localhost');
  onTestFinished(() => void vi.unstubAllEnvs());
  const agent = await openAgentProcess();
  for (const call of [{ action: 'open', url: 'http://8.8.8.8/' }, { action: 'inspect' }]) {
    const toolCall = { name: 'browser', arguments: call };
    await agent.services.script({ service: 'chat', chat: { parts: [{ toolCall }] } });
    await agent.say('What does it say there?');
  }
  // One request holds both: the page as opened in the first task, and the same page as inspected
  // in the second without opening it again.
  expect((await lastRequest(agent)).match(/Green tea/g)).toHaveLength(2);
});

it('goes on after a crash without doing anything twice', async () => {
  const agent = await openAgentProcess();
  // The model has not heard of the task yet.
  agent.holdSignIn();
  void agent.say('Add four cards: milk, eggs, bread, tea');
  await agent.once(lastRun);
  await agent.restart();
  agent.letSignIn();
  // It places one card, and then the application is closed.
  await agent.services.script({ service: 'chat' }, { service: 'chat', fault: 'hang' });
  void agent.resume(await agent.once(waiting));
  await agent.once((state) => cards(state).length === 1);
  await agent.restart('closed');
  await agent.services.reset();
  await agent.resume(await agent.once(waiting));
  // Milk was placed before the second restart and is there once, with the other three after it.
  expect(cards(await agent.snapshot())).toEqual(['milk', 'eggs', 'bread', 'tea']);
});

it('takes an answer also when it has been closed since the question', async () => {
  const agent = await openAgentProcess();
  void agent.say('Make a board of ideas for a summer party');
  await agent.once(asked);
  await agent.restart();
  const run = await agent.once(asked);
  // Listens to the process that runs now, so it has to come after the restart, and before the
  // answer that sets the tool going.
  const shownEnd = agent.shownEnd(run);
  await agent.submit(run);
  await shownEnd;
  const state = await agent.snapshot();
  expect(lastRun(state)).toMatchObject({ status: 'completed' });
  expect(cards(state)).toHaveLength(6);
});
