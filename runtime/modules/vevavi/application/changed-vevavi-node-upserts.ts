import type { VevaviChange } from '../../../../shared/contracts/vevavi-document.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import { vevaviNodeUpsertChange } from './vevavi-document-delta-commit.js';

/** What pages hear of the nodes that a change wrote to, in the order of the canvas and without those in the trash. */
export function changedVevaviNodeUpserts(
  documents: Pick<VevaviDocumentRepository, 'findNodeRecords'>,
  vevaviId: string,
  nodeIds: readonly string[],
): VevaviChange[] {
  return documents
    .findNodeRecords(vevaviId, nodeIds)
    .filter((node) => !node.trashedAt)
    .map(vevaviNodeUpsertChange);
}
