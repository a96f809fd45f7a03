/*
 * Checks two ways to a proxy: from environment variables, and from the settings text that macOS
 * prints. An entry without a proxy is left `undefined`, which `toEqual` treats as missing, so `{}`
 * means that nothing usable was found.
 */
import { expect, it } from 'vitest';
import { discoverBrowserUpstreamProxy, proxiesInMacosSettings } from './browser-upstream-proxy.js';

/**
 * Parsing adds the closing slash to an `http` address, so the first row finds this form although
 * its input has none.
 */
const http = 'http://10.0.0.2:8080/';
const socks = 'socks5://127.0.0.1:7891';

it.each([
  [{ HTTP_PROXY: 'http://10.0.0.2:8080' }, { http, https: http }],
  [{ ALL_PROXY: socks }, { http: socks, https: socks, socks }],
  [
    { http_proxy: http, HTTPS_PROXY: 'ftp://10.0.0.2:21' },
    { http, https: http },
  ],
  [{ HTTP_PROXY: 'http://10.0.0.2:80' }, {}], // the default port counts as none
  [{ HTTP_PROXY: 'nonsense', http_proxy: http }, {}],
  [
    { HTTP_PROXY: '', http_proxy: http },
    { http, https: http },
  ],
])('finds the proxies of the environment %o', async (environment, proxies) => {
  expect(await discoverBrowserUpstreamProxy(environment)).toEqual(proxies);
});

it('reads the settings of macOS', () => {
  const settings = (...lines: string[]) => proxiesInMacosSettings(`<dictionary> {\n  ${lines.join('\n  ')}\n}\n`);
  const web = ['HTTPEnable : 1', 'HTTPPort : 7890', 'HTTPProxy : 127.0.0.1', 'HTTPSEnable : 0'];
  expect(settings(...web)).toEqual({ http: 'http://127.0.0.1:7890/' });
  expect(settings('SOCKSEnable : 1', 'SOCKSPort : 7891', 'SOCKSProxy : 127.0.0.1')).toEqual({
    socks: 'socks5h://127.0.0.1:7891',
  });
  // Only the exact value `1` switches a proxy on, and without a port its host counts for nothing.
  expect(settings('HTTPEnable : yes', 'HTTPPort : 7890', 'HTTPProxy : 127.0.0.1')).toEqual({});
  expect(settings('HTTPEnable : 1', 'HTTPProxy : 127.0.0.1')).toEqual({});
});
