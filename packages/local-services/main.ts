import { setTimeout as pause } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { type LocalServices, type LocalServicesOptions, startLocalServices } from './local-services.js';
import type { LocalServicesAddresses } from './open-servers.js';
import { type OwnIdentity, readOwnIdentity } from './own-identity.js';
import { askForAddresses, findRunningServices, noteRunningServices } from './running-services.js';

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

/** The addresses of the services that an earlier start has running, which serve both, or else of our own. */
async function addressesOf(options: LocalServicesOptions): Promise<OwnAddresses | LocalServicesAddresses> {
  if (options.anyPort) return (await serve(options))!;
  const identity = readOwnIdentity();
  const running = await findRunningServices(identity);
  if (running && !options.forwardChatTo && !options.forwardImagesTo) {
    void takeOver(running, { ...options, identity });
    return running;
  }
  const addresses = (await serve({ ...options, identity })) ?? (await serve({ ...options, identity, anyPort: true }))!;
  // Others would not expect the models of this one.
  if (!running) noteRunningServices(identity, addresses);
  return addresses;
}

/** The earlier start may end before the application that was started with us, which knows only these addresses. */
async function takeOver(
  earlier: LocalServicesAddresses,
  options: LocalServicesOptions & { identity: OwnIdentity },
): Promise<void> {
  for (;;) {
    await pause(takeOverIntervalMs);
    if (await askForAddresses(options.identity, earlier.secureBaseUrl)) continue;
    // A third start may have been quicker.
    if (await serve({ ...options, inPlaceOf: earlier })) return;
  }
}

/** Nothing when somebody else has one of the ports. */
async function serve(options: LocalServicesOptions): Promise<OwnAddresses | undefined> {
  try {
    const services = await startLocalServices(options);
    for (const signal of ['SIGINT', 'SIGTERM'] as const) {
      process.once(signal, () => services.close().finally(() => process.exit()));
    }
    return { ...services.addresses, controlUrl: services.controlUrl };
  } catch (error) {
    // Windows keeps some ports for itself, and says EACCES.
    if (!['EADDRINUSE', 'EACCES'].includes((error as NodeJS.ErrnoException).code!)) throw error;
    return undefined;
  }
}

function fail(message: string): never {
  console.error(message);
  process.exit(1);
}

/** Ends this process as soon as the one that started it over a channel is gone, and be it that it went before our first line. */
function endWithParent(): void {
  // As if we were told to end, which Windows would do at once.
  const end = () => process.emit('SIGTERM', 'SIGTERM') || process.exit();
  process.once('disconnect', end);
  if (process.connected === false) end();
}
