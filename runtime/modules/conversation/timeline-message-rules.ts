import type { MessageReference, TimelineMessage } from '../../../shared/contracts/workspace.js';

const roles: Readonly<Record<TimelineMessage['role'], true>> = { user: true, assistant: true, system: true };
const kinds: Readonly<Record<TimelineMessage['kind'], true>> = { message: true, event: true, approval: true };

/**
 * What is stored is published in order. A message that pages cannot take would hold up all that come after it, in every
 * conversation and after every restart, so it is refused before it is written.
 */
export function checkedTimelineMessage(message: TimelineMessage): TimelineMessage {
  const { id, role, kind, content, createdAt } = message;
  if (!Object.hasOwn(roles, role)) throw new Error('Message role is invalid');
  if (!Object.hasOwn(kinds, kind)) throw new Error('Message kind is invalid');
  if (Number.isNaN(Date.parse(createdAt))) throw new Error('Message creation time is invalid');
  const references = checkedReferences(message);
  return { id, role, kind, content, ...(references.length > 0 && { references }), createdAt };
}

function checkedReferences({ role, kind, references = [] }: TimelineMessage): MessageReference[] {
  if (references.length === 0) return [];
  if (role !== 'user' || kind !== 'message' || references.length > 64) {
    throw new Error('Message references are invalid for this message');
  }
  const trimmed = references.map(({ nodeId, marker, title }) => ({
    nodeId: nodeId.trim(),
    marker: marker.trim(),
    title: title.trim(),
  }));
  const areComplete = trimmed.every(
    ({ nodeId, marker, title }) => isLabel(nodeId, 200) && isLabel(marker, 100) && isLabel(title, 160),
  );
  const areDistinct = new Set(trimmed.map(({ nodeId }) => nodeId)).size === trimmed.length;
  if (!areComplete || !areDistinct) throw new Error('Message reference is invalid');
  return trimmed;
}

function isLabel(text: string, maximumLength: number): boolean {
  return text.length > 0 && text.length <= maximumLength;
}
