import { useEffect, useSyncExternalStore } from 'react';
import { composerDrafts } from '../../agent/composer/composer-drafts.js';
import { useNewest } from '../../app/ui/use-newest.js';
import {
  insertReferenceToken,
  namedReferences,
  placeReferenceTokens,
  withoutLostReferences,
} from './prompt-reference-tokens.js';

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

/** What the user writes at a card. It stays while the page lives: a press beside the card must not cost a word. */
export function useBarPrompt(
  draftKey: string,
  initialText: string,
  { referenceIds, onOrderChange }: { referenceIds: string[]; onOrderChange(nodeIds: string[]): void },
): BarPrompt {
  const draft = useSyncExternalStore(composerDrafts.subscribe, () => composerDrafts.read(draftKey));
  const newest = useNewest({ initialText });
  useEffect(() => {
    const { initialText: begun } = newest.current;
    if (begun) composerDrafts.takeInitialPrompt(draftKey, begun);
  }, [draftKey, newest]);
  const text = withoutLostReferences(draft.text, referenceIds);
  const write = (changed: string, caret = changed.length, typed = false) => {
    composerDrafts.write(draftKey, { text: changed, caret, attachments: [] }, typed);
    onOrderChange(namedReferences(changed, referenceIds));
  };
  return {
    text,
    caret: draft.caret,
    write,
    undo: () => composerDrafts.undo(draftKey),
    redo: () => composerDrafts.redo(draftKey),
    insertReference: (nodeId) => write(insertReferenceToken(text, nodeId)),
    reorderReferences: (nodeIds) => write(placeReferenceTokens(text, referenceIds, nodeIds)),
  };
}
