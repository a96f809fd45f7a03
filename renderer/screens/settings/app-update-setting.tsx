/*
 * Turns the host's update snapshot into one status text and the buttons that fit its state. A
 * press finds its action in a table, runs it on the desktop bridge and, when it fails, reports the
 * error and sets the failure that the settings share. What a check or an install leads to is not
 * written into the view here: texts and buttons follow the next snapshot.
 */
import type { ReactNode } from 'react';
import type { AmbrelDesktop, AppUpdateSnapshot } from '../../../shared/contracts/desktop.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { reportClientError } from '../../app/errors/report-client-error.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { Translate } from '../../app/locale/translate.js';
import { trackTelemetry } from '../../app/replica/track-telemetry.js';
import { useAppUpdateSnapshot } from '../../app/replica/use-app-update-snapshot.js';
import { Setting } from './setting.js';
import { useSettings } from './use-settings-replica.js';

/**
 * The names 'checking' and 'preparing' have no entry in the operations table, so their buttons are
 * disabled and merely say what goes on. A name is also part of a message key and, for those that
 * run, of the error report's name.
 */
type Action = 'check' | 'checking' | 'preparing' | 'restart' | 'download';

/** A newer version of the application. Nothing where the system has no way to replace it, as on Linux. */
export function AppUpdateSetting(): ReactNode {
  const { t } = useLocale();
  const { setFailure } = useSettings();
  const update = useAppUpdateSnapshot();
  // This return has to stay below the hooks, which React needs in the same order at every render.
  if (!update || update.state === 'disabled') return null;
  const press = async (action: Action) => {
    const desktop = ambrelDesktop();
    const operation = operations[action];
    if (!desktop || !operation) return;
    // An earlier failure goes before the new try, so that it can't be taken for the result of this
    // one.
    setFailure();
    try {
      await operation.run(desktop);
    } catch (error) {
      reportClientError(`renderer.app-update.${action}-failed`, error);
      // Hands over a function of the translator instead of finished words, so the language can be
      // settled when the text is shown.
      setFailure((translate) => translate(operation.failure));
    }
  };
  return (
    <Setting title={t('settings.general.appUpdate.title')} status={<p role="status">{statusText(update, t)}</p>}>
      <div className="setting__actions">
        {actionsFor(update).map((action) => (
          <button
            key={action}
            type="button"
            className="btn btn--line"
            disabled={!operations[action]}
            onClick={() => press(action)}
          >
            {t(`settings.general.appUpdate.action.${action}`)}
          </button>
        ))}
      </div>
    </Setting>
  );
}

/**
 * An error with a download address gives two buttons, 'download' first; an error without one falls
 * through to the last line and gives 'check', as an idle state does.
 */
function actionsFor({ state, downloadUrl }: AppUpdateSnapshot): Action[] {
  if (state === 'ready') return ['restart'];
  if (state === 'error' && downloadUrl) return ['download', 'check'];
  if (state === 'checking') return ['checking'];
  return [state === 'downloading' ? 'preparing' : 'check'];
}

/** What the user can do about an update; otherwise there is only waiting. The host tells by itself how it went. */
const operations: Partial<Record<Action, { run(desktop: AmbrelDesktop): Promise<void>; failure: MessageKey }>> = {
  check: { run: check, failure: 'settings.error.appUpdateCheck' },
  restart: { run: install, failure: 'settings.error.appUpdateInstall' },
  download: { run: (desktop) => desktop.openAppUpdateDownload(), failure: 'settings.error.appUpdateDownload' },
};

async function check(desktop: AmbrelDesktop): Promise<void> {
  const started = performance.now();
  const track = (result: 'success' | 'failure', state: AppUpdateSnapshot['state']) =>
    trackTelemetry('app.update.check', { result, duration_ms: Math.round(performance.now() - started), state });
  try {
    // The argument is awaited before track runs, so the duration covers the whole check. Success
    // means that the call returned; the state sent with it tells what was found.
    track('success', (await desktop.checkForAppUpdate()).state);
  } catch (error) {
    track('failure', 'error');
    // Thrown on so that press can show the failure; swallowed here, the button would seem to have
    // worked.
    throw error;
  }
}

async function install(desktop: AmbrelDesktop): Promise<void> {
  try {
    await desktop.installAppUpdate();
    trackTelemetry('app.update.install', { result: 'success' });
  } catch (error) {
    trackTelemetry('app.update.install', { result: 'failure' });
    throw error;
  }
}

function statusText(update: AppUpdateSnapshot, t: Translate): string {
  const { state, currentVersion: version, checkedAt, failureCode } = update;
  switch (state) {
    case 'checking':
      return t('settings.general.appUpdate.checking');
    case 'downloading':
      return t('settings.general.appUpdate.preparing', { target: targetText(update, t) });
    case 'ready':
      return t('settings.general.appUpdate.ready', { target: targetText(update, t) });
    case 'error':
      // A failure code other than 'download_failed', or none, reads as a failed check.
      return t(
        failureCode === 'download_failed'
          ? 'settings.general.appUpdate.error.downloadFailed'
          : 'settings.general.appUpdate.error.checkFailed',
      );
    default:
      // Without a time of a check there is no ground to say "up to date", so the text then names
      // just the version.
      return t(checkedAt ? 'settings.general.appUpdate.upToDate' : 'settings.general.appUpdate.currentVersion', {
        version,
      });
  }
}

function targetText({ required, availableVersion }: AppUpdateSnapshot, t: Translate): string {
  // Required wins over the version: a required 1.4.0 is announced as the required update, without
  // its number.
  if (required) return t('settings.general.appUpdate.target.required');
  return availableVersion
    ? t('settings.general.appUpdate.target.version', { version: availableVersion })
    : t('settings.general.appUpdate.target.generic');
}
