/*
 * Shows the cards that go with the message as a row of buttons, and after them how many selected
 * cards stay behind. It keeps no state: a press hands the card to the form, which appends its
 * token to the draft, attaches it and focuses the editor.
 */
import type { ReactNode, WheelEvent } from 'react';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { ChipTitle } from '../references/chip-title.js';
import type { ComposerReference } from '../references/composer-reference.js';
import { ReferencePicture } from '../references/reference-picture.js';

/** The selected cards, which go with the message. A press names one in the text. */
export function ComposerReferenceList({
  references,
  leftOutCount,
  onInsert,
}: {
  references: ComposerReference[];
  leftOutCount: number;
  onInsert(card: ComposerReference): void;
}): ReactNode {
  const { t, formatNumber } = useLocale();
  // With no cards the whole list is left out, and the note on cards left behind goes with it,
  // whatever `leftOutCount` says.
  if (!references.length) return null;
  return (
    <ul className="composer__references" aria-label={t('agent.composer.references')} onWheel={scrollAside}>
      {references.map((reference) => {
        const { token, title, fullTitle = title, composerToken = '' } = reference;
        return (
          <li key={token}>
            <button
              type="button"
              className="chip"
              dir="auto"
              title={t('agent.reference.insertTitle', { title: fullTitle, token: composerToken })}
              aria-label={t('agent.reference.insert', { title, token: composerToken })}
              onClick={() => onInsert(reference)}
            >
              <ReferencePicture reference={reference} />
              <ChipTitle title={title} />
            </button>
          </li>
        );
      })}
      {leftOutCount > 0 && (
        <li
          className="note composer__left-out"
          title={t('agent.reference.leftOutTitle', { most: commandLimits.selectedNodes })}
        >
          {t('agent.reference.leftOut', { count: formatNumber(leftOutCount) })}
        </li>
      )}
    </ul>
  );
}

/** Not every mouse has a wheel for rows. */
function scrollAside({ currentTarget, deltaX, deltaY }: WheelEvent): void {
  // Only a purely vertical turn is carried over: `deltaX` 0 and `deltaY` 100 move the row by 100.
  // With a sideways part the browser scrolls the row itself, and adding to that would move it
  // twice.
  if (!deltaX) currentTarget.scrollLeft += deltaY;
}
