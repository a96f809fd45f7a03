import type { Market } from '../../shared/contracts/foundation.js';
import type { DistributionStage } from './distribution-profiles.js';

/** Whom a build is for, and how finished it is. */
export interface DistributionChannel {
  readonly market: Market;
  readonly stage: DistributionStage;
}

export const channelName = ({ market, stage }: DistributionChannel): string => `${market}-${stage}`;

export function readMarket(value: string | undefined): Market {
  if (!value || value === 'global') return 'global';
  if (value === 'cn') return 'cn';
  throw new Error(`AMBREL_MARKET is invalid: ${value}`);
}

export function readStage(value: string | undefined): DistributionStage {
  if (!value || value === 'prod') return 'prod';
  if (value === 'dev' || value === 'pre') return value;
  throw new Error(`AMBREL_STAGE is invalid: ${value}`);
}

/** The name by which the sign-in service knows this application. Unpackaged builds on Linux sign in as macOS ones. */
export function desktopClientId(market: Market, platform: NodeJS.Platform): string {
  return `ambrel-desktop-${market}-${platform === 'win32' ? 'windows' : 'macos'}`;
}
