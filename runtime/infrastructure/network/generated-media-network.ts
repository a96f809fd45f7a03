import { createShellNetwork } from '../../../packages/desktop-shell/index.js';
import type { FetchFunction, ResolveHost } from './network-functions.js';

/** How generated media are found and fetched. */
export interface GeneratedMediaNetwork {
  fetch: FetchFunction;
  resolveHost: ResolveHost;
}

/** The public network, with the proxy and the certificates that the system is set to. */
export const createGeneratedMediaNetwork = (): GeneratedMediaNetwork => createShellNetwork();
