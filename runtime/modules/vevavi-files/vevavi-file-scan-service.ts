import { randomUUID } from 'node:crypto';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import { wholeCoordinate } from '../vevavi/domain/vevavi-position.js';
import { resolveVevaviNodeSize } from '../vevavi/layout/vevavi-node-size.js';
import type { NodeRevisionRepository } from '../vevavi/ports/node-revision-repository.js';
import type { VevaviDocumentRepository, VevaviFileScanNode } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';
import { findOutsideChanges, type UnknownFile } from './outside-changes.js';
import type { VevaviFileScanHost } from './vevavi-file-hosts.js';
import { type FoundFile, type FoundFileOwner, foundFileRecipe, type VevaviFoundFiles } from './vevavi-found-files.js';

export interface VevaviFileScanServiceDependencies {
  documents: Pick<
    VevaviDocumentRepository,
    'listFileScanNodes' | 'updateNodeFileMtime' | 'updateNodeFromExternalFile' | 'updateNodeFileBinding'
  >;
  nodeRevisions: Pick<
    NodeRevisionRepository,
    'record' | 'findCurrentWorkspaceState' | 'markWorkspaceRevisionMetadataOnly'
  >;
  foundFiles: VevaviFoundFiles;
  unitOfWork: UnitOfWork;
  host: VevaviFileScanHost;
}

type ExaminedFile = UnknownFile & FoundFile;

type EditedFile = ExaminedFile & { node: VevaviFileScanNode };

interface FolderChanges {
  missing: readonly VevaviFileScanNode[];
  edited: readonly EditedFile[];
  added: readonly ExaminedFile[];
}

/** Takes over what users and other programs did in the folder of a canvas. */
export class VevaviFileScanService {
  readonly #deps: VevaviFileScanServiceDependencies;
  /** Every read of a canvas scans, and once is enough to hear of a file. */
  readonly #reported = new Set<string>();

  constructor(deps: VevaviFileScanServiceDependencies) {
    this.#deps = deps;
  }

  /** True when the canvas has changed, which no delta tells. A file that cannot be used never stops the reading. */
  scan(vevaviId: string): boolean {
    const { documents, foundFiles } = this.#deps;
    const workspace = this.#openFolder(vevaviId);
    const owner = workspace && foundFiles.findOwner(vevaviId);
    if (!owner) return false;
    const found = findOutsideChanges(workspace.vevaviRoot, documents.listFileScanNodes(vevaviId), (...unusable) =>
      this.#report(vevaviId, ...unusable),
    );
    const changes = {
      missing: found.missing.filter((node) => !this.#isKnownMissing(vevaviId, node)),
      edited: this.#withNewContent(vevaviId, this.#examine(workspace, owner, found.touched)),
      added: this.#examine(workspace, owner, found.added),
    };
    if (Object.values(changes).every((files) => files.length === 0)) return false;
    this.#takeOver(vevaviId, owner, changes);
    return true;
  }

  /** A folder that is away, as with its drive, has nothing to tell: the canvas is read as it is. */
  #openFolder(vevaviId: string): VevaviWorkspace | undefined {
    try {
      return this.#deps.host.vevaviWorkspace(vevaviId);
    } catch (error) {
      this.#report(vevaviId, '', error);
      return undefined;
    }
  }

