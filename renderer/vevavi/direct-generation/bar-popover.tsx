import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { moveFocusAmongButtons } from '../../app/ui/move-focus.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { useReturnedFocus } from '../../app/ui/use-returned-focus.js';
import { margins } from './use-detachable-picker.js';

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
  const picker = useRef<HTMLDivElement>(null);
  const choices = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (picker.current) keepInSight(picker.current);
    const { current } = choices;
    const chosen = current?.querySelector<HTMLElement>('[aria-pressed="true"]');
    (chosen ?? current?.querySelector('button'))?.focus();
  }, []);
  return (
    <div ref={picker} className="popover picker" role="dialog" aria-label={t(label)}>
      <header className="note">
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

/** Between the list and the lower edge of its bar, or of the bar and the list where that hangs below. */
const distance = { above: 52, below: 4 };

/** Lets the list hang below its bar where it does not fit above, between the tool bars of the canvas. */
function keepInSight(list: HTMLElement): void {
  const stage = list.closest('.react-flow')?.getBoundingClientRect();
  const bar = list.offsetParent?.getBoundingClientRect();
  if (!stage || !bar) return;
  const above = bar.bottom - distance.above - (stage.top + margins.top);
  const below = stage.bottom - margins.bottom - (bar.bottom + distance.below);
  const isBelow = list.offsetHeight > above && below > above;
  list.classList.toggle('is-below', isBelow);
  list.style.setProperty('--room', `${isBelow ? below : above}px`);
}
