/*
 * Puts together the updater for the current platform from a release feed and a mechanism that
 * installs updates. Windows gets the installer-based mechanism, and the others use what the caller
 * passes in.
 */
import { dirname } from 'node:path';
import type { UpdateMechanism } from '../../packages/desktop-shell/index.js';
import { DesktopAppUpdater, type DesktopAppUpdaterOptions } from './desktop-app-updater.js';
import { releaseFeedFor } from './release-feed.js';
import { WindowsInstallerUpdater } from './windows-installer-updater.js';

/**
 * Mechanism and feed are left out because they are chosen here and not by the caller.
 */
export interface DesktopUpdaterSettings extends Omit<DesktopAppUpdaterOptions, 'mechanism' | 'feed'> {
  /** The update framework of the platform, where it has one. */
  platformUpdates?: UpdateMechanism;
  downloadDirectory: string;
  hostExecutablePath: string;
  quit(): void;
  installerFetch: typeof fetch;
}

/** Nothing where the application has no way to replace itself, as on Linux. */
export function createDesktopAppUpdater(settings: DesktopUpdaterSettings): DesktopAppUpdater | undefined {
  const { platform, currentVersion, downloadDirectory, hostExecutablePath, quit, installerFetch } = settings;
  const feed = releaseFeedFor(platform);
  // On Windows, platformUpdates is not used as the mechanism even if it is given.
  const mechanism =
    platform === 'win32'
      ? new WindowsInstallerUpdater({
          currentVersion,
          downloadDirectory,
          installDirectory: dirname(hostExecutablePath),
          quit,
          fetchImpl: installerFetch,
        })
      : settings.platformUpdates;
  // Both parts are needed: without a feed or a mechanism the result is undefined.
  return feed && mechanism && new DesktopAppUpdater({ ...settings, mechanism, feed });
}
