/*
 * Builds the desktop shell: one object that offers pages, windows, dialogs, secrets and network
 * access to an application. The parts share single instances, so the channels and schemes that a
 * caller receives are the very objects given to the windows and to the page requests. Visible
 * windows and off-screen views use separate browser objects, and the application closes both.
 * Several parts need one another, so they are joined by functions that look up their counterpart
 * when called.
 */
import { randomBytes } from 'node:crypto';
import { findBrowser } from './browser/find-browser.js';
import { OffscreenBrowser } from './offscreen/offscreen-browser.js';
import type { OffscreenViews } from './offscreen-view.js';
import { ChannelRegistry, type PageChannels } from './page-channels.js';
import { KeyedSecrets, type SecretStore } from './secret-store.js';
import type { ShellApplication } from './shell-application.js';
import { PageClipboard, type ShellClipboard } from './shell-clipboard.js';
import type { ShellDialogs } from './shell-dialogs.js';
import { createShellNetwork, type ShellNetwork, type ShellNetworkOptions } from './shell-network.js';
import { ResourceSchemes, type ShellSchemes } from './shell-schemes.js';
import type { ShellSystem } from './shell-system.js';
import type { ShellWindows } from './shell-window.js';
import { DesktopSystem, HeadlessSystem } from './system/desktop-system.js';
import { HostApplication } from './system/host-application.js';
import { systemKeyStore } from './system/key-stores.js';
import { QueuedDialogs } from './system/queued-dialogs.js';
import { ScriptDialogs } from './system/script-dialogs.js';
import { WindowDialogs } from './system/window-dialogs.js';
import { ZenityDialogs } from './system/zenity-dialogs.js';
import type { UpdateMechanism } from './update-mechanism.js';
import { ApplicationBrowser } from './windows/application-browser.js';
import { ApplicationWindows } from './windows/application-windows.js';
import { LargeMessages } from './windows/large-messages.js';
import { PageRequests } from './windows/page-requests.js';

export interface DesktopShellOptions extends ShellNetworkOptions {
  packaged: boolean;
  version: string;
  applicationRoot: string; // the pages lie below it
  resourcesRoot: string;
  browserExecutable?: string; // default: the installed Chromium, Chrome or Edge
  /** For tests and development; a packaged application ignores the next three. */
  headless?: boolean; // needs no display
  debugPort?: number; // Chromium's debugging port on 127.0.0.1
  dialogAnswersFile?: string; // see system/queued-dialogs.ts
}

export interface DesktopShell {
  readonly application: ShellApplication;
  readonly windows: ShellWindows;
  readonly channels: PageChannels;
  readonly schemes: ShellSchemes;
  readonly offscreen: OffscreenViews;
  readonly dialogs: ShellDialogs;
  readonly system: ShellSystem;
  readonly clipboard: ShellClipboard;
  readonly secrets: SecretStore;
  readonly network: ShellNetwork;
  readonly updates?: UpdateMechanism; // absent where the platform has no update framework, as on Linux
}

export function createDesktopShell(options: DesktopShellOptions): DesktopShell {
  // A packaged application gets an empty object here, so headless becomes false and the other two
  // undefined, whatever the caller passed. Use these three names below rather than the fields of
  // options.
  const { headless = false, debugPort, dialogAnswersFile } = options.packaged ? {} : options;
  const channels = new ChannelRegistry();
  const schemes = new ResourceSchemes();
  const largeMessages = new LargeMessages();
  const requests = new PageRequests(options.applicationRoot, schemes, largeMessages);

  // This is a function so that findBrowser runs only when someone asks for the path, and not at
  // all if the options name one.
  const browserExecutable = () => options.browserExecutable ?? findBrowser();

  // The callback reads application, which is declared further down. That works as long as it runs
  // after this function has got there; a call from within the constructor would throw a
  // ReferenceError. The same holds for cacheFolder below.
  const browser = new ApplicationBrowser(requests, ({ code, signal }) => {
    // A browser ended by SIGKILL has a null code and gives { reason: 'SIGKILL' }, while one that
    // exits with code 1 gives { reason: 'exited', exitCode: 1 }.
    application.childGone({ reason: signal ?? 'exited', ...(code === null ? {} : { exitCode: code }) });
  });
  const offscreen = new OffscreenBrowser({
    executable: browserExecutable,
    cacheFolder: () => application.folders.cache,
    engineVersion: () => browser.engineVersion,
  });
  // Headless and debugPort must follow the spread, since they replace the unfiltered values in
  // options. The application receives the browser's start as a function and so decides when it
  // runs.
  const application: HostApplication = new HostApplication({
    ...options,
    headless,
    debugPort,
    startBrowser: (browserOptions) => browser.start(browserOptions),
    // Both browsers close at the same time, and the application's close waits for both. If one
    // fails, the whole close rejects.
    close: async () => void (await Promise.all([browser.close(), offscreen.close()])),
  });
  const windows = new ApplicationWindows({
    names: { binding: randomName(), receiver: randomName() },
    browser,
    requests,
    channels,
    largeMessages,
    onAllClosed: () => application.allWindowsClosed(),
    quit: () => application.quit(),
  });

  return {
    application,
    windows,
    channels,
    schemes,
    offscreen,
    dialogs: new WindowDialogs(
      headless
        ? new QueuedDialogs(dialogAnswersFile)
        : process.platform === 'linux'
          ? new ZenityDialogs(() => application.name)
          : new ScriptDialogs(),
      () => application.folders.profile,
    ),
    system: headless ? new HeadlessSystem() : new DesktopSystem(browserExecutable),
    clipboard: new PageClipboard(() => windows.focused),
    secrets: new KeyedSecrets(systemKeyStore(application)),
    network: createShellNetwork(options),
  };
}

/**
 * Eight random bytes give 16 hexadecimal digits, so a name has 22 characters and is a valid
 * JavaScript identifier. The two calls above give the binding and the receiver different names
 * that a page cannot predict.
 */
function randomName(): string {
  return `shell_${randomBytes(8).toString('hex')}`;
}
