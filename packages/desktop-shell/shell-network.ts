import { lookup } from 'node:dns/promises';
import type { Dispatcher } from 'undici';
import { readTrustedCertificates } from './system/system-certificates.js';
import { findSystemProxy } from './system/system-proxy.js';

/** Requests that follow the system's proxy settings and trust what the system trusts. Knows no scheme of the application. */
export interface ShellNetwork {
  fetch(url: string | URL, options?: RequestInit): Promise<Response>;
  resolveHost(name: string): Promise<string[]>;
}

export interface ShellNetworkOptions {
  /** Answers what `scutil --proxy` prints on macOS, and the same of Windows. */
  readSystemProxy?(): Promise<string | undefined>;
}

/** Proxies are for other machines, whatever the settings say about it. */
const OWN_MACHINE = 'localhost,127.0.0.1,::1';

export function createShellNetwork(options: ShellNetworkOptions = {}): ShellNetwork {
  let dispatcher: Promise<Dispatcher> | undefined;
  return {
    async fetch(url, init) {
      dispatcher ??= createDispatcher(options);
      const used = dispatcher;
      try {
        return await fetch(url, { ...init, dispatcher: await used } as RequestInit);
      } catch (error) {
        // Whoever has moved to another network may have another proxy now.
        if (dispatcher === used) dispatcher = undefined;
        throw error;
      }
    },
    async resolveHost(name) {
      const addresses = await lookup(name, { all: true });
      return addresses.map(({ address }) => address);
    },
  };
}

async function createDispatcher({ readSystemProxy }: ShellNetworkOptions): Promise<Dispatcher> {
  // Loaded with the first request: they would hold up the start of the browser.
  const { EnvHttpProxyAgent } = await import('undici');
  const { createSecureContext } = process.getBuiltinModule('node:tls');
  const { env } = process;
  const httpProxy = env.http_proxy || env.HTTP_PROXY;
  const httpsProxy = env.https_proxy || env.HTTPS_PROXY;
  const systemProxy = httpProxy || httpsProxy ? undefined : await findSystemProxy(readSystemProxy);
  const noProxy = [OWN_MACHINE, env.no_proxy || env.NO_PROXY].filter(Boolean).join();
  const tls = { secureContext: createSecureContext({ ca: readTrustedCertificates() }) };
  return new EnvHttpProxyAgent({
    httpProxy: httpProxy || systemProxy || '',
    httpsProxy: httpsProxy || systemProxy || '',
    noProxy,
    proxyTunnel: false, // plain requests go through the proxy as such; many refuse a tunnel for them
    connect: tls,
    requestTls: tls,
    proxyTls: tls,
  });
}
