/*
 * Fetches the recorded parents of a whole batch of items with one query, then groups the flat
 * child and parent pairs by child.
 */
import { listsByKey } from '../../../shared/values/lists-by-key.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { preparedStatement } from '../../infrastructure/sqlite/prepared-statement.js';
import type { ArtifactParent } from './library-repositories.js';

/** The parents of many versions at once, in the order in which they were recorded. */
export function readLineage(database: SQLiteConnection, itemIds: readonly string[]): ArtifactParent[] {
  if (!itemIds.length) return [];
  // The ids travel as one JSON array in a single parameter, so the SQL text is the same for any
  // number of them.
  return preparedStatement<[string], ArtifactParent>(
    database,
    `SELECT child_item_id AS childItemId, parent_item_id AS parentItemId FROM artifact_lineage
     WHERE child_item_id IN (SELECT value FROM json_each(?)) ORDER BY rowid`,
  ).all(JSON.stringify(itemIds));
}

/**
 * An item without parents contributes no pair, so callers must supply the empty list themselves.
 */
export function parentsByChild(parents: readonly ArtifactParent[]): Map<string, string[]> {
  return listsByKey(parents.map(({ childItemId, parentItemId }) => [childItemId, parentItemId]));
}
