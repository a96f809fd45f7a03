import type { VevaviHistory } from '../../../../shared/contracts/vevavi.js';
import { vevaviHistory } from '../domain/vevavi-history.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';

const begin = 'tool:';

/** The id of the entry for a card that is to get the picture of a tool. Undo and redo keep what it begins with. */
export const stepOfToolCard = (nodeId: string) => `${begin}${nodeId}:`;

/**
 * What pages show of undo and redo. Once a tool has filled its card, the entry of its picture takes back both, or leaves both
 * if they were paid for, and undo goes over that of the card: the user has cropped a picture, and not added one besides.
 */
export function listedHistory(
  documents: Pick<VevaviDocumentRepository, 'readHistory' | 'findDocumentNodes'>,
  vevaviId: string,
): VevaviHistory {
  const history = documents.readHistory(vevaviId);
  const cards = new Map(
    history.entries.flatMap(({ id, direction }) =>
      direction === 'undo' && id.startsWith(begin) ? [[id, id.slice(begin.length, id.lastIndexOf(':'))]] : [],
    ),
  );
  if (cards.size === 0) return history;
  const nodes = documents.findDocumentNodes(vevaviId, [...cards.values()]);
  const empty = new Set(nodes.flatMap(({ id, data }) => (data.draft ? id : [])));
  return vevaviHistory(
    history.entries.filter(({ id }) => {
      const nodeId = cards.get(id);
      return nodeId === undefined || empty.has(nodeId);
    }),
  );
}
