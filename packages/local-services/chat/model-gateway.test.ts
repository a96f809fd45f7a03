/*
 * Checks the chat gateway from outside, over HTTP, and runs the same cases for each protocol, so
 * that a script means the same whichever one the client speaks. Tests put scripted answers in
 * place with `services.script`, and chat requests use them up in order, after which the ordinary
 * answer returns. `ask` reads a response to its end or to its break, and the expectations look at
 * the text gathered until then.
 */
import { describe, expect, it } from 'vitest';
import type { ChatScript } from '../index.js';
import { openServices, type SignedInServices } from '../testing/open-services.js';

const paths = {
  'openai-completions': '/v1/llm/chat/completions',
  'anthropic-messages': '/v1/llm/v1/messages',
};
/**
 * `Object.keys` gives plain strings, so the cast restores the names. A protocol added to `paths`
 * is tested without further changes.
 */
const protocols = Object.keys(paths) as Protocol[];

type Protocol = keyof typeof paths;

/**
 * The billing header is what makes the gateway put a bill into the answer; without it, the
 * expectations about billing would find none.
 */
const request = (
  { services, authorization }: SignedInServices,
  protocol: Protocol,
  { stream = true, signal }: { stream?: boolean; signal?: AbortSignal } = {},
) =>
  fetch(services.addresses.openApiBaseUrl + paths[protocol], {
    method: 'POST',
    headers: { authorization, 'content-type': 'application/json', 'x-ambrel-billing-version': '1' },
    body: JSON.stringify({ model: 'kimi-k3', stream, messages: [{ role: 'user', content: 'Hello' }] }),
    signal,
  });

async function ask(open: SignedInServices, protocol: Protocol, stream = true) {
  const response = await request(open, protocol, { stream });
  const pieces: string[] = [];
  let failed = false;
  const decoder = new TextDecoder();
  try {
    // The script holds characters of several bytes, which a chunk border may split, so one decoder
    // serves the whole stream.
    for await (const chunk of response.body ?? []) pieces.push(decoder.decode(chunk, { stream: true }));
  } catch {
    // A break while the body is read is a result to check, so the pieces received before it are
    // kept. A connection lost before the headers is not caught here and rejects `ask` itself.
    failed = true;
  }
  return { response, text: pieces.join(''), failed };
}

