import type { Point } from '../../../../shared/contracts/foundation.js';
import { isContentNode } from '../../../../shared/contracts/is-content-node.js';
import { listsByKey } from '../../../../shared/values/lists-by-key.js';
import { liesInFrame, staysInFrame } from '../../../../shared/vevavi/lies-in-frame.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { boundsOf } from '../layout/rectangles.js';
import { groupBounds, memberBounds, openGroups } from '../layout/vevavi-group-frames.js';
import { countGroupMembers, type GroupRefitDeps } from './refit-vevavi-groups.js';

export interface PlacedCards {
  /** The groups among these are those that cards may join or leave. */
  nodes: readonly VevaviDocumentNode[];
  cards: readonly VevaviDocumentNode[];
  /** The groups and cards among these that stood elsewhere or had another frame, as they were then. */
  before?: readonly VevaviDocumentNode[];
  /** The user has moved these cards together. None changes its group without having crossed a frame. */
  areMoved?: boolean;
  /** Where the user has put new cards. They belong to the group there, if their middles lie in it or they begin there, or to none. */
  hand?: Point;
}

/**
 * What users do by hand changes no frame but the one that they draw. Instead, cards belong to the group in whose frame they
 * lie, and to their own as long as they can. Joins the change that places the cards or draws the frame, whose delta has to
 * tell of the answered nodes.
 */
export function groupByPlace(
  deps: GroupRefitDeps,
  vevaviId: string,
  { nodes, cards, before = [], areMoved = false, hand }: PlacedCards,
): string[] {
  const groups = openGroups(nodes);
  if (groups.length === 0) return [];
  const groupIds = new Set(groups.map(({ id }) => id));
  const measuredSizes = deps.host.measuredVevaviNodeSizes(vevaviId, cards);
  const earlier = new Map(before.map((node) => [node.id, node]));
  const placeOf = (card: VevaviDocumentNode) => {
    const drawn = measuredSizes.get(card.id);
    return drawn ? { x: card.x, y: card.y, ...drawn } : memberBounds(card);
  };
  const placeBefore = (card: VevaviDocumentNode) => {
    const { x, y } = earlier.get(card.id) ?? card;
    return { ...placeOf(card), x, y };
  };
  const placed = cards.filter((card) => isContentNode(card) && (!card.groupId || groupIds.has(card.groupId)));
  const lists = listsByKey(placed.map((card) => [card.groupId || undefined, placeOf(card)]));
  const atHand = hand && { ...hand, width: 0, height: 0 };
  const changes = placed.flatMap((card) => {
    const own = card.groupId || null;
    const [bounds, boundsBefore] = [placeOf(card), placeBefore(card)];
    const isAround = (group: VevaviDocumentNode) => {
      const frame = groupBounds(group);
      const frameBefore = groupBounds(earlier.get(group.id) ?? group);
      if (group.id !== own) {
        const lay = areMoved && !own && liesInFrame(boundsBefore, frameBefore);
        const beginsAtHand = card.x === hand?.x && card.y === hand.y;
        return !lay && (!atHand || liesInFrame(atHand, frame)) && (beginsAtHand || liesInFrame(bounds, frame));
      }
      const together = areMoved ? boundsOf(lists.get(own)!) : bounds;
      return staysInFrame({ card: boundsBefore, frame: frameBefore }, bounds, frame, together);
    };
    const around = groups.filter(isAround).map(({ id }) => id);
    const groupId = own && around.includes(own) ? own : (around.at(-1) ?? null);
    return groupId === own ? [] : { nodeId: card.id, groupId, own };
  });
  deps.documents.updateNodeGroups(vevaviId, changes);
  const changedIds = new Set(changes.flatMap(({ groupId, own }) => [groupId, own]).filter((id) => id !== null));
  return [...changes.map(({ nodeId }) => nodeId), ...countGroupMembers(deps.documents, vevaviId, [...changedIds])];
}
