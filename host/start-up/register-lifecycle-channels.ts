/*
 * Registers what the upgrade window can ask for: logs, telemetry, the upgrade's state and backup,
 * the end of the runtime, and bug feedback. It runs before the ready sequence, so the updater,
 * telemetry, runtime and sign-in may still be undefined, and each is looked up on the host at the
 * time of a call.
 */
import { registerDesktopLifecycleIpc } from '../bridge/register-desktop-lifecycle-ipc.js';
import { submitDesktopBugFeedback } from '../telemetry/desktop-bug-feedback.js';
import type { DesktopHost } from './desktop-host.js';

/** Registers the channels of the upgrade window, which needs them before anything else has started. */
export function registerLifecycleChannels(host: DesktopHost): void {
  const { shell, pageAccess, distribution, paths, log, upgrade, shutdown } = host;
  registerDesktopLifecycleIpc({
    ...pageAccess,
    application: shell.application,
    system: shell.system,
    distribution,
    logsRoot: paths.logsRoot,
    writeRendererLog: (level, event, details) => log.writeFrom({ source: 'renderer', level, event, details }),
    trackTelemetry: (name, properties) => void host.telemetry?.track(name, properties),
    getUpgradeSnapshot: () => upgrade.snapshot,
    getUpdater: () => host.updater,
    restoreBackup: () => upgrade.restoreBackup(),
    openBackupDirectory: () => upgrade.openBackupDirectory(),
    drainRuntime: (reason) => shutdown.drainRuntime(reason),
    killRuntime: () => host.runtime?.stop(),
    // Every submission builds its context anew from the host.
    submitBugFeedback: (input) =>
      submitDesktopBugFeedback(
        {
          config: distribution,
          appVersion: shell.application.version,
          applicationRoot: shell.application.applicationRoot,
          applicationDataRoot: paths.applicationDataRoot,
          logsRoot: paths.logsRoot,
          // Feedback can be sent before sign-in has started; the broker is then undefined.
          getAuthBroker: () => host.authBroker,
          fetchImpl: shell.network.fetch,
        },
        input,
      ),
  });
}
