/*
 * Draws the versions of a file as a list of buttons and marks the one whose id is `itemId`. It
 * keeps no state: the mark moves when the caller answers `onSelect` with a new `itemId`.
 */
import type { ReactNode } from 'react';
import type { ArtifactVersionEntry } from '../../../shared/contracts/assets.js';
import { useLocale } from '../../app/locale/locale-provider.js';

/** The versions of a generated file. A click shows one; the canvas stays as it is. */
export function ArtifactVersionList({
  versions,
  itemId,
  onSelect,
}: {
  /**
   * Shown in the order given, without sorting. The `itemId` of each entry is the key, so it must
   * be unique.
   */
  versions: ArtifactVersionEntry[];
  /** The one that is shown. */
  itemId?: string;
  /**
   * Gets only restorable entries that have an item, as the other buttons are disabled.
   */
  onSelect(version: ArtifactVersionEntry): void;
}): ReactNode {
  const { t, formatDate } = useLocale();
  const count = versions.length;
  return (
    <aside className="viewer__side" aria-label={t('artifact.versionHistoryLabel')}>
      <h3>{t('artifact.versionHistory')}</h3>
      <p className="note">{t('artifact.versionCount', { count })}</p>
      <ol className="revisions">
        {versions.map((entry) => (
          <li key={entry.itemId} className={entry.itemId === itemId ? 'is-active' : ''}>
            <button
              type="button"
              aria-current={entry.itemId === itemId || undefined}
              disabled={!entry.restorable || !entry.item}
              onClick={() => onSelect(entry)}
            >
              <b>v{entry.version}</b>
              <span>
                {entry.item?.name ?? t('artifact.versionUnavailable')}
                <time dateTime={entry.createdAt}>{formatDate(entry.createdAt)}</time>
              </span>
            </button>
          </li>
        ))}
      </ol>
    </aside>
  );
}
