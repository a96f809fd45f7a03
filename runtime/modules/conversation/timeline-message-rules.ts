import {
  isMessageKind,
  isMessageReference,
  isMessageRole,
  maximumMessageReferences,
} from '../../../shared/contracts/timeline-message-values.js';
import type { MessageReference, TimelineMessage } from '../../../shared/contracts/workspace.js';

/**
 * What is stored is published in order. A message that pages cannot take would hold up all that come after it, in every
 * conversation and after every restart, so it is refused before it is written.
 */
export function checkedTimelineMessage(message: TimelineMessage): TimelineMessage {
  const { id, role, kind, content, createdAt } = message;
  if (!isMessageRole(role)) throw new Error('Message role is invalid');
  if (!isMessageKind(kind)) throw new Error('Message kind is invalid');
  if (Number.isNaN(Date.parse(createdAt))) throw new Error('Message creation time is invalid');
  const references = checkedReferences(message);
  return { id, role, kind, content, ...(references.length > 0 && { references }), createdAt };
}

function checkedReferences({ role, kind, references = [] }: TimelineMessage): MessageReference[] {
  if (references.length === 0) return [];
  if (role !== 'user' || kind !== 'message' || references.length > maximumMessageReferences) {
    throw new Error('Message references are invalid for this message');
  }
  const trimmed = references.map(({ nodeId, marker, title }) => ({
    nodeId: nodeId.trim(),
    marker: marker.trim(),
    title: title.trim(),
  }));
  const areDistinct = new Set(trimmed.map(({ nodeId }) => nodeId)).size === trimmed.length;
  if (!trimmed.every(isMessageReference) || !areDistinct) throw new Error('Message reference is invalid');
  return trimmed;
}
