import { accessSync, constants, type Stats } from 'node:fs';
import { basename, join } from 'node:path';
import { vevaviFileKind } from '../../../platform/vevavi-file-kind.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import { isNodeText } from '../../../shared/files/node-text-files.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { parseJson } from '../../../shared/values/parse-json.js';
import { parseArtifactItemSnapshot } from '../../project-folder/asset-file-guards.js';
import { isText } from '../../project-folder/outside-values.js';
import { createPortableJson } from '../../project-folder/portable-json.js';
import type { PortableVevaviNode } from '../../project-folder/portable-manifests.js';
import type { CheckpointRow } from '../../project-folder/project-state-reader.js';
import { readTextFile } from '../../project-folder/read-text-file.js';
import { ReadingBudget } from '../../project-folder/reading-budget.js';
import { textFileContent } from '../vevavi/application/created-node-data.js';
import { positionWithinVevavi } from '../vevavi/domain/vevavi-position.js';
import { shortTitle } from './checkpoint-values.js';
import type { PortableVevavi } from './portable-project.js';
import { type PortableRestore, type RestoredRow, rowsByVevavi } from './portable-project-restore.js';
import type { AssetFiles, RestoredItems } from './restore-portable-artifacts.js';
import { insertPortableRevisions } from './restore-portable-revisions.js';

interface RestoredCard {
  node: PortableVevaviNode;
  vevavi: PortableVevavi;
  /** The row of the card, but for these two columns. Absent once it is written. */
  row?: RestoredRow;
  kind: string;
  data: VevaviNodeData;
  /** What the card showed in the other workspace, by the ids of the package. */
  itemIds: readonly unknown[];
  /** The items as the checkpoint has them. */
  storedItems: readonly unknown[];
  /** The file of a card that is not in the trash. */
  file?: CardFile;
  /** The checkpoint knows nothing of what the card shows. */
  isUnknown: boolean;
}

interface CardFile {
  path: string;
  status: Stats;
  projectRelativePath: string;
}

/** Above this a file counts as unchanged when it is as long as it was: to read it would hold up everything. */
const quicklyReadBytes = 16 * 1024 ** 2;

/**
 * The cards of all canvases. Place, title and revisions are those of the manifests, which are written after every change;
 * the rest comes from the checkpoint, if that has it. What other programs have done to the files since is left to the
 * next reading of the canvas, which takes it over as a change of the user.
 */
export class RestoredCards {
  readonly #restore: PortableRestore;
  readonly #stored: ReadonlyMap<unknown, CheckpointRow>;
  readonly #groups: ReadonlyMap<unknown, CheckpointRow[]>;
  readonly #portableJson = createPortableJson();
  readonly #cards: RestoredCard[] = [];
  readonly #budget = new ReadingBudget();

  constructor(restore: PortableRestore) {
    this.#restore = restore;
    const { nodes } = restore.project.state;
    this.#stored = new Map(nodes.map((row) => [row.id, row]));
    this.#groups = rowsByVevavi(nodes.filter(({ kind }) => kind === 'group'));
  }

  insert(vevavi: PortableVevavi): void {
    const groupIds = this.#insertGroups(vevavi);
    for (const node of vevavi.manifest.nodes) this.#addCard(vevavi, node, groupIds);
  }

  /** Gives the items of all cards, as the checkpoint has them. */
  get shownItems(): unknown[] {
    return this.#cards.flatMap(({ storedItems }) => storedItems);
  }

  /** Writes the rows for conversations about cards. Without any, the cards are written once, with what they show. */
  write(): void {
    for (const card of this.#cards) {
      if (!card.row) continue;
      const { kind, data, row } = card;
      this.#restore.services.repository.insert('vevavi_nodes', { ...row, kind, data_json: JSON.stringify(data) });
      card.row = undefined;
    }
  }

