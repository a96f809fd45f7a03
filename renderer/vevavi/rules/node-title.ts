import type { MediaKind } from '../../../shared/contracts/foundation.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { Translate } from '../../app/locale/translate.js';
import { nodeDraft } from './node-content.js';

/** What people call a content. */
export const contentLabels: Readonly<Record<MediaKind | 'text', MessageKey>> = {
  text: 'node.draftKind.text',
  image: 'node.draftKind.image',
  video: 'node.draftKind.video',
  audio: 'node.draftKind.audio',
  html: 'node.draftKind.html',
  file: 'node.kind.file',
};

/** What a card is called wherever it is named: by its title or, while it has none, by what it is to become. */
export function nodeTitle(node: Pick<VevaviNode, 'data'>, t: Translate): string {
  const title = node.data.title.trim();
  if (title) return title;
  const draft = nodeDraft(node);
  if (!draft) return t('agent.unnamedNode');
  const { requestedKind } = draft;
  return requestedKind ? t('node.draftOfKind', { kind: t(contentLabels[requestedKind]) }) : t('node.blank');
}
