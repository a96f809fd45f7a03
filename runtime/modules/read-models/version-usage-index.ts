import type { MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { LatestReading } from '../../infrastructure/sqlite/latest-reading.js';
import type { MaterialLibraryRepository } from '../assets/library-repositories.js';
import { nodeItems } from '../assets/node-items.js';

type UsedBy = MaterialLibraryItem['usedByVevavies'];

/** Where the project that was asked for last uses its assets. Its user searches letter by letter, and it may be large. */
export class VersionUsageIndex {
  readonly #database: SQLiteConnection;
  readonly #cards: Pick<MaterialLibraryRepository, 'listProjectVevaviUsage'>;
  #latest?: { projectId: string; usage: LatestReading<Map<string, UsedBy>> };

  constructor(database: SQLiteConnection, cards: Pick<MaterialLibraryRepository, 'listProjectVevaviUsage'>) {
    this.#database = database;
    this.#cards = cards;
  }

  /** The canvases of the project that use the version, the one that changed last first. */
  find(projectId: string, versionId: string): UsedBy {
    if (this.#latest?.projectId !== projectId) {
      this.#latest = { projectId, usage: new LatestReading(this.#database, () => this.#read(projectId)) };
    }
    return this.#latest.usage.get().get(versionId) ?? [];
  }

  #read(projectId: string): Map<string, UsedBy> {
    const usage = new Map<string, UsedBy>();
    for (const { vevaviId, title, dataJson } of this.#cards.listProjectVevaviUsage(projectId)) {
      // Many cards hold text alone, and need not be parsed.
      const items = dataJson.includes('"versionId"') ? nodeItems(dataJson) : [];
      for (const { assetRef } of items) {
        if (!assetRef) continue;
        const canvases = usage.get(assetRef.versionId) ?? [];
        // The cards of one canvas follow one another.
        if (canvases.at(-1)?.vevaviId !== vevaviId) canvases.push({ vevaviId, title });
        usage.set(assetRef.versionId, canvases);
      }
    }
    return usage;
  }
}
