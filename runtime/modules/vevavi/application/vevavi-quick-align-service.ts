import { defaultPersistedWorkspaceCopy, type WorkspaceCopy } from '../../../../shared/copy/persisted-workspace-copy.js';
import { projectVevaviContentEdges } from '../domain/project-vevavi-content-edges.js';
import { alignAsSeen } from '../layout/align-as-seen.js';
import { groupsAsBlocks } from '../layout/groups-as-blocks.js';
import { neededMoves } from '../layout/needed-moves.js';
import type { VevaviLayoutOptions, VevaviLayoutResult } from '../layout/vevavi-layout.js';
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

/** Tidies the canvas with one click. Groups stay as they are inside. */
export class VevaviQuickAlignService {
  readonly #deps: VevaviQuickAlignServiceDependencies;
  /** The revision that each canvas had when it was tidied. */
  readonly #tidyRevisions = new Map<string, number>();

  constructor(deps: VevaviQuickAlignServiceDependencies) {
    this.#deps = deps;
  }

  quickAlign(sessionOrVevaviId: string, options: VevaviLayoutOptions = {}): VevaviQuickAlignment {
    const { identity, states, measurements, geometryMutations, copy = defaultPersistedWorkspaceCopy } = this.#deps;
    const vevaviId = identity.resolveVevaviId(sessionOrVevaviId);
    const { nodes, edges, documentRevision } = states.getVevavi(vevaviId, { includeStructureNodes: true });
    const content = nodes.filter(({ kind }) => kind !== 'operation');
    const blocks = groupsAsBlocks(content, projectVevaviContentEdges(nodes, edges));
    const measuredSizes = measurements.sizesFor(vevaviId, blocks.nodes);
    const { positions, ...layout } = alignAsSeen({ ...blocks, options, measuredSizes });
    const selectedNodeIds = layout.selectedNodeIds.flatMap((id) => blocks.membersOf.get(id) ?? id);
    const alignment = {
      ...layout,
      selectedNodeIds,
      movedNodeIds: [],
      direction: options.direction ?? 'horizontal',
    };

    // Groups may have pushed cards away as these were placed, so a second click would not find everything in place.
    if (this.#tidyRevisions.get(vevaviId) === documentRevision) return alignment;
    const moves = neededMoves(nodes, positions);
    if (moves.length === 0) return alignment;
    const reason = copy('vevavi.reason.quickAlign');
    const { movedNodeIds, revision } = geometryMutations.move({
      sessionOrVevaviId: vevaviId,
      positions: moves,
      reason,
    });
    this.#tidyRevisions.set(vevaviId, revision);
    return { ...alignment, movedNodeIds };
  }
}
