import { lookup } from 'node:dns/promises';
import { localMediaHost, localMediaNetwork } from '../../../packages/local-services/media-network.js';
import { publicNetworkFetch } from './gateway-network-fetch.js';
import type { FetchFunction, ResolveHost } from './network-functions.js';

/** How generated media are found and fetched. */
export interface GeneratedMediaNetwork {
  fetch: FetchFunction;
  resolveHost: ResolveHost;
}

/**
 * The public network, by the way on which the order has gone: through the proxy that the user has set up at this moment, or
 * what was paid for could not be fetched. Only a build that runs from its sources may have the online services on this
 * machine; then their media are fetched there.
 */
export function createGeneratedMediaNetwork(getOpenApiBaseUrl: () => Promise<string>): GeneratedMediaNetwork {
  const publicNetwork: GeneratedMediaNetwork = {
    fetch: (url, options) => publicNetworkFetch(url, options),
    resolveHost: async (name) => (await lookup(name, { all: true })).map(({ address }) => address),
  };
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
