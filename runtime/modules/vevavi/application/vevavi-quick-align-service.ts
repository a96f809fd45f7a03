import type { VevaviNode, VevaviNodeMove } from '../../../../shared/contracts/vevavi.js';
import { defaultPersistedWorkspaceCopy, type WorkspaceCopy } from '../../../../shared/copy/persisted-workspace-copy.js';
import {
  computeCompactVevaviLayout,
  type VevaviLayoutOptions,
  type VevaviLayoutResult,
} from '../layout/vevavi-layout.js';
import type { VevaviDocumentIdentityService } from './vevavi-document-identity-service.js';
import type { VevaviGeometryMeasurementService } from './vevavi-geometry-measurement-service.js';
import type { VevaviNodeGeometryMutationService } from './vevavi-node-geometry-mutation-service.js';
import type { VevaviStateReadService } from './vevavi-state-read-service.js';

export interface VevaviQuickAlignServiceDependencies {
  identity: Pick<VevaviDocumentIdentityService, 'resolveVevaviId'>;
  states: Pick<VevaviStateReadService, 'getVevavi'>;
  measurements: Pick<VevaviGeometryMeasurementService, 'sizesFor'>;
  geometryMutations: Pick<VevaviNodeGeometryMutationService, 'move'>;
  /** In the present language of the workspace. */
  copy?: WorkspaceCopy;
}

export interface VevaviQuickAlignment extends Omit<VevaviLayoutResult, 'positions'> {
  movedNodeIds: string[];
  direction: 'horizontal' | 'vertical';
}

/** Tidies the canvas with one click. */
export class VevaviQuickAlignService {
  readonly #deps: VevaviQuickAlignServiceDependencies;

  constructor(deps: VevaviQuickAlignServiceDependencies) {
    this.#deps = deps;
  }

  quickAlign(sessionOrVevaviId: string, options: VevaviLayoutOptions = {}): VevaviQuickAlignment {
    const { identity, states, measurements, geometryMutations, copy = defaultPersistedWorkspaceCopy } = this.#deps;
    const vevaviId = identity.resolveVevaviId(sessionOrVevaviId);
    const { nodes, edges, vevaviHistory } = states.getVevavi(vevaviId);
    const measuredSizes = measurements.sizesFor(vevaviId, nodes);
    const { positions, ...layout } = computeCompactVevaviLayout({ nodes, edges, options, measuredSizes });
    const alignment = { ...layout, movedNodeIds: [], direction: options.direction ?? 'horizontal' };

    const reason = copy('vevavi.reason.quickAlign');
    const [latest] = vevaviHistory.entries;
    // Frames push cards away after an alignment, so a second click would not find everything in place.
    if (latest?.direction === 'undo' && latest.reason === reason) return alignment;
    const moves = neededMoves(nodes, positions);
    if (moves.length === 0) return alignment;
    const { movedNodeIds } = geometryMutations.move({ sessionOrVevaviId: vevaviId, positions: moves, reason });
    return { ...alignment, movedNodeIds };
  }
}

function neededMoves(nodes: readonly VevaviNode[], positions: readonly VevaviNodeMove[]): VevaviNodeMove[] {
  const present = new Map(nodes.map(({ id, position }) => [id, position]));
  return positions.filter(({ nodeId, x, y }) => {
    const position = present.get(nodeId);
    return !position || Math.round(position.x) !== x || Math.round(position.y) !== y;
  });
}
