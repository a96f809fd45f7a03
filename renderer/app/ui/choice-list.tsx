import { type ReactNode, useEffect, useRef } from 'react';
import { afterFrames } from './after-frames.js';
import { moveFocus } from './move-focus.js';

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
