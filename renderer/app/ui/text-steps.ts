/** Letter by letter, or by an input method that has not finished its word. */
export type Typing = 'letters' | 'composing';

/** The last change of a text, as far as the next one may go on with it. */
export interface LastChange {
  /** When the last letter came, if nothing else has happened since. */
  typedAt?: number;
  isDeleting?: boolean;
  isComposing?: boolean;
}

export const mostSteps = 200;
/** Letters typed without a longer pause are undone together. */
export const typingPauseMs = 700;

/** Tells whether undo takes back a change together with the one before it, and what the next one may go on with. */
export function typeOn(
  last: LastChange,
  before: string,
  after: string,
  typing?: Typing,
): { joins: boolean; change: LastChange } {
  const now = Date.now();
  // What an input method writes gets shorter with the finished word.
  const isDeleting = !last.isComposing && after.length < before.length;
  // Words that were deleted right after they were written come back with undo.
  const isSameWork = !isDeleting || last.isDeleting;
  const isTypingOn = typing && isSameWork && last.typedAt !== undefined && now - last.typedAt < typingPauseMs;
  return {
    // An input method reports its unfinished word again and again, however long somebody looks at its proposals. Undo goes
    // back to the text from before the word.
    joins: isTypingOn || last.isComposing || after === before,
    change: { typedAt: typing ? now : undefined, isDeleting, isComposing: typing === 'composing' },
  };
}

interface Step {
  /** The text on the other side of the change. */
  text: string;
  /** How many letters follow the change on both sides. */
  behind: number;
}

/** The way back in a text that is written in one go. */
export class TextSteps {
  #text = '';
  #last: LastChange = {};
  #past: Step[] = [];
  #future: Step[] = [];

  /** Whoever writes on this has not written it: undo ends here. */
  beginWith(text: string): void {
    this.#text = text;
    this.#last = {};
    this.#past = [];
    this.#future = [];
  }

  write(text: string, caret: number, typing?: Typing): void {
    if (text === this.#text && !this.#last.isComposing) return;
    const { joins, change } = typeOn(this.#last, this.#text, text, typing);
    const first = joins ? this.#past.pop() : undefined;
    this.#past = [...this.#past.slice(1 - mostSteps), { text: first?.text ?? this.#text, behind: text.length - caret }];
    this.#future = [];
    this.#text = text;
    this.#last = change;
  }

  /** Answers the text after the step, with the caret where it has changed. */
  take(direction: 'undo' | 'redo'): { text: string; caret: number } | undefined {
    const [from, to] = direction === 'undo' ? [this.#past, this.#future] : [this.#future, this.#past];
    const step = from.pop();
    if (!step) return undefined;
    const { text, behind } = step;
    to.push({ text: this.#text, behind });
    this.#text = text;
    this.#last = {};
    return { text, caret: Math.max(0, text.length - behind) };
  }
}
