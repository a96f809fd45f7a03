import { setTimeout as pause } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { endWithParent } from './end-with-parent.js';
import { type LocalServices, type LocalServicesOptions, startLocalServices } from './local-services.js';
import { type LocalServicesAddresses, usualWebBaseUrl } from './open-servers.js';
import { findRunningServices } from './running-services.js';

/** Slow enough to read along and to say something in between. */
const wordDelayMs = 20;
const takeOverIntervalMs = 250;

/** Whoever finds the services of an earlier start running may use them, but not control them. */
type OwnAddresses = LocalServicesAddresses & Pick<LocalServices, 'controlUrl'>;

endWithParent();
console.log(JSON.stringify(await addressesOf(readOptions())));

function readOptions(): LocalServicesOptions {
  try {
    const { values } = parseArgs({
      options: {
        'any-port': { type: 'boolean' },
        'forward-chat': { type: 'string' },
        'forward-images': { type: 'string' },
      },
    });
    for (const option of ['forward-chat', 'forward-images'] as const) {
      const address = values[option];
      if (address === undefined || URL.canParse(address)) continue;
      throw new Error(`--${option} needs the base address of a model server, such as http://127.0.0.1:11434/v1`);
    }
    const { 'any-port': anyPort, 'forward-chat': forwardChatTo, 'forward-images': forwardImagesTo } = values;
    return {
      anyPort,
      forwardChatTo,
      forwardImagesTo,
      market: process.env.AMBREL_MARKET === 'cn' ? 'cn' : 'global',
      wordDelayMs,
    };
  } catch (error) {
    return fail((error as Error).message);
  }
}

/** Those of our own services, or of the ones that an earlier start has running: they serve both. */
async function addressesOf(options: LocalServicesOptions): Promise<LocalServicesAddresses> {
  const own = await serve(options);
  if (typeof own === 'object') return own;
  const running = await findRunningServices(usualWebBaseUrl);
  if (!running) return fail(`Port ${own} is taken by another program. End that program, then start again.`);
  void takeOver(running, options);
  return running;
}

/** The earlier start may end before the application that was started with us, which knows only these addresses. */
async function takeOver(earlier: LocalServicesAddresses, options: LocalServicesOptions): Promise<void> {
  for (;;) {
    await pause(takeOverIntervalMs);
    if (await findRunningServices(earlier.webBaseUrl)) continue;
    // A third start may have been quicker.
    if (typeof (await serve({ ...options, inPlaceOf: earlier })) === 'object') return;
  }
}

/** The addresses, or the port that somebody else has. */
async function serve(options: LocalServicesOptions): Promise<OwnAddresses | number | undefined> {
  try {
    const services = await startLocalServices(options);
    for (const signal of ['SIGINT', 'SIGTERM'] as const) {
      process.once(signal, () => services.close().finally(() => process.exit()));
    }
    return { ...services.addresses, controlUrl: services.controlUrl };
  } catch (error) {
    const { code, port } = error as NodeJS.ErrnoException & { port?: number };
    if (code !== 'EADDRINUSE') throw error;
    return port;
  }
}

function fail(message: string): never {
  console.error(message);
  process.exit(1);
}
