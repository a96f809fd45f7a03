import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import type { ActiveVevavi, VevaviNode, VevaviNodeMove } from '../../../../shared/contracts/vevavi.js';
import { defaultPersistedWorkspaceCopy, type WorkspaceCopy } from '../../../../shared/copy/persisted-workspace-copy.js';
import { listsByKey } from '../../../../shared/values/lists-by-key.js';
import { projectVevaviContentEdges } from '../domain/project-vevavi-content-edges.js';
import { besideOthers, type StayingCard } from '../layout/beside-others.js';
import { groupsAsBlocks } from '../layout/cards-as-blocks.js';
import { cardsAtFrames } from '../layout/cards-at-frames.js';
import { frameOf, groupsInside, nodesAt, roomAmong } from '../layout/groups-inside.js';
import { neededMoves } from '../layout/needed-moves.js';
import { picturesAsBlocks } from '../layout/pictures-as-blocks.js';
import { overlapOf } from '../layout/rectangles.js';
import { tidyInPlace } from '../layout/tidy-in-place.js';
import type { VevaviLayoutOptions, VevaviLayoutResult } from '../layout/vevavi-layout.js';
import { vevaviCard } from '../layout/vevavi-layout-coordinates.js';
import type { VevaviNodeSizes } from '../layout/vevavi-node-size.js';
import type { VevaviDocumentIdentityService } from './vevavi-document-identity-service.js';
import type { VevaviGeometryMeasurementService } from './vevavi-geometry-measurement-service.js';
import type { VevaviNodeGeometryMutationService } from './vevavi-node-geometry-mutation-service.js';
import type { VevaviStateReadService } from './vevavi-state-read-service.js';

export interface VevaviQuickAlignServiceDependencies {
  identity: Pick<VevaviDocumentIdentityService, 'resolveVevaviId'>;
  states: Pick<VevaviStateReadService, 'getVevavi'>;
  measurements: Pick<VevaviGeometryMeasurementService, 'sizesFor'>;
  geometryMutations: Pick<VevaviNodeGeometryMutationService, 'move'>;
  /** The texts in the present language of the workspace. */
  copy?: WorkspaceCopy;
}

export interface VevaviQuickAlignment extends Omit<VevaviLayoutResult, 'positions'> {
  movedNodeIds: string[];
  direction: 'horizontal' | 'vertical';
}

/** Tidies the canvas, or some of its cards where they stand, with one click. Groups are tidied inside, too, and move as one. */
export class VevaviQuickAlignService {
  readonly #deps: VevaviQuickAlignServiceDependencies;
  /** The revision that each canvas had when it was tidied, and which cards were. */
  readonly #tidied = new Map<string, { revision: number; named: string }>();

  constructor(deps: VevaviQuickAlignServiceDependencies) {
    this.#deps = deps;
  }

  quickAlign(sessionOrVevaviId: string, options: VevaviLayoutOptions = {}): VevaviQuickAlignment {
    const { identity, states, geometryMutations, copy = defaultPersistedWorkspaceCopy } = this.#deps;
    const vevaviId = identity.resolveVevaviId(sessionOrVevaviId);
    const stored = states.getVevavi(vevaviId, { includeStructureNodes: true });
    const joining = this.#cardsJoining(vevaviId, stored, options);
    const state = {
      ...stored,
      nodes: stored.nodes.map((node) => ({ ...node, groupId: joining.get(node.id) ?? node.groupId })),
    };
    const { positions, count, ...layout } = this.#inOrder(vevaviId, state, options);
    const alignment = { ...layout, movedNodeIds: [], direction: options.direction ?? 'horizontal' };

    // Selected cards may line up otherwise once they went aside for others, so a second click could move them again.
    const named = options.scope === 'nodes' ? layout.selectedNodeIds.join() : '';
    const tidied = this.#tidied.get(vevaviId);
    if (tidied?.revision === state.documentRevision && tidied.named === named) return alignment;
    const isInPlace = neededMoves(state.nodes, positions).length === 0;
    const growing = isInPlace ? this.#groupsLeft(vevaviId, state, positions) : [];
    if (isInPlace && growing.length === 0) return alignment;
    const { movedNodeIds, revision } = geometryMutations.move({
      sessionOrVevaviId: vevaviId,
      positions,
      reason: named ? copy('vevavi.reason.alignNodes', { count }) : copy('vevavi.reason.quickAlign'),
      isInOrder: true,
      joining,
    });
    this.#tidied.set(vevaviId, { revision, named });
    return { ...alignment, movedNodeIds: [...movedNodeIds, ...growing] };
  }

