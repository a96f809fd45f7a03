/*
 * Connects the updater to the host: release status comes in through the shell's network, state
 * changes go out to windows and telemetry, and an install passes through the host's shutdown. The
 * result can be undefined, so callers must manage without an updater.
 */
import { join } from 'node:path';
import type { AppUpdateSnapshot } from '../../shared/contracts/desktop.js';
import { createDistinctTelemetryValueTracker } from '../telemetry/distinct-telemetry-value-tracker.js';
import { createDesktopAppUpdater } from '../updates/create-desktop-app-updater.js';
import type { DesktopAppUpdater } from '../updates/desktop-app-updater.js';
import { pushToWindows } from '../windows/push-to-windows.js';
import type { DesktopHost } from './desktop-host.js';

/** Called before anybody looks at the user's data: an application too old for them can still be updated. */
export function startUpdates(host: DesktopHost): DesktopAppUpdater | undefined {
  const { shell, distribution, paths, windows, shutdown } = host;
  const { application, network } = shell;
  const countState = createDistinctTelemetryValueTracker((state: AppUpdateSnapshot['state']) => {
    host.telemetry?.track('app.update.state', { state });
  });
  return createDesktopAppUpdater({
    ...(shell.updates && { platformUpdates: shell.updates }),
    statusApiUrl: `${distribution.apiBaseUrl.replace(/\/$/, '')}/v1/desktop/releases/status`,
    expectedFeedBaseUrl: distribution.updateBaseUrl,
    channel: distribution.updateChannel,
    currentVersion: application.version,
    platform: process.platform,
    arch: process.arch,
    packaged: application.packaged,
    downloadDirectory: join(paths.scratchRoot, 'updates'),
    hostExecutablePath: application.executablePath,
    installerFetch: fetch,
    async fetchReleaseStatus(url, signal) {
      const response = await network.fetch(url, { headers: { Accept: 'application/json' }, signal });
      // A fetch also resolves for an error status. Without this check the body of a 503 would be
      // taken for a release status.
      if (!response.ok) throw new Error(`Desktop release API HTTP ${response.status}`);
      return response.json();
    },
    onChange(snapshot) {
      // The upgrade window is added separately, so that a user who is held up there sees the
      // update too.
      pushToWindows([...windows.rendererWindows(), windows.upgradeWindow], 'desktop:app-update.changed', snapshot);
      countState(snapshot.state);
    },
    onError: (error) => console.error('[App Update] check failed', error),
    beforeInstall: () => shutdown.drainRuntime('update-install'),
    // The runtime has been drained for the install, so this process does not carry on without it.
    // The relaunch must be requested before the exit.
    onInstallFailed() {
      application.relaunch();
      application.exit(0);
    },
    quit: () => application.quit(),
  });
}
