#!/usr/bin/env node
// Pictures of the pages, with the fake bridge and its sample data, in both appearances and both languages:
//   node renderer/testing/take-pictures.mjs <folder> [query of preview.html] [--size 1280x800] [--press <selector>]…
//   node renderer/testing/take-pictures.mjs /tmp/pictures 'scene=sign-in'
//   node renderer/testing/take-pictures.mjs /tmp/pictures 'specimen=blocks' --press '#open-dialog'
// The folder must lie outside the repository. Errors of the page are printed and make the exit code 1.
import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { runnerImport } from 'vite';

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { size: { type: 'string', default: '1280x800' }, press: { type: 'string', multiple: true, default: [] } },
});
const [folder, query = ''] = positionals;
if (!folder) throw new Error('Name a folder for the pictures');
const [width, height] = values.size.split('x').map(Number);

const { module } = await runnerImport('./renderer/testing/preview-browser.ts', { configFile: false });
const browser = new module.PreviewBrowser();
try {
  await browser.start();
  mkdirSync(folder, { recursive: true });
  for (const theme of ['light', 'dark']) {
    for (const locale of ['en-US', 'zh-CN']) {
      const page = await browser.open(`${query}&theme=${theme}&locale=${locale}`, { width, height });
      await page.waitForLoadState('networkidle');
      for (const selector of values.press) await page.click(selector);
      // Entering takes 180 ms.
      await page.waitForTimeout(300);
      const name = [query.replace(/[^\w-]+/g, '-') || 'main', theme, locale].join('-');
      await page.screenshot({ path: join(folder, `${name}.png`) });
      console.log(resolve(folder, `${name}.png`));
      for (const error of await page.pageErrors()) {
        process.exitCode = 1;
        console.error(error.message);
      }
      await page.close();
    }
  }
} finally {
  await browser.close();
}
