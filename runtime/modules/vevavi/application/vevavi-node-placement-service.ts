import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import type { VevaviRelation } from '../../../../shared/contracts/vevavi.js';
import { wholeCoordinate } from '../domain/vevavi-position.js';
import { boundsOf } from '../layout/rectangles.js';
import { resolveVevaviNodeSize } from '../layout/vevavi-node-size.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviDocumentIdentityService } from './vevavi-document-identity-service.js';
import type { VevaviGeometryMeasurementService } from './vevavi-geometry-measurement-service.js';

const firstPosition: Point = { x: 170, y: 140 };
const gapBelowSiblings = 72;
const gapBesideSources = 96;

export interface VevaviNodePlacementServiceDependencies {
  identity: Pick<VevaviDocumentIdentityService, 'resolveVevaviId'>;
  documents: Pick<VevaviDocumentRepository, 'listActiveDocumentNodes' | 'listEdges'>;
  measurements: Pick<VevaviGeometryMeasurementService, 'sizesFor'>;
}

interface Card extends Rectangle {
  id: string;
}

/** Where a node goes that nobody has placed. A proposal: other nodes may stand there already. */
export class VevaviNodePlacementService {
  readonly #deps: VevaviNodePlacementServiceDependencies;

  constructor(deps: VevaviNodePlacementServiceDependencies) {
    this.#deps = deps;
  }

  next(sessionOrVevaviId: string, sourceNodeIds: string | readonly string[] = []): Point {
    const { identity, documents } = this.#deps;
    const vevaviId = identity.resolveVevaviId(sessionOrVevaviId);
    const cards = this.#cards(vevaviId);
    if (cards.length === 0) return firstPosition;
    const sourceIds = new Set(typeof sourceNodeIds === 'string' ? [sourceNodeIds] : sourceNodeIds);
    const sources = cards.filter(({ id }) => sourceIds.has(id));
    const { x, y } =
      sources.length > 0 ? besideSources(cards, sources, sourceIds, documents.listEdges(vevaviId)) : rightOf(cards);
    return { x: wholeCoordinate(x), y: wholeCoordinate(y) };
  }

  /** Groups only count while there is nothing else: a new node belongs beside content, not beside a frame. */
  #cards(vevaviId: string): Card[] {
    const nodes = this.#deps.documents.listActiveDocumentNodes(vevaviId);
    const content = nodes.filter(({ kind }) => kind !== 'group');
    const counted = content.length > 0 ? content : nodes;
    const measuredSizes = this.#deps.measurements.sizesFor(vevaviId, counted);
    return counted.map((node) => ({
      id: node.id,
      x: node.x,
      y: node.y,
      ...resolveVevaviNodeSize(node, measuredSizes),
    }));
  }
}

/** Below what was made from just the same sources, so that variants form a column; the first one goes to their right. */
function besideSources(
  cards: readonly Card[],
  sources: readonly Card[],
  sourceIds: ReadonlySet<string>,
  relations: readonly VevaviRelation[],
): Point {
  const feeding = new Map<string, Set<string>>();
  for (const { source, target } of relations) {
    feeding.set(target, (feeding.get(target) ?? new Set()).add(source));
  }
  const siblings = cards.filter(({ id }) => haveSameMembers(feeding.get(id), sourceIds));
  if (siblings.length > 0) {
    const { x, y, height } = boundsOf(siblings);
    return { x, y: y + height + gapBelowSiblings };
  }
  const { x, width } = boundsOf(sources);
  const meanY = sources.reduce((sum, source) => sum + source.y, 0) / sources.length;
  return { x: x + width + gapBesideSources, y: meanY };
}

function rightOf(cards: readonly Card[]): Point {
  const { x, y, width } = boundsOf(cards);
  return { x: x + width + gapBesideSources, y };
}

function haveSameMembers(one: ReadonlySet<string> | undefined, other: ReadonlySet<string>): boolean {
  return one?.size === other.size && [...one].every((member) => other.has(member));
}
