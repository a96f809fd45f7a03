/*
 * Shows the update notice and the last error in one place, each in a layer that can still draw it
 * while it leaves. The error comes from the workspace state and goes when the user closes it, or
 * by itself once it could be read and the user has gone on. Both ways set the same state to null.
 */
import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useWorkspace, useWorkspaceReplica } from '../../app/replica/use-workspace.js';
import { hear } from '../../app/ui/hear.js';
import { Icon } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useClearPlace } from '../workspace/stage-notice.js';
import { useAppUpdate } from './app-update.js';
import { AppUpdateNotice } from './app-update-notice.js';

/**
 * What the window has to say whatever it shows: an update of the application, and what went wrong last. Over a canvas it covers
 * no card if it need not.
 */
export function WindowNotices({ context }: { context?: VevaviContext }): ReactNode {
  const { t } = useLocale();
  const update = useAppUpdate();
  const error = useWorkspace((state) => state.error);
  const { setError } = useWorkspaceReplica();
  useGoneOnceRead(error, () => setError(null));
  const notices = useRef<HTMLDivElement>(null);
  useClearPlace(notices, context);
  return (
    <div ref={notices} className="window-notices">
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

/**
 * Counted from when the message appears.
 */
const readWithinMs = 4_000;

/** Ends a notice when the user goes on, but not before they could read it. */
function useGoneOnceRead(message: string | null, end: () => void): void {
  // Calls the newest callback without being a dependency, so a new render does not start the time
  // again.
  const endNow = useEffectEvent(end);
  useEffect(() => {
    if (!message) return;
    let isRead = false;
    let hasGoneOn = false;
    const goOn = ({ target }: Event) => {
      // A press on the notice itself, such as on its close button, is not going on.
      if (target instanceof Element && target.closest('.error-toast')) return;
      hasGoneOn = true;
      if (isRead) endNow();
    };
    // Whichever comes second ends the notice: a press after 1 s ends it at 4 s, one after 10 s
    // ends it at once.
    const timer = setTimeout(() => {
      isRead = true;
      if (hasGoneOn) endNow();
    }, readWithinMs);
    // Captured at the window, so a press is heard even where a component stops it from bubbling.
    const stop = hear(window, { pointerdown: goOn, keydown: goOn }, { capture: true });
    // Another message starts with its own time and forgets earlier presses.
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, [message]);
}
