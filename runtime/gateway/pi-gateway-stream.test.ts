/*
 * Runs the gateway stream against a local gateway with scripted answers, and checks the events,
 * the final message, the requests that arrived and the transitions reported on the way.
 * `openCalls` puts the stream, its policy and the recorders together, and its `ask` makes one call
 * and reads it to the end. Scripted answers are used up in order, so each test writes its script
 * before it asks, and the number of requests tells how many attempts were made.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import {
  AssistantMessageStream,
  type AssistantStreamEvent,
  type Model,
  type StreamOptions,
  type WireProtocol,
} from '../../packages/agent-loop/index.js';
import type { ScriptedAnswer } from '../../packages/local-services/index.js';
import type { AmbrelLLMBilling } from './ambrel-llm-billing.js';
import { GatewayCallPolicy } from './gateway-call-policy.js';
import { openTestGateway } from './gateway-fixture.js';
import {
  createPiGatewayStreamSimple,
  type GatewayAssistantMessage,
  type GatewayStreamOptions,
  type GatewayStreamTransition,
} from './pi-gateway-stream.js';
import { createTovinModelDefinition } from './tovin-models.js';

const words: ScriptedAnswer = { service: 'chat', chat: { parts: [{ text: 'Hello 世界, again' }] } };
const context = { systemPrompt: '', messages: [{ role: 'user' as const, content: 'Hi', timestamp: 0 }], tools: [] };

// Besides keeping the output quiet, the spy records the warnings that the test of failing
// observers reads.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

/** A gateway, and calls of it that never really wait. */
async function openCalls(options: Partial<GatewayStreamOptions> = {}) {
  const gateway = await openTestGateway();
  const transitions: GatewayStreamTransition[] = [];
  const billings: AmbrelLLMBilling[] = [];
  // With `random` fixed at 0.5 the waits are exact numbers, and `sleep` returns at once. The given
  // options come last, so a test can replace the policy, the credentials or the recorders.
  const stream = createPiGatewayStreamSimple({
    authTokenClient: gateway.authTokenClient,
    policy: new GatewayCallPolicy({ random: () => 0.5, sleep: async () => {} }),
    onTransition: (transition) => transitions.push(transition),
    onBilling: (billing) => billings.push(billing),
    ...options,
  });
  const ask = async (
    api: string = 'openai-completions',
    callOptions: StreamOptions = {},
    onEvent = (_: AssistantStreamEvent) => {},
  ) => {
    const baseUrl = `${gateway.services.addresses.openApiBaseUrl}/v1/llm`;
    // The spread comes first so that the protocol, provider and address of the test override those
    // of the definition. `api` is a plain string, which lets a case name a protocol that is not
    // supported.
    const model: Model = { ...createTovinModelDefinition('hy3'), api, provider: 'ambrel', baseUrl };
    const events: AssistantStreamEvent[] = [];
    for await (const event of stream(model, context, callOptions)) {
      events.push(event);
      // Runs before the next event is taken, so a test can abort at an exact point of the answer.
      onEvent(event);
    }
    const last = events.at(-1);
    return { events, last, message: last?.message as GatewayAssistantMessage };
  };
  // Covers all chat requests since the gateway was opened, so the counts add up over several calls
  // in one test.
  const requests = () => gateway.services.requests('chat');
  return { ...gateway, ask, requests, transitions, billings };
}

