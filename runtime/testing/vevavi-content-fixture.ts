/*
 * Wires the services that create, fill, group, trash, restore and split cards to one test canvas,
 * over a host that answers with fixed, easily predicted values. The services share a single `deps`
 * object, so a card made by one can be changed by the next. Card files go through `writeFile`,
 * which notes them in the journal of the running change; the canvas host later commits or rolls
 * back that journal. Artifacts and notices collect in arrays for a test to read, beside helpers
 * that look at rows, files, undo entries and deltas.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import type { ArtifactItem } from '../../shared/contracts/assets.js';
import type { Rectangle, Size } from '../../shared/contracts/foundation.js';
import { VevaviGroupingService } from '../modules/vevavi/application/vevavi-grouping-service.js';
import { createVevaviMutationCoordinator } from '../modules/vevavi/application/vevavi-mutation-coordinator.js';
import { VevaviNodeContentMutationService } from '../modules/vevavi/application/vevavi-node-content-mutation-service.js';
import { VevaviNodeCreationService } from '../modules/vevavi/application/vevavi-node-creation-service.js';
import { VevaviNodeSplitService } from '../modules/vevavi/application/vevavi-node-split-service.js';
import { VevaviNodeTrashService } from '../modules/vevavi/application/vevavi-node-trash-service.js';
import { VevaviTrashRestoreService } from '../modules/vevavi/application/vevavi-trash-restore-service.js';
import type { VevaviDocumentHost } from '../modules/vevavi/ports/vevavi-document-host.js';
import type { VevaviFileBindingInput } from '../modules/vevavi/ports/vevavi-file-binding.js';
import { openVevavi } from './vevavi-fixture.js';

/**
 * For tests: the services that put content on a canvas, over real rows and files. What belongs to later rooms is reduced
 * to its effect on both: `host` writes the files of cards with a journal, and lists artifacts in `recorded`.
 */
