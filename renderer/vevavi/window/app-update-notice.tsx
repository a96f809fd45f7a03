/*
 * Turns an update snapshot into a notice whose words, urgency and buttons follow from two facts:
 * whether the update is ready and whether it is required. Ready and optional offers later and
 * restart, ready and required just restart. While downloading, an optional one can be closed and a
 * required one has no button. It holds no state of its own; installing, dismissed and the phase
 * come from the parent.
 */
import type { ReactNode } from 'react';
import type { AppUpdateSnapshot } from '../../../shared/contracts/desktop.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { type PresencePhase, presenceClassName } from '../../app/ui/use-presence-transition.js';

/** Tells of an update on its way or ready to install. A required one cannot be put away. */
export function AppUpdateNotice({
  snapshot,
  installing = false,
  dismissed = false,
  phase,
  onInstall,
  onDismiss,
}: {
  snapshot?: AppUpdateSnapshot;
  installing?: boolean;
  dismissed?: boolean;
  phase: PresencePhase;
  onInstall(): void;
  onDismiss(): void;
}): ReactNode {
  const { t } = useLocale();
  if (snapshot?.state !== 'downloading' && snapshot?.state !== 'ready') return null;
  const required = snapshot.required === true;
  // For a required update the dismissed flag is passed over, even if it was set while the update
  // was still optional.
  if (dismissed && !required) return null;
  const ready = snapshot.state === 'ready';
  // Urgent notices interrupt a screen reader; an optional download waits its turn.
  const urgent = ready || required;
  // During the closing transition the notice is still drawn, but inert, so a second click cannot
  // reach its buttons.
  const closing = phase === 'closing';
  const version = snapshot.availableVersion ?? t('app.update.version.generic');
  const { state } = snapshot;
  // A required update that is ready gives app.update.required.ready, an optional one
  // app.update.ready.message.
  const message = required ? (`app.update.required.${state}` as const) : (`app.update.${state}.message` as const);

  return (
    <div
      className={`notice update-notice ${required ? 'is-required' : ''} ${presenceClassName(phase)}`}
      role={urgent ? 'alert' : 'status'}
      aria-live={urgent ? 'assertive' : 'polite'}
      aria-atomic="true"
      aria-hidden={closing || undefined}
      inert={closing}
    >
      <Icon name={ready ? 'check' : 'download'} />
      <p>
        {t(`app.update.${required ? 'required' : state}.title`, { version })}
        <small>{t(message, { version })}</small>
      </p>
      {ready && !required && (
        <button type="button" className="btn btn--small" onClick={onDismiss}>
          {t('app.update.action.later')}
        </button>
      )}
      {ready && (
        <button type="button" className="btn btn--small btn--solid" disabled={installing} onClick={onInstall}>
          {t(installing ? 'app.update.action.restarting' : 'app.update.action.restart')}
        </button>
      )}
      {!ready && !required && (
        <IconButton
          icon="close"
          label={t('app.update.action.dismiss')}
          className="icon-btn--small"
          onClick={onDismiss}
        />
      )}
    </div>
  );
}
