import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { defaultPersistedWorkspaceCopy, type WorkspaceCopy } from '../../../../shared/copy/persisted-workspace-copy.js';
import { projectVevaviContentEdges } from '../domain/project-vevavi-content-edges.js';
import { groupsAsBlocks } from '../layout/cards-as-blocks.js';
import { makeWay } from '../layout/make-way.js';
import { neededMoves } from '../layout/needed-moves.js';
import { picturesAsBlocks } from '../layout/pictures-as-blocks.js';
import { tidyInPlace } from '../layout/tidy-in-place.js';
import { groupBounds } from '../layout/vevavi-group-frames.js';
import type { VevaviLayoutOptions, VevaviLayoutResult } from '../layout/vevavi-layout.js';
import { vevaviCard } from '../layout/vevavi-layout-coordinates.js';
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

/** Tidies the canvas, or some of its cards where they stand, with one click. Groups stay as they are inside. */
export class VevaviQuickAlignService {
  readonly #deps: VevaviQuickAlignServiceDependencies;
  /** The revision that each canvas had when it was tidied, and which cards were. */
  readonly #tidied = new Map<string, { revision: number; named: string }>();

  constructor(deps: VevaviQuickAlignServiceDependencies) {
    this.#deps = deps;
  }

  quickAlign(sessionOrVevaviId: string, options: VevaviLayoutOptions = {}): VevaviQuickAlignment {
    const { identity, states, measurements, geometryMutations, copy = defaultPersistedWorkspaceCopy } = this.#deps;
    const vevaviId = identity.resolveVevaviId(sessionOrVevaviId);
    const { nodes, edges, documentRevision } = states.getVevavi(vevaviId, { includeStructureNodes: true });
    const content = nodes.filter(({ kind }) => kind !== 'operation');
    const pictures = picturesAsBlocks(
      {
        nodes: content,
        edges: projectVevaviContentEdges(nodes, edges),
        measuredSizes: measurements.sizesFor(vevaviId, content),
      },
      new Set(options.nodeIds),
    );
    const { aligned, others, entered } = partsOf(pictures.nodes, options);
    const blocks = groupsAsBlocks(aligned, pictures.edges);
    // Groups without members are no blocks.
    const laidOut = blocks.nodes.filter(({ kind }) => kind !== 'group');
    const measuredSizes = measurements.sizesFor(vevaviId, [...laidOut, ...others]);
    const standingAt = (node: VevaviNode) => ({ ...vevaviCard(node, measuredSizes), groupId: node.groupId });
    const standing = others.map(standingAt);
    const input = { nodes: laidOut, edges: blocks.edges, options, measuredSizes };
    const { positions, ...layout } = tidyInPlace(input, standing);
    const places = new Map(positions.map(({ nodeId, x, y }) => [nodeId, { x, y }]));
    const before = laidOut.map(standingAt);
    const madeWay = makeWay({
      before,
      after: before.map((card) => ({ ...card, ...places.get(card.nodeId) })),
      others: standing,
      frames: entered.map((group) => ({ nodeId: group.id, ...groupBounds({ ...group, ...group.position }) })),
    });
    const withParts = (id: string) => [id, ...(pictures.membersOf.get(id) ?? [])];
    const selectedNodeIds = layout.selectedNodeIds.flatMap((id) => blocks.membersOf.get(id) ?? id).flatMap(withParts);
    const alignment = {
      ...layout,
      selectedNodeIds,
      movedNodeIds: [],
      direction: options.direction ?? 'horizontal',
    };

    // Selected cards may line up otherwise once others have made way, so a second click could move them again.
    const named = options.scope === 'nodes' ? selectedNodeIds.join() : '';
    const tidied = this.#tidied.get(vevaviId);
    if (tidied?.revision === documentRevision && tidied.named === named) return alignment;
    const moves = neededMoves(nodes, pictures.withParts([...positions, ...madeWay]));
    if (moves.length === 0) return alignment;
    const reason = named
      ? copy('vevavi.reason.alignNodes', { count: layout.selectedNodeIds.flatMap(withParts).length })
      : copy('vevavi.reason.quickAlign');
    const { movedNodeIds, revision } = geometryMutations.move({
      sessionOrVevaviId: vevaviId,
      positions: moves,
      reason,
      isInOrder: true,
    });
    this.#tidied.set(vevaviId, { revision, named });
    return { ...alignment, movedNodeIds };
  }
}

/**
 * Cards that are named without their group are aligned inside it, and so are the members of a single group: these groups are
 * entered. All others come with groups as blocks.
 */
function partsOf(content: readonly VevaviNode[], { scope, nodeIds = [] }: VevaviLayoutOptions) {
  if (scope !== 'nodes') return { aligned: content, others: [], entered: [] };
  const given = new Set(nodeIds);
  // A frame drawn around a group has caught its members, too.
  const named = new Set(content.flatMap(({ id, groupId = '' }) => (given.has(id) && !given.has(groupId) ? id : [])));
  const isNamed = ({ id, groupId = '' }: VevaviNode) => named.has(id) || named.has(groupId);
  const aligned = content.filter((node) => isNamed(node) && !(named.size === 1 && node.kind === 'group'));
  const groupIds = new Set(aligned.map(({ groupId }) => groupId));
  const entered = content.filter((node) => groupIds.has(node.id) && !aligned.includes(node));
  const left = content.filter((node) => !isNamed(node) && !entered.includes(node));
  return { aligned, others: groupsAsBlocks(left, []).nodes, entered };
}
