import { cutText } from '../../../platform/file-names.js';
import type { MessageReference } from '../../../shared/contracts/workspace.js';
import { vevaviSelectionFootnoteToken } from '../../../shared/vevavi/vevavi-reference.js';
import type { VevaviReferenceContext } from '../../modules/vevavi-agent/vevavi-agent-context.js';

/** Selected cards with the marks by which the user's text names them. */
export function selectedVevaviReferences(selectedNodeIds: readonly string[]): { token: string; nodeId: string }[] {
  return [...new Set(selectedNodeIds)].map((nodeId, index) => ({ token: vevaviSelectionFootnoteToken(index), nodeId }));
}

/** The cards as the conversation keeps them beside the user's message. */
export function messageReferences(references: readonly VevaviReferenceContext[]): MessageReference[] {
  return references
    .filter(({ groupId }) => groupId === undefined)
    .map(({ nodeId, token: marker, title }) => ({ nodeId, marker, title: cutText(title, 160) }));
}
