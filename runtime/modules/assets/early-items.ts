/*
 * Gives the items on older cards a reference into the asset catalog, in one pass over the
 * database. It first picks the cards that have an item with a local path and no reference, then
 * hands each usable file to the ingest service and writes the card back with what it got. The
 * changed cards and the key that marks the pass as done are written in one unit of work, and later
 * calls return as soon as they find that key.
 */
import { statSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import type { ArtifactItem, AssetRef } from '../../../shared/contracts/assets.js';
import { isRecord } from '../../../shared/values/is-record.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import type { ArtifactAssetIngestService } from './artifact-asset-ingest-service.js';

export interface EarlyItemsDependencies {
  assetIngest: Pick<ArtifactAssetIngestService, 'ingestArtifactVersion'>;
  unitOfWork: UnitOfWork;
}

/**
 * A card with the session of its canvas that changed last, as the catalog takes files only on
 * behalf of a session.
 */
interface EarlyCard {
  id: string;
  sessionId: string;
  dataJson: string;
}

/**
 * Stands in databases that have been through the pass, so another value would make it run there
 * again.
 */
export const earlyItemsListedKey = 'assets.early_items_listed';

/**
 * Lists the files in the catalog of assets that were on cards before there was one. Pages show no others. Once is enough:
 * whatever has come since stands there.
 */
export function listEarlyItems(database: SQLiteConnection, { assetIngest, unitOfWork }: EarlyItemsDependencies): void {
  const sql = new SQLiteStatements(database);
  if (sql.exists('SELECT 1 FROM metadata WHERE key = ?', earlyItemsListedKey)) return;
  // Broken JSON is read as an empty object, so one such card neither fails the query nor reaches
  // JSON.parse below. Cards on a canvas without a session are left out.
  const cards = sql.rows<EarlyCard>(`
    SELECT node.id, data_json AS dataJson,
      (SELECT id FROM sessions WHERE vevavi_id = node.vevavi_id ORDER BY updated_at DESC LIMIT 1) AS sessionId
    FROM vevavi_nodes AS node
    WHERE sessionId IS NOT NULL AND EXISTS (
        SELECT 1 FROM json_each(iif(json_valid(data_json), data_json, '{}'), '$.items')
        WHERE type = 'object' AND value ->> '$.assetRef' IS NULL AND value ->> '$.localPath' IS NOT NULL
      )`);
  unitOfWork.run(() => {
    for (const { id, sessionId, dataJson } of cards) {
      const data = JSON.parse(dataJson) as { items: unknown };
      // json_each walks through the values of an object as well, so a card whose items are not a
      // list can get this far.
      if (!Array.isArray(data.items)) continue;
      // Anything that is not an object goes back unchanged, so the list keeps its length and
      // order.
      const list = (item: unknown) =>
        isRecord(item) ? withReference(item as unknown as ArtifactItem, sessionId) : item;
      sql.change(
        'UPDATE vevavi_nodes SET data_json = ? WHERE id = ?',
        JSON.stringify({ ...data, items: data.items.map(list) }),
        id,
      );
    }
    sql.change("INSERT INTO metadata (key, value) VALUES (?, '1')", earlyItemsListedKey);
  });

  function withReference(item: ArtifactItem, sessionId: string): ArtifactItem {
    try {
      // A reference that is there already is kept. Where the file cannot be listed the field is
      // undefined, and JSON.stringify leaves it out.
      return { ...item, assetRef: item.assetRef ?? listed(item, sessionId) };
    } catch (error) {
      // One that the catalog does not take keeps none of the others away, nor the application from starting.
      console.error(`The file of the earlier item ${item.id} was not listed`, error);
      return item;
    }
  }

  function listed(item: ArtifactItem, sessionId: string): AssetRef | undefined {
    const { id, name, kind, localPath } = item;
    // The item was only cast from the JSON of a card, so its type proves nothing about these
    // fields.
    const isKnown = [id, name, kind, localPath].every((value) => typeof value === 'string' && value !== '');
    // A relative path would be looked up from wherever the process was started.
    const status = isKnown && isAbsolute(localPath!) ? statSync(localPath!, { throwIfNoEntry: false }) : undefined;
    if (!status?.isFile()) return undefined;
    // An item that names no family begins one under its own id, as version 1.
    const { versionFamilyId: familyId = id, version = 1 } = item;
    const metadata = { provider: 'local.import' };
    // The size on the disk replaces the one on the card, which may be absent or outdated.
    return assetIngest.ingestArtifactVersion({
      sessionId,
      familyId,
      version,
      item: { ...item, size: status.size },
      metadata,
    });
  }
}
