/*
 * Works out from the text and the caret which menu is open, and turns a choice into an edit of the
 * draft. The open menu is derived on each render; what is stored is the draft at which it was
 * closed or a choice was made. Both kinds of choice go through one edit, whose resulting draft is
 * stored in that way, so the menu does not open again over the inserted text. Pasting goes by a
 * separate function without state, which leaves the inserting to its caller.
 */
import { useRef, useState } from 'react';
import { replaceReferenceTokens } from '../../../shared/generation/prompt-references.js';
import { type ComposerReference, cardToken, mentionText, textWithTokens } from '../references/composer-reference.js';
import type { ComposerMenuHandle } from '../skills/composer-menu.js';
import type { SlashMenuItem } from '../skills/composer-slash-menu.js';
import type { Draft } from './composer-drafts.js';
import { mentionQuery, slashQuery, withSlashChoice } from './menu-queries.js';
import type { Composer, ComposerEdit } from './use-composer.js';

export type OpenComposerMenu = { kind: 'slash' | 'mention'; query: string };

/** The menus that open while the user writes "/" or "@". */
export function useComposerMenus(composer: Composer, enabled: boolean) {
  const menu = useRef<ComposerMenuHandle>(null);
  const [activeRowId, setActiveRowId] = useState<string>();
  // Closed by hand or by a choice: it stays so until the text is changed again.
  const [settled, setSettled] = useState<Draft>();
  const { text, caret } = composer.draft;
  const textBeforeCaret = text.slice(0, caret);
  const open = enabled && composer.draft !== settled ? openMenu(text, textBeforeCaret) : undefined;

  const choose = (chosen: ComposerEdit) => setSettled(composer.edit(chosen));
  return {
    open,
    controls: { ref: menu, onActiveChange: setActiveRowId, onClose: () => setSettled(composer.draft) },
    activeRowId,
    // False without a mounted menu, so the key keeps its usual meaning.
    handleKey: (event: KeyboardEvent) => menu.current?.handleKey(event) ?? false,
    chooseSlashItem({ input }: SlashMenuItem) {
      const next = withSlashChoice(text, input);
      choose({ text: next, caret: next.length });
    },
    chooseMention(reference: ComposerReference) {
      // Counts on an "@" before the caret, as there is while the mention menu is open; the last
      // one is taken.
      const start = textBeforeCaret.search(/[@＠][^@＠]*$/);
      const before = `${text.slice(0, start)}${cardToken(reference)} `;
      choose({ text: before + text.slice(caret).replace(/^ /, ''), caret: before.length, attach: [reference] });
    },
  };
}

function openMenu(text: string, textBeforeCaret: string): OpenComposerMenu | undefined {
  // The "/" is looked for at the end of the whole text, wherever the caret is, and goes before a
  // mention.
  const slash = slashQuery(text);
  if (slash !== undefined) return { kind: 'slash', query: slash };
  const mention = mentionQuery(textBeforeCaret);
  return mention === undefined ? undefined : { kind: 'mention', query: mention };
}

/** Pasted words that name cards take these along, as if they had been chosen. */
export function withNamedCards(
  pasted: string,
  candidates: ComposerReference[],
): { text: string; attach: ComposerReference[] } {
  const byName = new Map<string, ComposerReference>();
  // Set in reverse, so that of several cards with one title the first candidate wins.
  for (const card of candidates.toReversed()) byName.set(mentionText(card.title), card).set(cardToken(card), card);
  const named = [...byName.keys()].filter((name) => pasted.includes(name));
  const attach: ComposerReference[] = [];
  const pieces = textWithTokens(pasted, named).map((piece, index) => {
    // Odd pieces are the names found. The closing sign is cut off, as the map holds names without
    // it.
    const card = index % 2 ? byName.get(piece.replace(/^(@.*)\u2063$/, '$1')) : undefined;
    if (!card) return piece;
    attach.push(card);
    return cardToken(card);
  });
  // Cards of another canvas are not there.
  const text = replaceReferenceTokens(pieces.join(''), (id, token) =>
    attach.some((card) => card.token === id) ? token : '',
  );
  return { text, attach };
}
