/*
 * Sends requests through `createShellNetwork` to a local server that plays both the target and the
 * proxy. The server notes each request line, which tells the two roles apart: a direct request
 * names only a path, a proxied one the whole address. Names under `.invalid` never resolve, so an
 * answer for one can only have come through the proxy.
 */
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { createShellNetwork } from './shell-network.js';

describe('requests of the host', () => {
  let server: Server;
  let address: string;
  const asked: string[] = [];

  beforeAll(async () => {
    server = createServer((request, response) => {
      asked.push(`${request.method} ${request.url}`);
      response.end('fine');
    }).listen(0, '127.0.0.1');
    await once(server, 'listening');
    address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    // Proxies from the environment win over those of the system, so one set on the developer's
    // machine would keep `readSystemProxy` from being asked.
    for (const name of ['http_proxy', 'https_proxy', 'HTTP_PROXY', 'HTTPS_PROXY', 'no_proxy', 'NO_PROXY'])
      vi.stubEnv(name, '');
  });

  afterAll(() => {
    vi.unstubAllEnvs();
    server.close();
  });

  it('use the system proxy for other machines only', async () => {
    const settings = `<dictionary> {\n  HTTPEnable : 1\n  HTTPPort : ${new URL(address).port}\n  HTTPProxy : 127.0.0.1\n}`;
    const network = createShellNetwork({ readSystemProxy: async () => settings });
    const form = new FormData();
    form.set('note', 'text');
    const direct = await network.fetch(`${address}/direct`, { method: 'POST', body: form });
    expect(await direct.text()).toBe('fine');
    await network.fetch('http://elsewhere.invalid/').catch(() => undefined);
    expect(asked).toEqual(['POST /direct', expect.stringContaining('elsewhere.invalid')]);
    expect(await network.resolveHost('localhost')).toContain('127.0.0.1');
  });

  it('find the proxy of the network to which the user has moved', async () => {
    const settingsFor = (port: string) => `HTTPEnable : 1\nHTTPPort : ${port}\nHTTPProxy : 127.0.0.1`;
    const readSystemProxy = vi.fn(async () => settingsFor(new URL(address).port));
    // Nothing is expected to listen on port 1, so the first request fails. That failure drops the
    // dispatcher, and the second request reads the settings anew and gets the real port.
    readSystemProxy.mockResolvedValueOnce(settingsFor('1'));
    const network = createShellNetwork({ readSystemProxy });
    await expect(network.fetch('http://elsewhere.invalid/')).rejects.toThrow('fetch failed');
    expect(await (await network.fetch('http://elsewhere.invalid/')).text()).toBe('fine');
  });
});
