/*
 * One button checks for newer official skills or downloads them, depending on the status passed
 * in. After a command the component reads the capabilities again, which brings the new status back
 * through its props. A short note tells the outcome and then disappears. An update begun elsewhere
 * is followed by reading at intervals until the status says it has ended.
 */
import { type ReactNode, useEffect, useState } from 'react';
import type { SkillPackageStatus } from '../../../shared/contracts/skills.js';
import { useErrorMessage } from '../../app/errors/use-error-message.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { invokeRuntimeCommand } from '../../app/replica/invoke-runtime-command.js';
import type { ReadCapabilities } from '../../app/replica/use-workspace-capabilities.js';

const outcomeShownMs = 2_400;
/** The runtime also updates the package by itself, and nobody tells when that ends. */
const followingMs = 1_000;

/** Looks for newer official skills, and fetches them once there are some. */
export function SkillPackageUpdate({
  sessionId,
  status: { updating, updateAvailable, latestVersion },
  read,
}: {
  sessionId: string;
  status: SkillPackageStatus;
  read: ReadCapabilities['read'];
}): ReactNode {
  const { t } = useLocale();
  const errorMessage = useErrorMessage();
  const [isAsking, setAsking] = useState(false);
  const [outcome, setOutcome] = useState<{ text: string; failed: boolean }>();

  useEffect(() => {
    // A new outcome clears the old timer first, so each note gets its full time.
    if (!outcome) return;
    const timer = setTimeout(() => setOutcome(undefined), outcomeShownMs);
    return () => clearTimeout(timer);
  }, [outcome]);
  useEffect(() => {
    // While a command of its own runs, ask does the reading at its end, so the interval pauses.
    if (!updating || isAsking) return;
    const timer = setInterval(read, followingMs);
    return () => clearInterval(timer);
  }, [updating, isAsking, read]);

  const ask = async () => {
    // An unknown state, undefined, counts as nothing to download and leads to a check.
    const isDownload = updateAvailable === true;
    setAsking(true);
    setOutcome(undefined);
    try {
      await invokeRuntimeCommand({ type: isDownload ? 'skill.package.update' : 'skill.package.check', sessionId });
      const now = await read();
      // No note appears if the reading brings nothing, as the library shows that failure itself,
      // or if an update is waiting, as the button then names it.
      if (now && !now.skillPackage.updateAvailable) {
        setOutcome({ text: t('skills.library.update.upToDate'), failed: false });
      }
    } catch (error) {
      const fallback = isDownload ? 'skills.library.update.downloadFailed' : 'skills.library.update.checkFailed';
      // The general words for these are about models.
      const categoryMessages = { network_unavailable: fallback, timeout: fallback } as const;
      setOutcome({ text: errorMessage(error, fallback, { categoryMessages }), failed: true });
      // The status may have changed despite the failure. The button stays disabled until this
      // reading is done.
      await read();
    }
    setAsking(false);
  };

  const isBusy = isAsking || updating;
  // Takes off a leading v, so 'v1.4.0' becomes '1.4.0'. The translated label brings its own, and
  // the button does not read 'vv1.4.0'.
  const version = latestVersion?.replace(/^v/i, '');
  const label = () => {
    if (!updateAvailable) return t(isBusy ? 'skills.library.update.checking' : 'skills.library.update.check');
    if (isBusy) return t('skills.library.update.downloading');
    return version ? t('skills.library.update.downloadVersion', { version }) : t('skills.library.update.download');
  };
  return (
    <>
      <button
        type="button"
        className={updateAvailable ? 'btn btn--small btn--line' : 'btn btn--small'}
        disabled={isBusy}
        onClick={ask}
      >
        {label()}
      </button>
      <span className="note" role={outcome?.failed ? 'alert' : 'status'}>
        {outcome?.text}
      </span>
    </>
  );
}
