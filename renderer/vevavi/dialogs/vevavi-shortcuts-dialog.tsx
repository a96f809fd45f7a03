import './dialogs.css';
import { type ReactNode, useId } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import { systemKeys } from '../../app/ui/system-keys.js';
import { dismissOnBackdrop, useEscapeKey } from '../../app/ui/use-outside-dismiss.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import { vevaviShortcutGroups } from './shortcut-groups.js';

export function VevaviShortcutsDialog({ phase, onClose }: { phase: PresencePhase; onClose(): void }): ReactNode {
  const { t } = useLocale();
  const headingId = useId();
  useEscapeKey(onClose, phase !== 'closing');
  return (
    <div className="veil" onPointerDown={(event) => dismissOnBackdrop(event, onClose)}>
      <section className="dialog dialog--wide shortcuts" role="dialog" aria-modal="true" aria-labelledby={headingId}>
        <header className="dialog__head">
          <h2 id={headingId}>{t('shortcuts.title')}</h2>
          <p className="note">{t('shortcuts.subtitle')}</p>
          <button type="button" className="icon-btn" aria-label={t('shortcuts.close')} onClick={onClose}>
            <Icon name="close" />
          </button>
        </header>
        {vevaviShortcutGroups.map(({ title, shortcuts }) => (
          <section key={title}>
            <h3>{t(title)}</h3>
            <dl>
              {shortcuts.map(({ keys, otherKeys, label }) => (
                <div key={label}>
                  <dt>{t(label)}</dt>
                  <dd>
                    <kbd>{systemKeys(typeof keys === 'string' ? keys : t(keys.text))}</kbd>
                    {otherKeys && <kbd>{systemKeys(otherKeys)}</kbd>}
                  </dd>
                </div>
              ))}
            </dl>
          </section>
        ))}
      </section>
    </div>
  );
}
