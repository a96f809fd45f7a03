import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { Icon } from '../../app/ui/icon.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';

/** A list over the bar, to choose from. */
export function BarPopover({
  open,
  label,
  onClose,
  children,
}: {
  open: boolean;
  label: MessageKey;
  onClose(): void;
  children(): ReactNode;
}): ReactNode {
  const { t } = useLocale();
  return (
    <PresenceLayer value={open || undefined}>
      {() => (
        <div className="popover picker" role="dialog" aria-label={t(label)}>
          <header>
            {t(label)}
            <button
              type="button"
              className="icon-btn icon-btn--small"
              title={t('common.close')}
              aria-label={t('common.close')}
              onClick={onClose}
            >
              <Icon name="close" className="icon--small" />
            </button>
          </header>
          {children()}
        </div>
      )}
    </PresenceLayer>
  );
}
