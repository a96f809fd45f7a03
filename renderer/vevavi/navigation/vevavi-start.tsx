import './navigation.css';
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import { type NodeTypeKind, offeredNodeTypes } from './vevavi-node-type-menu.js';

/** What an empty canvas offers: its first card. */
export function VevaviStart({ onCreateNode }: { onCreateNode(kind: NodeTypeKind): void }): ReactNode {
  const { t } = useLocale();
  return (
    <section className="vevavi-start" aria-label={t('navigator.empty')}>
      <p>{t('navigator.empty')}</p>
      {offeredNodeTypes().map(({ kind, label, icon }) => (
        <button key={kind} type="button" onClick={() => onCreateNode(kind)}>
          <Icon name={icon} />
          {t(label)}
        </button>
      ))}
    </section>
  );
}
