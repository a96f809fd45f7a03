import type { Market } from '../../../shared/contracts/foundation.js';

/** Reserved names that reach nobody: the owner of the services sets the real ones here. */
const officialDomains: Readonly<Record<Market, string>> = { global: 'ambrel.invalid', cn: 'ambrel-cn.invalid' };

/**
 * Where the application's own packages come from. A reserved name until their owner sets it: on the public registry
 * anybody could publish under these names, and the packages run with the user's access token.
 */
export const packageRegistryEndpoints: Readonly<Record<Market, string>> = Object.freeze({
  global: 'https://packages.ambrel.invalid',
  cn: 'https://packages.ambrel-cn.invalid',
});

/** Where music is downloaded: reserved like the others. */
export const musicPackageOrigin = 'https://downloads.ambrel.invalid';

/** Names the model gateway in approvals and verification records. Stored ones are compared with it. */
export const tovinGatewayDestination = 'gateway.tovin.invalid';

/** The rules for data that leave this machine, as approvals record them. */
export const externalDataUsePolicyVersion = 'ambrel.external-data-use.v1';

/** Read at each call: the runtime sets the variable when it starts. */
export const currentAmbrelMarket = (): Market => (process.env.AMBREL_MARKET === 'cn' ? 'cn' : 'global');

/** The host name of the open API, which approvals name as the destination of generations. */
export const ambrelOpenApiDestination = (market: Market = currentAmbrelMarket()): string =>
  `openapi.${officialDomains[market]}`;

/** Whether only the owner of the services can say where the name leads. */
export const isOfficialHost = (hostname: string): boolean =>
  hostname.endsWith(`.${officialDomains[currentAmbrelMarket()]}`);

export const ambrelOpenApiRoot = (market?: Market): string => `https://${ambrelOpenApiDestination(market)}`;
