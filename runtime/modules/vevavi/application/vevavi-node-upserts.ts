import type { VevaviChange } from '../../../../shared/contracts/vevavi-document.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import { vevaviNodeUpsertChange } from './vevavi-document-delta-commit.js';

/** For a change that knows which nodes it wrote to. In the order of the canvas, without those in the trash. */
export function vevaviNodeUpserts(
  documents: Pick<VevaviDocumentRepository, 'findNodeRecords'>,
  vevaviId: string,
  nodeIds: readonly string[],
): VevaviChange[] {
  return documents
    .findNodeRecords(vevaviId, nodeIds)
    .filter((node) => !node.trashedAt)
    .map(vevaviNodeUpsertChange);
}
