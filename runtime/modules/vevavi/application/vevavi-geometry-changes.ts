/*
 * Reads nodes back from the repository and turns each into a geometry change, so rows must be
 * written before the call. Position and row size come from the node itself, a second size and the
 * layer fields from its data; what is not stored is left out.
 */
import type { Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviNodeGeometryChange } from '../../../../shared/contracts/vevavi-document.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';

/** What pages hear of nodes whose places, sizes and layers alone were changed, in the order of the canvas. */
export function vevaviGeometryChanges(
  documents: Pick<VevaviDocumentRepository, 'findDocumentNodes'>,
  vevaviId: string,
  nodeIds: readonly string[],
): VevaviNodeGeometryChange[] {
  return documents.findDocumentNodes(vevaviId, nodeIds).map((node) => {
    const { width, height, layer, openLayer, fitsWords } = node.data;
    // Compared with undefined, so that a layer of 0 or a false flag is still sent.
    const set = {
      ...(layer !== undefined && { layer }),
      ...(openLayer !== undefined && { openLayer }),
      ...(fitsWords !== undefined && { fitsWords }),
    };
    const hasDataSize = typeof width === 'number' && typeof height === 'number';
    return {
      ...placeOf(node),
      ...(hasDataSize && { dataSize: { width, height } }),
      ...(Object.keys(set).length > 0 && { dataPatch: { set } }),
    };
  });
}

export function placeOf(node: VevaviDocumentNode): { nodeId: string; x: number; y: number } & Partial<Size> {
  return { nodeId: node.id, x: node.x, y: node.y, ...storedSize(node) };
}

/**
 * A size counts only as a pair: width 300 without a height gives an empty object, as does a
 * missing node.
 */
export function storedSize(node: VevaviDocumentNode | undefined): Partial<Size> {
  const { width, height } = node ?? {};
  return width === undefined || height === undefined ? {} : { width, height };
}
