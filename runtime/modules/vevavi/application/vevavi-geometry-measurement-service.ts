/*
 * Takes in the sizes that pages report for cards, and answers them to callers that need to know
 * how large a card is. A report is filtered, checked and merged with what is in memory; then a
 * mutation writes the changed sizes to the nodes and, once it is committed, the merged map
 * replaces the old one. Readers compare the geometry key again, so a size stops counting as soon
 * as the content of its card changes, without anyone having to clear it.
 */
import type { Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviNodeGeometryMeasurement } from '../../../../shared/contracts/vevavi.js';
import { vevaviNodeGeometryKey } from '../../../../shared/vevavi/vevavi-node-geometry.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import type { VevaviNodeContent } from '../layout/vevavi-node-size.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import { changedVevaviNodeUpserts } from './changed-vevavi-node-upserts.js';
import type { VevaviDocumentIdentityService } from './vevavi-document-identity-service.js';
import type { MutateVevavi } from './vevavi-mutation-coordinator.js';

const mostMeasurements = 500;
/**
 * Both limits are allowed themselves. As they are whole numbers, rounding up an allowed length
 * cannot take it past them: 8,191.2 becomes 8,192.
 */
const leastLength = 24;
const mostLength = 8_192;

export interface VevaviGeometryMeasurementServiceDependencies {
  documents: VevaviDocumentRepository;
  unitOfWork: UnitOfWork;
  mutateVevavi: MutateVevavi;
  identity: Pick<VevaviDocumentIdentityService, 'resolveVevaviId'>;
}

/** What pages have measured, by node id. */
type Measurements = Map<string, VevaviNodeGeometryMeasurement>;

/**
 * How large pages have drawn the cards: only they can lay out text and previews. Kept in memory, since pages measure again
 * after a start. A measurement counts while the card still shows what it showed then.
 */
export class VevaviGeometryMeasurementService {
  readonly #deps: VevaviGeometryMeasurementServiceDependencies;
  /**
   * By vevavi id. `report` puts a new map in place, while the clearing methods delete from the
   * present one. No entry means that nothing has been measured.
   */
  readonly #measured = new Map<string, Measurements>();

  constructor(deps: VevaviGeometryMeasurementServiceDependencies) {
    this.#deps = deps;
  }

  /** Nobody's change, so it cannot be undone. Cards that have changed or gone meanwhile are passed over. */
  report(
    sessionOrVevaviId: string,
    measurements: readonly VevaviNodeGeometryMeasurement[],
  ): { acceptedNodeIds: string[] } {
    // Checked first, so that a report that is too long costs no lookup of the canvas or its nodes.
    if (measurements.length > mostMeasurements) {
      throw new Error(`Vevavi node measurement report cannot exceed ${mostMeasurements} nodes`);
    }
    const vevaviId = this.#deps.identity.resolveVevaviId(sessionOrVevaviId);
    const nodes = new Map(this.#deps.documents.listActiveDocumentNodes(vevaviId).map((node) => [node.id, node]));
    // Repeated nodes stay in, and are answered as often as they were reported. An unknown node or
    // another key drops the entry before its size is looked at.
    const accepted = measurements.filter((measurement) => isOf(measurement, nodes.get(measurement.nodeId)));
    // Forgets the cards that are no longer active. Those whose content has changed may stay, as
    // `sizesOf` leaves them out.
    const present = [...(this.#measured.get(vevaviId)?.values() ?? [])].filter(({ nodeId }) => nodes.has(nodeId));
    // Later entries win: new ones replace those in memory, and the last of several for one card
    // counts. An invalid size throws here, before memory or documents are touched.
    const next = new Map([...present, ...accepted.map(inWholePixels)].map((entry) => [entry.nodeId, entry]));

    // Without accepted entries there is nothing to write to the documents, but the map without the
    // departed cards is still kept.
    if (accepted.length === 0) this.#measured.set(vevaviId, next);
    else this.#store(vevaviId, nodes, next, new Set(accepted.map(({ nodeId }) => nodeId)));
    return { acceptedNodeIds: accepted.map(({ nodeId }) => nodeId) };
  }

  /** The sizes of those nodes that have a measurement that counts. */
  sizesFor(vevaviId: string, nodes: readonly VevaviNodeContent[]): Map<string, Size> {
    return sizesOf(this.#measured.get(vevaviId), nodes);
  }

  clear(vevaviId: string, nodeId: string): void {
    this.clearMany(vevaviId, [nodeId]);
  }

  clearMany(vevaviId: string, nodeIds: readonly string[]): void {
    // Deletes in place; a canvas or node without measurements is no error.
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
    const { documents, unitOfWork, mutateVevavi } = this.#deps;
    mutateVevavi({
      vevaviId,
      // Hands over the nodes that the keys were checked against, so the plan is made for the same
      // state.
      read: () => ({ nodes: [...nodes.values()] }),
      // The set holds each node once and `next` its last measurement, so a card reported twice is
      // planned once. The lookup cannot fail, since every accepted entry was put into `next`.
      plan: (document) => document.measureNodes([...acceptedNodeIds].map((nodeId) => next.get(nodeId)!)),
      isUse: false,
      isNews: false,
      write: ({ changes }) => {
        // Waits for the commit: if the change is rolled back, memory goes on holding the sizes
        // that match the stored nodes.
        unitOfWork.afterCommit(
          () => this.#measured.set(vevaviId, next),
          () => {}, // Cannot fail.
        );
        // The plan's changes decide what is written and published, which may be less than what was
        // accepted.
        for (const { nodeId, width, height } of changes) {
          documents.updateStoredNodeGeometry({ vevaviId, nodeId, width, height });
        }
        return changedVevaviNodeUpserts(
          documents,
          vevaviId,
          changes.map(({ nodeId }) => nodeId),
        );
      },
    });
  }
}

function isOf({ geometryKey }: VevaviNodeGeometryMeasurement, node: VevaviDocumentNode | undefined): boolean {
  return node !== undefined && vevaviNodeGeometryKey(node) === geometryKey;
}

function inWholePixels(measurement: VevaviNodeGeometryMeasurement): VevaviNodeGeometryMeasurement {
  const { nodeId, width, height } = measurement;
  // Written as what must hold, so that NaN, for which both comparisons are false, is refused too.
  if (![width, height].every((length) => length >= leastLength && length <= mostLength)) {
    throw new Error(`Vevavi node ${nodeId} has invalid dimensions`);
  }
  return { ...measurement, width: Math.ceil(width), height: Math.ceil(height) };
}

function sizesOf(measurements: Measurements | undefined, nodes: readonly VevaviNodeContent[]): Map<string, Size> {
  const sizes = new Map<string, Size>();
  // Covers both a canvas that was never measured and one whose measurements have all been cleared.
  if (!measurements?.size) return sizes;
  for (const node of nodes) {
    const measurement = measurements.get(node.id);
    // Compares with the content that the caller passes in, not with what is stored. Nodes left out
    // here are missing from the answer, and the caller has to size them in another way.
    if (!measurement || measurement.geometryKey !== vevaviNodeGeometryKey(node)) continue;
    sizes.set(node.id, { width: measurement.width, height: measurement.height });
  }
  return sizes;
}