  /** The groups into which cards come that lie across their edges. */
  #cardsJoining(vevaviId: string, { nodes }: ActiveVevavi, { scope, nodeIds = [] }: VevaviLayoutOptions) {
    const content = nodes.filter(({ kind }) => kind !== 'operation');
    const joining = cardsAtFrames(content, this.#deps.measurements.sizesFor(vevaviId, content));
    return new Map([...joining].filter(([, groupId]) => scope !== 'nodes' || nodeIds.includes(groupId)));
  }

  /** The open groups over whose edges one of the aligned cards reaches, so that their frames have to grow. */
  #groupsLeft(vevaviId: string, { nodes }: ActiveVevavi, positions: readonly VevaviNodeMove[]): string[] {
    const aligned = new Set(positions.map(({ nodeId }) => nodeId));
    const cards = nodes.filter(({ id, kind }) => aligned.has(id) && kind !== 'group');
    const sizes = this.#deps.measurements.sizesFor(vevaviId, cards);
    const isLeaving = (card: Rectangle, frame: Rectangle) => overlapOf(card, frame) < card.width * card.height;
    return nodes
      .filter(({ kind, data }) => kind === 'group' && !data.collapsed)
      .filter((group) =>
        cards.some((node) => node.groupId === group.id && isLeaving(vevaviCard(node, sizes), frameOf(group))),
      )
      .map(({ id }) => id);
  }

  /** The places of all that is aligned, and how many nodes people see in it: a group counts as one. */
  #inOrder(
    vevaviId: string,
    { nodes, edges }: ActiveVevavi,
    options: VevaviLayoutOptions,
  ): VevaviLayoutResult & { count: number } {
    const { measurements } = this.#deps;
    const content = nodes.filter(({ kind }) => kind !== 'operation');
    const { marked, others, entered } = partsOf(content, options);
    const drawnSizes = measurements.sizesFor(vevaviId, content);
    const pictures = picturesAsBlocks({
      nodes: marked,
      edges: projectVevaviContentEdges(nodes, edges),
      measuredSizes: drawnSizes,
    });
    const measuredSizes = measurements.sizesFor(vevaviId, pictures.nodes);
    const inside = groupsInside(pictures, marked, { blocks: measuredSizes, cards: drawnSizes });
    const blocks = groupsAsBlocks(inside.nodes, pictures.edges);
    // Groups without members are no blocks.
    const laidOut = blocks.nodes.filter(({ kind }) => kind !== 'group');
    const groupIds = new Set(nodes.filter(({ kind }) => kind === 'group').map(({ id }) => id));
    const room = entered.length === 1 ? roomAmong(entered[0]!, laidOut) : undefined;
    const isAll = others.length === 0 && entered.length === 0;
    const [group, ...furtherGroups] = entered;
    const isWhole =
      furtherGroups.length === 0 &&
      options.nodeIds?.includes(group?.id ?? '') &&
      others.every(({ groupId }) => groupId !== group?.id);
    const inLine = (laid: readonly VevaviNode[]) =>
      tidyInPlace(
        { nodes: laid, edges: blocks.edges, options, measuredSizes },
        {
          isAll,
          isWhole,
          groupIds,
          room,
          contents: inside.contents,
          widths: inside.widths,
        },
      );
    const layout = inLine(laidOut);

    const frames = new Map(entered.map((group) => [group.id, frameOf(group)]));
    const cardsAt = (places: readonly VevaviNodeMove[]) =>
      nodesAt(places, laidOut).map((node) => ({
        ...vevaviCard(node, measuredSizes),
        frame: frames.get(node.groupId ?? ''),
      }));
    const placed = besideOthers(
      { before: cardsAt([]), after: cardsAt(layout.positions) },
      stayingCards(others, drawnSizes),
      (cards) => {
        const given = new Set(cards.map(({ nodeId }) => nodeId));
        const laid = nodesAt(cards, laidOut).filter(({ id }) => given.has(id));
        return cardsAt(inLine(laid).positions).filter(({ nodeId }) => given.has(nodeId));
      },
    );
    const places = new Map(placed.map(({ nodeId, x, y }) => [nodeId, { nodeId, x, y }]));
    const aligned = layout.positions.map(({ nodeId }) => places.get(nodeId)!);
    const withParts = (id: string) => [id, ...(pictures.membersOf.get(id) ?? [])];
    return {
      ...layout,
      positions: [...pictures.withParts(aligned), ...inside.positionsIn(aligned)],
      selectedNodeIds: layout.selectedNodeIds.flatMap((id) => blocks.membersOf.get(id) ?? id).flatMap(withParts),
      count: layout.selectedNodeIds.flatMap(withParts).length,
    };
  }
}

