import { randomUUID } from 'node:crypto';
import { constants, copyFileSync, statSync, writeFileSync } from 'node:fs';
import { basename, isAbsolute, resolve } from 'node:path';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { NodeRevision, VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import { type FileContentIdentity, fileContentIdentity, replaceFile } from '../../project-folder/atomic-files.js';
import {
  managedRevisionPath,
  projectRelativePath,
  resolveProjectPath,
  resolveVevaviPath,
} from '../../project-folder/project-paths.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import type { NodeRevisionRecordInput, NodeRevisionRepository } from '../vevavi/ports/node-revision-repository.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviFileBindingInput, VevaviFileJournalEntry } from '../vevavi/ports/vevavi-file-binding.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';
import { itemFilePath, textFilePath } from './node-file-name.js';
import { replaceNodeFile } from './replace-node-file.js';
import type { VevaviContentKeeper } from './vevavi-content-keeper.js';
import type { VevaviFileBindingHost, VevaviWorkspacePersistenceRepository } from './vevavi-file-hosts.js';
import type { VevaviFileJournalService } from './vevavi-file-journal-service.js';

export interface VevaviFileBindingServiceDependencies {
  documents: Pick<
    VevaviDocumentRepository,
    'findDocumentNode' | 'updateNodeFileBinding' | 'updateNodeFileBindingAndData'
  >;
  nodeRevisions: Pick<NodeRevisionRepository, 'record'>;
  folders: Pick<VevaviWorkspacePersistenceRepository, 'isFileBound'>;
  keeper: VevaviContentKeeper;
  fileJournals: VevaviFileJournalService;
  unitOfWork: UnitOfWork;
  host: VevaviFileBindingHost;
}

/** New content for a card's file, before it is there. */
interface NewContent {
  filePath: string;
  /** Into a new file. */
  writeTo(path: string): void;
  /** The file that it is read from. */
  source?: string;
  expectedHash?: string;
}

interface BoundContent {
  revisionId: string;
  identity: FileContentIdentity;
  /** What the revision keeps of it. */
  copy: string;
  fileMtimeMs: number;
}

/** Puts the content of cards into real files, where users and other programs find it. */
export class VevaviFileBindingService {
  readonly #deps: VevaviFileBindingServiceDependencies;

  constructor(deps: VevaviFileBindingServiceDependencies) {
    this.#deps = deps;
  }

