import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { access } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { browserSwitchesForRoot } from '../browser/browser-switches.js';
import type { ShellSystem } from '../shell-system.js';
import { isInstalled, requireProgram, runProgram } from './run-program.js';
import { askSystem } from './system-scripts.js';

/**
 * How long a program must run to count as showing what it was given. On desktops that start no programs themselves,
 * `xdg-open` becomes the program that it opens.
 */
const SHOWING_MS = 5_000;

/** What the shell asks of the desktop around it, by the programs that come with it. */
export class DesktopSystem implements ShellSystem {
  readonly #installedBrowser: () => string;
  readonly #showingMs: number;

  constructor(installedBrowser: () => string, showingMs = SHOWING_MS) {
    this.#installedBrowser = installedBrowser;
    this.#showingMs = showingMs;
  }

  async openPath(path: string): Promise<string | undefined> {
    return (await this.#open(path)) ? undefined : `No program opens ${path}`;
  }

  async openUrl(url: string): Promise<void> {
    refuseOtherThanWeb(url);
    if (await this.#open(url)) return;
    // No browser is chosen as the user's own, or it does not start: the one that draws our windows can show pages too.
    await once(startDetached(this.#installedBrowser(), [...browserSwitchesForRoot(), url]), 'spawn');
  }

  async revealPath(path: string): Promise<void> {
    await access(path);
    const selecting = selector(path);
    if (selecting) return void (await once(selecting, 'spawn'));
    const call = [
      '--session',
      '--dest',
      'org.freedesktop.FileManager1',
      '--object-path',
      '/org/freedesktop/FileManager1',
    ];
    const items = `['${pathToFileURL(path).href.replaceAll("'", '%27')}']`;
    const selected =
      isInstalled('gdbus') &&
      (await runProgram('gdbus', ['call', ...call, '--method', 'org.freedesktop.FileManager1.ShowItems', items, '']));
    if (selected && selected.code === 0) return;
    // A file manager that cannot select shows the folder at least.
    if (!(await this.#open(dirname(path)))) throw new Error(`No program shows the folder of ${path}`);
  }

  async moveToTrash(path: string): Promise<void> {
    await moveToTrash(path);
  }

  /** Whether the user's program for it has taken it. */
  async #open(target: string): Promise<boolean> {
    const [program, ...args] = opener(target);
    if (process.platform === 'linux') requireProgram('xdg-open', 'xdg-utils');
    const opening = startDetached(program, args);
    const limit = new AbortController();
    try {
      return await Promise.race([
        once(opening, 'exit').then(([code]) => code === 0),
        delay(this.#showingMs, true, { signal: limit.signal }),
      ]);
    } finally {
      limit.abort();
    }
  }
}

/** A system without a display: there is nothing to show; what can be checked is checked. */
export class HeadlessSystem implements ShellSystem {
  async openPath(path: string): Promise<string | undefined> {
    return access(path).then(
      () => undefined,
      (error: Error) => error.message,
    );
  }

  /** Visits pages of this machine, so that a sign-in with a server under test completes by itself. */
  async openUrl(url: string): Promise<void> {
    refuseOtherThanWeb(url);
    if (new URL(url).hostname !== '127.0.0.1') return;
    const response = await fetch(url);
    await response.body?.cancel();
  }

  async revealPath(path: string): Promise<void> {
    await access(path);
  }

  async moveToTrash(path: string): Promise<void> {
    await moveToTrash(path);
  }
}

/** The program of the system that opens what it is given with the program of the user's choice. */
function opener(target: string): [program: string, ...args: string[]] {
  if (process.platform === 'darwin') return ['open', target];
  if (process.platform === 'win32') return ['rundll32.exe', 'url.dll,FileProtocolHandler', target];
  return ['xdg-open', target];
}

/** Shows the folder of a file, with the file selected. Linux has no program for it. */
function selector(path: string): ChildProcess | undefined {
  if (process.platform === 'darwin') return startDetached('open', ['-R', path]);
  // It takes the path in quotes of its own only, and ends with 1 also when all is well.
  if (process.platform === 'win32') return startDetached('explorer.exe', [`/select,"${path}"`], { verbatim: true });
  return undefined;
}

/** A program of the user's: it stays when this one ends, and does not hear of Ctrl+C in our terminal. */
function startDetached(command: string, args: readonly string[], { verbatim = false } = {}): ChildProcess {
  const child = spawn(command, args, { detached: true, stdio: 'ignore', windowsVerbatimArguments: verbatim });
  child.unref();
  return child;
}

async function moveToTrash(path: string): Promise<void> {
  await access(path);
  if (process.platform !== 'linux') return void (await askSystem('trash', { path }));
  requireProgram('gio', 'libglib2.0-bin');
  const { code, errorText } = await runProgram('gio', ['trash', '--', path]);
  if (code !== 0) throw new Error(`${path} could not be moved to the trash: ${errorText || `exit code ${code}`}`);
}

/** Other schemes start programs, with whatever the address says. */
function refuseOtherThanWeb(url: string): void {
  const { protocol } = new URL(url);
  if (protocol !== 'https:' && protocol !== 'http:') throw new Error(`Only web pages can be opened, not ${protocol}`);
}