/**
 * Cards that are named without their group are aligned inside it, and so are the members of a single group, or those of them
 * that are named as well: these groups are entered. All others come with groups as blocks.
 */
function partsOf(content: readonly VevaviNode[], { scope, nodeIds = [] }: VevaviLayoutOptions) {
  if (scope !== 'nodes') return { marked: content, others: [], entered: [] };
  const given = new Set(nodeIds);
  // A frame drawn around a group has caught its members, too.
  let named = new Set(content.flatMap(({ id, groupId = '' }) => (given.has(id) && !given.has(groupId) ? id : [])));
  const added = content.filter(({ id, groupId = '' }) => given.has(id) && named.has(groupId));
  const members = content.filter(({ groupId = '' }) => named.has(groupId));
  if (named.size === 1 && added.length > 0 && added.length < members.length) named = new Set(added.map(({ id }) => id));
  // A band around cards easily takes one of the group beside them, too. That stays in its group.
  named = withCompany(content.filter(({ id }) => named.has(id)));
  const isNamed = ({ id, groupId = '' }: VevaviNode) => named.has(id) || named.has(groupId);
  const isEntered = ({ kind, data }: VevaviNode) => named.size === 1 && kind === 'group' && !data.collapsed;
  const marked = content.filter((node) => isNamed(node) && !isEntered(node));
  const groupIds = new Set(marked.map(({ groupId }) => groupId));
  const entered = content.filter((node) => groupIds.has(node.id) && !marked.includes(node));
  const others = content.filter((node) => !isNamed(node) && !entered.includes(node));
  return { marked, others, entered };
}

/** The nodes that share a group, or free ground, with others of them, if any do. */
function withCompany(nodes: readonly VevaviNode[]): Set<string> {
  const together = [...listsByKey(nodes.map(({ id, groupId = '' }) => [groupId, id])).values()];
  const several = together.filter((ids) => ids.length > 1);
  return new Set((several.length > 0 ? several : together).flat());
}

/** Cards that can be seen, and the frames of groups. */
function stayingCards(others: readonly VevaviNode[], drawnSizes: VevaviNodeSizes): StayingCard[] {
  const collapsedIds = new Set(others.flatMap(({ id, data }) => (data.collapsed ? id : [])));
  return others
    .filter(({ groupId = '' }) => !collapsedIds.has(groupId))
    .map((node) =>
      node.kind === 'group'
        ? { ...frameOf(node), isFrame: !node.data.collapsed }
        : { ...vevaviCard(node, drawnSizes), isFrame: false },
    );
}
