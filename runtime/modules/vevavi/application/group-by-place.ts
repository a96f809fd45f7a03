import { isContentNode } from '../../../../shared/contracts/is-content-node.js';
import { liesInFrame } from '../../../../shared/vevavi/lies-in-frame.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { groupBounds, memberBounds, openGroups } from '../layout/vevavi-group-frames.js';
import { countGroupMembers, type GroupRefitDeps } from './refit-vevavi-groups.js';

export interface PlacedCards {
  /** The groups among these are those that cards may join or leave. */
  nodes: readonly VevaviDocumentNode[];
  cards: readonly VevaviDocumentNode[];
}

/**
 * What users do by hand changes no frame but the one that they draw. Instead, cards belong to the group in whose frame they
 * lie, and to their own as long as they can. Joins the change that places the cards or draws the frame, whose delta has to
 * tell of the answered nodes.
 */
export function groupByPlace(deps: GroupRefitDeps, vevaviId: string, { nodes, cards }: PlacedCards): string[] {
  const groups = openGroups(nodes);
  if (groups.length === 0) return [];
  const groupIds = new Set(groups.map(({ id }) => id));
  const measuredSizes = deps.host.measuredVevaviNodeSizes(vevaviId, cards);
  const changes = cards.flatMap((card) => {
    const own = card.groupId ?? null;
    if (!isContentNode(card) || (own && !groupIds.has(own))) return [];
    const drawn = measuredSizes.get(card.id);
    const bounds = drawn ? { x: card.x, y: card.y, ...drawn } : memberBounds(card);
    const around = groups.filter((group) => liesInFrame(bounds, groupBounds(group))).map(({ id }) => id);
    const groupId = own && around.includes(own) ? own : (around.at(-1) ?? null);
    return groupId === own ? [] : { nodeId: card.id, groupId, own };
  });
  deps.documents.updateNodeGroups(vevaviId, changes);
  const changedIds = new Set(changes.flatMap(({ groupId, own }) => [groupId, own]).filter((id) => id !== null));
  return [...changes.map(({ nodeId }) => nodeId), ...countGroupMembers(deps.documents, vevaviId, [...changedIds])];
}