  /** Nothing happens, here and in `bind`, when the project of the canvas has no folder. */
  bindText(
    input: { vevaviId: string; nodeId: string; content: string } & VevaviFileBindingInput,
  ): NodeRevision | undefined {
    const { vevaviId, nodeId, content } = input;
    const { documents, folders, host } = this.#deps;
    const workspace = host.vevaviWorkspace(vevaviId);
    if (!workspace) return undefined;
    return this.#change(workspace, input, (journal) => {
      const node = this.#requireNode(workspace, nodeId);
      const filePath = textFilePath(folders, workspace, node);
      const bound = this.#bindContent(workspace, node, journal, {
        filePath,
        writeTo: (path) => writeFileSync(path, content, { flag: 'wx', flush: true }),
      });
      const { fileMtimeMs } = bound;
      documents.updateNodeFileBinding({ vevaviId: workspace.vevaviId, nodeId, filePath, fileMtimeMs });
      return this.#record(workspace, nodeId, input, bound, { contentKind: 'text' });
    });
  }

  /** Nothing happens either when nobody knows where the file of the item is. */
  bind(
    input: { sessionId: string; nodeId: string; item: ArtifactItem } & VevaviFileBindingInput,
  ): NodeRevision | undefined {
    const { sessionId, nodeId, item } = input;
    const { documents, folders, keeper, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    const workspace = host.vevaviWorkspace(vevaviId);
    const source = workspace && this.#findSource(sessionId, item);
    if (!workspace || source === undefined) return undefined;
    return this.#change(workspace, input, (journal) => {
      const node = this.#requireNode(workspace, nodeId);
      const filePath = itemFilePath(folders, workspace, node, item);
      const bound = this.#bindContent(workspace, node, journal, {
        filePath,
        source,
        writeTo: (path) => copyFileSync(source, path, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE),
        expectedHash: item.contentHash,
      });
      const { fileMtimeMs, copy } = bound;
      const data = this.#withFile(node.data, sessionId, item, workspace, filePath);
      documents.updateNodeFileBindingAndData({ vevaviId, nodeId, filePath, fileMtimeMs, data });
      keeper.readVersionFrom(copy, { vevaviId, sessionId, item });
      const { assetRef } = item;
      return this.#record(workspace, nodeId, input, bound, {
        contentKind: item.kind,
        artifactItemId: item.id,
        ...(assetRef?.shape === 'file' && { availability: 'asset', locator: assetRef.versionId }),
      });
    });
  }

  /**
   * With a journal, its owner decides what becomes of the files. Without one, they are kept or put back together with the
   * rows here; a larger transaction around that must not fail afterwards.
   */
  #change(
    { vevaviId }: VevaviWorkspace,
    { fileJournal, persist = true }: VevaviFileBindingInput,
    change: (journal: VevaviFileJournalEntry[]) => NodeRevision,
  ): NodeRevision {
    const { unitOfWork, fileJournals, host } = this.#deps;
    if (fileJournal) {
      const revision = change(fileJournal);
      if (persist) host.persistVevaviWorkspace(vevaviId);
      return revision;
    }
    const journal: VevaviFileJournalEntry[] = [];
    try {
      return unitOfWork.run(() => {
        const revision = change(journal);
        unitOfWork.afterCommit(
          () => {
            fileJournals.commit(journal);
            if (persist) host.persistVevaviWorkspace(vevaviId);
          },
          (error) => console.error(`The folder of Vevavi ${vevaviId} does not list its latest file`, error),
        );
        return revision;
      });
    } catch (error) {
      try {
        fileJournals.rollback(journal);
      } catch (rollbackError) {
        // The caller must hear of the cause. The notes of the change stay for the next start.
        console.error('Could not put back the file of a Vevavi card', rollbackError);
      }
      throw error;
    }
  }

  #requireNode({ vevaviId }: VevaviWorkspace, nodeId: string): VevaviDocumentNode {
    const node = this.#deps.documents.findDocumentNode(vevaviId, nodeId);
    if (!node) throw new Error('Node does not exist');
    // Its file is there too, and another card may have taken the name.
    if (node.trashedAt) throw new Error('The file of a Node in the trash cannot be changed');
    return node;
  }

  /** The revision gets its copy first: until that is there and right, the folder of the canvas stays as it is. */
  #bindContent(
    workspace: VevaviWorkspace,
    node: VevaviDocumentNode,
    journal: VevaviFileJournalEntry[],
    { filePath, writeTo, source, expectedHash }: NewContent,
  ): BoundContent {
    const { keeper } = this.#deps;
    const { projectRoot, vevaviRoot } = workspace;
    const revisionId = randomUUID();
    const copy = managedRevisionPath({ projectRoot, nodeId: node.id, revisionId, fileName: basename(filePath) });
    journal.push({ target: copy });
    const target = resolveVevaviPath(vevaviRoot, filePath);
    const isInPlace = source !== undefined && resolve(source) === target;
    // Before the reading: whoever changes the file meanwhile is noticed by the next scan.
    const presentMtimeMs = isInPlace ? statSync(target).mtimeMs : 0;
    replaceFile(copy, writeTo);
    const identity = fileContentIdentity(copy);
    const { contentHash } = identity;
    if (expectedHash && expectedHash !== contentHash) {
      throw new Error('Node file does not match the immutable Artifact content');
    }
    if (isInPlace) {
      keeper.keep(workspace, node, target);
      return { revisionId, identity, copy, fileMtimeMs: presentMtimeMs };
    }
    const revision = { id: revisionId, isNew: true };
    const isText = source === undefined;
    const fileMtimeMs = replaceNodeFile(keeper, {
      ...{ workspace, node, filePath, source: copy, contentHash, revision, isText, journal },
    });
    return { revisionId, identity, copy, fileMtimeMs };
  }

  #record(
    { vevaviId, projectRoot }: VevaviWorkspace,
    nodeId: string,
    { origin, recipe, sourceNodeIds, agentRunId }: VevaviFileBindingInput,
    { revisionId, identity, copy }: BoundContent,
    content: Partial<NodeRevisionRecordInput>,
  ): NodeRevision {
    return this.#deps.nodeRevisions.record(vevaviId, nodeId, {
      ...{ id: revisionId, origin, recipe, sourceNodeIds, agentRunId },
      availability: 'managed',
      locator: projectRelativePath(projectRoot, copy),
      ...identity,
      ...content,
    });
  }

  #findSource(sessionId: string, { localPath, assetRef }: ArtifactItem): string | undefined {
    if (localPath && isAbsolute(localPath)) return localPath;
    if (assetRef?.shape !== 'file') return undefined;
    const { host } = this.#deps;
    const { folder } = host.getProjectWorkspace(sessionId);
    const location = host.projectFileForVersion(sessionId, assetRef.versionId);
    return folder && location?.cwdId === folder.id
      ? resolveProjectPath(folder.path, location.projectRelativePath)
      : undefined;
  }

  /** The data of the card, where its item says that the file is its own now. */
  #withFile(
    data: VevaviNodeData,
    sessionId: string,
    item: ArtifactItem,
    { projectRoot, vevaviRoot }: VevaviWorkspace,
    filePath: string,
  ): VevaviNodeData {
    if (!Array.isArray(data.items)) return data;
    const localPath = resolveVevaviPath(vevaviRoot, filePath);
    const { folder } = this.#deps.host.getProjectWorkspace(sessionId);
    const projectFile = folder && {
      cwdId: folder.id,
      projectRelativePath: projectRelativePath(projectRoot, localPath),
    };
    const bound = { ...item, localPath, ...(projectFile && { projectFile }) };
    return { ...data, items: data.items.map((present) => (present.id === item.id ? bound : present)) };
  }
}
