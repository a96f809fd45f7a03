/*
 * Looks a version up in its artifact family and answers with the node that shows it, or has a new
 * card made from the stored item. The search for a present card comes before the checks of the
 * content, so a version whose file is offline still leads to its card. Workspace and file copies
 * come into play only when a card has to be added.
 */
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { withCopiesAhead } from '../../project-folder/copies-ahead.js';
import type { ArtifactLibraryQueryService } from '../assets/artifact-library-query-service.js';
import type { VevaviNodeCreationService } from '../vevavi/application/vevavi-node-creation-service.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';

export interface ArtifactVersionRestoreDependencies {
  library: Pick<ArtifactLibraryQueryService, 'listVersionsByFamilyId'>;
  documents: Pick<VevaviDocumentRepository, 'listActiveDocumentNodes'>;
  creations: Pick<VevaviNodeCreationService, 'restoreArtifactVersion'>;
  host: Pick<VevaviHost, 'getVevaviId' | 'vevaviWorkspace'>;
}

export interface ArtifactVersionRestoreResult {
  /** False when a card showed the version already. */
  created: boolean;
  nodeId: string;
}

/** Brings an earlier version of an artifact back onto the canvas, as a card of its own. */
export class ArtifactVersionRestoreService {
  readonly #deps: ArtifactVersionRestoreDependencies;

  constructor(deps: ArtifactVersionRestoreDependencies) {
    this.#deps = deps;
  }

  async restoreFamilyVersion(
    sessionId: string,
    familyId: string,
    version: number,
  ): Promise<ArtifactVersionRestoreResult> {
    const { library, documents, host } = this.#deps;
    // Versions are looked up by their number, not by their place in the list, so gaps and any
    // order are fine.
    const entry = library
      .listVersionsByFamilyId(sessionId, familyId)
      .find((candidate) => candidate.version === version);
    if (!entry) throw new Error(`Artifact family does not contain v${version}`);
    const { itemId, item, restorable } = entry;
    // Cards are compared by item id, among active nodes alone; a node without items is passed
    // over.
    const shown = documents
      .listActiveDocumentNodes(host.getVevaviId(sessionId))
      .find(({ data }) => data.items?.some(({ id }) => id === itemId));
    if (shown) return { created: false, nodeId: shown.id };
    if (!item) throw new Error('Artifact version content snapshot is unavailable for Vevavi restore');
    if (!restorable) throw new Error('Artifact version file is offline and cannot be restored to Vevavi');
    return { created: true, nodeId: await this.#addCard(sessionId, item, version) };
  }

  #addCard(sessionId: string, item: ArtifactItem, version: number): Promise<string> {
    const { creations, host } = this.#deps;
    const workspace = host.vevaviWorkspace(host.getVevaviId(sessionId));
    // A file is named for copying only if there is a workspace and the item has a local path.
    // Otherwise the list is empty, and the creation still runs as the callback.
    const files = workspace && item.localPath ? [item.localPath] : [];
    const projectRoot = workspace?.projectRoot ?? '';
    return withCopiesAhead({ files, projectRoot }, () => creations.restoreArtifactVersion(sessionId, item, version));
  }
}
