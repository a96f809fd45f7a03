#!/usr/bin/env node
// Pictures of the pages, with the fake bridge and its sample data, in both appearances and both languages:
//   node renderer/testing/take-pictures.mjs <folder> [query of preview.html] [--size 1280x800] [--press <selector>]…
//   node renderer/testing/take-pictures.mjs /tmp/pictures 'scene=sign-in'
//   node renderer/testing/take-pictures.mjs /tmp/pictures 'specimen=blocks' --press '#open-dialog'
// The folder must lie outside the repository. Errors of the page are printed and make the exit code 1.
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { extname, join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { chromium } from 'playwright-core';
import { build } from 'vite';

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { size: { type: 'string', default: '1280x800' }, press: { type: 'string', multiple: true, default: [] } },
});
const [folder, query = ''] = positionals;
if (!folder) throw new Error('Name a folder for the pictures');
const [width, height] = values.size.split('x').map(Number);
const origin = 'https://preview.invalid';
const types = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css', '.svg': 'image/svg+xml' };

const site = mkdtempSync(join(tmpdir(), 'ambrel-preview-'));
let failed = false;
try {
  await build({
    configFile: 'tools/pages.config.ts',
    logLevel: 'error',
    build: { outDir: site, emptyOutDir: true, rolldownOptions: { input: 'renderer/testing/preview.html' } },
  });
  mkdirSync(folder, { recursive: true });
  const programs = ['/usr/bin/chromium', '/usr/bin/google-chrome', '/usr/bin/microsoft-edge'];
  const browser = await chromium.launch({ executablePath: programs.find(existsSync), args: ['--no-sandbox'] });
  for (const theme of ['light', 'dark']) {
    for (const locale of ['en-US', 'zh-CN']) {
      const page = await browser.newPage({ viewport: { width, height } });
      page.on('pageerror', (error) => {
        failed = true;
        console.error(error.message);
      });
      await page.route(`${origin}/**`, (route) => {
        const path = join(site, decodeURIComponent(new URL(route.request().url()).pathname));
        if (!existsSync(path)) return route.fulfill({ status: 404 });
        return route.fulfill({ body: readFileSync(path), contentType: types[extname(path)] });
      });
      await page.goto(`${origin}/testing/preview.html?${query}&theme=${theme}&locale=${locale}`);
      await page.waitForLoadState('networkidle');
      for (const selector of values.press) await page.click(selector);
      // Entering takes 180 ms.
      await page.waitForTimeout(300);
      const name = [query.replace(/[^\w-]+/g, '-') || 'main', theme, locale].join('-');
      await page.screenshot({ path: join(folder, `${name}.png`) });
      console.log(resolve(folder, `${name}.png`));
      await page.close();
    }
  }
  await browser.close();
} finally {
  rmSync(site, { recursive: true, force: true });
}
process.exitCode = failed ? 1 : 0;
