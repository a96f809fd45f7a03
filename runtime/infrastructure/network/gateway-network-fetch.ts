import { createSecureContext, type SecureContext } from 'node:tls';
import type { ProxyAgent } from 'undici';
import { readTrustedCertificates } from '../../../packages/desktop-shell/index.js';
import { BrowserNetworkProxy } from './browser-network-proxy.js';
import { discoverBrowserUpstreamProxy } from './browser-upstream-proxy.js';
import { basicAuthorization } from './proxy-route.js';

let trusted: SecureContext | undefined;

type Fetch = (input: string | URL | Request, init?: RequestInit) => Promise<Response>;

const addressOf = (input: Parameters<Fetch>[0]) => new URL(input instanceof Request ? input.url : input);

/** The way of every request to the model gateway. */
export const gatewayNetworkFetch: Fetch = (input, init) => publicNetworkFetch(input, init, addressOf(input).hostname);

/** Takes the plain way where the user has no proxy: that loads no further library, and every start asks for the catalog. */
export const catalogNetworkFetch: Fetch = async (input, init) => {
  const proxies = Object.values(await discoverBrowserUpstreamProxy());
  return proxies.some(Boolean) ? gatewayNetworkFetch(input, init) : fetch(input, init);
};

/**
 * Goes through a filtering proxy of its own, and through the user's proxy where there is one. Local services, on
 * `http://127.0.0.1`, are reached as well, but nothing leads from elsewhere to them. Read the body to its end or cancel it:
 * the proxy stays open until then.
 */
export async function publicNetworkFetch(
  input: string | URL | Request,
  init?: RequestInit,
  trustedHost?: string,
): Promise<Response> {
  const admittedOrigins = [addressOf(input).origin];
  const proxy = new BrowserNetworkProxy({ discoverUpstreamProxy: true, admittedOrigins, trustedHost });
  let agent: ProxyAgent | undefined;
  try {
    const { server, username, password } = await proxy.start();
    trusted ??= createSecureContext({ ca: readTrustedCertificates() });
    const { ProxyAgent } = await import('undici');
    agent = new ProxyAgent({
      uri: server,
      token: basicAuthorization(username, password),
      requestTls: { secureContext: trusted },
      proxyTunnel: true, // or an address that the proxy refuses would answer with its page
    });
    const response = await fetch(input, { ...init, dispatcher: agent } as RequestInit);
    void closeAfterBody(agent, proxy);
    return response;
  } catch (failure) {
    await agent?.destroy();
    await proxy.close();
    throw failure;
  }
}

/** Closing an agent waits for the answers that are still being read. */
async function closeAfterBody(agent: ProxyAgent, proxy: BrowserNetworkProxy): Promise<void> {
  await agent.close().catch(() => agent.destroy());
  await proxy.close();
}
