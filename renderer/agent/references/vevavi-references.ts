import { commandLimits } from '../../../shared/contracts/command-limits.js';
import type { MediaKind } from '../../../shared/contracts/foundation.js';
import { isContentNode } from '../../../shared/contracts/is-content-node.js';
import type { ActiveVevavi, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { vevaviSelectionFootnoteToken } from '../../../shared/vevavi/vevavi-reference.js';
import type { Translate } from '../../app/locale/translate.js';
import { nodeDraft } from '../../vevavi/rules/node-content.js';
import { nodeTitle } from '../../vevavi/rules/node-title.js';

/** A card as a conversation can refer to it. */
export interface VevaviReference {
  /** The footnote that stands for it in a text: `[^1]`. */
  token: string;
  nodeId: string;
  title: string;
  kind: VevaviNode['kind'];
  previewUrl?: string;
  previewKind?: MediaKind;
  /** The item of the picture: the card gets another one with each version, and its address says nothing. */
  previewItemId?: string;
  /** What the card shows. */
  revisionId?: string;
}

/** The selected cards. */
export interface VevaviSelection {
  /** The first ones, in the order in which they were selected: as many as a message can take along. */
  references: VevaviReference[];
  count: number;
}

type Vevavi = Pick<ActiveVevavi, 'nodes'>;

/** Numbered in the order given, which is that in which the runtime numbers the cards of a message. */
export function referencesTo(nodes: VevaviNode[], t: Translate): VevaviReference[] {
  return nodes.map((node, index) => {
    const previewed = node.data.items?.find(({ previewUrl }) => previewUrl);
    const wanted = nodeDraft(node)?.requestedKind;
    return {
      token: vevaviSelectionFootnoteToken(index),
      nodeId: node.id,
      title: nodeTitle(node, t),
      kind: node.kind,
      ...(node.file?.currentRevisionId && { revisionId: node.file.currentRevisionId }),
      ...(wanted && wanted !== 'text' && { previewKind: wanted }),
      ...(previewed && {
        previewUrl: previewed.previewUrl,
        previewKind: previewed.kind,
        previewItemId: previewed.id,
      }),
    };
  });
}

export function vevaviSelectionReferences(
  vevavi: Vevavi,
  selectedNodeIds: string[],
  t: Translate,
): VevaviSelection | undefined {
  if (!selectedNodeIds.length) return undefined;
  const selected = new Set(selectedNodeIds);
  const found = new Map(vevavi.nodes.filter(({ id }) => selected.has(id)).map((node) => [node.id, node]));
  const nodes = [...selected].flatMap((id) => found.get(id) ?? []);
  return { references: referencesTo(nodes.slice(0, commandLimits.selectedNodes), t), count: nodes.length };
}

/** The cards that a message can name, in the order of the canvas. */
export function vevaviNodeReferences(vevavi: Vevavi, t: Translate): VevaviReference[] {
  return referencesTo(vevavi.nodes.filter(isContentNode), t);
}