  #examine<File extends UnknownFile>(
    { vevaviId, projectRoot }: VevaviWorkspace,
    owner: FoundFileOwner,
    files: readonly File[],
  ): (File & FoundFile)[] {
    return files.flatMap((file) => {
      try {
        return { ...file, ...this.#deps.foundFiles.examine(owner, projectRoot, file.path) };
      } catch (error) {
        this.#report(vevaviId, file.filePath, error);
        return [];
      }
    });
  }

  /** Of the others only the time is new, as after the folder was copied. */
  #withNewContent(vevaviId: string, files: readonly EditedFile[]): EditedFile[] {
    const { documents, unitOfWork } = this.#deps;
    const isSame = ({ node, contentHash }: EditedFile) => node.contentHash === contentHash;
    const same = files.filter(isSame);
    if (same.length > 0) {
      unitOfWork.run(() => {
        for (const { node, mtimeMs } of same) documents.updateNodeFileMtime(vevaviId, node.id, mtimeMs);
      });
    }
    return files.filter((file) => !isSame(file));
  }

  /** A card that has lost its file for good must not change the canvas at every read. */
  #isKnownMissing(vevaviId: string, { id, fileMtimeMs }: VevaviFileScanNode): boolean {
    const { nodeRevisions } = this.#deps;
    return (
      fileMtimeMs === undefined && nodeRevisions.findCurrentWorkspaceState(vevaviId, id)?.availability !== 'workspace'
    );
  }

  #takeOver(vevaviId: string, owner: FoundFileOwner, { missing, edited, added }: FolderChanges): void {
    const { documents, nodeRevisions, host } = this.#deps;
    host.mutateVevaviDatabase({
      vevaviId,
      reason: host.copy('vevavi.reason.syncDirectory'),
      mutation: () => {
        for (const { id, currentRevisionId } of missing) {
          documents.updateNodeFileMtime(vevaviId, id, null);
          if (currentRevisionId) nodeRevisions.markWorkspaceRevisionMetadataOnly(currentRevisionId);
        }
        for (const file of edited) this.#updateCard(vevaviId, owner, file);
        if (added.length > 0) this.#addCards(vevaviId, owner, added);
      },
    });
    try {
      host.persistVevaviWorkspace(vevaviId);
    } catch (error) {
      console.error(`Vevavi ${vevaviId} has taken over changes of its folder, but cannot write there`, error);
    }
  }

  #updateCard(vevaviId: string, owner: FoundFileOwner, file: EditedFile): void {
    const { documents, foundFiles } = this.#deps;
    const { node, mtimeMs, text } = file;
    const item = foundFiles.record(owner, node.id, file.item, node.data.items?.[0]?.id);
    documents.updateNodeFromExternalFile(vevaviId, node.id, {
      kind: item.kind === 'file' ? 'instruction' : 'artifact',
      data: { ...node.data, title: item.name, ...(text !== undefined && { description: text }), items: [item] },
      fileMtimeMs: mtimeMs,
    });
    this.#recordRevision(vevaviId, node.id, { ...file, filePath: node.filePath, item });
  }

  /** In a row, to the right of everything. */
  #addCards(vevaviId: string, owner: FoundFileOwner, files: readonly ExaminedFile[]): void {
    const { documents, foundFiles, host } = this.#deps;
    let position = host.nextVevaviNodePosition(vevaviId);
    for (const file of files) {
      const { filePath, mtimeMs, text } = file;
      const id = randomUUID();
      const item = foundFiles.record(owner, id, file.item);
      const kind = item.kind === 'file' ? 'instruction' : 'source';
      const data = {
        eyebrow: 'NODE FILE',
        title: item.name,
        description: text ?? host.copy('asset.workspaceFileDescription'),
        items: [item],
        badge: host.copy('asset.badge.workspace'),
      };
      host.insertNode({ vevaviId, id, kind, ...position, data });
      documents.updateNodeFileBinding({ vevaviId, nodeId: id, filePath, fileMtimeMs: mtimeMs });
      this.#recordRevision(vevaviId, id, { ...file, item });
      // Asking for the next place would measure the whole canvas again for each of what may be thousands of files.
      position = {
        x: wholeCoordinate(position.x + resolveVevaviNodeSize({ id, kind, data }).width + gap),
        y: position.y,
      };
    }
  }

  #recordRevision(vevaviId: string, nodeId: string, { filePath, contentHash, byteSize, item }: ExaminedFile): void {
    this.#deps.nodeRevisions.record(vevaviId, nodeId, {
      origin: 'external',
      availability: 'workspace',
      contentHash,
      byteSize,
      locator: filePath,
      artifactItemId: item.id,
      recipe: foundFileRecipe,
    });
  }

  #report(vevaviId: string, filePath: string, reason: unknown): void {
    const file = `${vevaviId}/${filePath}`;
    if (this.#reported.has(file)) return;
    this.#reported.add(file);
    console.warn(`Vevavi ${vevaviId} is read without what changed at "${filePath || 'its folder'}"`, reason);
  }
}

/** Between two cards, as everywhere for cards without sources. */
const gap = 96;
