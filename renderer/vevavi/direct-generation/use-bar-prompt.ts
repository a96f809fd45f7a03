import { useLayoutEffect, useSyncExternalStore } from 'react';
import {
  promptReferenceToken,
  readPrompt,
  replaceReferenceTokens,
} from '../../../shared/generation/prompt-references.js';
import { composerDrafts, type Typing } from '../../agent/composer/composer-drafts.js';
import { useNewest } from '../../app/ui/use-newest.js';
import { barKey } from './prompt-steps.js';

interface BarPromptInput {
  /** What the card itself asks for. */
  ownPrompt: string;
  /** The order is that in which the model gets them. */
  referenceIds: readonly string[];
}

/** Goes on in the prompt of a card, at its end. */
export function writeInBar(nodeId: string, text: string): void {
  const key = barKey(nodeId);
  composerDrafts.writeText(key, composerDrafts.read(key).text + text);
}

/** What the user writes at a card, until it is sent. Until then it begins with what the card asks for. */
export function useBarPrompt(key: string, input: BarPromptInput) {
  const { ownPrompt, referenceIds } = input;
  const newest = useNewest(input);
  // Before the first letter can come.
  useLayoutEffect(() => {
    composerDrafts.takeInitialPrompt(key, ownPrompt, readPrompt(ownPrompt, newest.current.referenceIds));
  }, [key, ownPrompt, newest]);

  const draft = useSyncExternalStore(composerDrafts.subscribe, () => composerDrafts.read(key));
  const shown = (written: string) =>
    replaceReferenceTokens(written, (id, token) => (referenceIds.includes(id) ? token : ''));
  const text = shown(draft.text);
  const write = (changed: string, caret = changed.length, typing?: Typing) => {
    composerDrafts.write(key, { text: changed, caret, attachments: [] }, typing);
  };
  return {
    /** The prompt, with a token for each reference that it names. */
    text,
    caret: shown(draft.text.slice(0, draft.caret)).length,
    write,
    insertReference: (nodeId: string) => write(insertReferenceToken(text, nodeId)),
  };
}

/** Names the reference at the end of the text, and nowhere else. */
export function insertReferenceToken(text: string, nodeId: string): string {
  const token = promptReferenceToken(nodeId);
  const others = text.replaceAll(token, '').replace(/ {2,}/g, ' ').trimEnd();
  return `${others}${others && ' '}${token} `;
}
