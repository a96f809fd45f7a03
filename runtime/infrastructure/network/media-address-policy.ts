import { BlockList, isIP, isIPv4 } from 'node:net';

/** 198.18.0.0/15 is not among them: local proxies hand these addresses out for names that they forward. */
const privateIPv4 = new BlockList();
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10], // carrier-grade NAT
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 16],
  ['192.168.0.0', 16],
  ['224.0.0.0', 3], // multicast and reserved
] as const) {
  privateIPv4.addSubnet(network, prefix, 'ipv4');
}

const privateIPv6 = new BlockList();
for (const [network, prefix] of [
  ['::', 96], // unspecified, loopback, and IPv4 in an old form
  ['::ffff:0:0', 96], // IPv4 in the clothes of IPv6
  ['2001:db8::', 32], // documentation
  ['fc00::', 7],
  ['fe80::', 9], // link-local, and what came before fc00::
  ['ff00::', 8], // multicast
] as const) {
  privateIPv6.addSubnet(network, prefix, 'ipv6');
}

/** Whether the address leads to this machine or its network. What is no address counts as one that does. */
export function isPrivateAddress(address: string): boolean {
  const [plain = ''] = address.replace(/^\[(.*)\]$/, '$1').split('%');
  if (isIPv4(plain)) return privateIPv4.check(plain, 'ipv4');
  if (isIP(plain) === 0 || privateIPv6.check(plain, 'ipv6')) return true;
  const carried = carriedIPv4(plain);
  return carried !== undefined && privateIPv4.check(carried, 'ipv4');
}

/** Gateways take the packets of these addresses to an IPv4 address that is written in them. */
function carriedIPv4(address: string): string | undefined {
  const groups = groupsOf(address);
  const [first, second] = groups;
  if (first === 0x64 && second === 0xff9b) return dotted(groups[6]!, groups[7]!);
  return first === 0x2002 ? dotted(second!, groups[2]!) : undefined;
}

function groupsOf(address: string): number[] {
  const shortest = new URL(`http://[${address}]`).hostname.slice(1, -1);
  const [head = [], tail = []] = shortest.split('::').map((part) => (part ? part.split(':') : []));
  const zeros = Array<string>(8 - head.length - tail.length).fill('0');
  return [...head, ...zeros, ...tail].map((group) => Number.parseInt(group, 16));
}

const dotted = (high: number, low: number): string => [high >> 8, high & 255, low >> 8, low & 255].join('.');
