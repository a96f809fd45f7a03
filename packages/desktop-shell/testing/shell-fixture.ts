/*
 * Builds a shell without a display for tests, with every file it writes under the folder that the
 * caller passes in. `shellFixture` writes the bridge script there first, then creates the shell
 * and directs its name and folders to the test. The returned `open` runs `writePage`, which turns
 * an HTML fragment into a file, and loads that file in a new window with the bridge script.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createDesktopShell, type DesktopShell, type DesktopShellOptions } from '../desktop-shell.js';
import type { ShellWindow } from '../shell-window.js';

/** Gives the page `shell.call`, `shell.send` and `shell.heard`, a list of everything pushed on the channel `news`. */
const bridgeScript = `
  const heard = [];
  pageBridge.subscribe('news', (payload) => heard.push(payload));
  pageBridge.expose('shell', {
    heard, call: pageBridge.invoke, send: pageBridge.send, filePath: pageBridge.filePath,
  });
`;

export interface ShellFixture {
  shell: DesktopShell;
  /** Opens a window that shows this document. */
  open(html: string, options?: Partial<Parameters<DesktopShell['windows']['create']>[0]>): Promise<ShellWindow>;
  writePage(html: string): string;
}

/** A shell without a display, with all its data in this folder. */
export function shellFixture(folder: string, options: Partial<DesktopShellOptions> = {}): ShellFixture {
  const bridge = join(folder, 'bridge.js');
  writeFileSync(bridge, bridgeScript);

  const shell = createDesktopShell({
    packaged: false,
    version: '1.0.0',
    applicationRoot: folder,
    resourcesRoot: folder,
    headless: true,
    ...options,
  });
  shell.application.setName('shell-test');
  const profile = join(folder, 'profile');
  shell.application.setFolders({
    profile,
    session: profile,
    crashDumps: folder,
    logs: folder,
    cache: join(folder, 'cache'),
  });

  let pages = 0;
  const fixture: ShellFixture = {
    shell,
    writePage(html) {
      // Numbers the pages from 1, so the second call writes `page-2/index.html` with the title
      // "Page 2".
      pages += 1;
      const page = join(folder, `page-${pages}`, 'index.html');
      // Makes the folder `page-N` itself, which must not exist yet: a second fixture in the same
      // folder would throw here.
      mkdirSync(join(page, '..'));
      writeFileSync(page, `<!doctype html><title>Page ${pages}</title>${html}`);
      return page;
    },
    async open(html, windowOptions = {}) {
      const window = shell.windows.create({
        width: 800,
        height: 600,
        title: 'Test',
        bridgeScript: bridge,
        ...windowOptions,
      });
      await window.loadFile(fixture.writePage(html));
      return window;
    },
  };
  return fixture;
}
