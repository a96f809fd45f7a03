import type { VevaviNodeData, VevaviNodeKind } from '../../../../shared/contracts/vevavi.js';
import { optionalText } from '../../../infrastructure/sqlite/optional-text.js';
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
export function mapNodeColumns(row: SQLiteRow): Omit<VevaviDocumentNode, 'data'> {
  return {
    id: String(row.id),
    kind: nodeKind(row),
    ...optionalText('groupId', row.group_id),
    x: Number(row.x),
    y: Number(row.y),
    ...optionalNumber('width', row.width),
    ...optionalNumber('height', row.height),
    ...optionalText('filePath', row.file_path),
    ...optionalText('currentRevisionId', row.current_revision_id),
    ...optionalText('trashedAt', row.trashed_at),
  };
}

export function nodeKind(row: SQLiteRow): VevaviNodeKind {
  return String(row.kind) as VevaviNodeKind;
}

export function nodeData(row: SQLiteRow): VevaviNodeData {
  return JSON.parse(String(row.data_json)) as VevaviNodeData;
}

/** A member that is there only when its column holds a number: `Number(null)` would be 0. */
export function optionalNumber<Name extends string>(name: Name, value: unknown): { [K in Name]?: number } {
  return (typeof value === 'number' ? { [name]: value } : {}) as { [K in Name]?: number };
}
