import type { VevaviNodeMove } from '../../shared/contracts/vevavi.js';
import { vevaviNodeGeometryKey } from '../../shared/vevavi/vevavi-node-geometry.js';
import { VevaviGeometryMeasurementService } from '../modules/vevavi/application/vevavi-geometry-measurement-service.js';
import { VevaviGroupingService } from '../modules/vevavi/application/vevavi-grouping-service.js';
import { createVevaviMutationCoordinator } from '../modules/vevavi/application/vevavi-mutation-coordinator.js';
import { VevaviNodeGeometryMutationService } from '../modules/vevavi/application/vevavi-node-geometry-mutation-service.js';
import type { VevaviHost } from '../modules/vevavi/ports/vevavi-host.js';
import { openVevavi } from './vevavi-fixture.js';

/** For tests: a canvas with the services that place, size and group its nodes. */
export function openVevaviGeometry() {
  const canvas = openVevavi();
  const { vevaviId, documents, deltas } = canvas;
  const host = {
    ...canvas.host,
    measuredVevaviNodeSizes: (id, nodes) => measurements.sizesFor(id, nodes),
    clearMeasuredNodeGeometry: (id, nodeIds) => measurements.clearMany(id, nodeIds),
  } satisfies Partial<VevaviHost>;
  const deps = { ...canvas, host, mutateVevavi: createVevaviMutationCoordinator({ ...canvas, host }) };
  const measurements = new VevaviGeometryMeasurementService(deps);
  const geometry = new VevaviNodeGeometryMutationService(deps);
  const groups = new VevaviGroupingService(deps);
  const node = (id: string) => documents.findNodeRecord(vevaviId, id)!;

  return {
    ...deps,
    measurements,
    geometry,
    groups,
    node,
    /** A card of this size; the estimate takes it over from the data. */
    addCard: (id: string, x: number, y: number, { width = 200, height = 100, groupId = '' } = {}) =>
      canvas.addNodes({ id, x, y, groupId, data: { width, height } }),
    move: (...positions: [nodeId: string, x: number, y: number][]) =>
      geometry.move({
        sessionOrVevaviId: vevaviId,
        positions: positions.map(([nodeId, x, y]): VevaviNodeMove => ({ nodeId, x, y })),
      }),
    /** A measure as a page reports the card that it has drawn. */
    measured: (nodeId: string, width: number, height: number) => ({
      nodeId,
      geometryKey: vevaviNodeGeometryKey(node(nodeId)),
      width,
      height,
    }),
    placeOf: (nodeId: string) => [node(nodeId).position.x, node(nodeId).position.y],
    /** Corner and size. */
    frameOf: (groupId: string) => {
      const { position, data } = node(groupId);
      return [position.x, position.y, data.width, data.height];
    },
    /** The changes that the last delta told of, without the list of undo entries. */
    lastChanges: () =>
      deltas.at(-1)!.changes.filter((change) => !('type' in change) || change.type !== 'history.replaced'),
    undoReasons: () => documents.readHistory(vevaviId).entries.map(({ reason }) => reason),
  };
}
