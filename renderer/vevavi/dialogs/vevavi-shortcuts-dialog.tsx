/*
 * Lists the keyboard shortcuts of vevaviShortcutGroups in a dialog, one section per group. Titles
 * and labels are message keys that go through t and serve as React keys too, so a title may occur
 * once among the groups and a label once within its group.
 */
import './dialogs.css';
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Dialog, DialogHead } from '../../app/ui/dialog.js';
import { systemKeys } from '../../app/ui/system-keys.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import { vevaviShortcutGroups } from './shortcut-groups.js';

/**
 * Keys come as a plain string, which goes to systemKeys as it stands, or as an object whose text
 * is a message key and is translated first.
 */
export function VevaviShortcutsDialog({ phase, onClose }: { phase: PresencePhase; onClose(): void }): ReactNode {
  const { t } = useLocale();
  return (
    <Dialog className="dialog--wide shortcuts" phase={phase} onClose={onClose}>
      <DialogHead heading={t('shortcuts.title')} note={t('shortcuts.subtitle')} closeLabel={t('shortcuts.close')} />
      {vevaviShortcutGroups.map(({ title, shortcuts }) => (
        <section key={title}>
          <h3 className="note">{t(title)}</h3>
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
    </Dialog>
  );
}
