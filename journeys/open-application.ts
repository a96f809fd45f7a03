import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, readFileSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { expect, onTestFinished, vi } from 'vitest';
import { applicationProcesses, killProcess } from '../host/start-up/testing/application-processes.js';
import { endWithParent } from '../packages/desktop-shell/system/end-with-parent.js';
import { fakeKeyStore } from '../packages/desktop-shell/testing/fake-key-store.js';
import type { LocalServicesControl } from '../packages/local-services/index.js';
import { freePort } from '../platform/free-port.js';
import { temporaryFolder } from '../platform/temporary-folder.js';
import type { AppLocale } from '../shared/copy/locale.js';
import { projectRoot } from './project-root.js';
import type { OtherSystem } from './stand-ins/other-system.js';
import { type RunningServices, startServices } from './start-services.js';

export interface ApplicationOptions {
  /** What the system speaks, and how it looks. */
  locale?: AppLocale;
  appearance?: 'light' | 'dark';
  /** Where the application finds itself; on this machine unless given. */
  system?: OtherSystem;
  /** Puts data there that the user has from before. */
  bringData?(dataRoot: string, home: string): void;
  /** Kills a first start as soon as this is true, before the user gets to see a window. */
  killFirstStartWhen?(dataRoot: string): boolean;
}

const startLimit = { timeout: 30_000, interval: 50 };
const endLimit = { timeout: 15_000, interval: 50 };

/** The built application as a person has it, with a home and online services of its own. It ends with the test. */
export async function openApplication(options: ApplicationOptions = {}): Promise<Application> {
  const home = temporaryFolder();
  fakeKeyStore();
  onTestFinished(() => void vi.unstubAllEnvs());
  const application = new Application(home, options, await startServices());
  onTestFinished(() => application.end());
  onTestFinished(async ({ task }) => {
    if (task.result?.state === 'fail') await application.explain(task.name);
  });
  const dataRoot = join(home, 'data');
  options.bringData?.(dataRoot, home);
  const { killFirstStartWhen } = options;
  if (killFirstStartWhen) await application.startUntil(() => killFirstStartWhen(dataRoot));
  await application.start();
  return application;
}

export class Application {
  /** The user's home folder. */
  readonly home: string;
  readonly locale: AppLocale;
  readonly #options: ApplicationOptions;
  readonly #services: RunningServices;
  #page?: Page;
  #host?: ChildProcess;
  #errorText = '';

  constructor(home: string, options: ApplicationOptions, services: RunningServices) {
    this.home = home;
    this.locale = options.locale ?? 'en-US';
    this.#options = options;
    this.#services = services;
  }

