import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { moveFocusAmongButtons } from '../../app/ui/move-focus.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { useReturnedFocus } from '../../app/ui/use-returned-focus.js';

interface BarPopoverProps {
  label: MessageKey;
  /** Stands over the list where that says more than its name. */
  heading?: MessageKey;
  onClose(): void;
  /** Buttons, of which the chosen ones are pressed. */
  children(): ReactNode;
}

/** A list over the bar, to choose from. */
export function BarPopover({ open, ...props }: BarPopoverProps & { open: boolean }): ReactNode {
  useReturnedFocus(open);
  return <PresenceLayer value={open || undefined}>{() => <Picker {...props} />}</PresenceLayer>;
}

function Picker({ label, heading = label, onClose, children }: BarPopoverProps): ReactNode {
  const { t } = useLocale();
  const choices = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const { current } = choices;
    const chosen = current?.querySelector<HTMLElement>('[aria-pressed="true"]');
    (chosen ?? current?.querySelector('button'))?.focus();
  }, []);
  return (
    <div className="popover picker" role="dialog" aria-label={t(label)}>
      <header>
        {t(heading)}
        <IconButton icon="close" label={t('common.close')} small onClick={onClose} />
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys belong to the buttons inside. */}
      <div ref={choices} className="picker__choices" onKeyDown={moveFocusAmongButtons}>
        {children()}
      </div>
    </div>
  );
}
