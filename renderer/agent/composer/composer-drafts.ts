import { type ComposerReference, mentionText } from '../references/composer-reference.js';

export interface Draft {
  text: string;
  /** Where the caret belongs after the text was changed from outside the editor. */
  caret: number;
  /** Cards that the text names. */
  attachments: ComposerReference[];
}

interface History {
  present: Draft;
  past: Draft[];
  future: Draft[];
  /** When the last letter came, if nothing else has happened since. */
  typedAt?: number;
}

const emptyDraft: Draft = { text: '', caret: 0, attachments: [] };
const mostSteps = 200;
/** Letters typed without a longer pause are undone together. */
const typingPauseMs = 700;

/**
 * What has been written and not yet sent, for each conversation, with the way back. The browser's own undo forgets
 * everything when a chip is drawn.
 */
export class ComposerDrafts {
  private readonly histories = new Map<string, History>();
  private readonly listeners = new Set<() => void>();
  private readonly initialPrompts = new Set<string>();

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  read(key: string): Draft {
    return this.histories.get(key)?.present ?? emptyDraft;
  }

  /** With `typed` the change may join the one before it. */
  write(key: string, draft: Draft, typed = false): void {
    const history = this.history(key);
    const now = Date.now();
    const isTypingOn = typed && history.typedAt !== undefined && now - history.typedAt < typingPauseMs;
    // An input method reports its unfinished word again and again.
    const joins = isTypingOn || draft.text === history.present.text;
    if (!joins) history.past = [...history.past.slice(1 - mostSteps), history.present];
    history.present = draft;
    history.future = [];
    history.typedAt = typed ? now : undefined;
    this.tell();
  }

  writeText(key: string, text: string): void {
    this.write(key, { ...this.read(key), text, caret: text.length });
  }

  undo(key: string): void {
    this.step(key, 'past', 'future');
  }

  redo(key: string): void {
    this.step(key, 'future', 'past');
  }

  /** A text that another screen hands to a conversation: only once, or it would come back over what the user wrote. */
  takeInitialPrompt(key: string, prompt: string): void {
    const pair = `${key}\0${prompt}`;
    if (this.initialPrompts.has(pair)) return;
    this.initialPrompts.add(pair);
    this.writeText(key, prompt);
  }

  private step(key: string, from: 'past' | 'future', to: 'past' | 'future'): void {
    const history = this.history(key);
    const next = history[from].at(-1);
    if (!next) return;
    history[from] = history[from].slice(0, -1);
    history[to] = [...history[to], history.present];
    history.present = next;
    history.typedAt = undefined;
    this.tell();
  }

  private history(key: string): History {
    const known = this.histories.get(key);
    if (known) return known;
    const history: History = { present: emptyDraft, past: [], future: [] };
    this.histories.set(key, history);
    return history;
  }

  private tell(): void {
    for (const listener of [...this.listeners]) listener();
  }
}

/** As long as the page lives: a look at the projects must not cost the user a word. */
export const composerDrafts = new ComposerDrafts();

/** A card leaves the message with the words that name it. */
export function withText(draft: Draft, text: string, caret: number): Draft {
  const attachments = draft.attachments.filter(({ title }) => text.includes(mentionText(title)));
  const kept = attachments.length === draft.attachments.length ? draft.attachments : attachments;
  return { text, caret, attachments: kept };
}
