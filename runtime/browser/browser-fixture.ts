/*
 * Serves the given pages over HTTP on a loopback port and pairs them with a browser session that
 * resolves every host name to this machine. The caller must call `close` to release both.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { BrowserAutomationSession } from './browser-automation.js';

/** For tests: a site on this machine, and a browser that takes it for a public one. */
export async function openSite(pages: Record<string, string | RequestListener>) {
  const server = createServer((request, response) => {
    const page = pages[request.url?.split('?')[0] ?? ''];
    // A handler must answer by itself. A string gets 200, even an empty one, and an unlisted path
    // 404.
    if (typeof page === 'function') page(request, response);
    else response.writeHead(page === undefined ? 404 : 200, { 'content-type': 'text/html; charset=utf-8' }).end(page);
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const profileRoot = mkdtempSync(join(tmpdir(), 'agent-browser-'));
  const browser = new BrowserAutomationSession({ profileRoot, locale: 'zh-CN', isEverythingLocal: true });
  return {
    browser,
    profileRoot,
    site: `http://shop.example:${(server.address() as AddressInfo).port}`,
    async close() {
      // The browser ends first, because its profile lies in the folder removed last.
      await browser.close();
      server.closeAllConnections();
      server.close();
      rmSync(profileRoot, { recursive: true, force: true });
    },
  };
}
