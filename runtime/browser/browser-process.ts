import { rmSync } from 'node:fs';
import { chromium, type LaunchOptions } from 'playwright-core';

// A process of its own that has the agent's browser and outlives nobody: when the runtime lets go of it, or is killed, it
// ends the browser and removes what that has written. Its arguments are the folder for this and which browser to start.

export interface StartedBrowser {
  /** Where the driver connects to. */
  endpoint: string;
  /** Of the browser, which leads a process group. */
  pid: number | undefined;
}

const gracefulEndMs = 3_000;
const [folder = '', browser = ''] = process.argv.slice(2);

const environment = { ...process.env };
// Of its own accord the browser reaches nobody: only pages have a proxy.
for (const name of Object.keys(environment)) if (/_proxy$/i.test(name)) delete environment[name];
// The driver makes the profile in the folder for temporary files. The browser itself keeps the real one: the paths of its
// sockets must be short.
for (const name of ['TMPDIR', 'TEMP', 'TMP']) process.env[name] = folder;

const starting = chromium.launchServer({
  ...(JSON.parse(browser) as LaunchOptions),
  env: environment,
  // It visits foreign pages. Chromium cannot start its sandbox for root.
  chromiumSandbox: process.getuid?.() !== 0,
  handleSIGINT: false,
  handleSIGTERM: false,
  handleSIGHUP: false,
  args: [
    // Nothing may leave this machine but through the proxy, which also resolves the names.
    '--disable-quic',
    '--webrtc-ip-handling-policy=disable_non_proxied_udp',
    '--force-webrtc-ip-handling-policy=disable_non_proxied_udp', // its name in older browsers
    '--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1',
  ],
});

async function end(exitCode = 0): Promise<never> {
  try {
    const server = await starting;
    const timer = setTimeout(() => void server.kill(), gracefulEndMs);
    await server.close();
    clearTimeout(timer);
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    process.exit(exitCode);
  }
}

process.once('disconnect', () => void end());
// A terminal sends them to all of its processes. The runtime says when it no longer needs the browser.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => {});

try {
  const server = await starting;
  server.once('close', () => void end());
  process.send?.({ endpoint: server.wsEndpoint(), pid: server.process().pid } satisfies StartedBrowser);
} catch (failure) {
  console.error(failure);
  await end(1);
}
