import { commandLimits } from '../../../shared/contracts/command-limits.js';
import { isContentNode } from '../../../shared/contracts/is-content-node.js';
import type { ActiveVevavi, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { vevaviSelectionFootnoteToken } from '../../../shared/vevavi/vevavi-reference.js';
import type { Translate } from '../../app/locale/translate.js';
import { nodeDraft } from '../../vevavi/rules/node-content.js';
import { nodeTitle } from '../../vevavi/rules/node-title.js';
import { type ComposerReference, displayTitle } from './composer-reference.js';

/** The selected cards. */
export interface VevaviSelection {
  /** The first ones, in the order in which they were selected: as many as a message can take along. */
  references: ComposerReference[];
  count: number;
}

type Vevavi = Pick<ActiveVevavi, 'nodes'>;

/** Numbered in the order given, which is that in which the runtime numbers the cards of a message. */
export function referencesTo(nodes: VevaviNode[], t: Translate): ComposerReference[] {
  return nodes.map((node, index) => {
    const previewed = node.data.items?.find(({ previewUrl }) => previewUrl);
    const wanted = nodeDraft(node)?.requestedKind;
    const fullTitle = nodeTitle(node, t);
    return {
      token: node.id,
      title: displayTitle(fullTitle),
      fullTitle,
      composerToken: vevaviSelectionFootnoteToken(index),
      ...(wanted && wanted !== 'text' && { previewKind: wanted }),
      ...(previewed && {
        previewUrl: previewed.previewUrl,
        previewKind: previewed.kind,
        previewItemId: previewed.id,
      }),
    };
  });
}

export function vevaviSelectionReferences(vevavi: Vevavi, selectedNodeIds: string[], t: Translate): VevaviSelection {
  const selected = new Set(selectedNodeIds);
  const found = new Map(vevavi.nodes.filter(({ id }) => selected.has(id)).map((node) => [node.id, node]));
  const nodes = [...selected].flatMap((id) => found.get(id) ?? []);
  return { references: referencesTo(nodes.slice(0, commandLimits.selectedNodes), t), count: nodes.length };
}

/** The cards that a message can name, in the order of the canvas. */
export function vevaviNodeReferences(vevavi: Vevavi, t: Translate): ComposerReference[] {
  return referencesTo(vevavi.nodes.filter(isContentNode), t);
}
