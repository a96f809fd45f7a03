import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react';
import { afterFrames } from '../../app/ui/use-focus-scheduler.js';

/**
 * A list that opens at a button. The arrows go round it, and the focus begins at the chosen entry, unless something in the
 * list has taken it.
 */
export function ChoiceList({
  label,
  className = '',
  head,
  startAt,
  children,
}: {
  label: string;
  className?: string;
  head?: ReactNode;
  /** The `data-value` of another entry to begin at. */
  startAt?: string;
  /** Elements with `role="option"`. */
  children: ReactNode;
}): ReactNode {
  const list = useRef<HTMLDivElement>(null);
  useEffect(
    () =>
      // By then the press that opened the list has given its own focus.
      afterFrames(1, () => {
        if (!list.current || list.current.contains(document.activeElement)) return;
        const options = optionsOf(list.current);
        const start =
          options.find(({ dataset }) => startAt !== undefined && dataset.value === startAt) ??
          options.find((option) => option.getAttribute('aria-selected') === 'true');
        (start ?? options[0])?.focus();
      }),
    [startAt],
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys belong to the entries inside.
    <div ref={list} className={`menu ${className}`} onKeyDown={moveFocus}>
      {head}
      <div role="listbox" aria-label={label} tabIndex={-1}>
        {children}
      </div>
    </div>
  );
}

const optionsOf = (list: HTMLElement) => [...list.querySelectorAll<HTMLElement>('[role=option]')];

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const options = optionsOf(event.currentTarget);
  const current = options.indexOf(document.activeElement as HTMLElement);
  const target = {
    ArrowDown: (current + 1) % options.length,
    ArrowUp: (current <= 0 ? options.length : current) - 1,
    Home: 0,
    End: options.length - 1,
  }[event.key];
  if (target === undefined) return;
  event.preventDefault();
  options[target]?.focus();
}
