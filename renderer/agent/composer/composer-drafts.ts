import { keptTexts } from '../../app/bridge/kept-texts.js';
import { Listeners } from '../../app/replica/listeners.js';
import { type LastChange, mostSteps, type Typing, typeOn, typingPauseMs } from '../../app/ui/text-steps.js';
import { type ComposerReference, cardToken, mentionEnd, mentionText } from '../references/composer-reference.js';

export type { Typing };

export interface Draft {
  text: string;
  /** Where the caret belongs after the text was changed from outside the editor. */
  caret: number;
  /** Cards that the text names. */
  attachments: ComposerReference[];
}

/** What was chosen beside the text, as in the bar of a card. */
export interface Choice {
  /** Changes of the same thing one after another are undone together. */
  of: string;
  undo(): void;
  redo(): void;
  /** What stands there since, for whom else may have to know. */
  chosen?: unknown;
  /** Set for words in a field of their own. */
  typing?: Typing;
}

interface StepTimes {
  /** When it was made, undone or redone last. */
  at: string;
  /** When the user made it. */
  madeAt: string;
}

/** What was written, as the text was on the other side of it, while the card itself asked for `over`. */
interface Words extends StepTimes {
  draft: Draft;
  /** How many letters follow the change on both sides. */
  behind?: number;
  over?: string;
}

/** Words and choices stand in one order, so that undo takes back the one or the other, whichever came last. */
type Step = Words | (StepTimes & { choice: Choice });

const isWords = (step: Step) => !('choice' in step) || step.choice.typing !== undefined;

interface History extends LastChange {
  present: Draft;
  past: Step[];
  future: Step[];
  /** What the hand is still at. */
  choosing?: string;
  /** The selected cards, which go with the message. */
  selected?: ComposerReference[];
  /** When undo or redo was last pressed for it. */
  steppedAt?: number;
  /** When the user has last gone on from it. */
  leftAt?: string;
  /** What the draft began with last, and how that looked here. */
  initialPrompt?: string;
  initialText?: string;
}

interface KeptDraft extends Omit<Draft, 'caret'>, Pick<History, 'initialPrompt' | 'initialText' | 'selected'> {
  /** When the user wrote last at a card. */
  writtenAt?: string;
  /** When that was redone last, if it was. */
  redoneAt?: string;
  /** Earlier builds wrote names into the text, and numbers for selected cards. */
  footnotes?: ComposerReference[];
}

const emptyDraft: Draft = { text: '', caret: 0, attachments: [] };
const keptKey = (key: string) => `draft:${key}` as const;

/**
 * What has been written and not yet sent, for each conversation, with the way back. The browser's own undo forgets
 * everything when a chip is drawn. The words outlive the window.
 */
export class ComposerDrafts {
  readonly #histories = new Map<string, History>();
  readonly #listeners = new Listeners();

  readonly subscribe = this.#listeners.subscribe;

  read(key: string): Draft {
    return this.#history(key).present;
  }

  /** Replaces the draft. What is typed may join the change before it in the history. */
  write(key: string, draft: Draft, typing?: Typing): void {
    const history = this.#history(key);
    const { joins, change } = typeOn(history, history.present.text, draft.text, typing);
    const behind = draft.text.length - draft.caret;
    const last = history.past.at(-1);
    if (!joins) this.#add(history, { draft: history.present, behind, over: history.initialPrompt });
    else if (last && draft.text !== history.present.text) {
      const at = timeNow();
      history.past = [...history.past.slice(0, -1), { ...last, behind, at, madeAt: at }];
    }
    history.present = draft;
    this.#goOn(history);
    Object.assign(history, change);
    this.#changed(key);
  }

  choose(key: string, choice: Choice): void {
    const history = this.#history(key);
    const { typing } = choice;
    const now = Date.now();
    const last = history.past.at(-1);
    const isAtOnce = !typing || history.isComposing || now - (history.typedAt ?? 0) < typingPauseMs;
    if (isAtOnce && last && 'choice' in last && history.choosing === choice.of) {
      history.past = history.past.slice(0, -1);
      this.#add(history, { choice: { ...choice, undo: last.choice.undo } });
    } else this.#add(history, { choice });
    this.#goOn(history);
    history.choosing = choice.of;
    history.typedAt = typing ? now : undefined;
    history.isComposing = typing === 'composing';
  }

  /** What is chosen next is a step of its own. */
  letGo(key: string): void {
    const history = this.#history(key);
    history.choosing = undefined;
    history.isComposing = false;
  }

  /** The words, or else what was chosen for them, have become a step of the canvas. */
  leaveToCanvas(key: string, part: 'words' | 'choices'): void {
    const history = this.#history(key);
    history.past = history.past.filter((step) => isWords(step) !== (part === 'words'));
    // The canvas has got nothing new: what was undone here before can still be redone.
    history.future = history.future.map((step) => ({ ...step, at: timeNow() }));
    history.typedAt = undefined;
    history.choosing = undefined;
  }

  /** What was first written there goes with its card. */
  leaveFirstWords(key: string): void {
    const history = this.#history(key);
    history.past = history.past.filter((step) => !isWords(step) || ('draft' in step && step.draft.text.trim() !== ''));
  }

