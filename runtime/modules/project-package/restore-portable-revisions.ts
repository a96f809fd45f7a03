/*
 * Writes the history of a card's file as revision rows and decides for each where its content can
 * be read. Ids of cards, runs, artifact items and earlier revisions are exchanged for the new
 * ones, so those maps and the restored items must be filled beforehand. The place is chosen from
 * what is really there now, not just from what the manifest says.
 */
import { join } from 'node:path';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { mediaKinds } from '../../../shared/files/media-formats.js';
import { isText } from '../../project-folder/outside-values.js';
import type { PortableVevaviNode } from '../../project-folder/portable-manifests.js';
import { isDateText } from '../../project-folder/project-package.js';
import type { PortableRestore, RestoredRow } from './portable-project-restore.js';
import type { RestoredItems } from './restore-portable-artifacts.js';

type PortableRevision = Record<string, unknown>;

/** What the card's file has been. They are numbered anew, in their order. */
export function insertPortableRevisions(
  restore: PortableRestore,
  node: PortableVevaviNode,
  items: RestoredItems,
  /** The file of the card. */
  ownFile?: string,
): void {
  const { services, ids, remapPortableValue, timestamp } = restore;
  // `toSorted` leaves the manifest's own list as it was. Former numbers 3, 7 and 9 become 1, 2 and
  // 3.
  const revisions = (node.revisions ?? []).toSorted((left, right) => Number(left.number) - Number(right.number));
  for (const [index, revision] of revisions.entries()) {
    const { origin, contentKind, contentHash, byteSize, recipe, sourceRevisionIds, createdAt } = revision;
    const sources = Array.isArray(sourceRevisionIds) ? sourceRevisionIds.filter(isText) : [];
    // A revision without an assigned id gets a fresh one, while a source id without a counterpart
    // is kept as it stands. Values of the wrong shape become null or a default, so the revision
    // itself is not lost.
    services.repository.insert('node_revisions', {
      id: ids.revision.get(revision.id) ?? services.createId(),
      node_id: ids.node.get(node.id)!,
      revision_number: index + 1,
      origin: origins.includes(origin) ? (origin as string) : 'import',
      ...placeOf(restore, node, revision, items.get(revision.artifactItemId), ownFile),
      content_kind: vevaviContentKinds.includes(contentKind) ? (contentKind as string) : null,
      content_hash: isText(contentHash) && contentHash.length === 64 ? contentHash : null,
      byte_size: Number.isSafeInteger(byteSize) && (byteSize as number) >= 0 ? (byteSize as number) : null,
      artifact_item_id: items.get(revision.artifactItemId)?.id ?? null,
      recipe_json: typeof recipe === 'object' && recipe !== null ? JSON.stringify(remapPortableValue(recipe)) : null,
      source_revision_ids_json: JSON.stringify(sources.map((id) => ids.revision.get(id) ?? id)),
      agent_run_id: ids.run.get(revision.agentRunId) ?? null,
      created_at: isDateText(createdAt) ? createdAt : timestamp,
    });
  }
}

/**
 * An origin outside this list is stored as 'import'.
 */
const origins: readonly unknown[] = ['user', 'agent', 'external', 'import'];
const vevaviContentKinds: readonly unknown[] = ['text', ...mediaKinds];

/** Where the content of the revision can still be had. The reader of the manifest has resolved its place. */
function placeOf(
  { project, statusOf }: PortableRestore,
  node: PortableVevaviNode,
  { id, availability, locator }: PortableRevision,
  item: ArtifactItem | undefined,
  ownFile: string | undefined,
): RestoredRow {
  // Without a copy besides the card's file, the next change of the card has to make one first.
  const hasCopy = item?.localPath !== ownFile;
  // An asset copy counts only if it is another file than the card's own. Otherwise the revision
  // falls through to the checks below, and is 'workspace' if it is the current one.
  if (availability === 'asset' && item?.assetRef && hasCopy) return { availability, locator: item.assetRef.versionId };
  // The file must exist at this moment; a managed locator that leads to no file is not passed on.
  if (availability === 'managed' && isText(locator) && statusOf(join(project.projectRoot, locator))?.isFile()) {
    return { availability, locator };
  }
  // The card's file holds the content of its current revision alone. An older one without a copy
  // keeps its row, but as 'metadata_only' with no locator.
  const isInFile = id === node.currentRevisionId && node.path !== undefined;
  return isInFile
    ? { availability: 'workspace', locator: node.path! }
    : { availability: 'metadata_only', locator: null };
}
