import { projectRelativePath, resolveVevaviPath } from '../../project-folder/project-paths.js';
import type { Services } from '../../store/store-services.js';

interface CanvasOfCall {
  services: Services<'vevaviDocuments' | 'vevaviWorkspacePersistence'>;
  vevaviId: string;
}

/** Where commands find what a card shows. Without it, the model would have to read the canvas first. */
export function cardFile(
  { services, vevaviId }: CanvasOfCall,
  nodeId: string,
): { projectFile?: { projectRelativePath: string } } {
  const name = services.vevaviDocuments.findNodeRecord(vevaviId, nodeId)?.file?.vevaviRelativePath;
  const workspace = name && services.vevaviWorkspacePersistence.get(vevaviId);
  if (!workspace) return {};
  const path = resolveVevaviPath(workspace.vevaviRoot, name);
  return { projectFile: { projectRelativePath: projectRelativePath(workspace.projectRoot, path) } };
}
