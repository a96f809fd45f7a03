import { expect, it } from 'vitest';
import type { ScriptedAnswer } from '../../../packages/local-services/index.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import { lastRun, openAgentProcess } from './agent-process-fixture.js';

const cards = ({ activeVevavi }: AppSnapshot) => activeVevavi!.nodes.map(({ data }) => data.title);
const status = (state: AppSnapshot) => lastRun(state)?.status;
const asked = (state: AppSnapshot) => status(state) === 'waiting_approval' && lastRun(state);

it('asks, works on the canvas, and answers while pages look on', async () => {
  const agent = await openAgentProcess();
  const done = agent.say('Make a board of ideas for a summer party');
  await agent.submit(await agent.once(asked));
  await done;
  const state = await agent.snapshot();
  expect(cards(state)).toHaveLength(6);
  expect(state.activeVevavi!.edges).toHaveLength(5);
  expect(state.activeSession).toMatchObject({ title: 'A summer party', status: 'completed' });
  expect(state.activeSession!.messages.at(-1)!.content).toContain('The board is ready');

  const shown = new Set<string | undefined>();
  agent.listen((event) => {
    if (event.type === 'agent.activity') shown.add(event.activity.content);
  });
  await agent.services.script({ service: 'chat', chat: { parts: [{ text: 'One moment please' }], eventDelayMs: 50 } });
  await agent.say('Thank you');
  expect([...shown]).toEqual(['One', 'One moment', 'One moment please']);
});

it('hears what the user says in the middle of its work', async () => {
  const agent = await openAgentProcess();
  await agent.services.script({ service: 'chat', chat: { parts: [{ text: 'One moment please' }], eventDelayMs: 100 } });
  const done = agent.say('Hello');
  await agent.tell(await agent.once(lastRun), 'Add a card: milk');
  await done;
  expect(cards(await agent.snapshot())).toEqual(['milk']);
});

it('stops at any moment, and then listens again', async () => {
  const agent = await openAgentProcess();
  const { script, requests } = agent.services;
  const form = { name: 'request_user_interaction', arguments: { title: 'Plan', steps: [{ id: 'a', title: 'A' }] } };
  const answers: [moment: string, answer: ScriptedAnswer | undefined][] = [
    ['it signs in', undefined],
    ['the model is silent', { service: 'chat', fault: 'hang' }],
    ['the model speaks', { service: 'chat', chat: { parts: [{ text: 'Well, now' }], hangAfterEvents: 1 } }],
    ['the user is asked', { service: 'chat', chat: { parts: [{ toolCall: form }] } }],
  ];
  for (const [moment, answer] of answers) {
    const known = (await requests('chat')).length;
    if (answer) await script(answer);
    else agent.holdSignIn();
    const done = agent.say(`Stop while ${moment}`);
    const run = await agent.once((state) => lastRun(state)?.title.endsWith(moment) && lastRun(state));
    if (answer) await agent.once(async () => (await requests('chat')).length > known);
    if (moment === 'the user is asked') await agent.once(asked);
    const startedAt = performance.now();
    await agent.stop(run);
    expect(performance.now() - startedAt).toBeLessThan(1_500);
    await done;
    expect(status(await agent.snapshot())).toBe('cancelled');
    agent.letSignIn();
    await agent.say('Thank you');
    expect(status(await agent.snapshot())).toBe('completed');
  }
});

it('goes on after the application has ended, without doing anything twice', async () => {
  const agent = await openAgentProcess();
  // Before the model has heard of the task.
  agent.holdSignIn();
  void agent.say('Add four cards: milk, eggs, bread, tea');
  await agent.once(lastRun);
  agent.letSignIn();
  for (const [count, how] of [[1], [3, 'closed']] as const) {
    await agent.restart(how);
    const run = await agent.once(lastRun);
    expect(run).toMatchObject({ status: 'queued' });
    void agent.resume(run);
    await agent.once((state) => cards(state).length >= count);
  }
  await agent.restart();
  await agent.resume(await agent.once(lastRun));
  expect(cards(await agent.snapshot())).toEqual(['milk', 'eggs', 'bread', 'tea']);

  void agent.say('Make a board of ideas for a summer party');
  await agent.once(asked);
  await agent.restart();
  await agent.submit(await agent.once(asked));
  const state = await agent.snapshot();
  expect(status(state)).toBe('completed');
  expect(cards(state)).toHaveLength(4 + 6);
});
