/*
 * Turns a row into a revision that can be used even when its JSON columns are damaged:
 * readStoredJson reports such a column and gives undefined, and the mapper then chooses a
 * substitute, so one bad column does not cost the whole revision.
 */
import type { NodeRevision } from '../../../shared/contracts/vevavi.js';
import { readStoredJson } from './damaged-values.js';
import { optionalText } from './optional-text.js';
import type { SQLiteRow } from './record-mappers.js';

/** One row of `node_revisions`. */
export function mapNodeRevision(row: SQLiteRow): NodeRevision {
  const read = (column: 'recipe_json' | 'source_revision_ids_json') =>
    readStoredJson(row[column], { table: 'node_revisions', column, id: String(row.id) });
  // One that cannot be read still says that there was one.
  const recipe = read('recipe_json') ?? (row.recipe_json ? {} : undefined);
  // Anything but an array becomes an empty list further down, and entries become strings:
  // `["a",7]` gives "a" and "7".
  const sourceRevisionIds = read('source_revision_ids_json');
  // Spreading `false` adds no key, so a missing size or recipe is absent rather than undefined.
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
    ...(recipe !== undefined && { recipe }),
    sourceRevisionIds: Array.isArray(sourceRevisionIds) ? sourceRevisionIds.map(String) : [],
    ...optionalText('agentRunId', row.agent_run_id),
    createdAt: String(row.created_at),
  };
}
