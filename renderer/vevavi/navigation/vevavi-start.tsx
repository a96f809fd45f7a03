/*
 * Draws a short text, one button for each kind in the table of the node type menu and, if a
 * directory is given, a hint that names it. It keeps no state: a click goes straight to the
 * caller, with the kind for a new card.
 */
import './navigation.css';
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import { type NodeTypeKind, nodeTypeMenuEntries } from './vevavi-node-type-menu.js';

/** What an empty canvas offers: its first card, and the folder whose files become cards. */
export function VevaviStart({
  directory,
  onCreateNode,
  onRevealFolder,
}: {
  /** The directory in the folder of the project. */
  directory?: string;
  onCreateNode(kind: NodeTypeKind): void;
  /**
   * Its button stands inside the hint, so without a directory this is not called.
   */
  onRevealFolder(): void;
}): ReactNode {
  const { t } = useLocale();
  return (
    <section className="vevavi-start" aria-label={t('navigator.empty')}>
      <p>{t('navigator.empty')}</p>
      {nodeTypeMenuEntries.map(({ kind, label, icon }) => (
        <button key={kind} type="button" className="vevavi-start__kind" onClick={() => onCreateNode(kind)}>
          <Icon name={icon} />
          {t(label)}
        </button>
      ))}
      {directory && (
        <p className="note">
          {t('navigator.folderHint', { directory })}
          <button type="button" className="btn btn--small" onClick={onRevealFolder}>
            {t('projects.menu.revealFolder')}
          </button>
        </p>
      )}
    </section>
  );
}
