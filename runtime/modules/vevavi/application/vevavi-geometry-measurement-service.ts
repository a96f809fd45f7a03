import type { Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviNodeGeometryMeasurement } from '../../../../shared/contracts/vevavi.js';
import type { VevaviChange } from '../../../../shared/contracts/vevavi-document.js';
import { vevaviNodeGeometryKey } from '../../../../shared/vevavi/vevavi-node-geometry.js';
import { nextAggregateRevision } from '../../../kernel/aggregate-revision.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import type { VevaviNodeContent } from '../layout/vevavi-node-size.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import { refitVevaviGroups } from './refit-vevavi-groups.js';
import { runVevaviChange } from './run-vevavi-change.js';
import { commitVevaviDocumentDelta, type VevaviCommitDeps } from './vevavi-document-delta-commit.js';
import type { VevaviDocumentIdentityService } from './vevavi-document-identity-service.js';
import { vevaviNodeUpserts } from './vevavi-node-upserts.js';

const mostMeasurements = 500;
const leastLength = 24;
const mostLength = 8_192;

export interface VevaviGeometryMeasurementServiceDependencies extends VevaviCommitDeps {
  unitOfWork: UnitOfWork;
  identity: Pick<VevaviDocumentIdentityService, 'resolveVevaviId'>;
  host: Pick<VevaviHost, 'persistVevaviWorkspace' | 'publishVevaviDocumentDelta'>;
}

/** By node id. */
type Measurements = Map<string, VevaviNodeGeometryMeasurement>;

/**
 * How large pages have drawn the cards: only they can lay out text and previews. Kept in memory, since pages measure again
 * after a start. A measurement counts while the card still shows what it showed then.
 */
export class VevaviGeometryMeasurementService {
  readonly #deps: VevaviGeometryMeasurementServiceDependencies;
  readonly #measured = new Map<string, Measurements>();

  constructor(deps: VevaviGeometryMeasurementServiceDependencies) {
    this.#deps = deps;
  }

  /** Nobody's change, so it cannot be undone. Cards that have changed or gone meanwhile are passed over. */
  report(
    sessionOrVevaviId: string,
    measurements: readonly VevaviNodeGeometryMeasurement[],
  ): { acceptedNodeIds: string[] } {
    if (measurements.length > mostMeasurements) {
      throw new Error(`Vevavi node measurement report cannot exceed ${mostMeasurements} nodes`);
    }
    const vevaviId = this.#deps.identity.resolveVevaviId(sessionOrVevaviId);
    const nodes = new Map(this.#deps.documents.listActiveDocumentNodes(vevaviId).map((node) => [node.id, node]));
    const accepted = measurements.filter((measurement) => isOf(measurement, nodes.get(measurement.nodeId)));
    const present = [...(this.#measured.get(vevaviId)?.values() ?? [])].filter(({ nodeId }) => nodes.has(nodeId));
    const next = new Map([...present, ...accepted.map(inWholePixels)].map((entry) => [entry.nodeId, entry]));

    if (accepted.length === 0) this.#measured.set(vevaviId, next);
    else this.#store(vevaviId, nodes, next, new Set(accepted.map(({ nodeId }) => nodeId)));
    return { acceptedNodeIds: accepted.map(({ nodeId }) => nodeId) };
  }

  /** Of those nodes that have a measurement that counts. */
  sizesFor(vevaviId: string, nodes: readonly VevaviNodeContent[]): Map<string, Size> {
    return sizesOf(this.#measured.get(vevaviId), nodes);
  }

  clear(vevaviId: string, nodeId: string): void {
    this.clearMany(vevaviId, [nodeId]);
  }

  clearMany(vevaviId: string, nodeIds: readonly string[]): void {
    for (const nodeId of nodeIds) this.#measured.get(vevaviId)?.delete(nodeId);
  }

  clearVevavi(vevaviId: string): void {
    this.#measured.delete(vevaviId);
  }

  #store(
    vevaviId: string,
    nodes: ReadonlyMap<string, VevaviDocumentNode>,
    next: Measurements,
    acceptedNodeIds: ReadonlySet<string>,
  ): void {
    const { documents, unitOfWork, clock, createEventId, host } = this.#deps;
    runVevaviChange(this.#deps, (events) => {
      unitOfWork.afterCommit(
        () => this.#measured.set(vevaviId, next),
        () => {}, // Cannot fail.
      );
      const fromRevision = documents.getDocumentRevision(vevaviId);
      const changes = this.#writeSizes(vevaviId, nodes, next, acceptedNodeIds);
      if (changes.length === 0) {
        unitOfWork.afterCommit(
          () => host.persistVevaviWorkspace(vevaviId),
          (error) => console.error(`The folder of Vevavi ${vevaviId} is out of date`, error),
        );
        return { result: undefined };
      }
      const delta = commitVevaviDocumentDelta({
        vevaviDocuments: documents,
        events,
        clock,
        eventId: createEventId,
        vevaviId,
        fromRevision,
        toRevision: nextAggregateRevision(fromRevision),
        changes,
        withHistory: false,
      });
      return { result: undefined, delta };
    });
  }

  #writeSizes(
    vevaviId: string,
    nodes: ReadonlyMap<string, VevaviDocumentNode>,
    next: Measurements,
    acceptedNodeIds: ReadonlySet<string>,
  ): VevaviChange[] {
    const { documents } = this.#deps;
    const accepted = [...nodes.values()].filter(({ id }) => acceptedNodeIds.has(id));
    const resized = accepted.filter(({ id, width, height }) => {
      const measured = next.get(id)!;
      return width !== measured.width || height !== measured.height;
    });
    for (const { id } of resized) documents.updateStoredNodeGeometry({ vevaviId, ...next.get(id)! });
    const { changedNodeIds } = refitVevaviGroups(
      { documents, host: { measuredVevaviNodeSizes: (id, content) => this.sizesFor(id, content) } },
      vevaviId,
      accepted.flatMap(({ groupId }) => groupId ?? []),
      { measuredSizes: sizesOf(next, [...nodes.values()]) },
    );
    return vevaviNodeUpserts(documents, vevaviId, [...resized.map(({ id }) => id), ...changedNodeIds]);
  }
}

function isOf({ geometryKey }: VevaviNodeGeometryMeasurement, node: VevaviDocumentNode | undefined): boolean {
  return node !== undefined && vevaviNodeGeometryKey(node) === geometryKey;
}

function inWholePixels(measurement: VevaviNodeGeometryMeasurement): VevaviNodeGeometryMeasurement {
  const { nodeId, width, height } = measurement;
  if (![width, height].every((length) => length >= leastLength && length <= mostLength)) {
    throw new Error(`Vevavi node ${nodeId} has invalid dimensions`);
  }
  return { ...measurement, width: Math.ceil(width), height: Math.ceil(height) };
}

function sizesOf(measurements: Measurements | undefined, nodes: readonly VevaviNodeContent[]): Map<string, Size> {
  const sizes = new Map<string, Size>();
  if (!measurements?.size) return sizes;
  for (const node of nodes) {
    const measurement = measurements.get(node.id);
    if (!measurement || measurement.geometryKey !== vevaviNodeGeometryKey(node)) continue;
    sizes.set(node.id, { width: measurement.width, height: measurement.height });
  }
  return sizes;
}
