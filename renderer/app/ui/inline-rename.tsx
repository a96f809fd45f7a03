import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { afterFrames } from './after-frames.js';
import { Icon, type IconName } from './icon.js';

const longestName = 80;

/**
 * Stands in the place of a name while the user writes another one. Leaving the field keeps what was written. The entry
 * itself stays in the page, hidden, so that a key can give the focus back to it.
 */
export function InlineRename({
  name,
  written,
  proposed = name,
  label,
  icon,
  className,
  onRename,
  onEnd,
}: {
  name: string;
  /** What the user has typed already. */
  written?: string;
  /** Stands there in place of the name. */
  proposed?: string;
  label: string;
  icon: IconName;
  className: string;
  /** Only with a name that says something new. */
  onRename(name: string): void;
  onEnd(): void;
}): ReactNode {
  const field = useRef<HTMLInputElement>(null);
  const [opener] = useState(() => document.activeElement);
  // Taking the field away also makes it lose the focus.
  const ended = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: from then on the user writes.
  useLayoutEffect(() => {
    field.current!.focus({ preventScroll: true });
    if (written) field.current!.value = written;
  }, []);

  const end = (commit: boolean) => {
    if (ended.current) return;
    ended.current = true;
    const written = (field.current?.value ?? '').replace(/\s+/g, ' ').trim();
    onEnd();
    if (commit && written && written !== name) onRename(written);
  };
  const endByKey = (commit: boolean) => {
    end(commit);
    afterFrames(1, () => {
      if (opener instanceof HTMLElement) opener.focus({ preventScroll: true });
    });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Both keys first belong to the input method.
    if (event.nativeEvent.isComposing) {
      if (event.key === 'Enter') event.preventDefault();
    } else if (event.key === 'Escape') {
      event.stopPropagation();
      endByKey(false);
    }
  };
  return (
    <form
      className={className}
      onSubmit={(event) => {
        event.preventDefault();
        endByKey(true);
      }}
    >
      <Icon name={icon} />
      <input
        ref={field}
        className="input"
        dir="auto"
        aria-label={label}
        defaultValue={proposed}
        maxLength={longestName}
        onFocus={(event) => event.currentTarget.select()}
        onBlur={() => end(true)}
        onKeyDown={onKeyDown}
      />
    </form>
  );
}
