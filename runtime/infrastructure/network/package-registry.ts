import { setTimeout as pause } from 'node:timers/promises';
import { currentAmbrelMarket, musicPackageOrigin, packageRegistryEndpoints } from './ambrel-market-routing.js';
import type { FetchFunction } from './network-functions.js';

const registryAttempts = 3;
const attemptTimeoutMs = 30_000;
const pauseMs = 250;

/** Where the application's own packages come from. Whoever starts it may name another place. */
export function npmRegistry(): string {
  const url = new URL(process.env.AMBREL_NPM_REGISTRY || packageRegistryEndpoints[currentAmbrelMarket()]);
  if (url.protocol !== 'https:' || url.username || url.password || url.search || url.hash) {
    throw new Error('AMBREL_NPM_REGISTRY must be an HTTPS registry URL without credentials');
  }
  return url.href.replace(/\/$/, '');
}

/** What the registry says of the newest version. The last answer or failure counts when none is a good one. */
export async function askRegistry<T>(
  packageName: string,
  {
    fetch = globalThis.fetch,
    read,
    isWorthRetrying,
  }: {
    fetch?: FetchFunction;
    read(response: Response): Promise<T>;
    isWorthRetrying(response: Response | undefined): boolean;
  },
): Promise<T> {
  const url = `${npmRegistry()}/${packageName}/latest`;
  for (let attempt = 1; ; attempt += 1) {
    let response: Response | undefined;
    try {
      const signal = AbortSignal.timeout(attemptTimeoutMs);
      response = await fetch(url, { headers: { Accept: 'application/json' }, signal });
      return await read(response);
    } catch (error) {
      if (attempt === registryAttempts || !isWorthRetrying(response)) throw error;
      await pause(attempt * pauseMs);
    }
  }
}

/** The music comes from the place of its maker. Services on this machine offer it beside their packages. */
export function musicPackageManifestUrl(): string {
  const { hostname, origin } = new URL(npmRegistry());
  return `${hostname === '127.0.0.1' ? origin : musicPackageOrigin}/ambrel-music-package/latest.json`;
}
