/*
 * Runs the gateway against small HTTP servers that play the model server, and checks both sides:
 * what reaches that server and what the client gets back. The cases cover translation between the
 * protocols, an answer that breaks off, a server that cannot be reached, and a key that is
 * accepted or refused. Each test opens its own services, and clean-up is registered with
 * `onTestFinished`, so it also runs when an expectation fails.
 */
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished, vi } from 'vitest';
import { openServices } from '../testing/open-services.js';

/** A model server of the user's own. */
async function openModelServer(answer: RequestListener): Promise<string> {
  // Port 0 lets the system choose a free port. The address is known only once the server listens,
  // hence the wait before it is read.
  const server = createServer(answer).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
}

it('passes an Anthropic request on to an OpenAI-compatible server and translates the answer back', async () => {
  const bodies: Record<string, unknown>[] = [];
  let breaksOff = false;
  const forwardChatTo = await openModelServer(async (request, response) => {
    // The gateway asks for the list of models before each chat. Answering that here keeps such
    // requests out of `bodies`, so `bodies[0]` is the first chat request.
    if (request.url === '/v1/models') return void response.end('{"data":[{"id":"own-model"}]}');
    let body = '';
    for await (const chunk of request) body += chunk;
    bodies.push(JSON.parse(body));
    // The arguments are split over two events: `{"far"` here and `:true}` in `rest`. Only joined
    // do they parse, to `{ far: true }`.
    const call = { index: 0, id: 'c1', function: { name: 'look', arguments: '{"far"' } };
    const deltas = [{ content: 'One ' }, { content: 'moment' }, { tool_calls: [call] }];
    for (const delta of deltas) response.write(`data: ${JSON.stringify({ choices: [{ delta }] })}\n\n`);
    const rest = {
      delta: { tool_calls: [{ index: 0, function: { arguments: ':true}' } }] },
      finish_reason: 'tool_calls',
    };
    // Without `rest` the stream ends with neither a finish reason nor a `[DONE]` mark, which is
    // how the gateway tells a broken answer from a whole one.
    if (!breaksOff) response.write(`data: ${JSON.stringify({ choices: [rest] })}\n\n`);
    response.end();
  });
  const { services, authorization } = await openServices({ forwardChatTo });
  const gateway = `${services.addresses.openApiBaseUrl}/v1/llm`;
  const catalog = await (await fetch(`${gateway}/models`, { headers: { authorization } })).json();
  expect(catalog).toMatchObject({
    vision_model: 'own-model',
    data: [{ id: 'own-model', protocol: 'openai-completions' }],
  });

  // The last message holds a tool result and a text side by side, so it must reach the model
  // server as two messages. The request leaves out `stream`, so the answer comes as one JSON body
  // although the model server streams.
  const ask = async () => {
    const result = { type: 'tool_result', tool_use_id: 't1', content: 'clear' };
    const messages = [
      { role: 'user', content: 'Look' },
      { role: 'assistant', content: [{ type: 'tool_use', id: 't1', name: 'look', input: {} }] },
      { role: 'user', content: [result, { type: 'text', text: 'And now?' }] },
    ];
    const tools = [{ name: 'look', description: 'Looks', input_schema: { type: 'object' } }];
    const response = await fetch(`${gateway}/v1/messages`, {
      method: 'POST',
      headers: { authorization, 'content-type': 'application/json' },
      body: JSON.stringify({ model: 'kimi-k3', system: 'Be kind', messages, tools }),
    });
    return response.json();
  };
  expect(await ask()).toMatchObject({
    content: [
      { type: 'text', text: 'One moment' },
      { type: 'tool_use', id: 'c1', name: 'look', input: { far: true } },
    ],
    stop_reason: 'tool_use',
  });
  // The client asked for `kimi-k3`, which the server does not list, so the first listed model
  // takes its place.
  expect(bodies[0]).toMatchObject({
    model: 'own-model',
    messages: [
      { role: 'system', content: 'Be kind' },
      { role: 'user', content: 'Look' },
      { role: 'assistant', tool_calls: [{ id: 't1', function: { name: 'look', arguments: '{}' } }] },
      { role: 'tool', tool_call_id: 't1', content: 'clear' },
      { role: 'user', content: 'And now?' },
    ],
    tools: [{ type: 'function', function: { name: 'look', parameters: { type: 'object' } } }],
  });
  // Half an answer arrives as a broken one.
  breaksOff = true;
  // No part of the answer has been sent to the client by then, so `fetch` itself rejects instead
  // of giving a response with an error status.
  await expect(ask()).rejects.toThrow('fetch failed');
});

it('says that the model server does not answer', async () => {
  // Nothing is expected to listen on port 1, so the connection fails at once. The address must
  // appear in the message, so that the user sees which server is meant.
  const { services, authorization } = await openServices({ forwardChatTo: 'http://127.0.0.1:1/v1' });
  const response = await fetch(`${services.addresses.openApiBaseUrl}/v1/llm/models`, { headers: { authorization } });
  expect([response.status, await response.text()]).toEqual([503, expect.stringContaining('http://127.0.0.1:1/v1')]);
});

it('opens a model server with the key of the user, and does not take its refusal for one of the account', async () => {
  const forwardChatTo = await openModelServer((request, response) => {
    // Both the list of models and the chat are refused with 401 when the key is wrong.
    const isKnown = request.headers.authorization === 'Bearer right';
    response.statusCode = isKnown ? 200 : 401;
    response.end(isKnown ? '{"data":[{"id":"own-model"}]}' : '{"error":{"message":"No such key"}}');
  });
  const open = async (key: string) => {
    // The key is a default parameter read from the environment when the model is made, so it must
    // be set before the services open.
    vi.stubEnv('AMBREL_FORWARD_CHAT_KEY', key);
    onTestFinished(() => void vi.unstubAllEnvs());
    const { services, authorization } = await openServices({ forwardChatTo });
    const gateway = `${services.addresses.openApiBaseUrl}/v1/llm`;
    const headers = { authorization, 'content-type': 'application/json' };
    const catalog = await (await fetch(`${gateway}/models`, { headers })).json();
    return { gateway, headers, catalog };
  };
  expect((await open('right')).catalog).toMatchObject({ data: [{ display_name: 'own-model' }] });

  const { gateway, headers, catalog } = await open('wrong');
  // A refused list counts as an empty one, so the catalog falls back to a single entry named after
  // the server's host.
  expect(catalog).toMatchObject({ data: [{ display_name: new URL(forwardChatTo).host }] });
  const ask = async (stream: boolean) => {
    const body = JSON.stringify({ model: 'any', stream, messages: [{ role: 'user', content: 'Hello' }] });
    const response = await fetch(`${gateway}/v1/messages`, { method: 'POST', headers, body });
    return [response.status, await response.text()];
  };
  // The server's 401 reaches the client as 502, since a 401 from the gateway means that its own
  // access token was not accepted.
  expect(await ask(false)).toEqual([502, expect.stringContaining('refused: No such key')]);
  // Who talks to the agent reads what to do.
  expect(await ask(true)).toEqual([200, expect.stringMatching(/No such key.*AMBREL_FORWARD_CHAT_KEY/)]);
});
