import { keptTexts } from '../../app/bridge/kept-texts.js';
import { type ComposerReference, cardsNamedIn } from '../references/composer-reference.js';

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
  /** What the draft began with last. */
  initialPrompt?: string;
}

type KeptDraft = Pick<Draft, 'text' | 'attachments'> & Pick<History, 'initialPrompt'>;

const emptyDraft: Draft = { text: '', caret: 0, attachments: [] };
const keptKey = (key: string) => `draft:${key}`;
const mostSteps = 200;
/** Letters typed without a longer pause are undone together. */
const typingPauseMs = 700;

/**
 * What has been written and not yet sent, for each conversation, with the way back. The browser's own undo forgets
 * everything when a chip is drawn. The words outlive the window.
 */
export class ComposerDrafts {
  private readonly histories = new Map<string, History>();
  private readonly listeners = new Set<() => void>();

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  read(key: string): Draft {
    return this.history(key).present;
  }

  /** Replaces the draft. A `typed` change may join the one before it in the history. */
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
    this.changed(key);
  }

  writeText(key: string, text: string): void {
    this.write(key, { ...this.read(key), text, caret: text.length });
  }

  /** Answers whether there was anything to undo. */
  undo(key: string): boolean {
    return this.step(key, 'past', 'future');
  }

  redo(key: string): void {
    this.step(key, 'future', 'past');
  }

  /**
   * Begins with what a card asks for: only once, or it would come back over what the user wrote. `text` is how it looks
   * here.
   */
  takeInitialPrompt(key: string, prompt: string, text = prompt): void {
    const history = this.history(key);
    if (history.initialPrompt === prompt) return;
    history.initialPrompt = prompt;
    this.writeText(key, text);
  }

  /** Drops a draft that nobody can come back to. */
  forget(key: string): void {
    this.histories.delete(key);
    keptTexts.forget(keptKey(key));
  }

  private step(key: string, from: 'past' | 'future', to: 'past' | 'future'): boolean {
    const history = this.history(key);
    const next = history[from].at(-1);
    if (!next) return false;
    history[from] = history[from].slice(0, -1);
    history[to] = [...history[to], history.present];
    history.present = next;
    history.typedAt = undefined;
    this.changed(key);
    return true;
  }

  private history(key: string): History {
    const known = this.histories.get(key);
    if (known) return known;
    const kept = keptTexts.read<KeptDraft>(keptKey(key));
    const present = kept ? { text: kept.text, caret: kept.text.length, attachments: kept.attachments } : emptyDraft;
    const history: History = { present, past: [], future: [], initialPrompt: kept?.initialPrompt };
    this.histories.set(key, history);
    return history;
  }

  private changed(key: string): void {
    const { present, initialPrompt } = this.history(key);
    const { text, attachments } = present;
    // Previews have addresses that last for one start.
    const named = attachments.map(({ previewUrl, ...reference }) => reference);
    if (text) keptTexts.keep(keptKey(key), { text, attachments: named, initialPrompt } satisfies KeptDraft);
    else keptTexts.forget(keptKey(key));
    for (const listener of [...this.listeners]) listener();
  }
}

export const composerDrafts = new ComposerDrafts();

/** A card leaves the message with the words that name it. */
export function withText(draft: Draft, text: string, caret: number): Draft {
  const attachments = cardsNamedIn(text, draft.attachments);
  const kept = attachments.length === draft.attachments.length ? draft.attachments : attachments;
  return { text, caret, attachments: kept };
}
