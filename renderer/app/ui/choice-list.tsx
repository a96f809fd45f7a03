import { type ComponentProps, type ReactNode, useEffect, useRef } from 'react';
import { afterFrames } from './after-frames.js';
import { Icon } from './icon.js';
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
  /** `ListedChoice`s, or other elements with `role="option"`. */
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

export function ListedChoice({
  isChosen,
  className = '',
  children,
  ...attributes
}: ComponentProps<'button'> & { isChosen: boolean }): ReactNode {
  return (
    <button type="button" role="option" aria-selected={isChosen} className={`menu__item ${className}`} {...attributes}>
      {children}
      {isChosen && <Icon name="check" className="picked" />}
    </button>
  );
}
