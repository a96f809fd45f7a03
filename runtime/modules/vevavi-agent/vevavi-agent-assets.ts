import { lstatSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import type { ArtifactItem, ProjectFileLocation } from '../../../shared/contracts/assets.js';
import { projectRelativePath, resolveVevaviPath } from '../../project-folder/project-paths.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import type { VevaviAgentAsset } from './vevavi-agent-context.js';
import { vevaviAgentAsset, vevaviAgentAssetLimit } from './vevavi-agent-projection.js';

export interface VevaviAgentAssetSources {
  host: Pick<VevaviHost, 'vevaviWorkspace' | 'getProjectWorkspace' | 'projectFileForVersion'>;
  /** Refuses a version that has no readable copy here. */
  materialLibrary: { resolveAccess(sessionId: string, versionId: string): { runtimeLocator: string } };
}

export interface VevaviAgentAssetRequest {
  sessionId: string;
  vevaviId: string;
  items: readonly ArtifactItem[];
  /** The card's file, in the folder of the canvas. */
  filePath?: string;
}

/** Where the model finds the first items of a card. What cannot be found is told as unavailable, and fails nothing. */
export function resolveVevaviAgentAssets(
  sources: VevaviAgentAssetSources,
  request: VevaviAgentAssetRequest,
): VevaviAgentAsset[] {
  const { sessionId, items, filePath } = request;
  const [item, ...others] = items;
  // The file is the item: when it is gone, an older copy elsewhere must not pass for it.
  if (filePath && item && others.length === 0) {
    return [vevaviAgentAsset(item, projectFileOfCard(sources, { ...request, filePath }))];
  }
  const paths = new Map<string, string | undefined>();
  const pathOf = (versionId: string) => {
    if (!paths.has(versionId)) paths.set(versionId, readablePath(sources, sessionId, versionId));
    return paths.get(versionId);
  };
  return items.slice(0, vevaviAgentAssetLimit).map((item) => {
    const versionId = item.assetRef?.versionId;
    if (!versionId) return vevaviAgentAsset(item, item.projectFile);
    const projectFile = item.projectFile ?? sources.host.projectFileForVersion(sessionId, versionId);
    return vevaviAgentAsset(item, projectFile, projectFile ? undefined : pathOf(versionId));
  });
}

function projectFileOfCard(
  { host }: VevaviAgentAssetSources,
  { sessionId, vevaviId, filePath }: VevaviAgentAssetRequest & { filePath: string },
): ProjectFileLocation | undefined {
  const { folder } = host.getProjectWorkspace(sessionId);
  if (!folder) return undefined;
  try {
    const workspace = host.vevaviWorkspace(vevaviId);
    if (!workspace) return undefined;
    const path = resolveVevaviPath(workspace.vevaviRoot, filePath);
    if (!lstatSync(path).isFile()) return undefined;
    return { cwdId: folder.id, projectRelativePath: projectRelativePath(workspace.projectRoot, path) };
  } catch {
    // Gone, a link, or on a drive that is not connected: the model hears that it is unavailable.
    return undefined;
  }
}

function readablePath(
  { materialLibrary }: VevaviAgentAssetSources,
  sessionId: string,
  versionId: string,
): string | undefined {
  try {
    const { runtimeLocator } = materialLibrary.resolveAccess(sessionId, versionId);
    return isAbsolute(runtimeLocator) ? runtimeLocator : undefined;
  } catch {
    // Not for this conversation, or without a copy on this machine.
    return undefined;
  }
}