describe.each<WireProtocol>(['openai-completions', 'anthropic-messages'])('an answer in %s', (protocol) => {
  it('comes for the signed-in user, with its price', async () => {
    const { services, tokens, ask, requests, billings, transitions } = await openCalls();
    await services.script({
      ...words,
      chat: { parts: [{ text: 'Hello 世界' }], billing: { charged_power_points: 4 } },
    });
    const { last, message } = await ask(protocol, { headers: { 'X-Own': 'kept' } });
    expect(last?.type).toBe('done');
    expect(message.content).toEqual([{ type: 'text', text: 'Hello 世界' }]);
    // A charge of 4 that leaves 996 means that the account held 1_000 before the call.
    expect(message.ambrelBilling).toMatchObject({ charged_power_points: 4, balance_after: 996 });
    expect(billings).toEqual([message.ambrelBilling]);
    expect(transitions).toEqual([]);
    // The default stands in when no request arrived: the expectations then fail on empty headers
    // instead of the destructuring throwing.
    const [{ headers } = { headers: {} }] = await requests();
    expect(headers).toMatchObject({
      authorization: `Bearer ${tokens[0]}`,
      'x-ambrel-billing-version': '1',
      'x-own': 'kept',
    });
    // Clients of the Anthropic protocol commonly send their key in this header. Here the token
    // goes out as a bearer token alone, whichever protocol is used.
    expect(headers).not.toHaveProperty('x-api-key');
  });

  it('is asked for again with a new credential, once', async () => {
    const { services, tokens, ask, requests, transitions } = await openCalls();
    // The 401 and `words` serve the first call, the two 403 the second. There the first 403 earns
    // a new credential and the next one ends the call, so two requests for each call make four in
    // the end.
    await services.script({ service: 'chat', status: 401 }, words, { service: 'chat', status: 403, times: 2 });
    expect((await ask(protocol)).last?.type).toBe('done');
    expect((await requests()).map(({ headers }) => headers.authorization)).toEqual(
      tokens.slice(0, 2).map((token) => `Bearer ${token}`),
    );
    expect(transitions.splice(0).map(({ kind }) => kind)).toEqual(['credential_refresh', 'recovered']);

    const { last, message } = await ask(protocol);
    expect(last).toMatchObject({ type: 'error', reason: 'error' });
    expect(message).toMatchObject({ stopReason: 'error', ambrelFailure: { category: 'auth_required' } });
    expect(message.errorMessage).toMatch(/^Ambrel Gateway \[auth_required\]: 403/);
    expect(await requests()).toHaveLength(4);
  });

  it('is never asked for again once a word of it was shown', async () => {
    const { services, ask, requests, transitions } = await openCalls();
    // The connection is cut after two of the three words. Another attempt would repeat words that
    // the reader already has, so the call ends with what came and names the failure.
    await services.script({ ...words, chat: { parts: [{ text: 'one two three' }], cutAfterEvents: 2 } });
    const { events, message } = await ask(protocol);
    expect(events.flatMap((event) => (event.type === 'text_delta' ? event.delta : []))).toEqual(['one', ' two']);
    expect(message).toMatchObject({
      content: [{ type: 'text', text: 'one two' }],
      ambrelFailure: { category: 'network_unavailable' },
    });
    expect(transitions).toMatchObject([{ kind: 'stopped', streamEventExposed: true }]);
    expect(await requests()).toHaveLength(1);
  });
});

describe('a passing failure', () => {
  // The last column is the wait before the second attempt. The first backoff is 750 ms with
  // `random` at 0.5, whereas a `retry-after` of 2 seconds gives 2_000.
  it.each<[string, ScriptedAnswer, number]>([
    ['a refusal', { service: 'chat', status: 503 }, 750],
    ['a request to wait', { service: 'chat', status: 429, headers: { 'retry-after': '2' } }, 2_000],
    ['a broken connection', { service: 'chat', fault: 'disconnect' }, 750],
    ['an answer that breaks off before its first word', { ...words, chat: { parts: [], cutAfterEvents: 0 } }, 750],
  ])('such as %s is overcome unseen', async (_, failure, delayMs) => {
    const { services, ask, transitions } = await openCalls();
    await services.script(failure, words);
    const { events, last } = await ask();
    expect(last?.type).toBe('done');
    // Two attempts were made, but the reader may see only one start; a second would look like
    // another message.
    expect(events.filter(({ type }) => type === 'start')).toHaveLength(1);
    expect(transitions).toMatchObject([{ kind: 'retry', attempt: 1, delayMs }, { kind: 'recovered' }]);
  });

  it('stops the call when it does not pass', async () => {
    const { services, ask, requests, transitions } = await openCalls();
    // More refusals than are needed, so it is the policy that ends the call: one attempt and two
    // retries make three requests.
    await services.script({ service: 'chat', status: 429, times: 9 });
    expect((await ask()).message.ambrelFailure).toEqual({ category: 'rate_limited' });
    expect(transitions.map(({ kind }) => kind)).toEqual(['retry', 'retry', 'stopped']);
    expect(await requests()).toHaveLength(3);
  });

  it('is not waited out after an abort', async () => {
    const stop = new AbortController();
    // The abort comes as soon as the retry is announced. The policy is a real one here, without
    // the instant `sleep`, so the call has to leave its wait early and send no second request.
    const onTransition = () => stop.abort();
    const { services, ask, requests } = await openCalls({ onTransition, policy: new GatewayCallPolicy() });
    await services.script({ service: 'chat', status: 503 });
    const { last, message } = await ask('openai-completions', { signal: stop.signal });
    expect(last).toMatchObject({ type: 'error', reason: 'aborted' });
    expect(message).toMatchObject({ stopReason: 'aborted', errorMessage: 'Request aborted' });
    // An abort is the caller's own wish, so it gets no failure category.
    expect(message.ambrelFailure).toBeUndefined();
    expect(await requests()).toHaveLength(1);
  });
});

