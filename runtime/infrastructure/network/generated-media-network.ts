import { lookup } from 'node:dns/promises';
import { localMediaHost, localMediaNetwork } from '../../../packages/local-services/media-network.js';
import { isOfficialHost } from './ambrel-market-routing.js';
import { discoverBrowserUpstreamProxy } from './browser-upstream-proxy.js';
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
    fetch(url, options) {
      const { hostname } = new URL(url);
      return publicNetworkFetch(url, options, isOfficialHost(hostname) ? hostname : undefined);
    },
    resolveHost: findAddresses,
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

/** One of the addresses that local proxies make up for the names that they forward. */
const addressBehindProxy = '198.18.0.1';

/**
 * Leaves names of the online services to the user's own proxy where nobody else finds them, as in some offices. Those of
 * others could lead into the user's network.
 */
async function findAddresses(name: string): Promise<string[]> {
  try {
    return (await lookup(name, { all: true })).map(({ address }) => address);
  } catch (failure) {
    const { https, socks } = await discoverBrowserUpstreamProxy();
    if (isOfficialHost(name) && (https ?? socks)) return [addressBehindProxy];
    throw failure;
  }
}
