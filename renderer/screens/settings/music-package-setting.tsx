/*
 * Offers the music package for download or, once installed, for an update, and shows how far that
 * is. Both offers send the same runtime command; progress and result come back through the
 * component snapshot, so an install begun elsewhere shows too. A failed command is kept in this
 * component and shown in place of the status.
 */
import { type ReactNode, useState } from 'react';
import type { ComponentUpdateSnapshot } from '../../../shared/contracts/skills.js';
import { type FailureText, musicPackageFailure } from '../../app/errors/use-error-message.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { Translate } from '../../app/locale/translate.js';
import { invokeRuntimeCommand } from '../../app/replica/invoke-runtime-command.js';
import { MusicPackageProgress } from '../../app/ui/music-package-progress.js';
import { Setting } from './setting.js';
import { trackedWithDuration } from './tracked-with-duration.js';
import { useSettings } from './use-settings-replica.js';
import { settingsTargetId } from './use-settings-target.js';

type MusicPackage = ComponentUpdateSnapshot['musicPackage'];

export function MusicPackageSetting(): ReactNode {
  const { t } = useLocale();
  const musicPackage = useSettings().components?.musicPackage;
  const [failure, setFailure] = useState<FailureText>();

  const install = async () => {
    setFailure(undefined);
    try {
      await trackedWithDuration('music.package.install', () => invokeRuntimeCommand({ type: 'music.package.install' }));
    } catch (error) {
      const text = musicPackageFailure(error);
      // The text is itself a function of the translator. Given to the setter bare, React would
      // call it as an updater and store its result, so it is wrapped in another function.
      setFailure(() => text);
    }
  };
  const { installed, installing = false, progress } = musicPackage ?? {};
  // A running install comes before an old failure, and a failure before the package's state.
  // Without a snapshot or a failure the status stays empty.
  const status = installing ? (
    <MusicPackageProgress progress={progress} />
  ) : failure ? (
    <p role="alert">{failure(t)}</p>
  ) : (
    musicPackage && stateText(musicPackage, t)
  );
  const offer = installed ? 'musicPackage.checkUpdate' : 'musicPackage.download';
  return (
    <Setting title={t('musicPackage.title')} status={status}>
      <button
        id={settingsTargetId('music-package')}
        type="button"
        className="btn btn--line"
        disabled={installing}
        onClick={install}
      >
        {t(installing ? 'musicPackage.downloading' : offer)}
      </button>
    </Setting>
  );
}

/**
 * An error hides even an installed version. The version counts as current or updated only after a
 * check; before that it is merely installed.
 */
function stateText({ installed, version = '—', error, checkedAt, updated }: MusicPackage, t: Translate): string {
  if (error) return t('musicPackage.state.failed');
  if (checkedAt) return t(updated ? 'musicPackage.state.updated' : 'musicPackage.state.current', { version });
  return installed ? t('musicPackage.state.installed', { version }) : t('musicPackage.state.optional');
}