  /** The main window: another one after each start. */
  get page(): Page {
    if (!this.#page) throw new Error('The application has not started');
    return this.#page;
  }

  get services(): LocalServicesControl {
    return this.#services.control;
  }

  /** What the user will choose in the next dialog of the system. */
  willChoose(...paths: string[]): void {
    appendFileSync(this.#dialogAnswers, `${JSON.stringify(paths.map((path) => this.#pathOf(path)))}\n`);
  }

  async start(): Promise<void> {
    const debugPort = await freePort();
    const host = this.#spawnHost(debugPort);
    this.#host = host;
    host.stderr?.setEncoding('utf8').on('data', (text: string) => {
      this.#errorText += text;
    });
    this.#page = await vi.waitFor(async () => {
      if (host.exitCode !== null) throw new Error(`The application ended with code ${host.exitCode}`);
      return mainWindow(debugPort);
    }, this.#here(startLimit));
    this.#page.setDefaultTimeout(this.#here({ timeout: 15_000 }).timeout);
    await this.#page.emulateMedia({ colorScheme: this.#options.appearance ?? 'light' });
  }

  /** A start that a crash of everything ends as soon as this is true. */
  async startUntil(isTrue: () => boolean): Promise<void> {
    this.#spawnHost(await freePort());
    await expect.poll(isTrue, { ...startLimit, interval: 5 }).toBe(true);
    await this.end();
  }

  /** Closes it as the user does, who expects it to end without a word. */
  async close(): Promise<void> {
    await this.page.close();
    await this.#ended();
    await expect.poll(() => this.#host?.exitCode).toBe(0);
  }

  /** Has the application use itself, as these switches in its environment say, until it ends. Answers what it has told of it. */
  async checkItself(switches: Record<string, string>): Promise<string[]> {
    const { length: before } = this.#readLog();
    const host = this.#spawnHost(await freePort(), switches);
    await once(host, 'exit');
    await this.#ended();
    return this.#readLog()
      .slice(before)
      .flatMap((line) => /\[Diagnostics\] (.*)/.exec(line)?.[1] ?? []);
  }

  async restart(): Promise<void> {
    await this.close();
    await this.start();
  }

  /** Ends a part as a crash does. Without the host nothing stays; without the runtime the host goes on. */
  async kill(part: 'host' | 'runtime'): Promise<void> {
    const [id] = applicationProcesses(this.home, part === 'host' ? 'out/host/index.js' : 'Ambrel Agent Runtime');
    if (!id) throw new Error(`There is no ${part} to kill`);
    killProcess(id);
    if (part === 'host') await this.#ended();
  }

  async end(): Promise<void> {
    for (const id of applicationProcesses(this.home)) killProcess(id);
    await this.#ended();
  }

  /** Says what can be seen of a failure from outside. */
  async explain(name: string): Promise<void> {
    const picture = join(projectRoot, 'node_modules', '.cache', 'journeys', `${name}.png`);
    await this.#page?.screenshot({ path: picture }).then(
      () => console.error(`The window when the journey failed: ${picture}`),
      () => console.error('There was no window when the journey failed'),
    );
    // First, as an application that did not even start has left no log.
    console.error(this.#errorText);
    console.error(this.readTroubles().join('\n'));
  }

  /** What the application has noted as wrong. */
  readTroubles(): string[] {
    return this.#readLog().filter((line) => /^\S+ (?:WARN|ERROR)/.test(line));
  }

  #readLog(): string[] {
    return readFileSync(join(this.#dataRoot, 'logs', 'ambrel.log'), 'utf8').split('\n');
  }

  #spawnHost(debugPort: number, environment: Record<string, string> = {}): ChildProcess {
    const { addresses } = this.#services;
    const { system } = this.#options;
    const [node, ...args] = system?.command ?? [process.execPath, ...endWithParent()];
    const program = realpathSync(join(projectRoot, 'out', 'host', 'index.js')); // Wine follows no links
    return spawn(node!, [...args, this.#pathOf(program)], {
      cwd: projectRoot,
      stdio: ['ignore', 'ignore', 'pipe'],
      env: {
        ...process.env,
        HOME: this.home,
        LANG: `${this.locale.replace('-', '_')}.UTF-8`,
        LANGUAGE: '',
        LC_ALL: '',
        AMBREL_STAGE: 'dev',
        AMBREL_WEB_BASE_URL: addresses.webBaseUrl,
        AMBREL_AUTH_BASE_URL: addresses.apiBaseUrl,
        AMBREL_OPENAPI_BASE_URL: addresses.openApiBaseUrl,
        AMBREL_NPM_REGISTRY: `${addresses.secureBaseUrl}/registry`,
        NODE_EXTRA_CA_CERTS: this.#pathOf(addresses.certificateFile),
        AMBREL_USER_DATA_PATH: this.#pathOf(this.#dataRoot),
        AMBREL_SHELL_HEADLESS: '1',
        AMBREL_SHELL_DEBUG_PORT: String(debugPort),
        AMBREL_SHELL_DIALOG_ANSWERS: this.#pathOf(this.#dialogAnswers),
        ...system?.environment,
        ...environment,
      },
    });
  }

  #here<Limit extends { timeout: number }>(limit: Limit): Limit {
    return { ...limit, timeout: limit.timeout * (this.#options.system?.slowness ?? 1) };
  }

  #pathOf(path: string): string {
    return this.#options.system?.pathOf(path) ?? path;
  }

  get #dataRoot(): string {
    return join(this.home, 'data');
  }

  get #dialogAnswers(): string {
    return join(this.home, 'dialog-answers');
  }

  async #ended(): Promise<void> {
    await vi.waitFor(() => {
      const running = applicationProcesses(this.home);
      if (running.length) throw new Error(`These processes of the application do not end: ${running}`);
    }, this.#here(endLimit));
  }
}

async function mainWindow(debugPort: number): Promise<Page> {
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${debugPort}`);
  const pages = browser.contexts().flatMap((context) => context.pages());
  const page = pages.find((candidate) => {
    const { pathname, searchParams } = new URL(candidate.url());
    return pathname.endsWith('/dist/index.html') && !searchParams.has('window');
  });
  if (page) return page;
  await browser.close();
  throw new Error('There is no main window');
}
