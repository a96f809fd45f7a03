/*
 * Reads the canvas, has the agent revise one card with its source cards as references, then reads
 * the canvas again to see whether the card changed. The Revision id noted before the run is the
 * measure of success. A missing or blank card is refused before the agent is called, so it costs
 * no run.
 */
import type { VevaviNode } from '../../shared/contracts/vevavi.js';
import { vevaviSelectionFootnoteToken } from '../../shared/vevavi/vevavi-reference.js';
import type { ExecutePiRun } from '../agent/engine/execute-pi-run.js';
import type { Services } from '../store/store-services.js';

const prompt = 'Regenerate the current content of this Node and commit the result as a new Revision of the same Node.';

/** Lets the agent make the content of a card anew from the cards that lead to it. Settles when the agent is done. */
export async function regenerateVevaviNode(
  {
    services,
    executePiRun,
    defaultModelId,
  }: {
    services: Services<'vevaviDocumentIdentity' | 'vevaviStateReads'>;
    executePiRun: ExecutePiRun;
    defaultModelId: string;
  },
  { sessionId, nodeId, model }: { sessionId: string; nodeId: string; model?: string },
): Promise<void> {
  const vevaviId = services.vevaviDocumentIdentity.resolveVevaviId(sessionId);
  // A function, because the canvas must be read afresh after the run; the first result would still
  // show the old Revision.
  const readVevavi = () => services.vevaviStateReads.getVevavi(vevaviId, { accessSessionId: sessionId });
  const { nodes, edges } = readVevavi();
  const node = findNode(nodes, nodeId);
  if (!node) throw new Error('Node does not exist or is in Trash');
  const revisionId = node.file?.currentRevisionId;
  if (!revisionId) throw new Error('Blank Node has no content to regenerate');
  const { contentKind } = node.data;
  // The order of the edges sets the footnotes: the first source becomes [^1], the second [^2].
  const sourceNodeIds = edges.filter(({ target }) => target === nodeId).map(({ source }) => source);

  await executePiRun({
    sessionId,
    prompt,
    modelId: model?.trim() || defaultModelId,
    selectedNodeIds: [...new Set([nodeId, ...sourceNodeIds])],
    nodeWork: {
      targetNodeId: nodeId,
      action: 'revise',
      ...(contentKind && contentKind !== 'file' && { requestedKind: contentKind }),
      references: sourceNodeIds.map((id, index) => ({ token: vevaviSelectionFootnoteToken(index), nodeId: id })),
    },
    allowExistingOutputTarget: true,
  });

  // The run may have ended well and yet have put its result elsewhere.
  const regenerated = findNode(readVevavi().nodes, nodeId);
  // A card removed during the run fails in the same way as one whose Revision id is unchanged.
  if (!regenerated || regenerated.file?.currentRevisionId === revisionId) {
    throw new Error('Agent did not commit the regenerated result as a new Revision of the same Node');
  }
}

const findNode = (nodes: readonly VevaviNode[], nodeId: string) => nodes.find(({ id }) => id === nodeId);
