import type { NodeRevision } from '../../../shared/contracts/vevavi.js';
import { optionalText } from './optional-text.js';
import type { SQLiteRow } from './record-mappers.js';

/** One row of `node_revisions`. */
export function mapNodeRevision(row: SQLiteRow): NodeRevision {
  return {
    id: String(row.id),
    nodeId: String(row.node_id),
    number: Number(row.revision_number),
    origin: String(row.origin) as NodeRevision['origin'],
    availability: String(row.availability) as NodeRevision['availability'],
    ...optionalText('contentKind', row.content_kind),
    ...optionalText('contentHash', row.content_hash),
    ...(typeof row.byte_size === 'number' && { byteSize: row.byte_size }),
    ...optionalText('locator', row.locator),
    ...optionalText('artifactItemId', row.artifact_item_id),
    ...(typeof row.recipe_json === 'string' && { recipe: JSON.parse(row.recipe_json) as unknown }),
    sourceRevisionIds: sourceRevisionIds(row.source_revision_ids_json),
    ...optionalText('agentRunId', row.agent_run_id),
    createdAt: String(row.created_at),
  };
}

function sourceRevisionIds(stored: unknown): string[] {
  return typeof stored === 'string' ? (JSON.parse(stored) as string[]) : [];
}
