/*
 * Turns library answers of the runtime into pages that the renderer may hold: paths and old tokens
 * are taken out, and fresh grants put in for what may be shown. Artifact items go through the
 * shared item preparation, while materials are resolved here, one query each. Both run between two
 * checks that the same session and grant generation are still in front. The objects passed in are
 * changed and handed back, so a caller must not use them after a rejection.
 */
import { basename } from 'node:path';
import { forEachAtOnce } from '../../platform/for-each-at-once.js';
import type {
  ArtifactFamilyDetail,
  ArtifactFamilyPage,
  ArtifactItem,
  MaterialLibraryItem,
  MaterialLibraryPage,
} from '../../shared/contracts/assets.js';
import { stripAssetCapabilityFields } from './asset-capability-fields.js';
import type { AssetGrantSession } from './asset-grant-session.js';
import type { AssetItemPreparation } from './asset-item-preparation.js';
import type { RuntimeLink } from './runtime-link.js';

export interface LibraryPreparationDependencies {
  /**
   * Asked anew each time, as there may be no runtime yet. It is called detached from its object,
   * so it must not rely on `this`.
   */
  getRuntime(): RuntimeLink | undefined;
  items: AssetItemPreparation;
  grants: AssetGrantSession;
}

/** Copies that only the application keeps are named after their content, which says nothing to people. */
const namesDigest = /[0-9a-f]{40}/;

/** The libraries come as answers to a page. They never change which session is in front, but it may change under them. */
export class LibraryPreparation {
  readonly #dependencies: LibraryPreparationDependencies;

  constructor(dependencies: LibraryPreparationDependencies) {
    this.#dependencies = dependencies;
  }

  async prepareArtifactLibrary(sessionId: string, page: ArtifactFamilyPage): Promise<ArtifactFamilyPage> {
    const items = page.families.flatMap(({ previewItem }) => previewItem ?? []);
    await this.#prepareItems(sessionId, { items, visible: items, subject: 'asset library' });
    return page;
  }

  async prepareArtifactFamily(sessionId: string, detail: ArtifactFamilyDetail): Promise<ArtifactFamilyDetail> {
    // Either one item or an empty list; `concat` below appends the first and adds nothing for the
    // second.
    const shown = detail.family.previewItem ?? [];
    const itemsOf = (versions: ArtifactFamilyDetail['versions']) => versions.flatMap(({ item }) => item ?? []);
    // With two versions, one of them restorable, and a preview item, three items are stripped but
    // only two get grants.
    const restorable = detail.versions.filter((version) => version.restorable);
    await this.#prepareItems(sessionId, {
      items: itemsOf(detail.versions).concat(shown),
      visible: itemsOf(restorable).concat(shown),
      subject: 'Artifact family',
    });
    return detail;
  }

  async prepareMaterialLibrary(sessionId: string, page: MaterialLibraryPage): Promise<MaterialLibraryPage> {
    await this.#whileCurrent(sessionId, 'asset library', (generation) =>
      forEachAtOnce(page.items, async (item) => {
        // These go before the early return below, so an offline material cannot keep tokens that
        // came with the answer.
        delete item.previewUrl;
        delete item.exportToken;
        delete item.downloadable;
        if (item.shape !== 'file' || item.integrityStatus === 'offline') return;
        try {
          // The fields are assigned together once all of them are known. A failure is caught for
          // each item, as otherwise one bad file would reject the whole page.
          Object.assign(item, await this.#materialFields(sessionId, item, generation));
        } catch {
          // As on the canvas, it stays in the list without a preview.
        }
      }),
    );
    return page;
  }

  async #materialFields(sessionId: string, { versionId, fileName }: MaterialLibraryItem, generation: number) {
    const { getRuntime, grants, items } = this.#dependencies;
    const query = { type: 'material.library.access.resolve', sessionId, versionId } as const;
    const descriptor = await getRuntime()?.query(query);
    // The session may have changed during the query; no grant may then be issued under the old
    // generation.
    if (!descriptor || !grants.isCurrent(sessionId, generation)) return {};
    const ownName = basename(descriptor.runtimeLocator);
    return {
      fileName: ownName && !namesDigest.test(ownName) ? ownName : fileName,
      totalBytes: descriptor.totalBytes,
      ...items.grantedFields(descriptor, { generation, previewOnly: false }),
    };
  }

  async #prepareItems(
    sessionId: string,
    { items, visible, subject }: { items: ArtifactItem[]; visible: ArtifactItem[]; subject: string },
  ): Promise<void> {
    // All items are stripped first, also those that will not be visible, so that no path is left
    // even if the session check below throws.
    for (const item of items) stripAssetCapabilityFields(item);
    await this.#whileCurrent(sessionId, subject, (generation) => {
      // The cache lives for this one run and is shared by its items.
      const run = { sessionId, generation, cache: new Map(), previewOnly: false };
      return forEachAtOnce(visible, (item) => this.#dependencies.items.prepareItemForRenderer(item, run));
    });
  }

  async #whileCurrent(sessionId: string, subject: string, prepare: (generation: number) => Promise<void>) {
    const { getRuntime, grants } = this.#dependencies;
    // Read once and compared again at the end: a session that left and came back under a new
    // generation counts as changed too.
    const generation = grants.assetGrantGeneration;
    if (!getRuntime() || !grants.isCurrent(sessionId, generation)) {
      throw new Error(`The Session changed during the ${subject} query`);
    }
    await prepare(generation);
    // Grants made meanwhile may belong to a generation that is over, so the page is refused rather
    // than delivered with them.
    if (!grants.isCurrent(sessionId, generation)) {
      throw new Error(`The ${subject} query grant generation is stale`);
    }
  }
}
