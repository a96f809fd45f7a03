/*
 * Builds the one frozen record that tells the application which market and stage it serves. A
 * build run from its sources gets it from environment variables laid over the bundled profile,
 * with overriding addresses checked on the way. A packaged build gets it from its manifest, which
 * must have been parsed and checked before. Both ways give the same shape, so code that uses the
 * record need not know which one made it, apart from the optional fields at its end.
 */
import type { AppCompatibilityManifest } from '../../shared/compatibility/app-compatibility.js';
import type { Market } from '../../shared/contracts/foundation.js';
import { skillMediaBaseUrls } from '../../shared/contracts/skill-media-base-urls.js';
import type { AppLocale } from '../../shared/copy/locale.js';
import { channelName, desktopClientId, readMarket, readStage } from './distribution-channel.js';
import { type DistributionStage, distributionProfiles, officialDomains } from './distribution-profiles.js';
import type { PackagedDistributionManifest } from './packaged-distribution-manifest.js';
import { checkServiceUrl, checkSkillMediaUrl, checkUpdateUrl } from './service-address-rules.js';

/** Everything that differs between the markets and stages that the application is built for. */
export interface DistributionConfig {
  readonly market: Market;
  readonly stage: DistributionStage;
  readonly productName: string;
  /**
   * Comes from the bundled profile in both kinds of build, since the manifest does not carry it.
   */
  readonly legacyProductNames: readonly string[];
  readonly appId: string;
  /**
   * Names the folders for data, cache and logs, so a changed value makes the application look in
   * new, empty places.
   */
  readonly storageId: string;
  readonly keychainService: string;
  /**
   * Depends on market and platform but not on stage: `pre` and `prod` of one market share it.
   */
  readonly clientId: string;
  readonly webBaseUrl: string;
  readonly apiBaseUrl: string;
  readonly openApiBaseUrl: string;
  /**
   * Chosen by market alone; the stage makes no difference.
   */
  readonly skillMediaBaseUrl: string;
  readonly defaultLocale: AppLocale;
  /**
   * Market and stage joined by a hyphen, such as `cn-pre`.
   */
  readonly updateChannel: string;
  readonly updateBaseUrl: string;
  /** Only packaged builds have this and the following. */
  readonly appVersion?: string;
  readonly buildNumber?: string;
  readonly platform?: 'win32' | 'darwin';
  readonly arch?: 'arm64' | 'x64';
  readonly compatibilityManifest?: AppCompatibilityManifest;
}

/** The configuration of a build that runs from its sources. */
export function resolveDistributionConfig(
  environment: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): DistributionConfig {
  // Comes first because the lookups below use both values as keys. An unknown name throws here; a
  // missing or empty one means `global` and `prod`.
  const channel = { market: readMarket(environment.AMBREL_MARKET), stage: readStage(environment.AMBREL_STAGE) };
  const profile = distributionProfiles.markets[channel.market];
  const services = profile.stages[channel.stage];
  // An empty override counts as none. An address from the profile is used as it stands, while an
  // override is checked against the channel, because what is allowed differs by stage: a local
  // HTTP address passes in `dev` and is refused in `prod`.
  const serviceUrl = (override: string | undefined, usual: string) =>
    override ? checkServiceUrl(override, channel) : usual;
  const skillMediaUrl = environment.AMBREL_SKILL_MEDIA_BASE_URL;
  // Freezing is shallow, so the list of legacy names is copied to keep the shared profile out of
  // reach. The update address differs from the service addresses: it is checked even when it comes
  // from the profile.
  return Object.freeze({
    ...channel,
    productName: profile.productName,
    legacyProductNames: [...profile.legacyProductNames],
    appId: profile.appId,
    storageId: profile.storageId,
    keychainService: profile.keychainService,
    clientId: desktopClientId(channel.market, platform),
    webBaseUrl: serviceUrl(environment.AMBREL_WEB_BASE_URL, services.webBaseUrl),
    apiBaseUrl: serviceUrl(environment.AMBREL_AUTH_BASE_URL, services.apiBaseUrl),
    openApiBaseUrl: serviceUrl(environment.AMBREL_OPENAPI_BASE_URL, services.openApiBaseUrl),
    skillMediaBaseUrl: skillMediaUrl ? checkSkillMediaUrl(skillMediaUrl) : skillMediaBaseUrls[channel.market],
    defaultLocale: profile.defaultLocale,
    updateChannel: channelName(channel),
    updateBaseUrl: checkUpdateUrl(environment.AMBREL_UPDATE_BASE_URL || services.updateBaseUrl, channel),
  });
}

/** The configuration of a packaged build, which no environment variable can change. */
export function distributionConfigFromManifest(manifest: PackagedDistributionManifest): DistributionConfig {
  // Nothing is checked here, so pass what `parsePackagedDistributionManifest` returned, not raw
  // JSON. Fields are named one by one, which means that a new manifest field stays out until it is
  // added here. The legacy names and the skill media address are looked up in the program by
  // market, and `compatibility` becomes `compatibilityManifest`.
  return Object.freeze({
    market: manifest.market,
    stage: manifest.stage,
    productName: manifest.productName,
    legacyProductNames: [...distributionProfiles.markets[manifest.market].legacyProductNames],
    appId: manifest.appId,
    storageId: manifest.storageId,
    keychainService: manifest.keychainService,
    clientId: manifest.clientId,
    webBaseUrl: manifest.webBaseUrl,
    apiBaseUrl: manifest.apiBaseUrl,
    openApiBaseUrl: manifest.openApiBaseUrl,
    skillMediaBaseUrl: skillMediaBaseUrls[manifest.market],
    defaultLocale: manifest.defaultLocale,
    updateChannel: manifest.updateChannel,
    updateBaseUrl: manifest.updateBaseUrl,
    appVersion: manifest.appVersion,
    buildNumber: manifest.buildNumber,
    platform: manifest.platform,
    arch: manifest.arch,
    compatibilityManifest: manifest.compatibility,
  });
}

export function resolveMembershipPageUrl(config: Pick<DistributionConfig, 'market' | 'webBaseUrl'>): string {
  const url = new URL('/member', config.webBaseUrl);
  // The global market has its membership page on the www host only.
  if (config.market === 'global' && url.hostname === officialDomains.global) url.hostname = `www.${url.hostname}`;
  // Setting `hostname` above changes the URL in place, so `href` already has the new host, with
  // scheme, port and path kept.
  return url.href;
}
