import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { claimFocus } from '../../app/ui/claim-focus.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { moveFocusAmongButtons } from '../../app/ui/move-focus.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';

interface BarPopoverProps {
  label: MessageKey;
  onClose(): void;
  /** Buttons, of which the chosen ones are pressed. */
  children(): ReactNode;
}

/** A list over the bar, to choose from. */
export function BarPopover({ open, ...props }: BarPopoverProps & { open: boolean }): ReactNode {
  return (
    <PresenceLayer value={open || undefined}>
      {(_, phase) => <Picker {...props} closing={phase === 'closing'} />}
    </PresenceLayer>
  );
}

function Picker({ label, closing, onClose, children }: BarPopoverProps & { closing: boolean }): ReactNode {
  const { t } = useLocale();
  const [opener] = useState(() => document.activeElement);
  const choices = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const { current } = choices;
    const chosen = current?.querySelector<HTMLElement>('[aria-pressed="true"]');
    (chosen ?? current?.querySelector('button'))?.focus();
  }, []);
  useEffect(() => (closing ? claimFocus(() => opener as HTMLElement | null) : undefined), [closing, opener]);
  return (
    <div className="popover picker" role="dialog" aria-label={t(label)}>
      <header>
        {t(label)}
        <IconButton
          icon="close"
          label={t('common.close')}
          className="icon-btn--small"
          iconClassName="icon--small"
          onClick={onClose}
        />
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys belong to the buttons inside. */}
      <div ref={choices} className="picker__choices" onKeyDown={moveFocusAmongButtons}>
        {children()}
      </div>
    </div>
  );
}
