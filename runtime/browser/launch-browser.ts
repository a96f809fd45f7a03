import { spawn } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import type { ConnectOverCDPTransport } from 'playwright-core';

/** What the driver would start a browser with, except for what pages could use against the agent. */
const switches = [
  '--headless',
  '--no-startup-window',
  '--remote-debugging-pipe',
  // It works for one agent and keeps nothing: what browsers do for their owners beside that only costs time.
  `--disable-features=${[
    // Each page would bring two hidden ones for an address bar that nobody sees.
    'WebUIOmniboxPopup',
    'WebUIOmniboxAimPopup',
    'AimEnabled',
    'DestroyProfileOnBrowserClose',
    'LensOverlay',
    'MediaRouter',
    'NetworkTimeServiceQuerying',
    'OptimizationHints',
    'PreconnectToSearch',
    'msEdgeUpdateLaunchServicesPreferredVersion',
    'msForceBrowserSignIn',
    // The driver relies on the rest.
    'AvoidCorsURLLoaderRestartOnRedirect',
    'AvoidUnnecessaryBeforeUnloadCheckSync',
    'HttpsFirstBalancedModeAutoEnable',
    'HttpsUpgrades',
    'PaintHolding',
    'SuppressFullscreenFromUnfocusedView',
    'TcpPortRandomizationWin',
    'ThirdPartyStoragePartitioning',
  ]}`,
  '--enable-features=CDPScreenshotNewSurface,SkipListAccountsWithoutGaiaCookies',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-component-extensions-with-background-pages',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-edgeupdater',
  '--disable-extensions',
  '--disable-field-trial-config',
  '--disable-search-engine-choice-screen',
  '--disable-stack-profiler',
  '--disable-sync',
  '--disable-updater-scheduler',
  '--metrics-recording-only',
  '--no-default-browser-check',
  '--no-first-run',
  '--no-service-autorun',
  '--optimization-guide-performance-class=8',
  '--password-store=basic',
  '--use-mock-keychain',
  // Pages go on as if somebody looked at them, and look the same everywhere.
  '--allow-pre-commit-input',
  '--blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4',
  '--disable-back-forward-cache',
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-dev-shm-usage',
  '--disable-hang-monitor',
  '--disable-ipc-flooding-protection',
  '--disable-prompt-on-repost',
  '--disable-renderer-backgrounding',
  '--enable-unsafe-swiftshader',
  '--force-color-profile=srgb',
  '--hide-scrollbars',
  '--mute-audio',
  // On Windows the browser may start itself again, and would lose its pipe with it.
  '--do-not-de-elevate',
  '--edge-skip-compat-layer-relaunch',
  // Nothing may leave this machine but through the proxy of the pages, which also resolves the names.
  '--disable-quic',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
  '--force-webrtc-ip-handling-policy=disable_non_proxied_udp', // its name in older browsers
  '--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1',
];

export const browserSwitches = (profile: string): string[] => [
  ...switches,
  `--user-data-dir=${profile}`,
  // It visits foreign pages, but Chromium cannot start its sandbox for root.
  ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
];

/**
 * Browsers start the user's programs for these addresses unasked: any page could open letters of its own in the mail
 * program.
 */
const addressesOfPrograms = ['mailto:*', 'news:*', 'snews:*'];

/** What no switch can say. */
export function prepareProfile(profile: string): void {
  const settings = join(profile, 'Default');
  mkdirSync(settings, { recursive: true });
  writeFileSync(join(settings, 'Preferences'), JSON.stringify({ policy: { url_blocklist: addressesOfPrograms } }));
}

/**
 * Starts a browser, and gives the pipe over which the driver works with it. The driver could do both, but takes as long to
 * load as the browser to start.
 */
export function launchBrowser(
  program: string,
  profile: string,
  environment: NodeJS.ProcessEnv,
): ConnectOverCDPTransport {
  const browser = spawn(program, browserSwitches(profile), {
    detached: process.platform !== 'win32', // it leads a process group, which can be killed as a whole
    env: environment,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  });
  browser.on('error', console.error);
  browser.stderr?.pipe(process.stderr);
  const [input, output] = browser.stdio.slice(3) as [Writable, Readable];
  input.on('error', () => {}); // the browser has ended while a command was being written
  let hasEnded = false;
  const ended = new Promise<void>((resolve) => {
    browser.once('close', () => {
      hasEnded = true;
      // Some of its processes take their time to notice.
      if (process.platform !== 'win32' && browser.pid !== undefined) killBrowser(browser.pid);
      pipe.onclose?.();
      resolve();
    });
  });
  process.once('exit', () => {
    if (!hasEnded && browser.pid !== undefined) killBrowser(browser.pid);
  });
  const pipe: ConnectOverCDPTransport = {
    send(message) {
      if (hasEnded) queueMicrotask(() => pipe.onclose?.());
      else input.write(`${JSON.stringify(message)}\0`);
    },
    /** The driver waits for what this gives. */
    close() {
      pipe.onmessage = undefined;
      pipe.send({ id: 0, method: 'Browser.close' });
      return ended;
    },
  };
  readMessages(output, (message) => pipe.onmessage?.(message));
  return pipe;
}

function readMessages(output: Readable, receive: (message: object) => void): void {
  let begun: Buffer[] = [];
  output.on('data', (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const message = Buffer.concat([...begun, chunk.subarray(start, end)]);
      // Whoever waits for one message goes on before the next arrives.
      setImmediate(() => receive(JSON.parse(message.toString())));
      begun = [];
      start = end + 1;
    }
    begun.push(chunk.subarray(start));
  });
}

/** Ends the browser with all of its processes. */
export function killBrowser(pid: number): void {
  try {
    process.kill(process.platform === 'win32' ? pid : -pid, 'SIGKILL');
  } catch {
    // It has gone by itself.
  }
}
