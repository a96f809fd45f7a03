import { extractHtmlAssetIds } from '../../../shared/files/html-asset-placeholders.js';
import { nodeItems } from '../assets/node-items.js';
import type { SQLiteVevaviProvenanceRepository } from './sqlite-vevavi-provenance-repository.js';

/** Knows what a material was made from, so that its card appears beside those cards and is joined to them. */
export class VevaviProvenanceService {
  readonly #provenance: SQLiteVevaviProvenanceRepository;

  constructor(provenance: SQLiteVevaviProvenanceRepository) {
    this.#provenance = provenance;
  }

  /** The first card with each version, in the order of the versions. Cards in the trash count. */
  findVevaviNodesForAssetVersions(vevaviId: string, versionIds: readonly string[], excludeNodeId?: string): string[] {
    const nodeIds = versionIds.map((versionId) =>
      this.#findVevaviNodeForAssetVersion(vevaviId, versionId, excludeNodeId),
    );
    return [...new Set(nodeIds.flatMap((nodeId) => nodeId ?? []))];
  }

  #findVevaviNodeForAssetVersion(vevaviId: string, versionId: string, excludeNodeId?: string): string | undefined {
    for (const { id, dataJson } of this.#provenance.listVevaviNodes(vevaviId, versionId, excludeNodeId)) {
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
    for (const { html } of this.#provenance.listHtmlPublishEffects(sessionId, versionId)) {
      try {
        return extractHtmlAssetIds(html ?? '');
      } catch {
        // Published by rules that have changed since; an older publication may say it.
      }
    }
    return [];
  }
}
