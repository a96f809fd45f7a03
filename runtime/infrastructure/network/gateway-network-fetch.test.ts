/*
 * Sends real requests through `gatewayNetworkFetch` to servers on this machine, and checks which
 * targets it reaches, which it refuses and that its connections are gone afterwards. The proxy
 * variables are stubbed before each test and restored after it, so the environment of whoever runs
 * the tests names no proxy here.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { gatewayNetworkFetch } from './gateway-network-fetch.js';
import { serveUpstream, serveWeb } from './network-fixture.js';

beforeEach(() => {
  // Both spellings are needed: discovery turns to the lower-case name when the upper-case one
  // gives nothing.
  for (const name of ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY']) {
    vi.stubEnv(name, '');
    vi.stubEnv(name.toLowerCase(), '');
  }
});
afterEach(() => void vi.unstubAllEnvs());

/** What this process holds open of the network. */
const openConnections = () => process.getActiveResourcesInfo().filter((resource) => /^TCP/.test(resource)).length;

it('reaches a gateway on another machine through the proxy that the user has set up', async () => {
  const gateway = await serveWeb((request, response) => response.end(`answer to ${request.headers.authorization}`));
  const upstream = await serveUpstream(gateway);
  vi.stubEnv('HTTPS_PROXY', `http://127.0.0.1:${upstream.port}`);
  const response = await gatewayNetworkFetch('http://93.184.216.34/v1', { headers: { authorization: 'Bearer key' } });
  expect(await response.text()).toBe('answer to Bearer key');
  // Even a plain `http` request arrives as a tunnel. The closing `undefined` is the absent
  // `proxy-authorization` header: the password of the inner proxy goes no further.
  expect(upstream.asked).toEqual(['CONNECT 93.184.216.34:80 undefined']);
});

// In turn: the right machine with the wrong scheme, a name in place of the address, and another
// machine in a private network.
it.each(['https://127.0.0.1/v1', 'http://localhost:1/v1', 'http://10.0.0.1/v1'])(
  'does not go to %s',
  async (address) => {
    await expect(gatewayNetworkFetch(new Request(address))).rejects.toThrow('fetch failed');
  },
);

it('follows no redirect to another service on this machine', async () => {
  const other = await serveWeb((_request, response) => response.end('secret'));
  const gateway = await serveWeb((request, response) => {
    // Only the origin of the first address is admitted, and another port makes another origin.
    if (request.url === '/v1') response.writeHead(302, { location: `http://127.0.0.1:${other}/` });
    response.end('gateway');
  });
  await expect(gatewayNetworkFetch(`http://127.0.0.1:${gateway}/v1`)).rejects.toThrow('fetch failed');
  const response = await gatewayNetworkFetch(`http://127.0.0.1:${gateway}/v2`);
  expect(await response.text()).toBe('gateway');
});

it('leaves nothing open after an answer, a cancelled answer, a stop or a failure', async () => {
  const gateway = await serveWeb((request, response) => {
    // Writing first sends the headers, so `ask` resolves while the body is still open. For
    // `/endless` it stays open.
    response.write('begun');
    if (request.url === '/whole') response.end();
    // The delay lets the first bytes leave, so the failure meets the reading of the body and not
    // the request.
    if (request.url === '/broken') setImmediate(() => response.destroy());
  });
  const ask = (path: string, signal?: AbortSignal) =>
    gatewayNetworkFetch(`http://127.0.0.1:${gateway}${path}`, { signal });
  const stop = new AbortController();
  const stopped = await ask('/endless', stop.signal);
  const cancelled = await ask('/endless');
  expect(openConnections()).toBeGreaterThan(1);
  stop.abort();
  await expect(stopped.text()).rejects.toThrow('aborted');
  await cancelled.body?.cancel();
  expect(await (await ask('/whole')).text()).toBe('begun');
  await expect((await ask('/broken')).text()).rejects.toThrow('terminated');
  await expect(gatewayNetworkFetch('http://10.0.0.1/')).rejects.toThrow('fetch failed');
  // Closing goes on in the background once a body has ended, so the count needs time to fall.
  await vi.waitFor(() => expect(openConnections()).toBe(1), 5_000); // the gateway itself
});
