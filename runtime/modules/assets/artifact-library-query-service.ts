/*
 * Answers questions about recorded versions: pages of families that pass a filter, one family in
 * detail, or the versions of one family. Rows come from the repository, are grouped by family, and
 * are joined with the ids of items now on active nodes and with a check of whether their content
 * can still be had. Nothing is kept between calls, so an answer reflects the database and the
 * files at that moment. An unknown session, family or version is an error, whereas filters that
 * match nothing give an empty page.
 */
import { foldWhiteSpace } from '../../../platform/file-names.js';
import type {
  ArtifactFamilyDetail,
  ArtifactFamilyPage,
  ArtifactFamilySummary,
  ArtifactItem,
  ArtifactVersionEntry,
} from '../../../shared/contracts/assets.js';
import type { MediaKind } from '../../../shared/contracts/foundation.js';
import { listsByKey } from '../../../shared/values/lists-by-key.js';
import { parseArtifactItemSnapshot } from '../../project-folder/asset-file-guards.js';
import { contentAvailable } from './content-available.js';
import type { ArtifactLibraryReadRepository, ArtifactVersionRow } from './library-repositories.js';
import { nodeItems } from './node-items.js';
import { parentsByChild } from './read-lineage.js';

export interface ArtifactFamilyOptions {
  cursor?: number;
  limit?: number;
  query?: string;
  kind?: MediaKind;
  /** `on_vevavi` or `off_vevavi`; anything else means both. */
  location?: string;
}

const defaultLimit = 24;
const maxLimit = 50;

/**
 * Everything that was ever made on a canvas, by families of versions. The answers hold local paths, which the host
 * removes before a page sees them.
 */
export class ArtifactLibraryQueryService {
  readonly #repository: ArtifactLibraryReadRepository;

  constructor(repository: ArtifactLibraryReadRepository) {
    this.#repository = repository;
  }

  listFamilies(sessionId: string, options: ArtifactFamilyOptions = {}): ArtifactFamilyPage {
    if (!this.#repository.sessionExists(sessionId)) throw new Error('Session does not exist');
    // A missing cursor or NaN becomes 0, a fraction is cut and a negative is raised: 2.5 gives 2,
    // -5 gives 0.
    const cursor = Math.max(0, Math.floor(options.cursor || 0));
    // Zero counts as not given and takes the default, while other values are forced into 1 to 50:
    // 0 gives 24, -3 gives 1, 7.9 gives 7, 51 gives 50.
    const limit = Math.min(maxLimit, Math.max(1, Math.floor(options.limit || defaultLimit)));
    const query = foldWhiteSpace(options.query ?? '');
    const { kind, location } = options;

    // Read once and used for both the filter and the summaries, so that `location` and `onVevavi`
    // cannot disagree within one answer.
    const vevaviItemIds = this.activeVevaviItemIds(sessionId);
    const matches = familyFilter({ query, kind, location, vevaviItemIds });
    const versions = this.#repository.listSessionVersions(sessionId);
    // Whole families are kept or dropped: when a single version matches, its family still arrives
    // with its other rows, so the counts in the summary stay complete.
    const families = [...listsByKey(versions.map((row) => [row.familyId, row]))].filter(matches);
    // The cursor is a position in the filtered list, so it has meaning only together with the same
    // filters.
    const page = families.slice(cursor, cursor + limit);
    // Left out of the answer at the end of the list. With 3 families and limit 1, cursor 0 gives
    // 1; cursor 9 gives an empty page and no next cursor.
    const nextCursor = cursor + page.length;
    return {
      cursor,
      limit,
      totalFamilies: families.length,
      ...(nextCursor < families.length && { nextCursor }),
      ...(query && { query }),
      ...(kind && { kind }),
      ...(location && { location }),
      families: page.map(([familyId, rows]) => this.summary(familyId, rows, vevaviItemIds)),
    };
  }

  getFamily(sessionId: string, familyId: string): ArtifactFamilyDetail {
    const rows = this.#familyRows(sessionId, familyId);
    return {
      family: this.summary(familyId, rows, this.activeVevaviItemIds(sessionId)),
      versions: this.#entries(rows),
    };
  }

  /**
   * Takes the id of any version in the family, not just the newest, and gives the whole family.
   */
  listVersions(sessionId: string, itemId: string): ArtifactVersionEntry[] {
    const familyId = this.#repository.findFamilyId(sessionId, itemId);
    if (familyId === undefined) {
      throw new Error('Artifact version does not exist or does not belong to the current Session');
    }
    return this.listVersionsByFamilyId(sessionId, familyId);
  }

  /** Highest version first. */
  listVersionsByFamilyId(sessionId: string, familyId: string): ArtifactVersionEntry[] {
    return this.#entries(this.#familyRows(sessionId, familyId));
  }

  /**
   * Items on trashed nodes do not count, and a node whose data cannot be parsed adds nothing
   * instead of failing the call.
   */
  activeVevaviItemIds(sessionId: string): Set<string> {
    const nodes = this.#repository.listActiveVevaviNodeData(sessionId);
    return new Set(nodes.flatMap(nodeItems).map(({ id }) => id));
  }

  /**
   * Needs at least one row, in any order, and all rows of the family, since the counts and times
   * are taken from them.
   */
  summary(
    familyId: string,
    rows: readonly ArtifactVersionRow[],
    vevaviItemIds: ReadonlySet<string>,
  ): ArtifactFamilySummary {
    // Sorted as a copy, because `sort` works in place and the rows belong to the caller.
    const versions = [...rows].sort(highestVersionFirst);
    const latest = versions[0];
    if (!latest) throw new Error('Artifact family has no version record');
    // Still highest version first, so the preview below is the newest version that can be shown,
    // which may be older than `latest`.
    const available = versions.filter((row) => contentAvailable(itemOf(row), row.createdAt)).map(itemOf);
    const onVevavi = versions.map(({ itemId }) => itemId).filter((itemId) => vevaviItemIds.has(itemId));
    // Sorted apart from the versions: the first and last times are wanted, whichever version they
    // belong to.
    const times = versions.map(({ createdAt }) => createdAt).sort();
    return {
      familyId,
      latestItemId: latest.itemId,
      latestVersion: latest.versionNumber,
      latestProvider: latest.provider,
      versionCount: versions.length,
      restorableVersionCount: available.length,
      onVevavi: onVevavi.length > 0,
      vevaviItemIds: onVevavi,
      createdAt: times[0]!,
      updatedAt: times.at(-1)!,
      ...(available[0] && { previewItem: available[0] }),
    };
  }

  /**
   * An empty result is treated as an unknown family, so callers can rely on at least one row.
   */
  #familyRows(sessionId: string, familyId: string): ArtifactVersionRow[] {
    const rows = this.#repository.listFamilyVersions(sessionId, familyId);
    if (!rows.length) throw new Error('Artifact family does not exist or does not belong to the current Session');
    return rows;
  }

