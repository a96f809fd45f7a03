import type { VevaviChange } from '../../../../shared/contracts/vevavi-document.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import { vevaviNodeUpsertChange } from './vevavi-document-delta-commit.js';

/** For a change that knows which nodes it wrote to. In the order of the canvas, without those in the trash. */
export function vevaviNodeUpserts(
  documents: Pick<VevaviDocumentRepository, 'findDocumentNodes' | 'findNodeRecord'>,
  vevaviId: string,
  nodeIds: readonly string[],
): VevaviChange[] {
  return documents
    .findDocumentNodes(vevaviId, nodeIds)
    .filter((node) => !node.trashedAt)
    .map(({ id }) => vevaviNodeUpsertChange(documents.findNodeRecord(vevaviId, id)!));
}
