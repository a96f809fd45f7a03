import { useEffect } from 'react';
import { useActiveVevavi } from '../../app/replica/use-workspace.js';
import { artifactActions } from '../artifact/artifact-actions.js';
import { isUnsaved, unsavedTexts } from '../context/unsaved-texts.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { storeEntries } from '../direct-generation/store-entries.js';
import { textOfCard } from '../rules/node-content.js';

/**
 * Gives the cards of a canvas, when it opens, what the window kept of them when it was closed in the middle of a word.
 * Until then the user would see words that neither the agent nor a copy has.
 */
export function useKeptWords(context: VevaviContext): void {
  const vevaviId = useActiveVevavi(({ id }) => id);
  useEffect(() => {
    void vevaviId;
    void storeEntries(context);
    void saveTexts(context);
  }, [context, vevaviId]);
}

/** Does what closing the editors would have done. Where a card says something else by now, its editor offers the words. */
async function saveTexts(context: VevaviContext): Promise<void> {
  const { writeText } = artifactActions(context);
  const { vevaviId, nodes = [] } = context.conversation ?? {};
  for (const node of nodes) {
    const writing = unsavedTexts.read(node.id);
    if (!writing || !isUnsaved(writing) || writing.over !== textOfCard(node).trim()) continue;
    if (context.conversation?.vevaviId !== vevaviId) return;
    const text = writing.text.trim();
    const isSaved = await writeText(node.id, text);
    if (isSaved && unsavedTexts.read(node.id) === writing) unsavedTexts.keep(node.id, { ...writing, over: text });
  }
}