  #entries(rows: readonly ArtifactVersionRow[]): ArtifactVersionEntry[] {
    // Parents come from the lineage, as an item carries no more than its first 20. One call serves
    // all the rows.
    const parents = parentsByChild(this.#repository.listLineage(rows.map(({ itemId }) => itemId)));
    return rows.map((row) => {
      // Undefined when the stored snapshot cannot be read. The entry is still listed, without
      // `item`, so the history shows no gap.
      const item = itemOf(row);
      return {
        itemId: row.itemId,
        familyId: row.familyId,
        version: row.versionNumber,
        vevaviNodeId: row.vevaviNodeId,
        provider: row.provider,
        parentItemIds: parents.get(row.itemId) ?? [],
        createdAt: row.createdAt,
        restorable: contentAvailable(item, row.createdAt),
        ...(item && { item }),
      };
    });
  }
}

type Family = readonly [familyId: string, rows: readonly ArtifactVersionRow[]];

/** Keeps the order of the rows, so the family with the newest version comes first. */
function familyFilter(wanted: {
  query: string;
  kind?: MediaKind;
  location?: string;
  vevaviItemIds: ReadonlySet<string>;
}): (family: Family) => boolean {
  const { kind, location, vevaviItemIds } = wanted;
  // Lowered once here, not again for each family.
  const text = lowerCase(wanted.query);
  return ([familyId, rows]) => {
    if (location === 'on_vevavi' || location === 'off_vevavi') {
      // One version on a node is enough to put the family there, so `off_vevavi` means that none
      // of its versions is.
      const isOnVevavi = rows.some(({ itemId }) => vevaviItemIds.has(itemId));
      if (isOnVevavi !== (location === 'on_vevavi')) return false;
    }
    // Items are parsed only where they matter: a canvas may have thousands of versions.
    if (!kind && !text) return true;
    // Versions without a readable item drop out here. Their family can still be found by its id or
    // provider, but they cannot satisfy `kind`.
    const items = rows.flatMap((row) => itemOf(row) ?? []);
    if (kind && !items.some((item) => item.kind === kind)) return false;
    // The text must lie within one of these, but kind and text may be met by different versions of
    // the family.
    const texts = [familyId, ...rows.map(({ provider }) => provider), ...items.map(({ name }) => name)];
    return !text || texts.some((candidate) => lowerCase(candidate).includes(text));
  };
}

/**
 * The locale is fixed so that matching does not change with the settings of the machine.
 */
function lowerCase(text: string): string {
  return text.toLocaleLowerCase('zh-CN');
}

function itemOf({ itemJson }: ArtifactVersionRow): ArtifactItem | undefined {
  return parseArtifactItemSnapshot(itemJson);
}

function highestVersionFirst(left: ArtifactVersionRow, right: ArtifactVersionRow): number {
  // The difference puts the higher number first: for 2 and 1 it is negative, so 2 leads. Times
  // matter only between equal numbers.
  if (left.versionNumber !== right.versionNumber) return right.versionNumber - left.versionNumber;
  // Times of one form: their texts stand in their order.
  return left.createdAt < right.createdAt ? 1 : left.createdAt > right.createdAt ? -1 : 0;
}
