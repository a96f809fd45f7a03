import { useLayoutEffect, useSyncExternalStore } from 'react';
import { composerDrafts, type Typing } from '../../agent/composer/composer-drafts.js';
import { useNewest } from '../../app/ui/use-newest.js';
import {
  insertReferenceToken,
  namedReferences,
  placeReferenceTokens,
  withoutLostReferences,
} from './prompt-reference-tokens.js';

export interface BarPrompt {
  /** The prompt, with a token for each reference that it names. */
  text: string;
  caret: number;
  write(text: string, caret: number, typing?: Typing): void;
  undo(): boolean;
  redo(): void;
  insertReference(nodeId: string): void;
  reorderReferences(nodeIds: string[]): void;
}

interface BarPromptInput {
  /** What the card itself asks for. */
  ownPrompt: string;
  /** The references in the order that they have without the text. */
  initialOrder: string[];
  referenceIds: string[];
  onOrderChange(nodeIds: string[]): void;
}

/** Under it the bar of a card keeps what the user enters there. */
export const barKey = (nodeId: string) => `generate ${nodeId}`;

/** Goes on in the prompt of a card, at its end. */
export function writeInBar(nodeId: string, text: string): void {
  const key = barKey(nodeId);
  composerDrafts.writeText(key, composerDrafts.read(key).text + text);
}

/** What the user writes at a card, until it is sent. Until then it begins with what the card asks for. */
export function useBarPrompt(key: string, input: BarPromptInput): BarPrompt {
  const { ownPrompt, referenceIds, onOrderChange } = input;
  const newest = useNewest(input);
  // Before the first letter can come.
  useLayoutEffect(() => {
    const { referenceIds: ids, initialOrder } = newest.current;
    composerDrafts.takeInitialPrompt(key, ownPrompt, placeReferenceTokens(ownPrompt, ids, initialOrder));
  }, [key, ownPrompt, newest]);

  const draft = useSyncExternalStore(composerDrafts.subscribe, () => composerDrafts.read(key));
  const text = withoutLostReferences(draft.text, referenceIds);
  const write = (changed: string, caret = changed.length, typing?: Typing) => {
    composerDrafts.write(key, { text: changed, caret, attachments: [] }, typing);
    onOrderChange(namedReferences(changed, referenceIds));
  };
  return {
    text,
    caret: draft.caret,
    write,
    undo: () => composerDrafts.undo(key),
    redo: () => composerDrafts.redo(key),
    insertReference: (nodeId) => write(insertReferenceToken(text, nodeId)),
    reorderReferences: (nodeIds) => write(placeReferenceTokens(text, referenceIds, nodeIds)),
  };
}
