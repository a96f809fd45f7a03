import { type ReactNode, useMemo } from 'react';
import { holdsWords } from '../../../shared/values/find-words.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { textLanguage } from '../../app/locale/text-language.js';
import { ReferencePicture } from '../references/reference-picture.js';
import type { VevaviReference } from '../references/vevavi-references.js';
import { ComposerMenu, type ComposerMenuControls } from '../skills/composer-menu.js';

/** The cards whose title holds what follows an "@". */
export function ComposerMentionMenu({
  candidates,
  query,
  onChoose,
  ...controls
}: ComposerMenuControls & {
  candidates: VevaviReference[];
  query: string;
  onChoose(reference: VevaviReference): void;
}): ReactNode {
  const { t } = useLocale();
  const matching = useMemo(() => candidates.filter(({ title }) => holdsWords(query, title)), [candidates, query]);
  return (
    <ComposerMenu
      {...controls}
      label={t('agent.mention.label')}
      emptyText={t('agent.mention.empty')}
      query={query}
      items={matching}
      keyOf={({ nodeId }) => nodeId}
      groupOf={() => t('agent.mention.heading')}
      onChoose={onChoose}
    >
      {({ nodeId, title, previewUrl, previewKind, previewItemId }) => (
        <>
          <ReferencePicture reference={{ token: nodeId, previewUrl, previewKind, previewItemId }} />
          <span className="cut" lang={textLanguage(title)}>
            {title}
          </span>
          <span className="key">@</span>
        </>
      )}
    </ComposerMenu>
  );
}
