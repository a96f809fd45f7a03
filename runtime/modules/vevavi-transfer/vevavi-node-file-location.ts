/*
 * Turns a session and a card into the location of the file behind that card, or throws. The
 * session gives the canvas, the canvas its workspace, and the stored path is resolved against the
 * root of that workspace. Disk and document are asked last, so a result stands for what was there
 * at the time of the call.
 */
import { lstatSync } from 'node:fs';
import type { VevaviNodeFileLocation } from '../../../shared/contracts/vevavi.js';
import { resolveVevaviPath } from '../../project-folder/project-paths.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';

/** The file that a card shows, for the file manager of the system. */
export function locateNodeFile(
  deps: {
    documents: Pick<VevaviDocumentRepository, 'findActiveDocumentNode' | 'findNodeFileState'>;
    host: Pick<VevaviHost, 'getVevaviId' | 'vevaviWorkspace'>;
  },
  sessionId: string,
  nodeId: string,
): VevaviNodeFileLocation {
  const { documents, host } = deps;
  const vevaviId = host.getVevaviId(sessionId);
  const workspace = host.vevaviWorkspace(vevaviId);
  if (!workspace) throw new Error('Vevavi working directory is unavailable');
  const filePath = documents.findNodeFileState(vevaviId, nodeId)?.filePath;
  if (!filePath) throw new Error('Node has no current file to reveal in a folder');
  const runtimeLocator = resolveVevaviPath(workspace.vevaviRoot, filePath);
  // A missing path gives undefined here, and lstat does not follow links, so a symbolic link is
  // refused just like a folder.
  const isFile = lstatSync(runtimeLocator, { throwIfNoEntry: false })?.isFile();
  if (!isFile || !documents.findActiveDocumentNode(vevaviId, nodeId)) {
    throw new Error('The current Node file is unavailable');
  }
  return { sessionId, vevaviId, nodeId, runtimeLocator };
}