  /** Whoever goes on to something else has written one thing, however often they have paused. */
  leave(key: string): void {
    if (!this.#histories.has(key) && !this.written(key)) return;
    const history = this.#history(key);
    const left = history.leftAt ?? '';
    const steps: Step[] = [];
    for (const step of history.past) {
      const before = steps.at(-1);
      const joined = before && before.madeAt > left && isWords(before) && isWords(step) && joinedWords(before, step);
      if (joined) steps.pop();
      steps.push(joined || step);
    }
    const last = steps.at(-1);
    // Whoever has deleted again what they wrote has done nothing.
    const isNothing = last && 'draft' in last && last.draft.text === history.present.text;
    history.past = isNothing ? steps.slice(0, -1) : steps;
    history.leftAt = timeNow();
    history.typedAt = undefined;
    history.choosing = undefined;
  }

  /** The next step of undo or redo at each text that has one. */
  nextSteps(direction: 'undo' | 'redo'): (StepTimes & { key: string; isOfWords: boolean })[] {
    return [...this.#histories].flatMap(([key, history]) => {
      const next = nextOf(history, direction === 'undo' ? 'past' : 'future');
      return next ? { key, at: next.at, madeAt: next.madeAt, isOfWords: isWords(next) } : [];
    });
  }

  /** What the user has done there one after the other, as it stood after each step. */
  made(key: string): ({ text: string } | { chosen: unknown })[] {
    const { past, present, initialPrompt } = this.#history(key);
    let { text } = present;
    return past
      .toReversed()
      .flatMap((step): ({ text: string } | { chosen: unknown })[] => {
        if ('choice' in step) return [{ chosen: step.choice.chosen }];
        const made = { text };
        text = step.draft.text;
        return step.over === initialPrompt ? [made] : [];
      })
      .toReversed();
  }

  /** What has been done there stays as it is. */
  forgetSteps(key: string): void {
    this.#history(key).past = [];
  }

  /** Remembers the selected cards: whoever comes back to the words gets them back, too. */
  select(key: string, selected: ComposerReference[]): void {
    const history = this.#history(key);
    if (!selected.length && !history.selected?.length) return;
    history.selected = selected;
    this.#changed(key);
  }

  /** The cards that belong to what is half written there. */
  selectedWith(key: string): string[] {
    const { present, selected = [] } = this.#history(key);
    return present.text.trim() ? selected.map(({ token }) => token) : [];
  }

  /** Brings back what did not get through, before the words that have been written there since. */
  putBack(key: string, { text, attachments }: Draft): void {
    if (this.#history(key).isComposing) {
      // What an input method writes just now would replace it.
      const stop = this.subscribe(() => {
        if (this.#history(key).isComposing) return;
        stop();
        this.putBack(key, { text, caret: text.length, attachments });
      });
      return;
    }
    const newer = this.read(key);
    const before = newer.text.trim() ? `${text}\n\n` : text;
    this.write(key, {
      text: before + newer.text.trimStart(),
      caret: before.length + (newer.text.trim() ? newer.caret : 0),
      attachments: [...attachments, ...newer.attachments],
    });
  }

  writeText(key: string, text: string): void {
    this.write(key, { ...this.read(key), text, caret: text.length });
  }

  /** Begins anew once the words are sent: undo brings none of them back. */
  clear(key: string): void {
    this.write(key, emptyDraft);
    this.#history(key).past = [];
  }

  /** Answers whether the step is for this text. It is not where nothing is written. */
  undo(key: string): boolean {
    return this.#step(key, 'past', 'future');
  }

  redo(key: string): boolean {
    return this.#step(key, 'future', 'past');
  }

  /**
   * Begins with what a card asks for: only once, or it would come back over what the user wrote. `text` is how it looks
   * here. When the card asks for something else, as after it was made anew, that takes the place of the last beginning, but
   * not of the user's own words.
   */
  takeInitialPrompt(key: string, prompt: string, text = prompt): void {
    const history = this.#history(key);
    if (history.initialPrompt === prompt) return;
    const isUntouched = ['', history.initialText?.trim()].includes(history.present.text.trim());
    const isReplaced = isUntouched && history.present.text.trim() !== text.trim();
    if (isReplaced) {
      history.present = { ...history.present, text, caret: text.length };
      history.typedAt = undefined;
    } else {
      // The card has got the very words, or the user's own go on to stand over what it asks for.
      const rebased = (step: Step) =>
        'draft' in step && step.over === history.initialPrompt ? { ...step, over: prompt } : step;
      [history.past, history.future] = [history.past.map(rebased), history.future.map(rebased)];
    }
    history.initialPrompt = prompt;
    history.initialText = text;
    this.#changed(key);
  }

  /** What the user has written there beyond what it began with. */
  written(key: string): Pick<KeptDraft, 'text' | 'initialPrompt'> | undefined {
    return keptTexts.read<KeptDraft>(keptKey(key));
  }

  /** Drops a draft that nobody can come back to. */
  forget(key: string): void {
    this.#histories.delete(key);
    keptTexts.forget(keptKey(key));
  }

  #step(key: string, from: 'past' | 'future', to: 'past' | 'future'): boolean {
    const history = this.#history(key);
    const next = nextOf(history, from);
    // Whoever undoes one step after the other means no other work when there is none left, but after a pause they do.
    const isGoingOn = Date.now() - (history.steppedAt ?? 0) < typingPauseMs;
    if (next || isGoingOn) history.steppedAt = Date.now();
    if (!next) return isGoingOn || history.present.text !== (history.initialText ?? '');
    history[from] = history[from].slice(0, -1);
    const back = 'draft' in next ? { ...next, draft: history.present } : next;
    history[to] = [...history[to], { ...back, at: timeNow() }];
    history.typedAt = undefined;
    history.choosing = undefined;
    history.isComposing = false;
    if ('draft' in next) history.present = caretAtChange(next);
    else next.choice[from === 'past' ? 'undo' : 'redo']();
    this.#changed(key);
    return true;
  }

