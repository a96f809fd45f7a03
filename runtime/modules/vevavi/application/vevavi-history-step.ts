import type { VevaviHistoryNode, VevaviHistorySnapshot } from '../ports/vevavi-history-repository.js';

export interface VevaviHistoryStep {
  /** What the canvas becomes. */
  next: VevaviHistorySnapshot;
  /** What the other stack keeps, so that the step can be taken back. */
  back: VevaviHistorySnapshot;
}

/**
 * One step of undo or redo, from the present state of a canvas to a stored one. Nothing is deleted: a node that did not
 * exist then goes into the trash.
 */
export function takeHistoryStep(
  present: VevaviHistorySnapshot,
  stored: VevaviHistorySnapshot,
  { timestamp, hasText }: { timestamp: string; hasText: (nodeId: string, revisionId: string) => boolean },
): VevaviHistoryStep {
  const presentNodes = new Map(present.nodes.map((node) => [node.id, node]));
  const rewrittenTexts: Record<string, string> = {};
  const restored = stored.nodes.map((node) => {
    const presentNode = presentNodes.get(node.id);
    if (!presentNode) return node;
    const { id, currentRevisionId } = node;
    const rewrittenAs = stored.rewrittenTexts?.[id];
    const isUntouched = rewrittenAs !== undefined && rewrittenAs === presentNode.currentRevisionId;
    if (!isUntouched || !currentRevisionId || !hasText(id, currentRevisionId)) return restoredNode(presentNode, node);
    rewrittenTexts[id] = currentRevisionId;
    return { ...node, filePath: presentNode.filePath };
  });
  const storedIds = new Set(stored.nodes.map(({ id }) => id));
  const newer = present.nodes.filter(({ id }) => !storedIds.has(id)).map((node) => ({ ...node, trashedAt: timestamp }));
  return {
    next: { view: stored.view ?? { background: 'dots' }, nodes: [...restored, ...newer], edges: stored.edges },
    back: { ...present, ...(Object.keys(rewrittenTexts).length > 0 && { rewrittenTexts }) },
  };
}

function restoredNode(present: VevaviHistoryNode, stored: VevaviHistoryNode): VevaviHistoryNode {
  const { filePath, currentRevisionId } = present;
  if (filePath === undefined && currentRevisionId === undefined) return stored;
  if (stored.filePath === undefined || currentRevisionId !== stored.currentRevisionId) {
    // Since then something else has written the file, which has a history of its own. Kind and data belong to its content.
    const dataJson = withMembersOf(stored.dataJson, frameMembers, present.dataJson);
    return { ...stored, kind: present.kind, filePath, currentRevisionId, dataJson };
  }
  if (filePath === stored.filePath) return stored;
  return { ...stored, filePath, dataJson: withMembersOf(present.dataJson, fileMembers, stored.dataJson) };
}

/** How large a card is drawn: part of the canvas, not of the file. */
const frameMembers = ['width', 'height', 'resizeMode'];
/** They name the file, which may have got another name since. */
const fileMembers = ['items', 'localPath'];

function withMembersOf(source: string, members: readonly string[], target: string): string {
  if (source === target) return target;
  const given = JSON.parse(source) as Record<string, unknown>;
  const data = JSON.parse(target) as Record<string, unknown>;
  for (const member of members) {
    if (given[member] === undefined) delete data[member];
    else data[member] = given[member];
  }
  return JSON.stringify(data);
}