/** The data lines of a stream, without the mark that ends some of them. */
const eventsOf = (text: string) =>
  [...text.matchAll(/^data: (\{.*)$/gm)].map(([, json = '']) => JSON.parse(json) as Record<string, unknown>);

/**
 * One part of each kind, so that thinking, text and a tool call all pass through the writer of
 * each protocol.
 */
const script: ChatScript = {
  parts: [
    { thinking: 'Let me see.' },
    { text: 'Hello 世界, again' },
    { toolCall: { id: 'call-1', name: 'look', arguments: { far: true } } },
  ],
};

describe.each(protocols)('chat in %s', (protocol) => {
  it('tells a script in the words of the protocol and takes its price off the balance', async () => {
    const open = await openServices();
    await open.services.script({ service: 'chat', chat: { ...script, billing: { charged_power_points: 7 } } });
    const { text, failed } = await ask(open, protocol);
    expect(failed).toBe(false);
    // What the client puts together from the pieces is what the same script gives as one body.
    await open.services.script({ service: 'chat', chat: { ...script, billing: false } });
    const whole = JSON.parse((await ask(open, protocol, false)).text);
    // The first form is where Anthropic's protocol puts its content, the second where OpenAI's
    // does.
    const contents = JSON.stringify(whole.content ?? whole.choices[0].message);
    for (const part of ['Let me see.', 'Hello 世界, again', 'look', 'far']) expect(contents).toContain(part);
    // With `billing: false` the member must be missing, although the client sent the billing
    // header.
    expect(whole.ambrel_billing).toBeUndefined();

    const events = eventsOf(text);
    const billings = events.flatMap(({ ambrel_billing }) => ambrel_billing ?? []);
    // The array must match in length too, so exactly one event of the stream may carry the bill. A
    // charge of 7 that leaves 993 means a balance of 1000 before.
    expect(billings).toMatchObject([{ status: 'charged', charged_power_points: 7, balance_after: 993 }]);
    const headers = { authorization: open.authorization };
    // The account service must report the same balance as the bill, which shows that the points
    // were really taken off.
    const account = await fetch(`${open.services.addresses.apiBaseUrl}/v1/desktop/me`, { headers });
    expect(await account.json()).toMatchObject({ powerBalanceAmount: 993 });
  });

  it('cuts an answer off at the same word in every protocol', async () => {
    const open = await openServices();
    // The two scripts are used one after the other: the first `ask` gets two words and a break,
    // the second a break before any word.
    await open.services.script(
      { service: 'chat', chat: { parts: [{ text: 'one two three four' }], cutAfterEvents: 2 } },
      { service: 'chat', chat: { parts: [{ text: 'one two' }], cutAfterEvents: 0 } },
    );
    const { text, failed } = await ask(open, protocol);
    expect(failed).toBe(true);
    expect(text).toContain(' two');
    expect(text).not.toContain('three');
    const cutAtOnce = await ask(open, protocol);
    // Even a cut at zero comes after the headers, so the client sees status 200 and then a broken
    // body.
    expect(cutAtOnce).toMatchObject({ failed: true, response: { status: 200 } });
    expect(cutAtOnce.text).not.toContain('one');
  });

  it('falls silent in the middle and keeps the connection open', async () => {
    const open = await openServices();
    await open.services.script({ service: 'chat', chat: { parts: [{ text: 'one two' }], hangAfterEvents: 1 } });
    const client = new AbortController();
    const { body } = await request(open, protocol, { signal: client.signal });
    const reader = (body as ReadableStream<Uint8Array>).getReader();
    const decoder = new TextDecoder();
    // A stream may open with events that carry no words, so reading goes on until the first word
    // has arrived.
    for (let text = ''; !text.includes('one'); ) text += decoder.decode((await reader.read()).value, { stream: true });
    // Both outcomes become plain words, so the abort later on leaves no unhandled rejection.
    const next = reader.read().then(
      () => 'went on',
      () => 'aborted',
    );
    // A complete second exchange gives the first stream time to go on, if it were going to, and
    // shows that a silent answer does not block others.
    await ask(open, protocol);
    // `next` stands first, so it would win if it had already settled; "silent" wins only while the
    // read is still pending.
    expect(await Promise.race([next, 'silent'])).toBe('silent');
    client.abort();
    expect(await next).toBe('aborted');
  });

  it('refuses, limits and breaks off as told, then answers as usual', async () => {
    const open = await openServices();
    // The first entry serves two requests, the second one. The entry for the account must not
    // touch the chat, so the fourth chat request gets an ordinary answer.
    await open.services.script(
      { service: 'chat', status: 429, headers: { 'retry-after': '2' }, body: { error: 'slow down' }, times: 2 },
      { service: 'chat', fault: 'disconnect' },
      { service: 'account', status: 500 },
    );
    for (const _ of [1, 2]) {
      const { response, text } = await ask(open, protocol);
      expect([response.status, response.headers.get('retry-after'), text]).toEqual([429, '2', '{"error":"slow down"}']);
    }
    await expect(ask(open, protocol)).rejects.toThrow('fetch failed');
    expect((await ask(open, protocol)).response.status).toBe(200);
    const recorded = await open.services.requests('chat');
    // Two limited, one disconnected and one answered: requests are recorded even when they fail.
    expect(recorded).toHaveLength(4);
    expect(recorded[0]).toMatchObject({ method: 'POST', body: { model: 'kimi-k3', stream: true } });
  });
});
