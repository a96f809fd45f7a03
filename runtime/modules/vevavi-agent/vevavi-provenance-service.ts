import { extractHtmlAssetIds } from '../../../shared/files/html-asset-placeholders.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { nodeItems } from '../assets/node-items.js';

/** Knows what a material was made from, so that its card appears beside those cards and is joined to them. */
export class VevaviProvenanceService {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  /** The first card with each version, in the order of the versions. Cards in the trash count. */
  findVevaviNodesForAssetVersions(vevaviId: string, versionIds: readonly string[], excludeNodeId?: string): string[] {
    const nodeIds = versionIds.map((versionId) => this.#findNode(vevaviId, versionId, excludeNodeId));
    return [...new Set(nodeIds.flatMap((nodeId) => nodeId ?? []))];
  }

  #findNode(vevaviId: string, versionId: string, excludeNodeId = ''): string | undefined {
    // Only cards that mention the version are read: the data of a large canvas have megabytes.
    const nodes = this.#database
      .prepare<[string, string, string], { id: string; dataJson: string }>(
        `SELECT id, data_json AS dataJson FROM vevavi_nodes
         WHERE vevavi_id = ? AND id <> ? AND instr(data_json, ?) > 0 ORDER BY rowid`,
      )
      .iterate(vevaviId, excludeNodeId, versionId);
    for (const { id, dataJson } of nodes) {
      if (nodeItems(dataJson).some(({ assetRef }) => assetRef?.versionId === versionId)) return id;
    }
    return undefined;
  }

  /** The versions that it names itself, or else those that the page embeds which it is. */
  sourceVersionIdsForProjectedAsset(
    sessionId: string,
    versionId: string,
    metadata: Record<string, unknown> = {},
  ): string[] {
    const { sourceVersionIds, sourceVersionId } = metadata;
    const declared = [...(Array.isArray(sourceVersionIds) ? sourceVersionIds : []), sourceVersionId];
    const ids = new Set(declared.filter((id) => typeof id === 'string'));
    return ids.size > 0 ? [...ids] : this.#embeddedVersionIds(sessionId, versionId);
  }

  #embeddedVersionIds(sessionId: string, versionId: string): string[] {
    const pages = this.#database
      .prepare<[string, string], string | null>(
        `SELECT iif(json_valid(request_json), request_json ->> '$.html', NULL) FROM tool_asset_effects
         WHERE session_id = ? AND capability = 'document.html.publish'
           AND iif(json_valid(result_json), result_json ->> '$.assetRef.versionId', NULL) = ?
         ORDER BY committed_at_ms DESC`,
      )
      .pluck()
      .all(sessionId, versionId);
    for (const html of pages) {
      try {
        return extractHtmlAssetIds(html ?? '');
      } catch {
        // Published by rules that have changed since; an older publication may say it.
      }
    }
    return [];
  }
}
