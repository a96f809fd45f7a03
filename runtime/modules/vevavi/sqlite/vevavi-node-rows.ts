import type { VevaviNodeData, VevaviNodeKind } from '../../../../shared/contracts/vevavi.js';
import { optionalText } from '../../../infrastructure/sqlite/optional-text.js';
import { readCoordinate, readNodeData } from '../../../infrastructure/sqlite/read-node-values.js';
import type { SQLiteRow } from '../../../infrastructure/sqlite/record-mappers.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';

/** What the rules of the canvas work with. A query that also wants files and trash adds `file_path` and `trashed_at`. */
export const documentNodeColumns = 'id, kind, group_id, x, y, width, height, current_revision_id, data_json';

/**
 * Only the stored size counts, not the one in the data. Two reads of one row give equal records, member by member:
 * that is how the nodes that a change touched are found.
 */
export function mapDocumentNode(row: SQLiteRow): VevaviDocumentNode {
  return { ...mapNodeColumns(row), data: nodeData(row) };
}

/** Apart from the data, which not everybody has to parse. */
function mapNodeColumns(row: SQLiteRow): Omit<VevaviDocumentNode, 'data'> {
  return {
    id: String(row.id),
    kind: nodeKind(row),
    ...optionalText('groupId', row.group_id),
    x: readCoordinate(row.x),
    y: readCoordinate(row.y),
    ...optionalLength('width', row.width),
    ...optionalLength('height', row.height),
    ...optionalText('filePath', row.file_path),
    ...optionalText('currentRevisionId', row.current_revision_id),
    ...optionalText('trashedAt', row.trashed_at),
  };
}

interface ParsedData {
  json: string;
  data: VevaviNodeData;
}

/**
 * Nodes for reads of whole canvases, which go with every change of a few nodes: data whose text is still the same is
 * not parsed again. What others have worked out from it, such as a card's geometry key, they keep with the object.
 */
export class DocumentNodeList {
  /** The data of the nodes that were listed last, by id. */
  #parsed: ReadonlyMap<string, ParsedData> = new Map();

  /** Rows hold the values of `documentNodeColumns` alone: with the names of columns, reading takes twice as long. */
  map(rows: readonly unknown[][]): VevaviDocumentNode[] {
    const parsed = new Map<string, ParsedData>();
    const nodes = rows.map(([id, kind, groupId, x, y, width, height, currentRevisionId, json]) => {
      const nodeId = String(id);
      const known = this.#parsed.get(nodeId);
      const entry = known && known.json === json ? known : { json: String(json), data: readNodeData(nodeId, json) };
      parsed.set(nodeId, entry);
      // Members come in the order of `mapDocumentNode`, but one by one: spreading the optional ones takes longer than
      // the read.
      const node = { id: nodeId, kind } as VevaviDocumentNode;
      if (typeof groupId === 'string') node.groupId = groupId;
      node.x = readCoordinate(x);
      node.y = readCoordinate(y);
      if (isLength(width)) node.width = width;
      if (isLength(height)) node.height = height;
      if (typeof currentRevisionId === 'string') node.currentRevisionId = currentRevisionId;
      node.data = entry.data;
      return node;
    });
    this.#parsed = parsed;
    return nodes;
  }
}

export function nodeKind(row: SQLiteRow): VevaviNodeKind {
  return String(row.kind) as VevaviNodeKind;
}

export function nodeData(row: SQLiteRow): VevaviNodeData {
  return readNodeData(row.id, row.data_json);
}

function optionalLength<Name extends string>(name: Name, value: unknown): { [K in Name]?: number } {
  return (isLength(value) ? { [name]: value } : {}) as { [K in Name]?: number };
}

/** No card is 0 wide: such a value is damaged, and the card gets the size of its content. */
const isLength = (value: unknown): value is number => typeof value === 'number' && value > 0 && value < Infinity;
