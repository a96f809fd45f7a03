/*
 * Loads the manifest of a packaged build and turns it into a typed object, or throws at the first
 * thing that is wrong. Loading and parsing are separate, so a value from elsewhere can be parsed
 * without touching the disk. Market, stage and platform are read first, because they select the
 * profile the manifest is measured against, and the manifest must repeat that profile's values
 * exactly. Build identity, compatibility and update address follow, and the result is put together
 * from the checked values instead of the raw object.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  type AppCompatibilityManifest,
  defineAppCompatibilityManifest,
} from '../../shared/compatibility/app-compatibility.js';
import { isSemanticVersion } from '../../shared/compatibility/version-rules.js';
import { isAppLocale } from '../../shared/copy/locale.js';
import { isRecord } from '../../shared/values/is-record.js';
import {
  channelName,
  type DistributionChannel,
  desktopClientId,
  readMarket,
  readStage,
} from './distribution-channel.js';
import { distributionProfiles, type MarketProfile, type StageProfile } from './distribution-profiles.js';
import { checkUpdateUrl } from './service-address-rules.js';

/** What the release process writes into a packaged build: which product it is, and which build of it. */
export interface PackagedDistributionManifest
  extends Omit<MarketProfile, 'legacyProductNames' | 'stages'>,
    StageProfile,
    DistributionChannel {
  schema: 'ambrel.desktop-distribution-manifest.v1';
  manifestVersion: 1;
  platform: 'win32' | 'darwin';
  arch: 'arm64' | 'x64';
  clientId: string;
  updateChannel: string;
  appVersion: string;
  buildNumber: string;
  compatibility: AppCompatibilityManifest;
}

type Fields = Record<string, unknown>;

export function readPackagedDistributionManifest(
  resourcesRoot: string,
  platform: NodeJS.Platform = process.platform,
): PackagedDistributionManifest {
  return parsePackagedDistributionManifest(readManifestFile(resourcesRoot), platform);
}

/**
 * A missing file, an unreadable one and broken JSON all end in the same error text, with the first
 * error kept as its cause. The value leaves as unknown, so only the parser decides about its
 * shape.
 */
function readManifestFile(resourcesRoot: string): unknown {
  try {
    return JSON.parse(readFileSync(join(resourcesRoot, 'distribution-manifest.json'), 'utf8'));
  } catch (error) {
    throw new Error(`Could not read the Distribution Manifest: ${(error as Error).message}`, { cause: error });
  }
}

/** The first check that fails is the one reported. Fields that are not known are left out of the result. */
export function parsePackagedDistributionManifest(
  value: unknown,
  platform: NodeJS.Platform = process.platform,
): PackagedDistributionManifest {
  if (!isRecord(value)) throw new Error('Distribution Manifest format is invalid');
  // Nothing is converted here: a manifestVersion written as the text "1" is refused like any other
  // version.
  if (value.schema !== 'ambrel.desktop-distribution-manifest.v1' || value.manifestVersion !== 1) {
    throw new Error('Distribution Manifest version is not supported');
  }
  // This has to come before trustedFields, which uses market and stage as keys to look up the
  // profile.
  const channel = { market: readMarket(requiredText(value, 'market')), stage: readStage(requiredText(value, 'stage')) };
  const machine = { platform: readPlatform(value, platform), arch: readArchitecture(value) };
  const locale = requiredText(value, 'defaultLocale');
  if (!isAppLocale(locale)) throw new Error(`Distribution Manifest locale is invalid: ${locale}`);
  // The expected values come from the profile, and the manifest only has to agree with them. The
  // locale is therefore tested twice: a locale that the app knows still fails here when it is not
  // the default of this market.
  const trusted = trustedFields(channel, machine.platform);
  for (const [field, expected] of Object.entries(trusted)) {
    // A field that is absent or blank is reported as missing by requiredText, before the
    // comparison can call it a mismatch.
    if (requiredText(value, field) !== expected) {
      throw new Error(`Distribution Manifest ${field} does not match the trusted Profile`);
    }
  }
  const build = readBuildIdentity(value);
  // The list of trusted fields has no updateBaseUrl, so that address is taken from the manifest.
  // It may differ from the profile in its path, which is why it gets a check of its own that needs
  // the channel.
  return {
    schema: 'ambrel.desktop-distribution-manifest.v1',
    manifestVersion: 1,
    ...channel,
    ...machine,
    ...trusted,
    ...build,
    compatibility: readCompatibility(value.compatibility, build),
    updateBaseUrl: checkUpdateUrl(requiredText(value, 'updateBaseUrl'), channel),
  };
}

