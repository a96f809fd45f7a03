/*
 * Builds pages with Vite into one temporary folder and opens them in a browser that starts with
 * the first page. build must come before open, and close ends the browser and deletes the folder.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, Page } from 'playwright-core';
import { build } from 'vite';
import { openBuiltPage, startBrowser } from '../../renderer/testing/preview-browser.js';

/** Pages of this repository, built as the application has them, in a browser of their own. */
export class BuiltPages {
  readonly #site = mkdtempSync(join(tmpdir(), 'ambrel-frames-'));
  #browser?: Browser;

  async build(root: string, page: string): Promise<void> {
    // Each root gets a folder of its own, so emptying it spares other builds. The path for open
    // therefore begins with the root, as in renderer/testing/preview.html.
    const outDir = join(this.#site, root);
    const input = join(root, page);
    await build({
      root,
      configFile: 'tools/pages.config.ts',
      logLevel: 'error',
      build: { outDir, emptyOutDir: true, rolldownOptions: { input } },
    });
  }

  async open(path: string, viewport: { width: number; height: number }): Promise<Page> {
    this.#browser ??= await startBrowser();
    return openBuiltPage(this.#browser, { site: this.#site, path, viewport });
  }

  async close(): Promise<void> {
    await this.#browser?.close();
    rmSync(this.#site, { recursive: true, force: true });
  }
}
