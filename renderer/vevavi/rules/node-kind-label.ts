import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { type AppLocale, DEFAULT_LOCALE } from '../../../shared/copy/locale.js';
import { isNodeText } from '../../../shared/files/node-text-files.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { translate } from '../../app/locale/translate.js';
import { nodeContentKind } from './node-content.js';
import { contentLabels } from './node-title.js';

/** The marker that the runtime writes over a card says more than its kind. The first match wins. */
const labelsByEyebrow: readonly (readonly [start: string, label: MessageKey])[] = [
  ['DRAFT', 'node.kind.draft'],
  ['SOURCE', 'node.kind.source'],
  ['OUTPUT SLOT', 'node.kind.outputSlot'],
  ['OUTPUT', 'node.kind.output'],
  ['GENERATION', 'node.kind.generation'],
];

const labelsByKind: Readonly<Record<VevaviNode['kind'], MessageKey>> = {
  group: 'node.kind.group',
  artifact: 'node.kind.source',
  instruction: 'node.draftKind.text',
  operation: 'node.kind.operation',
  source: 'node.kind.collection',
  collection: 'node.kind.collection',
};

export function nodeKindLabel(kind: VevaviNode['kind'], eyebrow = '', locale: AppLocale = DEFAULT_LOCALE): string {
  const marked = kind === 'group' ? undefined : labelsByEyebrow.find(([start]) => eyebrow.startsWith(start))?.[1];
  return translate(locale, marked ?? labelsByKind[kind]);
}

/** What lists and screen readers call a card: a picture, a text and so on, where the card holds one. */
export function nodeListLabel(node: VevaviNode, locale: AppLocale): string {
  const [item, ...others] = node.data.items ?? [];
  // Another program may have written the text.
  const isText = node.kind === 'instruction' && item?.kind === 'file' && isNodeText(item.name, item.size ?? 0);
  const kind = isText ? 'text' : (nodeContentKind(node) ?? item?.kind ?? '');
  const isKnown = !others.length && Object.hasOwn(contentLabels, kind);
  return isKnown
    ? translate(locale, contentLabels[kind as keyof typeof contentLabels])
    : nodeKindLabel(node.kind, node.data.eyebrow, locale);
}
