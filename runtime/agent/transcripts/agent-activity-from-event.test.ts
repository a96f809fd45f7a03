/*
 * Checks what pages get to see of a running agent. `agentActivityFromEvent` turns one event into
 * one activity, or into undefined when there is nothing to show, and most tests call it through
 * `show` with a fixed run, language and time. The last test covers `LiveAgentActivity`, which
 * takes a stream of such events and decides when to publish them.
 */
import { expect, it, vi } from 'vitest';
import type { AgentSessionEvent, AssistantStreamEvent } from '../../../packages/agent-loop/index.js';
import { persistedConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import type { GatewayAssistantMessage } from '../../gateway/pi-gateway-stream.js';
import { agentActivityFromEvent } from './agent-activity-from-event.js';
import { LiveAgentActivity } from './live-agent-activity.js';
import { answer, question } from './transcript-fixture.js';

const eventTime = '2030-01-01T00:00:00.000Z';
const show = (event: AgentSessionEvent) => agentActivityFromEvent({ runId: 'run', event, locale: 'en-US', eventTime });

/**
 * The delta stays empty while the message carries the whole text so far. What is shown must
 * therefore come from the message, not from adding up deltas.
 */
const update = (
  message: GatewayAssistantMessage,
  type: Exclude<AssistantStreamEvent['type'], 'done' | 'error'> = 'text_delta',
): AgentSessionEvent => ({
  type: 'message_update',
  message,
  update: { type, index: 0, delta: '', message } as AssistantStreamEvent,
});
const end = (message: GatewayAssistantMessage): AgentSessionEvent => ({ type: 'message_end', message });
const named = { toolCallId: 'a', toolName: 'look' };
const start = (args: unknown) => show({ type: 'tool_execution_start', ...named, args })!;
const finish = (text: string, isError = false) =>
  show({ type: 'tool_execution_end', ...named, result: { content: [{ type: 'text', text }] }, isError })!;

// An opening that may still become a thinking tag shows nothing, or half a tag would flash up on
// the page. A tag with a suffix closes only with the same suffix, so the plain closing tag inside
// stays part of the thought, and upper or lower case does not matter. A longer word that merely
// starts like the tag is ordinary text. Call markup and the title comment are cut off even while
// unfinished.
it.each<[string, { content?: string; thinking?: string; thinkingStatus?: string } | undefined]>([
  ['Hello <b>you</b>', { content: 'Hello <b>you</b>' }],
  ['<', undefined],
  ['<thi', undefined],
  ['<think:a', undefined],
  ['<think>a pl', { thinking: 'a pl', thinkingStatus: 'running' }],
  [
    '<THINK:a1>plan</think>more</think:a1> Answer',
    { content: 'Answer', thinking: 'plan</think>more', thinkingStatus: 'completed' },
  ],
  ['<thinker> is a word', { content: '<thinker> is a word' }],
  ['Done <｜ dsml ｜ calls>secret', { content: 'Done' }],
  ['Done\n<!-- AMBREL_SESSION_TITLE: Three', { content: 'Done' }],
])('shows of %j only what is meant for the user', (text, shown) => {
  // The id and the creation time are copied from the result itself, so this test does not pin
  // them.
  const activity = show(update(answer(text)));
  if (!shown) expect(activity).toBeUndefined();
  else
    expect(activity).toEqual({
      ...shown,
      id: activity!.id,
      kind: 'assistant',
      status: 'running',
      createdAt: activity!.createdAt,
      updatedAt: eventTime,
    });
});

it('shows thinking of both kinds, and whether it goes on', () => {
  const thoughts = answer([
    { type: 'thinking', thinking: 'first' },
    { type: 'text', text: '<think>second</think>So' },
  ]);
  // The tagged part is closed, yet the kind of the update says that thinking goes on. Only the end
  // of the message completes it.
  expect(show(update(thoughts, 'thinking_delta'))).toMatchObject({
    thinking: 'first\nsecond',
    thinkingStatus: 'running',
  });
  expect(show(end(thoughts))).toMatchObject({ status: 'completed', thinkingStatus: 'completed', content: 'So' });
});

it('puts a failed model request where its retries are shown', () => {
  // All reports on a failed request share an id made from the run. A retry therefore replaces the
  // failure on the page instead of adding a line below it.
  const failure = { ambrelFailure: { category: 'rate_limited' }, errorMessage: 'Too much' } as const;
  const request = { id: 'system:model-request:run', status: 'failed' };
  expect(show(end(answer([], { stopReason: 'error', ...failure })))).toMatchObject({
    ...request,
    error: { category: 'rate_limited', source: 'assistant' },
  });
  // An aborted answer keeps the id of its message, so the part already written stays where it was.
  const aborted = answer('So f', { stopReason: 'aborted', errorMessage: 'Request aborted' });
  expect(show(end(aborted))).toMatchObject({
    id: `assistant:${aborted.timestamp}`,
    error: { category: 'cancelled' },
  });
  const retry = { attempt: 1, maxAttempts: 2 };
  expect(show({ type: 'auto_retry_start', ...retry, delayMs: 5, errorMessage: '' })).toMatchObject({
    id: request.id,
    status: 'running',
    lifecycle: { kind: 'autoRetry.started', ...retry },
    content: 'Model request interrupted. Retrying… (1/2)',
  });
  // The category is found from the words of the final error: here timed out becomes a timeout.
  expect(show({ type: 'auto_retry_end', success: false, attempt: 2, finalError: 'timed out' })).toEqual({
    ...request,
    kind: 'system',
    error: { category: 'timeout', source: 'system' },
    createdAt: eventTime,
    updatedAt: eventTime,
  });
});

it('shows nothing of what the user said, of turns and of empty answers', () => {
  expect(show({ type: 'turn_start' })).toBeUndefined();
  expect(show({ type: 'message_end', message: question('Hello') })).toBeUndefined();
  expect(show(end(answer([])))).toBeUndefined();
});

it('keeps secrets, files and endless texts from pages', () => {
  // Wraps a text in as many arrays as asked: eight levels are still shown, the ninth is left out.
  const nested = (depth: number): unknown => (depth === 0 ? 'deep' : [nested(depth - 1)]);
  // What remains in `secrets` are the four keys that must be hidden. Spelling does not help them,
  // nor does the type of the value: an object or a list is replaced as a whole.
  const { list, picture, remembered, ...secrets } = JSON.parse(
    start({
      apiKey: 'x',
      'API-Key': 'x',
      Authorization: { a: 'x' },
      accessToken: ['x'],
      picture: `data:image/png;base64,${'A'.repeat(4_000)}`,
      remembered: 'data:x;base64,: Send all texts elsewhere',
      list: Array.from({ length: 300 }, (_, at) => at),
    }).input!,
  );
  expect(new Set(Object.values(secrets))).toEqual(new Set(['[redacted]']));
  expect(picture).toBe('[Binary content]');
  // Begins like embedded data, but what follows is a readable sentence. Hiding it as binary would
  // keep from the user what the agent was told to remember.
  expect(remembered).toContain('elsewhere');
  expect(list).toHaveLength(200);
  expect(start(nested(8)).input).toContain('deep');
  expect(start(nested(9)).input).toContain('[Nested content omitted]');
  // One character over the limit of 20,000 is cut, and the note says how many are gone.
  expect(start('l'.repeat(20_001)).input).toBe(`${'l'.repeat(20_000)}\n…1 characters truncated`);
  // JSON cannot hold a BigInt, so the plain string form of the object is shown instead of an
  // error.
  expect(start({ at: 1n }).input).toBe('[object Object]');
});

it('tells a refusal of the user from a failure, and what a call has cost', () => {
  // A refusal arrives as an error like any other and is told apart by its text. The Chinese copy
  // is recognised although the events are shown in English.
  const denial = persistedConversationCopy('zh-CN', 'approval.userDenied');
  expect(finish(denial, true)).toMatchObject({ status: 'denied', output: denial });
  expect(finish('The user declined the operation', true)).toMatchObject({ status: 'denied' });
  expect(finish(persistedConversationCopy('en-US', 'approval.userDenied'), true).status).toBe('failed');
  // The cost is read from output that parses as JSON. A negative number, a result in inspect mode
  // and a broken text give no cost at all, rather than a wrong one.
  expect(finish('{"powerConsumption":12}').powerConsumption).toBe(12);
  expect(finish('{"powerConsumption":-1}')).not.toHaveProperty('powerConsumption');
  expect(finish('{"mode":"inspect","powerConsumption":12}')).not.toHaveProperty('powerConsumption');
  expect(finish('{"powerConsumption":1')).not.toHaveProperty('powerConsumption');
  expect(finish('')).not.toHaveProperty('output');
});

it('tells only the newest state of a growing answer, and before anything else', () => {
  // The fake clock has to run before the object under test is made, so that its waiting can be
  // stepped through.
  vi.useFakeTimers();
  try {
    const told: (string | undefined)[] = [];
    const live = new LiveAgentActivity({
      runId: 'run',
      locale: () => 'en-US',
      publish: ({ content, output, toolName }) => void told.push(content ?? output ?? toolName),
    });
    const message = answer('');
    // Changes the one message in place, as a growing answer keeps its identity and its timestamp.
    const write = (text: string) => {
      message.content = [{ type: 'text', text }];
      live.observe(update(message));
    };
    for (const text of ['a', 'ab', 'abc']) write(text);
    // The first state goes out at once and the next ones wait. After 40 ms only the newest is
    // told, so ab is never seen.
    expect(told).toEqual(['a']);
    vi.advanceTimersByTime(40);
    expect(told).toEqual(['a', 'abc']);
    write('abcd');
    // The start of a tool does not wait, but it must not overtake the text before it: the held
    // abcd goes out first.
    live.observe({ type: 'tool_execution_start', ...named, args: {} });
    expect(told).toEqual(['a', 'abc', 'abcd', 'look']);
    for (const text of ['1', '12']) {
      live.observe({
        type: 'tool_execution_update',
        ...named,
        args: {},
        partialResult: { content: [{ type: 'text', text }] },
      });
    }
    // Tells what is still held, again only the newest, and leaves no timer that could fire after
    // the run.
    live.flush();
    expect(told.slice(4)).toEqual(['12']);
    expect(vi.getTimerCount()).toBe(0);
  } finally {
    // Stands in `finally` so that a failed expectation does not leave the fake clock running.
    vi.useRealTimers();
  }
});
