import { useLayoutEffect, useSyncExternalStore } from 'react';
import { composerDrafts } from '../../agent/composer/composer-drafts.js';
import { useNewest } from '../../app/ui/use-newest.js';
import {
  insertReferenceToken,
  namedReferences,
  placeReferenceTokens,
  withoutLostReferences,
} from './prompt-reference-tokens.js';
import { useCardEntry } from './use-card-entry.js';

export interface BarPrompt {
  /** With a token for each reference that it names. */
  text: string;
  caret: number;
  write(text: string, caret: number, typed?: boolean): void;
  undo(): void;
  redo(): void;
  insertReference(nodeId: string): void;
  reorderReferences(nodeIds: string[]): void;
}

interface BarPromptInput {
  /** What the card itself asks for. */
  ownPrompt: string;
  /** In the order that they have without the text. */
  initialOrder: string[];
  referenceIds: string[];
  onOrderChange(nodeIds: string[]): void;
}

/** What the user writes at a card. It gives way when the card comes to ask for something else. */
export function useBarPrompt(key: string, input: BarPromptInput): BarPrompt {
  const { ownPrompt, initialOrder, referenceIds, onOrderChange } = input;
  const entry = useCardEntry<{ prompt?: string; insteadOf?: string }>(key, {});
  const { prompt: written = '', insteadOf } = entry.values;
  const beginning = insteadOf === ownPrompt ? written : placeReferenceTokens(ownPrompt, referenceIds, initialOrder);
  const newest = useNewest({ beginning });
  // Before the first letter can come.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another prompt of the card is another beginning.
  useLayoutEffect(() => {
    const { beginning: text } = newest.current;
    if (composerDrafts.read(key).text !== text) composerDrafts.writeText(key, text);
  }, [key, ownPrompt, newest]);

  const draft = useSyncExternalStore(composerDrafts.subscribe, () => composerDrafts.read(key));
  const text = withoutLostReferences(draft.text, referenceIds);
  const keep = () => {
    const { text: prompt } = composerDrafts.read(key);
    entry.change({ prompt, insteadOf: ownPrompt });
    onOrderChange(namedReferences(prompt, referenceIds));
  };
  const write = (changed: string, caret = changed.length, typed = false) => {
    composerDrafts.write(key, { text: changed, caret, attachments: [] }, typed);
    keep();
  };
  return {
    text,
    caret: draft.caret,
    write,
    undo() {
      composerDrafts.undo(key);
      keep();
    },
    redo() {
      composerDrafts.redo(key);
      keep();
    },
    insertReference: (nodeId) => write(insertReferenceToken(text, nodeId)),
    reorderReferences: (nodeIds) => write(placeReferenceTokens(text, referenceIds, nodeIds)),
  };
}