export function openVevaviContent(options?: Parameters<typeof openVevavi>[0]) {
  const canvas = openVevavi(options);
  const { vevaviId, sessionId, workspace, documents } = canvas;
  const recorded: ArtifactItem[] = [];
  const notices: string[] = [];

  function writeFile(
    nodeId: string,
    name: string,
    text: string,
    { fileJournal }: Pick<VevaviFileBindingInput, 'fileJournal'>,
  ): void {
    // A canvas opened without a folder keeps its rows only: nothing is written and the journal
    // stays empty.
    if (!workspace) return;
    // A path that the card already has wins over `name`: a card bound to `a.md` is written to
    // `a.md` again even when the call names `b.png`. The row must exist by now, since its file
    // state is read without a check.
    const filePath = documents.findNodeFileState(vevaviId, nodeId)!.filePath ?? name;
    const target = join(workspace.vevaviRoot, filePath);
    // The old file is moved aside, not overwritten, so that a rollback can rename it back. The
    // random suffix keeps backups apart when one change writes the same file twice.
    const backup = existsSync(target) ? `${target}.rollback-${randomUUID()}` : undefined;
    if (backup) renameSync(target, backup);
    // Noted before the new file is written: if `bindFile` throws, a rollback still knows which
    // target to remove and which backup to bring back.
    fileJournal.entries.push({ target, backup });
    canvas.bindFile(nodeId, filePath, text);
  }

  function record(nodeId: string, { id, name, kind }: Pick<ArtifactItem, 'id' | 'name' | 'kind'>): ArtifactItem {
    // The version follows from the id alone, so recording `boat` gives `boat v1` each time.
    const item = { id, name, kind, assetRef: { assetId: id, versionId: `${id} v1`, shape: 'file' }, nodeId };
    recorded.push(item);
    return item;
  }

  const host = {
    ...canvas.host,
    // The count of source cards becomes `y`, so a test can see that they were passed on: three
    // sources give (1000, 3).
    nextVevaviNodePosition: (_id, sourceNodeIds = []) => ({ x: 1_000, y: sourceNodeIds.length }),
    nextVevaviNodePositions: (_id, sizes) => sizes.map((_, index) => ({ x: 1_000 * index, y: 0 })),
    nextPlaceForTool: () => ({ x: 1_000, y: 1 }),
    vevaviPlacesAtHand: (_id, [cards]) => cards!.map(({ x, y }) => ({ x, y })),
    // The written return type leaves room for a test to put in a function that answers with a
    // rectangle; inferred, it would be `undefined` alone.
    seenVevaviPart: (): Rectangle | undefined => undefined,
    // Moves the first set of cards 1,000 to the right and down by the number of sources: (20, 30)
    // with two sources becomes (1020, 32).
    nextVevaviPlacesTogether: (_id, [cards], sourceNodeIds = []) =>
      cards!.map(({ x, y }) => ({ x: x + 1_000, y: y + sourceNodeIds.length })),
    measuredVevaviNodeSizes: () => new Map<string, Size>(),
    clearMeasuredNodeGeometry: () => {},
    bindTextNodeFile: ({ nodeId, content, ...binding }) => writeFile(nodeId, `${nodeId}.md`, content, binding),
    bindInstructionFile: ({ nodeId, content, ...binding }) => writeFile(nodeId, `${nodeId}.md`, content, binding),
    insertImportedNodes: ({ cards, ...binding }) => {
      for (const { node, item } of cards) {
        // The row goes in first, because `writeFile` looks up its file state. The item's id serves
        // as the file's content, which lets `files()` show which item a file came from.
        documents.insertNode({ ...node, vevaviId });
        writeFile(node.id, item.name, item.id, binding);
      }
    },
    bindArtifactVersionFile: ({ nodeId, item, ...binding }) => writeFile(nodeId, item.name, item.id, binding),
    bindMaterialFile: ({ nodeId, item, ...binding }) => writeFile(nodeId, item.name, item.id, binding),
    withMediaSize: (asset) => asset,
    listTogether: (work) => work(),
    recordImportedArtifact: ({ nodeId, asset }) => record(nodeId, asset),
    recordArtifactVersion: ({ vevaviNodeId, item }) => record(vevaviNodeId, item),
    createProjectFileArtifactCandidate: (_sessionId, { projectRelativePath, name = '', kind = 'file' }) => ({
      id: projectRelativePath,
      name,
      kind,
    }),
    getProjectWorkspace: () => ({
      id: 'project',
      name: 'project',
      folder: { id: 'folder', name: 'Project', path: workspace?.projectRoot ?? '', addedAt: '' },
    }),
    markVersionUsed: () => '',
    // Copies nothing. The path made here becomes the asset id in `ingestImportedAsset`: `boat.png`
    // ends as `/managed/boat.png`.
    manageLibraryImport: async (asset) => ({ ...asset, localPath: `/managed/${asset.name}` }),
    ingestImportedAsset: (_sessionId, { localPath }) => ({ assetId: localPath, versionId: '', shape: 'file' }),
    addSystemEvent: (_sessionId, text) => void notices.push(text),
    localAssetsCopiedNotice: (count) => `${count} copied`,
    localFileDescription: () => 'Local file',
    restoredVersionDescription: () => 'Earlier version',
    splitDescription: (title) => `From ${title}`,
  } satisfies Partial<VevaviDocumentHost>;

  // `host` and `mutateVevavi` come after the spread so that they replace those of the canvas. The
  // coordinator is built anew because the canvas's own one holds the smaller host.
  const deps = {
    ...canvas,
    host,
    mutateVevavi: createVevaviMutationCoordinator({ ...canvas, host }),
    sessions: { findLatestVevaviSessionId: () => sessionId },
  };
  return {
    ...deps,
    recorded,
    notices,
    creations: new VevaviNodeCreationService(deps),
    content: new VevaviNodeContentMutationService(deps),
    groups: new VevaviGroupingService({ ...deps, createId: randomUUID }),
    trash: new VevaviNodeTrashService(deps),
    trashRestore: new VevaviTrashRestoreService(deps),
    splits: new VevaviNodeSplitService(deps),
    node: (nodeId: string) => documents.findNodeRecord(vevaviId, nodeId)!,
    /** The files in the canvas folder, with their content. */
    files: () =>
      Object.fromEntries(
        readdirSync(workspace!.vevaviRoot).map((name) => [
          name,
          readFileSync(join(workspace!.vevaviRoot, name), 'utf8'),
        ]),
      ),
    /** The labels of what can be undone, the newest first. */
    undoReasons: () =>
      canvas.revisions
        .listHistory(vevaviId)
        .filter(({ direction }) => direction === 'undo')
        .map(({ reason }) => reason),
    /** The changes that the last delta told of, without the list of undo entries. */
    lastChanges: () =>
      canvas.deltas.at(-1)!.changes.filter((change) => !('type' in change) || change.type !== 'history.replaced'),
  };
}
