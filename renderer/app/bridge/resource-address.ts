import { resourceOrigins } from '../../../shared/contracts/resource-origins.js';

/** Every picture, player and frame needs it: the installed browser loads privileged schemes only from their `https` origins. */
export function resourceAddress(address: string): string {
  for (const [scheme, origin] of Object.entries(resourceOrigins)) {
    if (address.startsWith(`${scheme}://`)) return `${origin}/${address.slice(scheme.length + 3)}`;
  }
  return address;
}
