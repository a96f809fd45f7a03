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

/** Between the list and its bar, or the lower edge of a bar over which it lies. */
const distance = { beside: 4, over: 52 };
/** The least room beside the bar in which a list shows more than two entries. */
const leastRoom = 140;

/**
 * The list stands above its bar, where it hides none of the words in it, or below where it only fits there. Over a bar that
 * leaves no room beside it, it lies above the choices at its foot.
 */
function keepInSight(list: HTMLElement): void {
  const stage = list.closest('.react-flow')?.getBoundingClientRect();
  const bar = list.offsetParent?.getBoundingClientRect();
  if (!stage || !bar) return;
  const [top, bottom] = [stage.top + margins.top, stage.bottom - margins.bottom];
  const above = bar.top - distance.beside - top;
  const below = bottom - bar.bottom - distance.beside;
  const isBelow = list.offsetHeight > above && below > above;
  const isOver = Math.max(above, below) < leastRoom;
  list.classList.toggle('is-below', isBelow && !isOver);
  list.classList.toggle('is-over', isOver);
  list.style.setProperty('--room', `${isOver ? bar.bottom - distance.over - top : isBelow ? below : above}px`);
}
