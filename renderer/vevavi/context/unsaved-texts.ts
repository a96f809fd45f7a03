import { useSyncExternalStore } from 'react';
import { keptTexts } from '../../app/bridge/kept-texts.js';
import { Listeners } from '../../app/replica/listeners.js';

/** What somebody has written into a card, and what the card said when they began. */
export interface Writing {
  text: string;
  over: string;
}

/** The newest last: what was written there before and never saved, until it is taken up or dropped. */
interface KeptWriting extends Writing {
  earlier?: readonly string[];
}

const keyOf = (nodeId: string) => `card:${nodeId}` as const;
const { subscribe, tell } = new Listeners();
/** Cards whose editor is open. */
const beingWritten = new Set<string>();

export const isUnsaved = ({ text, over }: Writing) => text.trim() !== '' && text.trim() !== over;

/** Texts that are not in their cards yet, by card. */
export const unsavedTexts = {
  read: (nodeId: string): KeptWriting | undefined => keptTexts.read(keyOf(nodeId)),

  keep(nodeId: string, writing: KeptWriting): void {
    // Cards don't store the empty line at the end in which somebody wants to go on.
    const goesOn = writing.text.trim() !== '' && writing.text !== writing.over;
    if (goesOn || writing.earlier?.length) keptTexts.keep(keyOf(nodeId), writing);
    else keptTexts.forget(keyOf(nodeId));
    if (!beingWritten.has(nodeId)) tell();
  },

  /** Opens an editor. Until the answered function is called, the card leaves the text to it. */
  open(nodeId: string): () => void {
    beingWritten.add(nodeId);
    return () => {
      beingWritten.delete(nodeId);
      tell();
    };
  },
};

/** The kept writing that the card itself shows: nothing while somebody writes there. */
export function useUnsavedText(nodeId: string): KeptWriting | undefined {
  return useSyncExternalStore(subscribe, () => (beingWritten.has(nodeId) ? undefined : unsavedTexts.read(nodeId)));
}
