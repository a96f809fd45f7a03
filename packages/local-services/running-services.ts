import { controlPath } from './http/service-server.js';
import { type LocalServicesAddresses, usualWebBaseUrl } from './open-servers.js';

/** The addresses of local services that already run at the usual ports. */
export async function findRunningServices(): Promise<LocalServicesAddresses | undefined> {
  try {
    const response = await fetch(`${usualWebBaseUrl}${controlPath}addresses`, { signal: AbortSignal.timeout(5_000) });
    const addresses = (await response.json()) as Partial<LocalServicesAddresses>;
    return addresses.webBaseUrl === usualWebBaseUrl ? (addresses as LocalServicesAddresses) : undefined;
  } catch {
    return undefined; // another program, which need not even speak HTTP
  }
}
