import { controlPath } from './http/service-server.js';
import type { LocalServicesAddresses } from './open-servers.js';

/** The addresses of the local services that answer there, if these are what answers. */
export async function findRunningServices(webBaseUrl: string): Promise<LocalServicesAddresses | undefined> {
  try {
    const response = await fetch(`${webBaseUrl}${controlPath}addresses`, { signal: AbortSignal.timeout(5_000) });
    const addresses = (await response.json()) as Partial<LocalServicesAddresses>;
    return addresses.webBaseUrl === webBaseUrl ? (addresses as LocalServicesAddresses) : undefined;
  } catch {
    return undefined; // another program, which need not even speak HTTP
  }
}
