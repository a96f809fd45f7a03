import { describe, expect, it } from 'vitest';
import { assertBrowserHttpUrl, isPrivateBrowserAddress, resolveBrowserHost } from './browser-address-policy.js';

const privateNetwork = 'Browser blocks local and private-network access by default';

it.each([
  ['8.8.8.8', '8.8.8.8'],
  ['[::ffff:8.8.8.8]', '::ffff:808:808'],
  ['[2606:4700:0::1111]', '2606:4700::1111'],
])('connects to the public address %s', async (host, address) => {
  expect(await resolveBrowserHost(host)).toBe(address);
});

it.each([
  ...['localhost', 'LOCALHOST.', 'app.localhost', 'nas.local', 'metadata.google.internal', 'router'],
  ...[
    '127.0.0.1',
    '10.1.2.3',
    '172.31.0.1',
    '192.168.1.1',
    '100.64.0.1',
    '169.254.169.254',
    '0.0.0.0',
    '255.255.255.255',
  ],
  ...[
    '[::1]',
    '[::]',
    '[::ffff:127.0.0.1]',
    '::ffff:0a00:1',
    'fe80::1%en0',
    'fd00::1',
    '64:ff9b::a00:1',
    '2002:a00:1::',
  ],
  ...['2001:db8::1', '198.18.0.5'],
])('refuses %s', async (host) => {
  await expect(resolveBrowserHost(host)).rejects.toThrow(privateNetwork);
});

describe('a name', () => {
  const resolve = (addresses: string[], allowPrivateNetwork = false) =>
    resolveBrowserHost('Shop.Example.', { allowPrivateNetwork, resolveHost: async () => addresses });

  it('leads to its first address', async () => {
    expect(await resolve(['93.184.216.34', '8.8.8.8'])).toBe('93.184.216.34');
  });

  it('is refused when any of its addresses is private', async () => {
    await expect(resolve(['93.184.216.34', '10.0.0.1'])).rejects.toThrow(privateNetwork);
    await expect(resolve(['198.19.0.5'])).rejects.toThrow(privateNetwork);
    await expect(resolve(['not an address'])).rejects.toThrow(privateNetwork);
    expect(await resolve(['10.0.0.1'], true)).toBe('10.0.0.1');
  });

  it('may lead to an address that a local proxy program made up for it', async () => {
    expect(await resolve(['198.18.0.5'])).toBe('198.18.0.5');
  });

  it('without addresses is not found', async () => {
    await expect(resolve([])).rejects.toThrow('Browser could not resolve host shop.example');
    await expect(resolveBrowserHost('nowhere.invalid')).rejects.toThrow('could not resolve host nowhere.invalid');
  });

  it('is not waited for after a stop', async () => {
    const stop = new AbortController();
    const resolution = resolveBrowserHost('slow.example', {
      resolveHost: () => new Promise(() => {}),
      signal: stop.signal,
    });
    stop.abort();
    await expect(resolution).rejects.toThrow('Browser operation was cancelled');
  });
});

it.each([
  ['not an address', 'Browser URL is invalid'],
  ['file:///etc/passwd', 'Browser allows only http/https URLs'],
  ['http://me:secret@8.8.8.8/', 'Browser URL must not embed credentials'],
  ['http://2130706433/', privateNetwork],
  ['http://0x7f.1/', privateNetwork],
])('does not open %s', async (address, reason) => {
  await expect(assertBrowserHttpUrl(address)).rejects.toThrow(reason);
});

it('opens a public page', async () => {
  expect((await assertBrowserHttpUrl('https://8.8.8.8/a?b#c')).href).toBe('https://8.8.8.8/a?b#c');
  expect(isPrivateBrowserAddress('8.8.8.8')).toBe(false);
});
