/*
 * Sets up canvases for tests on one set of wired services. open creates a project and returns
 * functions bound to its ids, while copy and paste take such a canvas, or any object with a
 * sessionId, and so work between projects.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { vevaviFileKind } from '../../platform/vevavi-file-kind.js';
import { inspectRuntimeAssetFile } from '../project-folder/asset-file-guards.js';
import { filesIn } from '../testing/canvas-folder-fixture.js';
import { openWiredServices } from './wired-services-fixture.js';

/** Canvases of different projects, with texts and files of the user to put on them, and a clipboard. */
export function openCanvases() {
  const { services, folder, deltas, database } = openWiredServices();
  const open = (name: string) => {
    const { projectId, vevaviId, sessionId } = services.workspaceCreation.createManagedProject(name);
    const { vevaviRoot, projectRoot } = services.vevaviWorkspacePersistence.get(vevaviId)!;
    // Reads anew at each call, with the structure nodes included, so titles() shows the state
    // after the latest change.
    const read = () => services.vevaviStateReads.getVevavi(vevaviId, { includeStructureNodes: true });
    return {
      projectId,
      vevaviId,
      sessionId,
      projectRoot,
      read,
      files: () => filesIn(vevaviRoot),
      titles: () => read().nodes.map(({ data }) => data.title),
      write: (title: string, description: string, position = { x: 0, y: 0 }) =>
        services.vevaviNodeCreations.addNode({
          sessionOrVevaviId: vevaviId,
          kind: 'instruction',
          data: { title, description },
          position,
        }),
      // Writes real files first, because their inspection reads them from disk. With the default
      // content a.png holds "pixels of a.png", so files of different names differ in their bytes.
      // A name used again overwrites the earlier file, also from another canvas, since the folder
      // is shared.
      importFiles(names: string[], content = 'pixels') {
        mkdirSync(join(folder, 'own'), { recursive: true });
        const assets = names.map((file) => {
          const localPath = join(folder, 'own', file);
          writeFileSync(localPath, `${content} of ${file}`);
          const kind = vevaviFileKind(file);
          return { id: randomUUID(), name: file, kind, localPath, ...inspectRuntimeAssetFile(localPath) };
        });
        return services.vevaviNodeCreations.addImportedAssetsWithResult({ sessionId, assets }).nodeIds;
      },
    };
  };
  // Gives each copy an id of its own, which paste needs to find it.
  const copy = ({ sessionId }: { sessionId: string }, nodeIds: readonly string[]) => {
    const clipboardId = randomUUID();
    services.vevaviClipboard.copy(sessionId, nodeIds, clipboardId);
    return clipboardId;
  };
  // The default point lies far from 0, 0, where write puts its nodes.
  const paste = ({ sessionId }: { sessionId: string }, clipboardId: string, point = { x: 5_000, y: 5_000 }) =>
    services.vevaviClipboard.paste(sessionId, clipboardId, { type: 'point', point });
  return { services, folder, deltas, database, open, copy, paste };
}
