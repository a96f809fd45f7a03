import { readSystemProxyConfiguration } from '../../../platform/system-proxy.js';

/** The proxies that the user has set up, as addresses. The scheme of an entry says how to speak to it. */
export interface BrowserUpstreamProxies {
  /** The proxy for plain requests. */
  http?: string;
  /** The proxy for `https` requests and every tunnel. */
  https?: string;
  /** The proxy for whatever has no entry of its own. */
  socks?: string;
}

const usableSchemes = new Set(['http:', 'https:', 'socks:', 'socks5:', 'socks5h:']);

/** Only with a port: one that is the scheme's default is dropped when the address is parsed, and counts as none. */
export function validProxyUrl(value?: string): string | undefined {
  if (!value || !URL.canParse(value)) return undefined;
  const url = new URL(value);
  return usableSchemes.has(url.protocol) && url.hostname && url.port ? url.href : undefined;
}

/** What is set on Windows counts, too. Nothing on Linux, or when the settings cannot be read: then connections are direct. */
export async function macosSystemProxyConfig(): Promise<BrowserUpstreamProxies> {
  const settings = await readSystemProxyConfiguration();
  return settings ? proxiesInMacosSettings(settings) : {};
}

/** The environment holds over the settings of the system. */
export async function discoverBrowserUpstreamProxy(
  environment: NodeJS.ProcessEnv = process.env,
): Promise<BrowserUpstreamProxies> {
  const system = await macosSystemProxyConfig();
  const named = (...names: string[]) =>
    names.map((name) => validProxyUrl(environment[name] || environment[name.toLowerCase()])).find(Boolean);
  return {
    http: named('HTTP_PROXY', 'ALL_PROXY') ?? system.http,
    https: named('HTTPS_PROXY', 'HTTP_PROXY', 'ALL_PROXY') ?? system.https ?? system.http,
    socks: named('ALL_PROXY') ?? system.socks,
  };
}

export function proxiesInMacosSettings(settings: string): BrowserUpstreamProxies {
  const read = (key: string) => new RegExp(`^[ \\t]*${key}[ \\t]*:[ \\t]*(\\S.*)$`, 'm').exec(settings)?.[1]?.trim();
  const proxy = (kind: string, scheme: string) => {
    const [host, port] = [read(`${kind}Proxy`), read(`${kind}Port`)];
    return read(`${kind}Enable`) === '1' && host && port ? validProxyUrl(`${scheme}://${host}:${port}`) : undefined;
  };
  return { http: proxy('HTTP', 'http'), https: proxy('HTTPS', 'http'), socks: proxy('SOCKS', 'socks5h') };
}
