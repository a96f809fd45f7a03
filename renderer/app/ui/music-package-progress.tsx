/*
 * Shows an installation as a line of text and a bar that is labelled with the same text. Only a
 * download whose two byte counts are known gets numbers and a percentage; otherwise the bar has no
 * value and the class `progress--open`.
 */
import type { CSSProperties, ReactNode } from 'react';
import type { ComponentUpdateSnapshot } from '../../../shared/contracts/skills.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { useLocale } from '../locale/locale-provider.js';

type Progress = NonNullable<ComponentUpdateSnapshot['musicPackage']['progress']>;

/** How far the installation of the music package is. */
export function MusicPackageProgress({ progress }: { progress: Progress | undefined }): ReactNode {
  const { t, locale } = useLocale();
  // Without any progress the phase is `preparing`, so there is a text from the start.
  const { phase = 'preparing', downloadedBytes: downloaded, totalBytes: total } = progress ?? {};
  const isCounted = phase === 'downloading' && downloaded !== undefined && total !== undefined;
  // Rounding down keeps 100 for the end: 999 of 1000 bytes are 99. A total of 0 gives 0 instead of
  // a division by zero.
  const percent = isCounted && total > 0 ? Math.min(100, Math.floor((downloaded / total) * 100)) : 0;
  const text = isCounted
    ? t('musicPackage.progress.downloading', {
        downloaded: downloadSize(downloaded, locale),
        total: downloadSize(total, locale),
        percent,
      })
    : t(phase === 'installing' ? 'musicPackage.progress.installing' : 'musicPackage.progress.preparing');
  return (
    <div>
      <p role="status">{text}</p>
      <span
        className={`progress ${isCounted ? '' : 'progress--open'}`}
        role="progressbar"
        aria-label={text}
        aria-valuenow={isCounted ? percent : undefined}
        style={isCounted ? ({ '--value': `${percent}%` } as CSSProperties) : undefined}
      >
        <i />
      </span>
    </div>
  );
}

/**
 * One decimal at most below 10 MB, none from there on: 2.54 becomes 2.5, and 12.3 becomes 12.
 */
function downloadSize(bytes: number, locale: AppLocale): string {
  const megabytes = bytes / 1024 ** 2;
  return `${megabytes.toLocaleString(locale, { maximumFractionDigits: megabytes < 10 ? 1 : 0 })} MB`;
}
