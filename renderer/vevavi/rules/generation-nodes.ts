import { isContentNode } from '../../../shared/contracts/is-content-node.js';
import type { VevaviEdge, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { currentRevision, nodeContentKind, nodeDraft } from './node-content.js';
import { referenceNodes } from './reference-nodes.js';
import { revisionRecipe } from './revision-recipe.js';

// Which generation bar a card gets when it is selected.

const isPicture = (kind: string | undefined) => kind === 'image' || kind === 'video';

export function isDirectGenerationTargetNode(node: VevaviNode): boolean {
  if (!isContentNode(node) || node.kind === 'source') return false;
  const draft = nodeDraft(node);
  if (!draft) return isPicture(nodeContentKind(node)) && currentRevision(node)?.origin === 'agent';
  return !draft.imageTransform && !draft.apiTool && isPicture(draft.requestedKind ?? node.data.contentKind);
}

export function isTextGenerationNode(node: VevaviNode): boolean {
  const draft = nodeDraft(node);
  if (draft) return draft.requestedKind === 'text';
  return node.kind === 'instruction' && nodeContentKind(node) === 'text';
}

/** Whether the card is for sound. One with a track of the music package is, too, so that the track can be changed. */
export function isAudioGenerationNode(node: VevaviNode): boolean {
  if (!isContentNode(node)) return false;
  const draft = nodeDraft(node);
  if (draft) return draft.requestedKind === 'audio';
  const revision = currentRevision(node);
  return (
    nodeContentKind(node) === 'audio' &&
    revision?.origin === 'agent' &&
    revisionRecipe(revision).provider === 'local.music-package'
  );
}

/** Pictures that must be there first: while there are any, the card cannot be generated. */
export function upstreamGenerationDrafts(nodeId: string, nodes: VevaviNode[], edges: VevaviEdge[]): VevaviNode[] {
  return referenceNodes(nodeId, nodes, edges).filter((node) => isPicture(nodeDraft(node)?.requestedKind));
}
