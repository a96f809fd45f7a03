import { spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import type { BrowserOptions } from '../browser/browser-switches.js';
import { findBrowser } from '../browser/find-browser.js';
import { EventHub } from '../event-hub.js';
import type { ApplicationEvents, ApplicationFolders, ProcessGone, ShellApplication } from '../shell-application.js';
import { noteStart } from './crash-dump-notes.js';
import { writeDesktopEntry } from './desktop-entry.js';
import { acquireSingleInstance } from './single-instance.js';
import { systemLanguages, type UserFolder, userFolder } from './user-environment.js';

export interface HostApplicationOptions {
  packaged: boolean;
  version: string;
  applicationRoot: string;
  resourcesRoot: string;
  browserExecutable?: string;
  headless: boolean;
  debugPort?: number;
  startBrowser(options: BrowserOptions): void;
  /** Ends everything that this process has started. */
  close(): Promise<void>;
}

export class HostApplication implements ShellApplication {
  readonly packaged: boolean;
  readonly version: string;
  readonly applicationRoot: string;
  readonly resourcesRoot: string;
  readonly executablePath = process.execPath;
  readonly #options: HostApplicationOptions;
  readonly #events = new EventHub<ApplicationEvents & { 'child-gone': [ProcessGone] }>();
  readonly #quitTests = new Set<{ allowsQuit(): boolean }>();
  #name = 'application';
  #folders: ApplicationFolders | undefined;
  /** What the dumps are to be known by; without it there are none. */
  #crashDumpNotes: Record<string, string> | undefined;
  #ready: Promise<void> | undefined;
  #isReady = false;
  #exiting = false;

  constructor(options: HostApplicationOptions) {
    this.packaged = options.packaged;
    this.version = options.version;
    this.applicationRoot = options.applicationRoot;
    this.resourcesRoot = options.resourcesRoot;
    this.#options = options;
  }

  get name(): string {
    return this.#name;
  }

  get folders(): ApplicationFolders {
    if (!this.#folders) throw new Error('Call setFolders first: the browser needs a profile');
    return this.#folders;
  }

  setName(name: string): void {
    this.#name = name;
  }

  setProcessTitle(title: string): void {
    // The system's lists of tasks show this name, and the arguments stay, by which people and scripts find the process.
    if (process.platform === 'linux') writeFileSync('/proc/self/comm', title);
    else process.title = title;
  }

  setDockIcon(path: string, launcher?: readonly string[]): void {
    // On macOS the dock shows the browser's own icon; only a packaged application could have another.
    if (process.platform !== 'linux' || this.#options.headless) return;
    try {
      writeDesktopEntry({ name: this.#name, iconPath: path, launcher });
    } catch (error) {
      console.warn(`[desktop-shell] The windows keep a blurred icon: ${error}`);
    }
  }

  setFolders(folders: ApplicationFolders): void {
    this.#folders = folders;
  }

  acquireSingleInstance(onSecondInstance: () => unknown): Promise<boolean> {
    return acquireSingleInstance(this.#name, this.folders.profile, onSecondInstance);
  }

  startCrashDumps({ productName, extra }: Parameters<ShellApplication['startCrashDumps']>[0]): void {
    this.#crashDumpNotes = { productName, ...extra };
  }

  whenReady(): Promise<void> {
    this.#ready ??= this.#start();
    return this.#ready;
  }

  isReady(): boolean {
    return this.#isReady;
  }

  userFolder(name: UserFolder): string {
    return userFolder(name);
  }

  systemLanguages(): string[] {
    return systemLanguages();
  }

  on(event: keyof ApplicationEvents, listener: () => void): () => void {
    return this.#events.on(event, listener);
  }

  onBeforeQuit(allowsQuit: () => boolean): () => void {
    const entry = { allowsQuit };
    this.#quitTests.add(entry);
    return () => void this.#quitTests.delete(entry);
  }

  onChildGone(listener: (details: ProcessGone) => void): () => void {
    return this.#events.on('child-gone', listener);
  }

  quit(): void {
    // Every listener hears of the quit, also when an earlier one holds it back.
    const answers = [...this.#quitTests].map(({ allowsQuit }) => allowsQuit());
    if (answers.every(Boolean)) this.exit(0);
  }

  exit(code: number): void {
    if (this.#exiting) return;
    this.#exiting = true;
    // Waits for the browser's own end, or the next instance would find its profile in use.
    this.#options
      .close()
      .catch((error) => console.error(`[desktop-shell] ${error}`))
      .finally(() => process.exit(code));
  }

  relaunch(): void {
    process.once('exit', () => {
      const { execPath, execArgv, argv } = process;
      // Apart from us also on Windows, where it would end with this process. All that it starts there hides its console.
      spawn(execPath, [...execArgv, ...argv.slice(1)], { detached: true, stdio: 'inherit' }).unref();
    });
  }

  allWindowsClosed(): void {
    if (!this.#exiting) this.#events.emit('all-windows-closed');
  }

  childGone(details: ProcessGone): void {
    this.#events.emit('child-gone', details);
  }

  async #start(): Promise<void> {
    const { profile, cache, logs, crashDumps } = this.folders;
    const { browserExecutable, headless, debugPort, startBrowser, version } = this.#options;
    if (this.#crashDumpNotes) noteStart(crashDumps, { ...this.#crashDumpNotes, version });
    startBrowser({
      executable: browserExecutable ?? findBrowser(),
      profile,
      headless,
      windowClass: this.#name,
      cacheFolder: cache,
      logFolder: logs,
      ...(this.#crashDumpNotes ? { crashDumpFolder: crashDumps } : {}),
      ...(debugPort ? { debugPort } : {}),
    });
    // The first signal asks for an orderly quit; a second one ends the process as usual.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, () => this.quit());
    // Who has started us over a channel is gone, perhaps since before we listened.
    process.once('disconnect', () => this.quit());
    if (process.connected === false) this.quit();
    this.#isReady = true;
  }
}