  #add(history: History, step: Omit<Words, keyof StepTimes> | { choice: Choice }): void {
    const at = timeNow();
    history.past = [...history.past.slice(1 - mostSteps), { ...step, at, madeAt: at }];
  }

  /** After something new nothing can be redone, and it joins nothing that came before. */
  #goOn(history: History): void {
    history.future = [];
    history.typedAt = undefined;
    history.choosing = undefined;
  }

  #history(key: string): History {
    const known = this.#histories.get(key);
    if (known) return known;
    const kept = keptTexts.read<KeptDraft>(keptKey(key));
    const present = kept ? draftOf(kept) : emptyDraft;
    const history: History = {
      present,
      past: kept ? stepOfKept(kept) : [],
      future: [],
      initialPrompt: kept?.initialPrompt,
      initialText: kept?.initialText,
      selected: kept?.selected,
    };
    this.#histories.set(key, history);
    return history;
  }

  #changed(key: string): void {
    const { past, present, selected, ...initial } = this.#history(key);
    const { initialPrompt, initialText = '' } = initial;
    // The card itself keeps what it asks for.
    if (present.text.trim() === initialText.trim()) keptTexts.forget(keptKey(key));
    else {
      const cards = selected?.length ? { selected: selected.map(withoutPreview) } : {};
      keptTexts.keep(keptKey(key), {
        ...withoutPreviews(present),
        ...cards,
        initialPrompt,
        initialText,
        writtenAt: past.at(-1)?.madeAt,
        redoneAt: past.at(-1)?.at,
      } satisfies KeptDraft);
    }
    this.#listeners.tell();
  }
}

export const composerDrafts = new ComposerDrafts();

const timeNow = () => new Date().toISOString();

/** Undo must not take away what nobody has written here: words count as long as the card asks for what it did then. */
function nextOf(history: History, stack: 'past' | 'future'): Step | undefined {
  const next = history[stack].at(-1);
  return next && 'draft' in next && next.over !== history.initialPrompt ? undefined : next;
}

function caretAtChange({ draft, behind = 0 }: Words): Draft {
  return { ...draft, caret: Math.max(0, draft.text.length - behind) };
}

function joinedWords(first: Step, last: Step): Step | undefined {
  const { at, madeAt } = last;
  if ('draft' in first && 'draft' in last) return { ...first, at, madeAt };
  if (!('choice' in first && 'choice' in last)) return undefined;
  return { ...last, choice: { ...last.choice, undo: first.choice.undo } };
}

function draftOf({ text: kept, attachments, footnotes = [] }: KeptDraft): Draft {
  const named = [...footnotes, ...attachments].map(({ composerToken, ...card }) => ({
    card,
    name: composerToken ?? mentionText(card.title) + mentionEnd,
  }));
  const text = named.reduce((words, { card, name }) => words.replaceAll(name, cardToken(card)), kept);
  return withText({ text, caret: 0, attachments: named.map(({ card }) => card) }, text, text.length);
}

/** What an earlier window has left at a card can be undone as a whole. */
function stepOfKept({ initialPrompt: over, initialText = '', writtenAt: madeAt, redoneAt }: KeptDraft): Step[] {
  if (over === undefined || madeAt === undefined) return [];
  const draft = { ...emptyDraft, text: initialText, caret: initialText.length };
  return [{ draft, over, madeAt, at: redoneAt ?? madeAt }];
}

/** Previews have addresses that last for one start. */
export const withoutPreviews = (draft: Draft): Draft => ({
  ...draft,
  attachments: draft.attachments.map(withoutPreview),
});

const withoutPreview = ({ previewUrl, ...reference }: ComposerReference): ComposerReference => reference;

/** A card leaves the message with the words that name it. */
export function withText(draft: Draft, text: string, caret: number): Draft {
  const named = draft.attachments.filter((card) => text.includes(cardToken(card)));
  // A selected card that is named here keeps its name when the selection has another order.
  const cards = new Map(named.map(({ composerToken, ...card }) => [card.token, card]));
  return { text, caret, attachments: [...cards.values()] };
}
