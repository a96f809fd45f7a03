import type { RequestedKind } from '../../../shared/contracts/foundation.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { Translate } from '../../app/locale/translate.js';
import { nodeDraft } from './node-content.js';

const draftKindLabelKeys: Readonly<Record<RequestedKind, MessageKey>> = {
  text: 'node.draftKind.text',
  image: 'node.draftKind.image',
  video: 'node.draftKind.video',
  audio: 'node.draftKind.audio',
  html: 'node.draftKind.html',
};

/** What a card is called wherever it is named: by its title or, while it has none, by what it is to become. */
export function nodeTitle(node: Pick<VevaviNode, 'data'>, t: Translate): string {
  const title = node.data.title.trim();
  if (title) return title;
  const draft = nodeDraft(node);
  if (!draft) return t('agent.unnamedNode');
  const { requestedKind } = draft;
  return requestedKind ? t('node.draftOfKind', { kind: t(draftKindLabelKeys[requestedKind]) }) : t('node.blank');
}
