import { basename } from 'node:path';
import { vevaviFileKind } from '../../../platform/vevavi-file-kind.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { isNodeText } from '../../../shared/files/node-text-files.js';
import { type FileContentIdentity, fileContentIdentity } from '../../project-folder/atomic-files.js';
import { readTextFile } from '../../project-folder/read-text-file.js';
import type { ArtifactVersionWriteRepository } from '../assets/artifact-version-repositories.js';
import type { SessionRepository } from '../conversation/session-repository.js';
import type { FoundFileHost } from './vevavi-file-hosts.js';

export interface VevaviFoundFilesDependencies {
  sessions: Pick<SessionRepository, 'findLatestVevaviSessionId'>;
  versionWrites: Pick<ArtifactVersionWriteRepository, 'findParentsInSessionVevavi'>;
  host: FoundFileHost;
}

/** The conversation under which found files are listed, and the folder of its project. */
export interface FoundFileOwner {
  sessionId: string;
  cwdId: string;
}

export interface FoundFile extends FileContentIdentity {
  item: ArtifactItem;
  /** All of it, when a card can show that. */
  text?: string;
}

/** How a revision says where it came from when nobody here made it. */
export const foundFileRecipe = { detectedBy: 'filesystem-scan' };

/** Makes artifact versions of files that others have put into the folder of a canvas. */
export class VevaviFoundFiles {
  readonly #deps: VevaviFoundFilesDependencies;

  constructor(deps: VevaviFoundFilesDependencies) {
    this.#deps = deps;
  }

  /** Nobody while the canvas has no conversation of its own. */
  findOwner(vevaviId: string): FoundFileOwner | undefined {
    const sessionId = this.#deps.sessions.findLatestVevaviSessionId(vevaviId);
    const cwdId = sessionId && this.#deps.host.getProjectWorkspace(sessionId).folder?.id;
    return sessionId && cwdId ? { sessionId, cwdId } : undefined;
  }

  /** Reads the file, but records nothing. */
  examine(
    { sessionId, cwdId }: FoundFileOwner,
    { path, projectRelativePath }: { path: string; projectRelativePath: string },
  ): FoundFile {
    const item = this.#deps.host.createProjectFileArtifactCandidate(sessionId, {
      cwdId,
      projectRelativePath,
      kind: vevaviFileKind(path),
      name: basename(path),
    });
    const { contentHash, size } = item;
    // Media may be large, so they are not read a second time.
    const identity = contentHash && size !== undefined ? { contentHash, byteSize: size } : fileContentIdentity(path);
    return { item, ...identity, ...(isNodeText(path, identity.byteSize) && { text: readTextFile(path) }) };
  }

  /** Joins the transaction. The version continues the family of what the card had before. */
  record(
    { sessionId }: FoundFileOwner,
    vevaviNodeId: string,
    item: ArtifactItem,
    earlierItemId?: string,
  ): ArtifactItem {
    const { versionWrites, host } = this.#deps;
    // Cards may show items that were never recorded on this canvas, and such a parent is refused.
    const parents = earlierItemId ? versionWrites.findParentsInSessionVevavi(sessionId, [earlierItemId]) : [];
    return host.recordArtifactVersion({
      sessionId,
      vevaviNodeId,
      item,
      metadata: {
        provider: 'workspace.external',
        parentItemIds: parents.map(({ itemId }) => itemId),
        relation: 'derived_from',
        inheritSingleParentVersion: true,
      },
    });
  }
}
