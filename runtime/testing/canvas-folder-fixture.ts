/*
 * Opens a managed project with one canvas over a temporary database and folder, and wraps the
 * canvas services in short calls that already know its ids. Tests change cards through these calls
 * or files through `pathOf`, let `read` take over what happened in the folder, and compare with
 * `files`. Files to import or bind are first written to a separate folder, so they reach the
 * canvas through the services.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { vevaviFileKind } from '../../platform/vevavi-file-kind.js';
import { inspectRuntimeAssetFile } from '../project-folder/asset-file-guards.js';
import { vevaviManifestFileName } from '../project-folder/portable-manifests.js';
import { bindItem } from './bind-item.js';
import { startCanvasServices } from './canvas-services.js';
import { createWorkspaceDatabase } from './workspace-database.js';

/** For tests: a project with a folder and one canvas, over real rows and files. */
export function openCanvasFolder() {
  const { connection: database, folder, dispose } = createWorkspaceDatabase();
  // Registered before the services start, so the workspace is removed even when starting them or
  // creating the project throws.
  onTestFinished(dispose);
  const started = startCanvasServices(database, folder);
  const { services } = started;
  const { vevaviId, sessionId } = services.workspaceCreation.createManagedProject('Project');
  const workspace = services.vevaviWorkspacePersistence.get(vevaviId)!;
  const { vevaviRoot, projectRoot } = workspace;
  const pathOf = (name: string) => join(vevaviRoot, name);
  const assetElsewhere = (name: string, content: string) => {
    // A name used twice overwrites the earlier file here, although each call returns a new id.
    const localPath = join(folder, 'elsewhere', name);
    mkdirSync(join(folder, 'elsewhere'), { recursive: true });
    writeFileSync(localPath, content);
    // The inspection is given the path, so the content must have been written before this line.
    return { id: randomUUID(), name, kind: vevaviFileKind(name), localPath, ...inspectRuntimeAssetFile(localPath) };
  };

  return {
    ...started,
    database,
    folder,
    vevaviId,
    sessionId,
    workspace,
    vevaviRoot,
    projectRoot,
    pathOf,
    /** The canvas as its pages get it, after what was changed in its folder has been taken over. */
    read: () => services.vevaviStateReads.getVevavi(vevaviId),
    // The `!` only quiets the type check; for an unknown id the result has to be treated as
    // possibly missing.
    node: (nodeId: string) => services.vevaviDocuments.findNodeRecord(vevaviId, nodeId)!,
    addText: (title: string, description: string) =>
      services.vevaviNodeCreations.addNode({
        sessionOrVevaviId: vevaviId,
        kind: 'instruction',
        data: { title, description },
      }),
    fillText: (nodeId: string, text: string) =>
      services.vevaviNodeContentMutations.fillText(vevaviId, { nodeId, text }),
    describe: (nodeId: string, description: string) =>
      services.vevaviNodeContentMutations.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId, description }] }),
    // Undo and redo are one method with a direction, and act on the whole canvas, not on one card.
    undo: () => services.vevaviRevisions.restoreLatest(vevaviId, 'undo'),
    redo: () => services.vevaviRevisions.restoreLatest(vevaviId, 'redo'),
    /** Gives the card back what it held at the revision of this number. */
    setCurrent: (nodeId: string, number: number) => {
      // Revisions are chosen by number because tests know it, whereas ids are generated. A node or
      // number that isn't there makes this throw before anything is changed.
      const revisions = services.vevaviDocuments.listNodeRevisions([nodeId]).get(nodeId)!;
      const revisionId = revisions.find((revision) => revision.number === number)!.id;
      return services.vevaviNodeCurrentRevisions.setCurrent({ sessionId, nodeId, revisionId });
    },
    /** A new card for a file that lies elsewhere. */
    importFile: (name: string, content: string) =>
      services.vevaviNodeCreations.addImportedAssets({ sessionId, assets: [assetElsewhere(name, content)] })!,
    /** Gives the card another file, as a delivery does. */
    bind: (nodeId: string, name: string, content: string, prompt?: string) => {
      const asset = assetElsewhere(name, content);
      const metadata = { provider: 'test' };
      // The version is recorded first, because the binding needs the item that this returns.
      const item = services.artifactVersionRecording.record({ sessionId, vevaviNodeId: nodeId, item: asset, metadata });
      // The prompt is stored as the argument after `--prompt`, in the form of a command line.
      // Without a prompt there is no recipe at all.
      const recipe = prompt ? { parameters: { args: ['z-image', '--prompt', prompt] } } : undefined;
      bindItem(services, { sessionId, nodeId, item, origin: 'agent', recipe });
    },
    /** What users see in the folder of the canvas, by name. */
    files: () => filesIn(vevaviRoot),
    // Gives the reasons alone, in the order in which the history lists its entries.
    undoReasons: () => services.vevaviDocuments.readHistory(vevaviId).entries.map(({ reason }) => reason),
  };
}

/**
 * Leaves out the manifest, which the services keep in the same folder. Each remaining entry is
 * read as UTF-8 text, so a subfolder would make this throw.
 */
export function filesIn(folder: string): Record<string, string> {
  return Object.fromEntries(
    readdirSync(folder)
      .filter((name) => name !== vevaviManifestFileName)
      .map((name) => [name, readFileSync(join(folder, name), 'utf8')]),
  );
}
