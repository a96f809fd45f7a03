import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { replaceReferenceTokens } from '../../../shared/generation/prompt-references.js';
import { holdsWords } from '../../../shared/values/find-words.js';
import { translate } from '../../app/locale/translate.js';
import { nodeDraft } from '../rules/node-content.js';
import { nodeKindLabel, nodeListLabel } from '../rules/node-kind-label.js';
import { nodeTitle } from '../rules/node-title.js';

/** Everything by which a card can be found. */
export function navigatorSearchText(node: VevaviNode, locale: AppLocale): string {
  const { kind, data } = node;
  const { description, eyebrow, items = [] } = data;
  const title = nodeTitle(node, (key, values) => translate(locale, key, values));
  const kinds = [nodeKindLabel(kind, eyebrow, locale), nodeListLabel(node, locale)];
  const prompt = replaceReferenceTokens(nodeDraft(node)?.prompt ?? '', () => '');
  const texts = [title, description, prompt, eyebrow, ...kinds, ...items.map(({ name }) => name)];
  return texts.filter(Boolean).join(' ');
}

/** The cards that match, from top to bottom and from left to right. */
export function navigatorEntries(nodes: VevaviNode[], query: string, locale: AppLocale): VevaviNode[] {
  const words = query.trim();
  const found = words ? nodes.filter((node) => holdsWords(words, navigatorSearchText(node, locale))) : nodes;
  return found.toSorted((one, other) => one.position.y - other.position.y || one.position.x - other.position.x);
}

/** The entry above (-1) or below (1), round the ends. From outside the list the way leads to its first or last. */
export function cyclicNeighbour(ids: string[], currentId: string | undefined, step: -1 | 1): string | undefined {
  const current = currentId === undefined ? -1 : ids.indexOf(currentId);
  if (current < 0) return step > 0 ? ids[0] : ids.at(-1);
  return ids.at((current + step) % ids.length);
}
