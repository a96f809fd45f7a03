import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useWorkspace, useWorkspaceReplica } from '../../app/replica/use-workspace.js';
import { Icon } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { useAppUpdate } from './app-update.js';
import { AppUpdateNotice } from './app-update-notice.js';

/** What the window has to say whatever it shows: an update of the application, and what went wrong last. */
export function WindowNotices(): ReactNode {
  const { t } = useLocale();
  const update = useAppUpdate();
  const error = useWorkspace((state) => state.error);
  const { setError } = useWorkspaceReplica();
  return (
    <div className="window-notices">
      <PresenceLayer value={update?.shown}>
        {(snapshot, phase) => (
          <AppUpdateNotice
            snapshot={snapshot}
            installing={update?.installing ?? false}
            phase={phase}
            onInstall={() => update?.install()}
            onDismiss={() => update?.dismiss()}
          />
        )}
      </PresenceLayer>
      <PresenceLayer value={error}>
        {(message) => (
          <div className="notice notice--alert error-toast" role="alert">
            <Icon name="warning" />
            <p>{message}</p>
            <IconButton
              icon="close"
              label={t('app.error.dismiss')}
              className="icon-btn--small"
              onClick={() => setError(null)}
            />
          </div>
        )}
      </PresenceLayer>
    </div>
  );
}
