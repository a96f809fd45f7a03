import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { build } from 'vite';

const origin = 'https://preview.invalid';
const types: Readonly<Record<string, string>> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.webp': 'image/webp',
};

export function startBrowser(): Promise<Browser> {
  const programs = ['/usr/bin/chromium', '/usr/bin/google-chrome', '/usr/bin/microsoft-edge'];
  return chromium.launch({ executablePath: programs.find(existsSync), args: ['--no-sandbox'] });
}

/** Opens a page of a built site without a server, at an address that is as secure as the application's own. */
export async function openBuiltPage(
  browser: Browser,
  {
    site,
    path,
    viewport,
    before,
  }: {
    site: string;
    path: string;
    viewport: { width: number; height: number };
    /** Runs in the page before its own scripts. */
    before?: () => void;
  },
): Promise<Page> {
  const page = await browser.newPage({ viewport });
  await page.route(`${origin}/**`, (route) => {
    const file = join(site, decodeURIComponent(new URL(route.request().url()).pathname));
    if (!existsSync(file)) return route.fulfill({ status: 404 });
    return route.fulfill({ body: readFileSync(file), contentType: types[extname(file)] });
  });
  if (before) await page.addInitScript(before);
  await page.goto(`${origin}/${path}`);
  return page;
}

/** The pages with their fake bridge in a browser that nobody sees. */
export class PreviewBrowser {
  private readonly site = mkdtempSync(join(tmpdir(), 'ambrel-preview-'));
  private browser?: Browser;

  async start(): Promise<void> {
    await build({
      configFile: 'tools/pages.config.ts',
      logLevel: 'error',
      build: {
        outDir: this.site,
        emptyOutDir: true,
        rolldownOptions: { input: 'renderer/testing/preview.html' },
      },
    });
    this.browser = await startBrowser();
  }

  /** The page with what its address asks for, as `preview.tsx` reads it. */
  open(query: string, viewport = { width: 1440, height: 900 }, before?: () => void): Promise<Page> {
    const path = `testing/preview.html?${query}`;
    return openBuiltPage(this.browser!, { site: this.site, path, viewport, before });
  }

  /** A scene of `renderer/testing/preview-scenes.ts`, with its canvas open. */
  async openCanvas(scene: string, viewport?: { width: number; height: number }, before?: () => void): Promise<Page> {
    const page = await this.open(`window=main&scene=${scene}`, viewport, before);
    await page.click('.project__open');
    return page;
  }

  async close(): Promise<void> {
    await this.browser?.close();
    rmSync(this.site, { recursive: true, force: true });
  }
}
