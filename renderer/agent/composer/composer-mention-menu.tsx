/*
 * Narrows the cards a message can name to those that match the query, and draws them as rows of
 * the shared menu. The form mounts it while its open menu is of the mention kind, and the
 * remaining controls pass through to ComposerMenu untouched.
 */
import { type ReactNode, useMemo } from 'react';
import { holdsWords } from '../../../shared/values/find-words.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { textLanguage } from '../../app/locale/text-language.js';
import type { ComposerReference } from '../references/composer-reference.js';
import { ReferencePicture } from '../references/reference-picture.js';
import { ComposerMenu, type ComposerMenuControls } from '../skills/composer-menu.js';

/** The cards whose title holds what follows an "@". */
export function ComposerMentionMenu({
  candidates,
  query,
  onChoose,
  ...controls
}: ComposerMenuControls & {
  candidates: ComposerReference[];
  query: string;
  onChoose(reference: ComposerReference): void;
}): ReactNode {
  const { t } = useLocale();
  // The full title is searched, or the plain title where a card has no full one. The memo compares
  // `candidates` by identity, so a caller that builds a new array for each render has the filter
  // run each time.
  const matching = useMemo(
    () => candidates.filter(({ title, fullTitle = title }) => holdsWords(query, fullTitle)),
    [candidates, query],
  );
  return (
    <ComposerMenu
      {...controls}
      label={t('agent.mention.label')}
      emptyText={t('agent.mention.empty')}
      query={query}
      items={matching}
      keyOf={({ token }) => token}
      groupOf={() => t('agent.mention.heading')}
      onChoose={onChoose}
    >
      {(card) => (
        <>
          <ReferencePicture reference={card} />
          <span className="cut" lang={textLanguage(card.title)}>
            {card.fullTitle}
          </span>
          <span className="key">@</span>
        </>
      )}
    </ComposerMenu>
  );
}