  /** Writes the cards with their revisions, and what they show. */
  complete(
    { items, files }: { items: RestoredItems; files: AssetFiles },
    sessionIds: ReadonlyMap<string, string>,
  ): void {
    const withoutItems = new Set<RestoredCard>();
    for (const card of this.#cards) {
      const made = card.itemIds.flatMap((id) => items.get(id) ?? []);
      const shown = made.length > 0 ? made : card.storedItems.flatMap((item) => this.#fromLibrary(item, files));
      if (shown.length > 0) this.#show(card, shown, items);
      else withoutItems.add(card);
    }
    this.write();
    for (const card of this.#cards) {
      const { node, file, isUnknown, itemIds } = card;
      insertPortableRevisions(this.#restore, node, items, file?.path);
      // Nobody has listed its file yet.
      if (withoutItems.has(card) && file && (isUnknown || itemIds.some(isText))) {
        this.#listFile(card, file, sessionIds.get(card.vevavi.id)!);
      }
    }
  }

  /** What a card got from the library was not made for it. Its file was delivered, or made for another card. */
  #fromLibrary(stored: unknown, files: AssetFiles): ArtifactItem[] {
    const { remapPortableValue, services } = this.#restore;
    const item = parseArtifactItemSnapshot(JSON.stringify(stored));
    const file = files.get(item?.assetRef?.versionId);
    if (!item || !file) return [];
    return [{ ...remapPortableValue(item), id: services.createId(), ...file }];
  }

  #insertGroups({ id }: PortableVevavi): ReadonlySet<unknown> {
    const { services, ids, remapPortableValue } = this.#restore;
    const groups = this.#groups.get(id) ?? [];
    for (const row of groups) {
      const { x, y } = positionWithinVevavi({ x: numberOr(row.x, 0), y: numberOr(row.y, 0) });
      services.repository.insert('vevavi_nodes', {
        id: ids.node.get(row.id)!,
        vevavi_id: ids.vevavi.get(id)!,
        kind: 'group',
        x,
        y,
        width: sizeOrNull(row.width),
        height: sizeOrNull(row.height),
        trashed_at: isText(row.trashed_at) ? row.trashed_at : null,
        data_json: JSON.stringify(remapPortableValue(this.#readData(row) ?? { title: '' })),
      });
    }
    return new Set(groups.map((row) => row.id));
  }

  /** Leaves the row to be written later, with what the card shows. */
  #addCard(vevavi: PortableVevavi, node: PortableVevaviNode, groupIds: ReadonlySet<unknown>): void {
    const { ids, remapPortableValue } = this.#restore;
    const stored = this.#stored.get(node.id);
    const storedData = stored && this.#readData(stored);
    const content = contentOf(this.#restore, vevavi, node);
    const isSameRevision = stored?.current_revision_id === (node.currentRevisionId ?? null);
    const { items, ...data } = storedData ?? newCardData(node, content);
    const shownItems = isSameRevision && Array.isArray(items) ? items : undefined;
    const text = storedData && !isSameRevision && content ? readText(content, node) : undefined;
    const kind = cardKinds.includes(stored?.kind) ? (stored!.kind as string) : kindOfFile(node.path);
    const rewritten = remapPortableValue({
      ...data,
      title: shortTitle(node.title)!,
      ...(text !== undefined && { description: text }),
    });
    const { x, y } = positionWithinVevavi(node.frame);
    const isAutomaticSize = stored && stored.width === null && stored.height === null;
    const row = {
      id: ids.node.get(node.id)!,
      vevavi_id: ids.vevavi.get(vevavi.id)!,
      group_id: groupIds.has(stored?.group_id) ? ids.node.get(stored!.group_id)! : null,
      x,
      y,
      width: isAutomaticSize ? null : sizeOrNull(node.frame.width),
      height: isAutomaticSize ? null : sizeOrNull(node.frame.height),
      file_path: node.path ?? null,
      file_mtime_ms: node.path === undefined ? null : fileTime(node, content, stored),
      current_revision_id: ids.revision.get(node.currentRevisionId) ?? null,
      trashed_at: node.trashedAt ?? null,
      trash_path: node.trashPath ?? null,
    };
    this.#cards.push({
      node,
      vevavi,
      row,
      kind,
      data: rewritten,
      itemIds: shownItems?.map((item) => item?.id) ?? currentItemIds(node),
      storedItems: shownItems ?? [],
      ...(content && !node.trashedAt && { file: content }),
      isUnknown: !stored || (!isSameRevision && kindOfFile(node.path) === 'artifact'),
    });
  }

  #readData({ data_json }: CheckpointRow): VevaviNodeData | undefined {
    const data = isText(data_json) ? parseJson(this.#portableJson(data_json) ?? '') : undefined;
    return isRecord(data) ? { ...data, title: shortTitle(data.title) ?? '' } : undefined;
  }

