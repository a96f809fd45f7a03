import profilesFile from '../../config/distribution-profiles.json';
import type { Market } from '../../shared/contracts/foundation.js';
import type { AppLocale } from '../../shared/copy/locale.js';

export type DistributionStage = 'dev' | 'pre' | 'prod';

export interface StageProfile {
  webBaseUrl: string;
  apiBaseUrl: string;
  openApiBaseUrl: string;
  updateBaseUrl: string;
}

export interface MarketProfile {
  productName: string;
  legacyProductNames: string[];
  appId: string;
  storageId: string;
  keychainService: string;
  executableName: string;
  windowsInstallDirectory: string;
  publisher: string;
  defaultLocale: AppLocale;
  stages: Record<DistributionStage, StageProfile>;
}

export interface DistributionProfiles {
  schema: 'ambrel.desktop-distribution-profiles.v1';
  markets: Record<Market, MarketProfile>;
}

/** The hosts below these are the only ones that may be asked for an account or a generation. */
export const officialDomains: Readonly<Record<Market, string>> = Object.freeze({
  global: 'ambrel.invalid',
  cn: 'ambrel-cn.invalid',
});

export const communityPageUrl = 'https://community.ambrel.invalid/';

/** Bundled with the program rather than read at run time: nobody can change what a packaged build trusts. */
export const distributionProfiles = readDistributionProfiles(profilesFile);

export function readDistributionProfiles(file: { schema: string }): DistributionProfiles {
  if (file.schema !== 'ambrel.desktop-distribution-profiles.v1') {
    throw new Error('Ambrel distribution Profile schema is not supported');
  }
  return file as DistributionProfiles;
}
