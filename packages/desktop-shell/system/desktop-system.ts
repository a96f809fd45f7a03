import { spawn } from 'node:child_process';
import { access } from 'node:fs/promises';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { browserSwitchesForRoot } from '../browser/browser-switches.js';
import type { ShellSystem } from '../shell-system.js';
import { isInstalled, type ProgramResult, runProgram } from './run-program.js';

/** What the shell asks of the desktop around it, by the programs that every Linux desktop has. */
export class DesktopSystem implements ShellSystem {
  readonly #installedBrowser: () => string;

  constructor(installedBrowser: () => string) {
    this.#installedBrowser = installedBrowser;
  }

  async openPath(path: string): Promise<string | undefined> {
    const { code, errorText } = await run('xdg-open', [path], 'xdg-utils');
    return code === 0 ? undefined : errorText || `xdg-open ended with code ${code}`;
  }

  async openUrl(url: string): Promise<void> {
    refuseOtherThanWeb(url);
    const { code } = await run('xdg-open', [url], 'xdg-utils');
    // No browser is chosen as the user's own, or it does not start: the one that draws our windows can show pages too.
    if (code !== 0) await startDetached(this.#installedBrowser(), [...browserSwitchesForRoot(), url]);
  }

  async revealPath(path: string): Promise<void> {
    await access(path);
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
    succeed(await run('xdg-open', [dirname(path)], 'xdg-utils'), `${path} could not be shown`);
  }

  async moveToTrash(path: string): Promise<void> {
    await moveToTrash(path);
  }
}

/** Without a display there is nothing to show; what can be checked is checked. */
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

function startDetached(command: string, args: readonly string[]): Promise<void> {
  const child = spawn(command, args, { detached: true, stdio: 'ignore' });
  child.unref();
  return new Promise((resolve, reject) => {
    child.once('spawn', resolve);
    child.once('error', reject);
  });
}

async function moveToTrash(path: string): Promise<void> {
  await access(path);
  succeed(await run('gio', ['trash', '--', path], 'libglib2.0-bin'), `${path} could not be moved to the trash`);
}

async function run(program: string, args: readonly string[], debianPackage: string): Promise<ProgramResult> {
  if (process.platform !== 'linux') throw new Error(`The shell cannot do this on ${process.platform} yet`);
  if (!isInstalled(program))
    throw new Error(`The program ${program} is missing. On Debian: apt install ${debianPackage}`);
  return runProgram(program, args);
}

function succeed({ code, errorText }: ProgramResult, failure: string): void {
  if (code !== 0) throw new Error(`${failure}: ${errorText || `exit code ${code}`}`);
}

/** Other schemes start programs, with whatever the address says. */
function refuseOtherThanWeb(url: string): void {
  const { protocol } = new URL(url);
  if (protocol !== 'https:' && protocol !== 'http:') throw new Error(`Only web pages can be opened, not ${protocol}`);
}
