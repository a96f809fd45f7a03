import { parseArgs } from 'node:util';
import { endWithParent } from './end-with-parent.js';
import { type LocalServicesOptions, startLocalServices } from './local-services.js';
import { findRunningServices } from './running-services.js';

/** Fast enough to read along, slow enough to say something in between. */
const wordDelayMs = 20;

endWithParent();
const { values } = parseArgs({ options: { 'any-port': { type: 'boolean' }, 'forward-chat': { type: 'string' } } });
const addresses = await addressesOf({
  anyPort: values['any-port'],
  forwardChatTo: values['forward-chat'],
  market: process.env.AMBREL_MARKET === 'cn' ? 'cn' : 'global',
  wordDelayMs,
});
console.log(JSON.stringify(addresses));

/** Those of our own services, or of the ones that an earlier start has running: they serve both. */
async function addressesOf(options: LocalServicesOptions) {
  try {
    const services = await startLocalServices(options);
    for (const signal of ['SIGINT', 'SIGTERM'] as const) {
      process.once(signal, () => services.close().finally(() => process.exit()));
    }
    return services.addresses;
  } catch (error) {
    const { code, port } = error as NodeJS.ErrnoException & { port?: number };
    if (code !== 'EADDRINUSE') throw error;
    const running = await findRunningServices();
    if (running) return running;
    console.error(`Port ${port} is taken by another program. End that program, then start again.`);
    process.exit(1);
  }
}
