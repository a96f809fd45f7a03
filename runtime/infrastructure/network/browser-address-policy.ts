import { lookup } from 'node:dns/promises';
import { BlockList, isIP, isIPv4 } from 'node:net';
import type { ResolveHost } from './network-functions.js';
import { rejectWhenAborted } from './reject-when-aborted.js';

export interface BrowserHostOptions {
  /** Off unless the caller says otherwise: local and private addresses are refused. */
  allowPrivateNetwork?: boolean;
  resolveHost?: ResolveHost;
  signal?: AbortSignal;
}

const notPublic = new BlockList();
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10], // carrier-grade NAT
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.0.2.0', 24], // documentation, as are 198.51.100.0 and 203.0.113.0
  ['192.88.99.0', 24], // 6to4 relays
  ['192.168.0.0', 16],
  ['198.18.0.0', 15], // benchmarking
  ['198.51.100.0', 24],
  ['203.0.113.0', 24],
  ['224.0.0.0', 3], // multicast and reserved
] as const) {
  notPublic.addSubnet(network, prefix, 'ipv4');
}
for (const [network, prefix] of [
  ['2001::', 32], // Teredo
  ['2001:db8::', 32], // documentation
  ['2002::', 16], // 6to4
] as const) {
  notPublic.addSubnet(network, prefix, 'ipv6');
}
/** Global unicast addresses: everything else of IPv6 is local, reserved or carries an IPv4 address. */
const globalUnicast = new BlockList();
globalUnicast.addSubnet('2000::', 3, 'ipv6');

/** Whether an address is anything but a plain public one. What is no address counts as private. */
export function isPrivateBrowserAddress(address: string): boolean {
  const plain = withoutMapping(normalizedHostname(address));
  if (isIPv4(plain)) return notPublic.check(plain, 'ipv4');
  return isIP(plain) === 0 || !globalUnicast.check(plain, 'ipv6') || notPublic.check(plain, 'ipv6');
}

/** Whether a local proxy program such as Clash may have made up the address, to recognise the name later. */
export function isClashFakeIpAddress(address: string): boolean {
  const plain = withoutMapping(normalizedHostname(address));
  return isIPv4(plain) && plain.startsWith('198.18.');
}

/** The parsed address of a page that may be opened. It is checked again when the connection is made. */
export async function assertBrowserHttpUrl(address: string, options: BrowserHostOptions = {}): Promise<URL> {
  if (!URL.canParse(address)) throw new Error('Browser URL is invalid: it must be whole, beginning with https://');
  const url = new URL(address);
  if (url.protocol !== 'http:' && url.protocol !== 'https:') throw new Error('Browser allows only http/https URLs');
  if (url.username || url.password) throw new Error('Browser URL must not embed credentials');
  await resolveBrowserHost(url.hostname, options);
  return url;
}

/** The one address to connect to. One private address among those of a name refuses the name. */
export async function resolveBrowserHost(hostname: string, options: BrowserHostOptions = {}): Promise<string> {
  const { allowPrivateNetwork = false, resolveHost = defaultResolver, signal } = options;
  const host = normalizedHostname(hostname);
  const isAddress = isIP(host) !== 0;
  if (!allowPrivateNetwork && !isAddress && isLocalName(host)) throw new PrivateNetworkError();
  const cancelled = () => new Error('Browser operation was cancelled');
  const addresses = isAddress ? [host] : await rejectWhenAborted(() => resolveHost(host), signal, cancelled);
  if (signal?.aborted) throw cancelled();
  const [first] = addresses;
  if (first === undefined) throw new Error(`Browser could not resolve host ${host}`);
  const isRefused = (address: string) =>
    isPrivateBrowserAddress(address) && (isAddress || !isClashFakeIpAddress(address));
  if (!allowPrivateNetwork && addresses.some(isRefused)) throw new PrivateNetworkError();
  return first;
}

/** Lower case, without a trailing dot, brackets or zone; IPv6 in its shortest form. */
export function normalizedHostname(hostname: string): string {
  const [host = ''] = hostname
    .toLowerCase()
    .replace(/\.$/, '')
    .replace(/^\[(.*)\]$/, '$1')
    .split('%');
  return isIP(host) === 6 ? new URL(`http://[${host}]`).hostname.slice(1, -1) : host;
}

/** `::ffff:7f00:1` is 127.0.0.1 in the clothes of IPv6. */
function withoutMapping(address: string): string {
  const groups = /^::ffff:([0-9a-f]+):([0-9a-f]+)$/.exec(address);
  if (!groups) return address;
  const [high, low] = [Number.parseInt(groups[1]!, 16), Number.parseInt(groups[2]!, 16)];
  return [high >> 8, high & 255, low >> 8, low & 255].join('.');
}

/** Names that only this machine or its network know, a printer's or a router's for instance. */
const isLocalName = (host: string): boolean => !host.includes('.') || /\.(?:localhost|local|internal)$/.test(host);

/** The address is not public. Nothing has been asked there. */
export class PrivateNetworkError extends Error {
  override readonly name = 'PrivateNetworkError';

  constructor() {
    super('Browser blocks local and private-network access by default');
  }
}

async function defaultResolver(hostname: string): Promise<string[]> {
  try {
    const addresses = await lookup(hostname, { all: true, verbatim: true });
    return addresses.map(({ address }) => address);
  } catch (cause) {
    throw new Error(`Browser could not resolve host ${hostname}`, { cause });
  }
}