it('ends an aborted answer as the agent loop does', async () => {
  const stop = new AbortController();
  const { services, ask, transitions } = await openCalls();
  // The gateway sends 'one' and then falls silent without closing, so only the abort can end this
  // call.
  await services.script({ service: 'chat', chat: { parts: [{ text: 'one two' }], hangAfterEvents: 1 } });
  const { last, message } = await ask('openai-completions', { signal: stop.signal }, (event) => {
    if (event.type === 'text_delta') stop.abort();
  });
  expect(last).toMatchObject({ type: 'error', reason: 'aborted' });
  expect(message.content).toEqual([{ type: 'text', text: 'one' }]);
  // An abort is neither a recovery nor a stop by the policy, so no transition is reported.
  expect(transitions).toEqual([]);
});

it('goes its way whatever its observers do', async () => {
  const fail = () => {
    throw new Error('Observer');
  };
  const { services, ask } = await openCalls({ onTransition: fail, onBilling: fail });
  // The 503 brings about transitions and the answer after it a price, so both observers get their
  // chance to throw. Their errors end up as warnings, and the call still finishes.
  await services.script({ service: 'chat', status: 503 }, words);
  expect((await ask()).last?.type).toBe('done');
  const logged = vi.mocked(console.warn).mock.calls.map(([text]) => text);
  expect(logged).toContain('[Agent Runtime] Failed to publish LLM billing balance');
  expect(logged).toContain('[Agent Runtime] Failed to record Gateway recovery transition');
});

/**
 * A stream that closes without a done or error event, which the reader could not tell from an
 * unfinished answer.
 */
const endAtOnce = () => {
  const stream = new AssistantMessageStream();
  stream.end();
  return stream;
};
/**
 * The second method rejects with a text of its own, so the expected message also shows that the
 * first rejection is what ended the call.
 */
const signedOut = {
  getLLMGatewayCredential: () => Promise.reject(new Error('401: sign in first')),
  getCredentialAfterRejection: () => Promise.reject(new Error('Never asked')),
};

it.each<[string, Partial<GatewayStreamOptions>, string]>([
  ['responses', {}, 'Ambrel Gateway [unknown]: Ambrel LLM Gateway does not support protocol responses'],
  [
    'openai-completions',
    { delegate: endAtOnce },
    'Ambrel Gateway [unknown]: Upstream LLM Gateway Stream ended without a terminal done/error event',
  ],
  ['openai-completions', { authTokenClient: signedOut }, 'Ambrel Gateway [auth_required]: 401: sign in first'],
])('ends a call that no retry can save with its reason', async (api, options, errorMessage) => {
  const { ask, transitions } = await openCalls(options);
  const { events, message } = await ask(api);
  // The error event is the only one: no start precedes it, because no attempt got as far as an
  // answer.
  expect(events).toHaveLength(1);
  expect(message).toMatchObject({ content: [], stopReason: 'error', errorMessage, provider: 'ambrel', model: 'hy3' });
  expect(transitions).toMatchObject([{ kind: 'stopped', streamEventExposed: false }]);
});