/** The fields in the order in which they are compared. */
function trustedFields(channel: DistributionChannel, platform: NodeJS.Platform) {
  const profile = distributionProfiles.markets[channel.market];
  const services = profile.stages[channel.stage];
  return {
    productName: profile.productName,
    appId: profile.appId,
    storageId: profile.storageId,
    keychainService: profile.keychainService,
    executableName: profile.executableName,
    windowsInstallDirectory: profile.windowsInstallDirectory,
    publisher: profile.publisher,
    clientId: desktopClientId(channel.market, platform),
    webBaseUrl: services.webBaseUrl,
    apiBaseUrl: services.apiBaseUrl,
    openApiBaseUrl: services.openApiBaseUrl,
    defaultLocale: profile.defaultLocale,
    updateChannel: channelName(channel),
  };
}

/**
 * The manifest must name the platform that is running, and that must be one of the two supported.
 * A win32 manifest read on darwin fails with "win32/darwin", and one for linux fails on linux too.
 */
function readPlatform(fields: Fields, running: NodeJS.Platform): 'win32' | 'darwin' {
  const platform = requiredText(fields, 'platform');
  if (platform !== running || (platform !== 'win32' && platform !== 'darwin')) {
    throw new Error(`Distribution Manifest platform mismatch: ${platform}/${running}`);
  }
  return platform;
}

function readArchitecture(fields: Fields): 'arm64' | 'x64' {
  const arch = requiredText(fields, 'arch');
  if (arch !== 'arm64' && arch !== 'x64') throw new Error(`Distribution Manifest architecture is invalid: ${arch}`);
  return arch;
}

function readBuildIdentity(fields: Fields): { appVersion: string; buildNumber: string } {
  const appVersion = requiredText(fields, 'appVersion');
  if (!isSemanticVersion(appVersion)) throw new Error(`Distribution Manifest App version is invalid: ${appVersion}`);
  const buildNumber = requiredText(fields, 'buildNumber');
  // One to 80 letters, digits, underscores, dots or hyphens: "7.2-rc_1" passes, while "7 2" does
  // not.
  if (!/^[\w.-]{1,80}$/.test(buildNumber)) throw new Error('Distribution Manifest build number is invalid');
  return { appVersion, buildNumber };
}

function readCompatibility(
  value: unknown,
  build: { appVersion: string; buildNumber: string },
): AppCompatibilityManifest {
  if (!isRecord(value)) throw new Error('Distribution Manifest is missing compatibility');
  if (value.schema !== 'ambrel.app-compatibility.v1') {
    throw new Error('Distribution Manifest compatibility schema is invalid');
  }
  // Only the schema has been looked at so far. The cast satisfies the compiler and proves nothing
  // about the other fields.
  const compatibility = defineAppCompatibilityManifest(value as unknown as AppCompatibilityManifest);
  // Version and build number stand in the manifest twice, and both copies must agree. With 1.4.0
  // outside and 1.4.1 inside compatibility, the manifest is refused.
  if (compatibility.appVersion !== build.appVersion || compatibility.buildNumber !== build.buildNumber) {
    throw new Error('Distribution Manifest compatibility does not match the App build identity');
  }
  return compatibility;
}

/**
 * Text of nothing but white space counts as missing. Other text is returned untrimmed, so a stray
 * space makes a later comparison fail.
 */
function requiredText(fields: Fields, name: string): string {
  const value = fields[name];
  if (typeof value !== 'string' || !value.trim()) throw new Error(`Distribution Manifest is missing ${name}`);
  return value;
}
