/*
 * Keeps one state of the application's update for the window and shares it through a context. The
 * snapshot comes from the replica; whether it is shown depends on a key made of what the notice
 * would say, compared with the key last dismissed. Installing goes through the desktop bridge, and
 * a failure ends up as the replica's error.
 */
import { createContext, type ReactNode, useContext, useState } from 'react';
import type { AppUpdateSnapshot } from '../../../shared/contracts/desktop.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { reportClientError } from '../../app/errors/report-client-error.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { trackTelemetry } from '../../app/replica/track-telemetry.js';
import { useAppUpdateSnapshot } from '../../app/replica/use-app-update-snapshot.js';
import { useWorkspaceReplica } from '../../app/replica/use-workspace.js';

const AppUpdateContext = createContext<ReturnType<typeof useFollowedUpdate> | undefined>(undefined);

/** Follows the application's updates for as long as the window is open, whatever it shows. */
export function AppUpdateProvider({ children }: { children: ReactNode }): ReactNode {
  return <AppUpdateContext value={useFollowedUpdate()}>{children}</AppUpdateContext>;
}

/**
 * Outside the provider this is undefined, so callers have to allow for that.
 */
export function useAppUpdate() {
  return useContext(AppUpdateContext);
}

function useFollowedUpdate() {
  const { t } = useLocale();
  const { setError } = useWorkspaceReplica();
  const snapshot = useAppUpdateSnapshot();
  // The key and not a mere flag, so that putting away one notice does not silence the next.
  const [dismissedKey, setDismissedKey] = useState<string>();
  const [installing, setInstalling] = useState(false);
  const key = updateNoticeKey(snapshot);

  // Clears an earlier error first, so that a new attempt does not start under an old message. The
  // installing flag falls again on success and on failure.
  const install = async () => {
    setError(null);
    setInstalling(true);
    try {
      await ambrelDesktop()?.installAppUpdate();
      trackTelemetry('app.update.install', { result: 'success' });
    } catch (error) {
      reportClientError('renderer.app-update.install-failed', error);
      trackTelemetry('app.update.install', { result: 'failure' });
      setError(t('settings.error.appUpdateInstall'));
    } finally {
      setInstalling(false);
    }
  };
  return {
    /** Only while there is something to tell. */
    shown: key && (snapshot?.required || key !== dismissedKey) ? snapshot : undefined,
    installing,
    install: () => void install(),
    dismiss: () => setDismissedKey(key),
  };
}

/** Names what a notice tells. A notice that was put away comes back when this changes. */
function updateNoticeKey(snapshot?: AppUpdateSnapshot): string | undefined {
  if (snapshot?.state !== 'downloading' && snapshot?.state !== 'ready') return undefined;
  const { state, availableVersion = 'unknown', required } = snapshot;
  // Dismissing 'downloading:2.1.0:optional' does not hide 'ready:2.1.0:optional', so the user
  // hears again once the download is done.
  return [state, availableVersion, required ? 'required' : 'optional'].join(':');
}
