/*
 * Times the application from its start to a usable main window, against the same browser that
 * opens a tiny page by itself. Both sides keep their profiles in one temporary folder, and both
 * use the fixture's way to wait for a page. The bare browser gets the application's own switches,
 * less those that would make it start differently, so that the difference comes from the
 * application.
 */
import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { browserSwitches } from '../packages/desktop-shell/browser/browser-switches.js';
import { findBrowser } from '../packages/desktop-shell/browser/find-browser.js';
import { type LocalServices, startLocalServices } from '../packages/local-services/index.js';
import type { Benchmark } from './benchmark.js';
import { timeUntilApplicationIsUsable, timeUntilUsable } from './fixtures/time-until-usable.js';

let folder: string;
let services: LocalServices;

export default {
  name: 'from the start to a usable main window, against the same browser with an empty page',
  target: 1.8,

  async prepare() {
    folder = mkdtempSync(join(tmpdir(), 'ambrel-start-'));
    services = await startLocalServices({ anyPort: true });
  },

  /** Starts with data and a profile of earlier starts, as on every day but the first. */
  subject: () => timeUntilApplicationIsUsable(folder, services.addresses),

  baseline: () =>
    timeUntilUsable({
      start(port) {
        // The profile stays between rounds, so later ones start with what the browser has already
        // stored in it.
        const profile = join(folder, 'bare');
        const switches = browserSwitches({ executable: '', profile, headless: true, debugPort: port });
        const own = ['--remote-debugging-pipe=cbor', '--no-startup-window']; // of the application's way to open windows
        // The replacement takes one name out of a list joined by commas and leaves the other
        // features in that switch as they are.
        const others = switches
          .filter((name) => !own.includes(name))
          .map((name) => name.replace(',SpareRendererForSitePerProcess', '')); // a bare browser has a process in reserve
        // The page is a `data:` address, so neither a server nor the network has a part in the
        // time.
        return spawn(findBrowser(), [...others, 'data:text/html,<p>Empty'], { stdio: 'ignore' });
      },
      page: 'data:text/html',
      isUsable: `document.readyState === 'complete'`,
    }),

  async dispose() {
    await services.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  },
} satisfies Benchmark;
