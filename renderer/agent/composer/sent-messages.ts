import { keptTexts } from '../../app/bridge/kept-texts.js';
import type { Draft } from './composer-drafts.js';

interface SentMessage {
  id: string;
  /** The text as it was sent. */
  text: string;
  sentAt: string;
  draft: Draft;
  /** The selected cards that went with it. Earlier builds did not keep them. */
  selectedNodeIds?: readonly string[];
}

const keyOf = (draftKey: string) => `sent:${draftKey}` as const;
const messagesOf = (draftKey: string) => keptTexts.read<readonly SentMessage[]>(keyOf(draftKey)) ?? [];

function keep(draftKey: string, messages: readonly SentMessage[]): void {
  if (messages.length) keptTexts.keep(keyOf(draftKey), messages);
  else keptTexts.forget(keyOf(draftKey));
}

function keepOnly(draftKey: string, isKept: (message: SentMessage) => boolean): void {
  keep(draftKey, messagesOf(draftKey).filter(isKept));
}

/** The messages of this window, whose senders hear of a failure themselves. */
const underWay = new Map<string, { draftKey: string }>();

/** What this window has written for its last messages, by their text. */
const written = new Map<string, Pick<SentMessage, 'draft' | 'selectedNodeIds'>>();

/** A message that the agent has not heard, as it was written; another window may have sent it. */
export const writtenAs = (text: string): Pick<SentMessage, 'draft' | 'selectedNodeIds'> =>
  written.get(text) ?? { draft: { text, caret: text.length, attachments: [] } };

/** Messages on their way, by the draft that they come from. Whatever ends the window or the runtime, they are still there. */
export const sentMessages = {
  /** Answers the id under which it can be forgotten. */
  add(draftKey: string, text: string, draft: Draft, selectedNodeIds: readonly string[]): string {
    const id = crypto.randomUUID();
    underWay.set(id, { draftKey });
    written.set(text, { draft, selectedNodeIds });
    keep(draftKey, [...messagesOf(draftKey), { id, text, sentAt: new Date().toISOString(), draft, selectedNodeIds }]);
    return id;
  },

  /** Once it has arrived, or its words are in a draft again. */
  forget(id: string): void {
    const { draftKey } = underWay.get(id) ?? {};
    underWay.delete(id);
    if (draftKey !== undefined) keepOnly(draftKey, (message) => message.id !== id);
  },

  /** A conversation that a message has created takes it over. */
  move(from: string, to: string): void {
    const moved = messagesOf(from).filter(({ id }) => underWay.has(id));
    if (!moved.length) return;
    for (const { id } of moved) underWay.set(id, { draftKey: to });
    keepOnly(from, ({ id }) => !underWay.has(id));
    keep(to, [...messagesOf(to), ...moved]);
  },

  /** What an earlier window has sent without hearing of it again. Only once. */
  takeLeft(draftKey: string): readonly SentMessage[] {
    const left = messagesOf(draftKey).filter(({ id }) => !underWay.has(id));
    if (left.length) keepOnly(draftKey, ({ id }) => underWay.has(id));
    return left;
  },
};
