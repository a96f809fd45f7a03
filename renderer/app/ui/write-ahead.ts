/** What the user types after choosing something to write in, until that is there. */
export interface WritingAhead {
  /** Whether the user has gone on to write somewhere else. */
  isLeft(): boolean;
  /** Answers what was typed, as soon as no input method is in the middle of a word. */
  end(): Promise<string>;
}

/**
 * A new card and its editor, or a canvas and its composer, come some hundred milliseconds after their choice, and until then
 * keys would be lost or belong to the canvas, where one of them deletes cards. A field takes them, because input methods write
 * only into fields.
 */
export function writeAhead(label: string, className = ''): WritingAhead {
  const field = document.createElement('textarea');
  field.className = `writing-ahead ${className}`;
  field.setAttribute('aria-label', label);
  document.body.append(field);
  field.focus({ preventScroll: true });
  let isComposing = false;
  field.addEventListener('compositionstart', () => {
    isComposing = true;
  });
  field.addEventListener('compositionend', () => {
    isComposing = false;
  });
  const leaving = new AbortController();
  for (const type of ['pointerdown', 'keydown'] as const) {
    const onPress = (event: Event) => {
      if (!(event instanceof KeyboardEvent) || event.key === 'Tab') leaving.abort();
    };
    addEventListener(type, onPress, { capture: true, signal: leaving.signal });
  }
  field.addEventListener('blur', () =>
    queueMicrotask(() => {
      // A menu that closes gives the focus back to what had it, and a press on the canvas leaves it with nobody.
      if (!leaving.signal.aborted || document.activeElement === document.body) field.focus({ preventScroll: true });
    }),
  );
  return {
    isLeft: () => document.activeElement !== field && isWritable(document.activeElement),
    async end() {
      if (isComposing)
        await new Promise((resolve) => field.addEventListener('compositionend', resolve, { once: true }));
      leaving.abort();
      field.remove();
      return field.value;
    },
  };
}

/** The field for the name of something new, as long as nobody types there: then it is no hindrance to go on elsewhere. */
export function isUnnamed(element: Element | null): boolean {
  if (!element?.matches('.is-new > input, .writing-ahead.is-new')) return false;
  const { value, defaultValue } = element as HTMLInputElement | HTMLTextAreaElement;
  return value === defaultValue;
}

export const isWritable = (element: Element | null) => element?.matches('input, textarea, [contenteditable]') === true;
