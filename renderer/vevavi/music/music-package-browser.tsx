/*
 * Shows the offer to install the music package, or the categories of the installed one; the button
 * runs the same install command in both cases. The catalog comes through the desktop bridge when
 * this opens, when the version in the workspace snapshot changes, and after an install that was
 * started here. Progress comes from the snapshot, so an installation begun elsewhere shows as
 * well.
 */
import './music.css';
import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react';
import type { InstalledMusicPackageCatalog } from '../../../shared/contracts/desktop.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { reportClientError } from '../../app/errors/report-client-error.js';
import { useMusicPackageErrorMessage } from '../../app/errors/use-error-message.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { invokeRuntimeCommand } from '../../app/replica/invoke-runtime-command.js';
import { useWorkspace, useWorkspaceReplica } from '../../app/replica/use-workspace.js';
import { Icon } from '../../app/ui/icon.js';
import { MusicPackageProgress } from '../../app/ui/music-package-progress.js';
import type { AudioGenerationBarInput } from '../context/node-bar-inputs.js';
import { MusicCategories } from './music-categories.js';

/**
 * Takes the place of a catalog that could not be read, so that the offer appears instead of
 * nothing.
 */
const notInstalled: InstalledMusicPackageCatalog = { installed: false, categories: [], tracks: [] };

/** The tracks of the installed package, to hear and to put on a card; or the offer to install it. */
export function MusicPackageBrowser(card: Omit<AudioGenerationBarInput, 'onDismiss'>): ReactNode {
  const { t } = useLocale();
  const replica = useWorkspaceReplica();
  const errorMessage = useMusicPackageErrorMessage();
  // The installation goes on while this is closed, and may have been started from the settings.
  const musicPackage = useWorkspace(({ snapshot }) => snapshot?.componentUpdates.musicPackage);
  // Undefined until the first reading has ended; nothing is drawn meanwhile, so the offer does not
  // flash up for those who have the package.
  const [catalog, setCatalog] = useState<InstalledMusicPackageCatalog>();
  // True from the press to the end of the command, which bridges the time until the snapshot
  // reports the installation.
  const [asked, setAsked] = useState(false);
  const [failure, setFailure] = useState<string>();
  // Catches its own failures and reports them, so a caller can await it without handling an error.
  const readCatalog = useCallback(async () => {
    try {
      setCatalog(await ambrelDesktop()?.getMusicPackageCatalog());
    } catch (error) {
      reportClientError('renderer.music-package.read-failed', error);
      setCatalog(notInstalled);
    }
  }, []);
  const { version } = musicPackage ?? {};
  // biome-ignore lint/correctness/useExhaustiveDependencies: another version has other tracks.
  useEffect(() => void readCatalog(), [readCatalog, version]);

  // A ref and not a state: `install` goes on after its component is gone and must see the present
  // value, not that of the drawing in which it began.
  const isOpen = useRef(false);
  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);
  const install = async () => {
    setAsked(true);
    setFailure(undefined);
    try {
      await invokeRuntimeCommand({ type: 'music.package.install' });
      // Read again even if the version has stayed the same, in which case the effect above does
      // not run.
      await readCatalog();
    } catch (error) {
      // The installation has outlasted this: the window says it then.
      const say = isOpen.current ? setFailure : replica.setError;
      say(errorMessage(error));
    }
    // Stands after the catch, so the button is freed after success and failure alike.
    setAsked(false);
  };
  if (!catalog) return null;
  const installing = asked || musicPackage?.installing === true;
  const outcome = (
    <>
      {installing && <MusicPackageProgress progress={musicPackage?.progress} />}
      {failure && <p role="alert">{failure}</p>}
    </>
  );
  if (!catalog.installed) {
    return (
      <div className="music-offer">
        <Icon name="audio" />
        <strong>{t('musicPackage.title')}</strong>
        <p>{t('musicPackage.description')}</p>
        <button type="button" className="btn btn--solid" disabled={installing} onClick={install}>
          {t(installing ? 'musicPackage.downloading' : 'musicPackage.download')}
        </button>
        {outcome}
      </div>
    );
  }
  return (
    <>
      <div className="row music-head">
        <strong>{t('musicPackage.library')}</strong>
        <span className="note">v{catalog.version}</span>
        <button type="button" className="btn btn--small" disabled={installing} onClick={install}>
          {t(installing ? 'musicPackage.checking' : 'musicPackage.checkUpdate')}
        </button>
      </div>
      {outcome}
      <MusicCategories {...card} catalog={catalog} />
    </>
  );
}
