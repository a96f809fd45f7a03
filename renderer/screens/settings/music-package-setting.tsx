import { type ReactNode, useEffect, useState } from 'react';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { ComponentUpdateSnapshot } from '../../../shared/contracts/skills.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { useErrorMessage, useMusicPackageErrorMessage } from '../../app/errors/use-error-message.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { Translate } from '../../app/locale/translate.js';
import { invokeRuntimeCommand } from '../../app/replica/invoke-runtime-command.js';
import { trackTelemetry } from '../../app/replica/track-telemetry.js';
import { MusicPackageProgress } from '../../app/ui/music-package-progress.js';
import { Setting } from './setting.js';
import { useSettingsTarget } from './use-settings-target.js';

type MusicPackage = ComponentUpdateSnapshot['musicPackage'];

export function MusicPackageSetting(): ReactNode {
  const { t } = useLocale();
  const installationFailure = useMusicPackageErrorMessage();
  const [musicPackage, readingFailure] = useMusicPackage();
  const [failure, setFailure] = useState<string>();
  const button = useSettingsTarget('music-package');

  const install = async () => {
    setFailure(undefined);
    const started = performance.now();
    const track = (result: 'success' | 'failure') =>
      trackTelemetry('music.package.install', { result, duration_ms: Math.round(performance.now() - started) });
    try {
      await invokeRuntimeCommand({ type: 'music.package.install' });
      track('success');
    } catch (error) {
      track('failure');
      setFailure(installationFailure(error));
    }
  };
  const { installed, installing = false, progress } = musicPackage ?? {};
  const alert = failure ?? readingFailure;
  const status = installing ? (
    <MusicPackageProgress progress={progress} />
  ) : alert ? (
    <p role="alert">{alert}</p>
  ) : (
    musicPackage && stateText(musicPackage, t)
  );
  const offer = installed ? 'musicPackage.checkUpdate' : 'musicPackage.download';
  return (
    <Setting title={t('musicPackage.title')} status={status}>
      <button ref={button} type="button" className="btn btn--line" disabled={installing} onClick={install}>
        {t(installing ? 'musicPackage.downloading' : offer)}
      </button>
    </Setting>
  );
}

function stateText({ installed, version = '—', error, checkedAt, updated }: MusicPackage, t: Translate): string {
  if (error) return t('musicPackage.state.failed');
  if (checkedAt) return t(updated ? 'musicPackage.state.updated' : 'musicPackage.state.current', { version });
  return installed ? t('musicPackage.state.installed', { version }) : t('musicPackage.state.optional');
}

/** As the runtime tells it, and what went wrong with asking. This window needs nothing else of the workspace. */
function useMusicPackage(): [MusicPackage | undefined, string | undefined] {
  const errorMessage = useErrorMessage();
  const [musicPackage, setMusicPackage] = useState<MusicPackage>();
  const [failure, setFailure] = useState<string>();
  useEffect(() => {
    let isOpen = true;
    const show = ({ componentUpdates }: Pick<AppSnapshot, 'componentUpdates'>) => {
      if (isOpen) setMusicPackage(componentUpdates.musicPackage);
    };
    const unsubscribe = ambrelDesktop()?.subscribe((event) => {
      if (event.type === 'snapshot.changed') show(event.snapshot);
      else if (event.type === 'snapshot.delta' && event.delta.domain === 'runtime.components') show(event.delta.value);
    });
    invokeRuntimeCommand({ type: 'bootstrap' }).then(show, (error) =>
      setFailure(errorMessage(error, 'settings.error.bootstrap')),
    );
    return () => {
      isOpen = false;
      unsubscribe?.();
    };
  }, [errorMessage]);
  return [musicPackage, failure];
}
