/*
 * Checks how addresses are sorted into public and private ones, and which way a generated medium
 * is fetched: from local services, over the public network or through the user's proxy. The
 * servers echo the path of the request, so each answer shows what was really asked for.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createGeneratedMediaNetwork } from './generated-media-network.js';
import { isPrivateAddress } from './media-address-policy.js';
import { serveUpstream, serveWeb } from './network-fixture.js';

it('tells public addresses from those of this machine and its network, in every way of writing them', () => {
  const publicOnes = ['8.8.8.8', '192.1.0.1', '198.18.0.7', '223.255.255.255', '2606:4700::1111', '[2606:4700::1111]'];
  // Behind a gateway from IPv6 to IPv4, this is how 8.8.8.8 looks.
  expect([...publicOnes, '64:ff9b::808:808', '2002:808:808::1'].filter(isPrivateAddress)).toEqual([]);
  const privateOnes = ['0.0.0.0', '10.1.2.3', '100.64.0.1', '127.9.9.9', '169.254.169.254', '172.31.0.1', '192.0.9.9'];
  const alsoPrivate = ['192.168.1.1', '224.0.0.1', '255.255.255.255', '::', '::1', '::ffff:8.8.8.8', 'fd00::1'];
  // Some of these carry an IPv4 address: the groups `7f00` and `1` unpack to 127, 0, 0, 1, and
  // `a00` and `1` to 10, 0, 0, 1. The last two entries are no addresses at all, and count as
  // private.
  const carried = [
    'fe80::1%eth0',
    'ff02::1',
    '2001:db8::1',
    '64:ff9b::7f00:1',
    '2002:a00:1::',
    '[::1]',
    'host',
    '1.2.3',
  ];
  expect([...privateOnes, ...alsoPrivate, ...carried].filter((address) => !isPrivateAddress(address))).toEqual([]);
});

it('connects to no name that stands for this machine, and finds local media where the services run here', async () => {
  const server = createServer((request, response) => response.end(request.url)).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const local = createGeneratedMediaNetwork(async () => `http://127.0.0.1:${port}/open`);
  const image = await local.fetch('https://media.ambrel.example/one.png');
  expect(await image.text()).toBe('/open/media/one.png');
  expect(await local.resolveHost('media.ambrel.example')).toEqual(['203.0.113.10']);
  // A local base URL opens the way for the media host alone. Other names still take the public
  // way, which refuses this one.
  await expect(local.fetch(`http://localhost:${port}/`)).rejects.toThrow('fetch failed');
  // The same host, but now the base URL is not on this machine, so the local server is not used.
  const packaged = createGeneratedMediaNetwork(async () => 'https://openapi.ambrel.invalid');
  await expect(packaged.fetch('https://media.ambrel.example/one.png')).rejects.toThrow();
});

it('goes through the proxy that the user has set up since', async () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  // These names are looked up before or beside `ALL_PROXY`, so a value left in them would win over
  // the stub below.
  for (const name of ['HTTP_PROXY', 'HTTPS_PROXY', 'http_proxy', 'https_proxy']) vi.stubEnv(name, '');
  const network = createGeneratedMediaNetwork(async () => 'https://openapi.ambrel.invalid');
  const { asked, port } = await serveUpstream(await serveWeb((request, response) => response.end(request.url)));
  // Set after the network was created: the proxy is looked up anew for each fetch.
  vi.stubEnv('ALL_PROXY', `http://127.0.0.1:${port}`);
  expect(await (await network.fetch('http://93.184.216.34/film.mp4')).text()).toBe('/film.mp4');
  expect(asked).toHaveLength(1);

  // Nobody else finds the names of the online services here, and the proxy is asked for no others.
  const { resolveHost } = network;
  // The name cannot be found, so the made-up address for names behind a proxy comes back, and that
  // one must not count as private.
  expect((await resolveHost('media.ambrel.invalid')).some(isPrivateAddress)).toBe(false);
  expect(await (await network.fetch('http://media.ambrel.invalid/film.mp4')).text()).toBe('/film.mp4');
  // Lookalikes: a foreign domain, a hyphen in place of the dot, and the official name as a mere
  // beginning.
  for (const host of ['media.office.invalid', 'media-ambrel.invalid', 'ambrel.invalid.office.invalid']) {
    await expect(resolveHost(host)).rejects.toThrow();
    await expect(network.fetch(`http://${host}/film.mp4`)).rejects.toThrow('fetch failed');
  }
  // The first entry belongs to the film fetched by address. The refused hosts have left no trace
  // at the proxy.
  expect(asked.slice(1)).toEqual(['CONNECT media.ambrel.invalid:80 undefined']);
});
