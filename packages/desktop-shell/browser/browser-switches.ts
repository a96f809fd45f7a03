export interface BrowserOptions {
  executable: string;
  profile: string; // folder; one browser at a time
  headless: boolean;
  windowClass?: string; // under which the desktop groups the windows
  cacheFolder?: string;
  logFolder?: string;
  crashDumpFolder?: string; // without it, crashes leave no dump
  debugPort?: number;
}

const common = [
  '--remote-debugging-pipe=cbor',
  '--no-startup-window',
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  '--disable-extensions',
  // Nobody is asked before the browser looks up and greets the servers that a page names (`preconnect`), and even their
  // names can carry something out. Only servers on this machine can be the application's own.
  '--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE localhost, EXCLUDE 127.0.0.1',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
  '--force-webrtc-ip-handling-policy=disable_non_proxied_udp', // its name in older browsers
  '--no-proxy-server', // it would look them up for us
  '--disable-default-apps',
  '--disable-search-engine-choice-screen',
  '--password-store=basic', // the profile holds no passwords, and the desktop's key store would ask for its own
  '--use-mock-keychain', // the same on macOS
  // On Windows the browser may start itself again, and would lose our pipe with it.
  '--do-not-de-elevate',
  '--edge-skip-compat-layer-relaunch',
  // While we listen to a page, each error that it makes needs its place in the program. Large libraries make some while they
  // are loaded, and the whole program would be read once more for that.
  '--js-flags=--no-enable-lazy-source-positions',
  '--disable-pinch',
  `--disable-features=${[
    'Translate',
    'MediaRouter',
    'OptimizationHints',
    'OverscrollHistoryNavigation',
    // Each headless window would bring two hidden pages for an address bar that nobody sees.
    'WebUIOmniboxPopup',
    'WebUIOmniboxAimPopup',
    // Large answers come over a port of this machine, which would else be closed to pages. All that these ask for on their
    // own is checked before.
    'LocalNetworkAccessChecks',
    'BlockInsecurePrivateNetworkRequests',
    // It would start a process in reserve first, and the page of the first window waits for its own.
    'SpareRendererForSitePerProcess',
  ]}`,
  // The first page would wait for a process for requests, too. That keeps apart what comes from the internet, and nothing of
  // it gets here.
  '--enable-features=NetworkServiceInProcess2',
  '--autoplay-policy=no-user-gesture-required',
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
];

/** A window that others cover need not be drawn; what nobody ever sees must be. */
const unseen = ['--headless=new', '--mute-audio', '--disable-backgrounding-occluded-windows'];

export function browserSwitches(options: BrowserOptions): string[] {
  return [
    ...common,
    ...windowSwitches(options),
    ...(options.headless ? unseen : []),
    ...(options.cacheFolder ? [`--disk-cache-dir=${options.cacheFolder}`] : []),
    ...(options.crashDumpFolder ? [] : ['--disable-breakpad']),
    ...(options.debugPort ? [`--remote-debugging-port=${options.debugPort}`] : []),
  ];
}

/** What a request for another window must repeat. */
export function windowSwitches({ profile, windowClass }: BrowserOptions): string[] {
  return [
    `--user-data-dir=${profile}`,
    ...(windowClass ? [`--class=${windowClass}`] : []),
    ...browserSwitchesForRoot(),
  ];
}

export function browserEnvironment({ logFolder, crashDumpFolder }: BrowserOptions): NodeJS.ProcessEnv {
  return {
    ...process.env,
    ...(logFolder ? { CHROME_LOG_FILE: `${logFolder}/browser.log` } : {}),
    ...(crashDumpFolder ? { BREAKPAD_DUMP_LOCATION: crashDumpFolder } : {}),
  };
}

/** Chromium does not start its sandbox for root; the second switch hides its warning bar. */
export function browserSwitchesForRoot(): string[] {
  return process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : ['--test-type'];
}
