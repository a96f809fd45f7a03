import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { replaceReferenceTokens } from '../../../shared/generation/prompt-references.js';
import { holdsWords } from '../../../shared/values/find-words.js';
import { translate } from '../../app/locale/translate.js';
import { nodeDraft } from '../rules/node-content.js';
import { nodeKindLabel, nodeListLabel } from '../rules/node-kind-label.js';
import { nodeTitle } from '../rules/node-title.js';

const titleIn = (locale: AppLocale, node: VevaviNode): string =>
  nodeTitle(node, (key, values) => translate(locale, key, values));

/** Everything by which a card can be found. */
export function navigatorSearchText(node: VevaviNode, locale: AppLocale): string {
  const { kind, data } = node;
  const { description, eyebrow, items = [] } = data;
  const title = titleIn(locale, node);
  const kinds = [nodeKindLabel(kind, eyebrow, locale), nodeListLabel(node, locale)];
  const prompt = replaceReferenceTokens(nodeDraft(node)?.prompt ?? '', () => '');
  const texts = [title, description, prompt, eyebrow, ...kinds, ...items.map(({ name }) => name)];
  return texts.filter(Boolean).join(' ');
}

/** The cards that match, from top to bottom and from left to right, and those first that are called so. */
export function navigatorEntries(nodes: VevaviNode[], query: string, locale: AppLocale): VevaviNode[] {
  const inOrder = nodes.toSorted(
    (one, other) => one.position.y - other.position.y || one.position.x - other.position.x,
  );
  const words = query.trim();
  if (!words) return inOrder;
  const found = inOrder.filter((node) => holdsWords(words, navigatorSearchText(node, locale)));
  const isCalledSo = (node: VevaviNode) => holdsWords(words, titleIn(locale, node));
  return [...found.filter(isCalledSo), ...found.filter((node) => !isCalledSo(node))];
}

/** The entry above (-1) or below (1), round the ends. From outside the list the way leads to its first or last. */
export function cyclicNeighbour(ids: string[], currentId: string | undefined, step: -1 | 1): string | undefined {
  const current = currentId === undefined ? -1 : ids.indexOf(currentId);
  if (current < 0) return step > 0 ? ids[0] : ids.at(-1);
  return ids.at((current + step) % ids.length);
}
