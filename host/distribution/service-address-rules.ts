/*
 * Decides which addresses may be used for services, updates and skill media, and throws with the
 * refused address in the message. An address that passes comes back in the normalized form of the
 * URL parser and without its final slash, so callers should keep the returned text and not their
 * input.
 */
import type { Market } from '../../shared/contracts/foundation.js';
import { channelName, type DistributionChannel } from './distribution-channel.js';
import { distributionProfiles, officialDomains } from './distribution-profiles.js';

/** Accepts official hosts only: whoever answers at this address gets the user's tokens. */
export function checkServiceUrl(value: string, { market, stage }: DistributionChannel): string {
  const url = parseUrl(value);
  // Plain HTTP passes only in the dev stage and only for this literal address, so "localhost" is
  // refused. The port is free, because hostname leaves it out.
  const isLocalService = stage === 'dev' && url?.protocol === 'http:' && url.hostname === '127.0.0.1';
  if (!url || !(isLocalService || (url.protocol === 'https:' && isOfficialHost(url.hostname, market)))) {
    throw new Error(`Ambrel service URL must use an official HTTPS hostname: ${value}`);
  }
  return withoutTrailingSlash(url.href);
}

/** Accepts the feed of this very channel only, so that no build can be moved to another market or stage. */
export function checkUpdateUrl(value: string, channel: DistributionChannel): string {
  const url = parseUrl(value);
  // Only the host, with its port if it has one, is taken from the profile. The path may differ as
  // long as it ends in the channel name.
  const feedHost = new URL(distributionProfiles.markets[channel.market].stages[channel.stage].updateBaseUrl).host;
  // The slash before the channel name makes it a whole path segment, so a longer name that merely
  // ends the same way does not pass.
  const isFeed =
    url &&
    isPlainHttps(url) &&
    url.host === feedHost &&
    withoutTrailingSlash(url.pathname).endsWith(`/${channelName(channel)}`);
  if (!isFeed) {
    throw new Error(`Ambrel update URL must be an official HTTPS URL for the current distribution channel: ${value}`);
  }
  return withoutTrailingSlash(url.href);
}

export function checkSkillMediaUrl(value: string): string {
  const url = parseUrl(value);
  if (!url || !isPlainHttps(url)) {
    throw new Error(`Skill media base URL must be an HTTPS URL without credentials or query parameters: ${value}`);
  }
  return withoutTrailingSlash(url.href);
}

/**
 * Text that is no URL becomes undefined here, so the callers can refuse it with their own message.
 */
const parseUrl = (value: string): URL | undefined => (URL.canParse(value) ? new URL(value) : undefined);

/**
 * The dot before the domain matters: without it, a foreign host that ends in the same letters
 * would pass.
 */
const isOfficialHost = (host: string, market: Market): boolean =>
  host === officialDomains[market] || host.endsWith(`.${officialDomains[market]}`);

const isPlainHttps = (url: URL): boolean =>
  url.protocol === 'https:' && !url.username && !url.password && !url.search && !url.hash;

const withoutTrailingSlash = (text: string): string => text.replace(/\/$/, '');
