import { lookup } from 'node:dns';
import type { LookupFunction } from 'node:net';
import { createShellNetwork } from '../../../packages/desktop-shell/index.js';
import { localMediaHost, localMediaNetwork } from '../../../packages/local-services/media-network.js';
import { isPrivateAddress } from './media-address-policy.js';
import type { FetchFunction, ResolveHost } from './network-functions.js';

/** How generated media are found and fetched. */
export interface GeneratedMediaNetwork {
  fetch: FetchFunction;
  resolveHost: ResolveHost;
}

/**
 * The public network, with the proxy and the certificates that the system is set to. Only a build that runs from its
 * sources may have the online services on this machine; then their media are fetched there.
 */
export function createGeneratedMediaNetwork(getOpenApiBaseUrl: () => Promise<string>): GeneratedMediaNetwork {
  const publicNetwork = createShellNetwork({ lookup: lookUpPublicAddress });
  const networkFor = async (host: string): Promise<GeneratedMediaNetwork> => {
    if (host !== localMediaHost) return publicNetwork;
    const baseUrl = await getOpenApiBaseUrl();
    const isLocal = new URL(baseUrl).hostname === '127.0.0.1';
    return isLocal ? localMediaNetwork(async () => baseUrl) : publicNetwork;
  };
  return {
    fetch: async (url, options) => (await networkFor(new URL(url).hostname)).fetch(url, options),
    resolveHost: async (name) => (await networkFor(name)).resolveHost(name),
  };
}

/** At the moment of connecting: a name that was public when it was looked at may stand for this machine by then. */
const lookUpPublicAddress: LookupFunction = (hostname, options, callback) => {
  lookup(hostname, { ...options, all: true }, (error, addresses) => {
    const [first] = addresses ?? [];
    if (error || !first) callback(error ?? new Error(`${hostname} has no address`), '');
    else if (addresses.some(({ address }) => isPrivateAddress(address))) {
      callback(new Error(`${hostname} stands for an address in a private network`), '');
    } else if (options.all) callback(null, addresses);
    else callback(null, first.address, first.family);
  });
};