  #show(card: RestoredCard, items: ArtifactItem[], all: RestoredItems): void {
    const { services, ids, folderId } = this.#restore;
    const { node, file } = card;
    const [currentId] = currentItemIds(node);
    const current = all.get(currentId);
    // The card shows its own file, where the user finds it.
    const withFile = (item: ArtifactItem): ArtifactItem =>
      file && item === current
        ? {
            ...item,
            localPath: file.path,
            projectFile: { cwdId: folderId, projectRelativePath: file.projectRelativePath },
          }
        : item;
    if (card.isUnknown) card.kind = items[0]!.kind === 'file' ? 'instruction' : 'artifact';
    card.data = { ...card.data, items: items.map(withFile) };
    if (card.row) return;
    const { kind, data } = card;
    services.repository.updateNodeProjection(ids.node.get(node.id)!, { kind, dataJson: JSON.stringify(data) });
  }

  #listFile({ node, vevavi, kind, data }: RestoredCard, file: CardFile, sessionId: string): void {
    const { services, ids, folderId } = this.#restore;
    if (!this.#budget.take(file.status.size)) return;
    const nodeId = ids.node.get(node.id)!;
    const candidate = services.projectFiles.createProjectFileArtifactCandidate(sessionId, {
      cwdId: folderId,
      projectRelativePath: file.projectRelativePath,
      kind: vevaviFileKind(file.path),
      name: basename(file.path),
    });
    const item = services.versions.record({
      sessionId,
      vevaviNodeId: nodeId,
      item: candidate,
      metadata: { provider: 'workspace.restore' },
    });
    const { contentHash = null, size: byteSize = null } = item;
    services.repository.updateNodeProjection(nodeId, {
      kind,
      dataJson: JSON.stringify({ ...data, items: [item] }),
      fileMtimeMs: file.status.mtimeMs,
    });
    const current = node.revisions?.find(({ id }) => id === node.currentRevisionId);
    const isUnchanged = current && (!isText(current.contentHash) || current.contentHash === contentHash);
    if (isUnchanged) {
      const copy = current.availability === 'managed' && isText(current.locator) && current.locator;
      if (copy && item.assetRef) {
        // The file of the card may have another content soon.
        services.assetFabric.recordAvailableFileReplica(sessionId, item.assetRef.versionId, {
          connectorId: 'local.import',
          runtimeLocator: join(this.#restore.project.projectRoot, copy),
        });
      }
      const revisionId = ids.revision.get(node.currentRevisionId)!;
      services.repository.completeNodeRevisionImport(revisionId, { contentHash, byteSize, artifactItemId: item.id });
      return;
    }
    services.nodeRevisions.record(ids.vevavi.get(vevavi.id)!, nodeId, {
      origin: current ? 'external' : 'import',
      availability: 'workspace',
      contentHash: item.contentHash,
      byteSize: item.size,
      locator: node.path,
      artifactItemId: item.id,
      recipe: { restoredFromManifest: true },
    });
  }
}

const cardKinds: readonly unknown[] = ['source', 'instruction', 'collection', 'artifact'];

function kindOfFile(path: string | undefined): string {
  return path === undefined || vevaviFileKind(path) === 'file' ? 'instruction' : 'artifact';
}

function newCardData(node: PortableVevaviNode, content: CardFile | undefined): VevaviNodeData {
  const text = content && readText(content, node);
  return node.path === undefined
    ? { eyebrow: 'EMPTY NODE', title: node.title, ...(text !== undefined && { description: text }), draft: {} }
    : { eyebrow: 'NODE FILE', title: node.title, description: text ?? 'Workspace file', badge: 'RESTORED' };
}

/** The regular file that the card has on the canvas or in the trash; nothing when only somebody else may read it. */
function contentOf(
  { project, statusOf }: PortableRestore,
  { directory }: PortableVevavi,
  node: PortableVevaviNode,
): CardFile | undefined {
  const { path, trashedAt, trashPath } = node;
  const projectRelativePath = trashedAt && trashPath ? trashPath : path && `${directory}/${path}`;
  if (!projectRelativePath) return undefined;
  // The reader of the manifest has resolved both.
  const absolutePath = join(project.projectRoot, projectRelativePath);
  const status = statusOf(absolutePath);
  return status?.isFile() && isReadable(absolutePath) ? { path: absolutePath, status, projectRelativePath } : undefined;
}

function isReadable(path: string): boolean {
  try {
    accessSync(path, constants.R_OK);
    return true;
  } catch {
    return false;
  }
}

/** The text without the title that Ambrel puts above it, because the card shows that already. */
function readText({ path, status }: CardFile, { title }: PortableVevaviNode): string | undefined {
  const text = isNodeText(path, status.size) ? readTextFile(path) : undefined;
  const heading = textFileContent({ title }).trimEnd();
  return text?.startsWith(`${heading}\n\n`) ? text.slice(heading.length).trim() : text;
}

/** 0 has the next reading of the canvas look at the content. */
function fileTime(node: PortableVevaviNode, content: CardFile | undefined, stored: CheckpointRow | undefined): number {
  const revision = node.revisions?.find(({ id }) => id === node.currentRevisionId);
  const { mtimeMs, size } = content?.status ?? { mtimeMs: 0, size: 0 };
  const isUnchanged = mtimeMs === stored?.file_mtime_ms || size > quicklyReadBytes;
  return isUnchanged && size === revision?.byteSize ? mtimeMs : 0;
}

function currentItemIds({ revisions = [], currentRevisionId }: PortableVevaviNode): unknown[] {
  return revisions.filter(({ id }) => id === currentRevisionId).map(({ artifactItemId }) => artifactItemId);
}

function numberOr(value: unknown, fallback: number): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : fallback;
}

function sizeOrNull(value: unknown): number | null {
  return typeof value === 'number' && value > 0 ? Math.min(value, 10_000) : null;
}
