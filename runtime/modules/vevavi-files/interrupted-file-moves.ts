import { isRecord } from '../../../shared/values/is-record.js';
import { parseJson } from '../../../shared/values/parse-json.js';
import { isClosedFolder, type ProjectFolderOwner } from '../../project-folder/require-project-folder.js';
import { recoverInterruptedFileMoves } from '../vevavi/application/vevavi-file-moves.js';
import type { WorkspaceCatalogRepository } from '../workspace/workspace-catalog-repository.js';
import type { VevaviWorkspacePersistenceRepository } from './vevavi-file-hosts.js';

export interface InterruptedFileMovesDependencies {
  catalog: Pick<WorkspaceCatalogRepository, 'listProjectFolders' | 'getMetadata' | 'setMetadata'>;
  repository: Pick<VevaviWorkspacePersistenceRepository, 'listDocumentRevisions'>;
}

const revisionsKey = (projectId: string) => `revisions_without_folder:${projectId}`;

/**
 * Finishes or takes back moves of files that the last process has left half done. The revision of their canvas tells which.
 * While the folder of a project is away its canvases go on, so their revisions are noted at the first start without it.
 */
export class InterruptedFileMoves {
  readonly #deps: InterruptedFileMovesDependencies;
  /** Projects whose folder was away at the start. */
  readonly #away = new Set<string>();

  constructor(deps: InterruptedFileMovesDependencies) {
    this.#deps = deps;
  }

  /** Called before anybody can read a canvas: a card whose file is elsewhere would count as having lost it. */
  settleAll(): void {
    const { catalog, repository } = this.#deps;
    for (const { projectId, path: projectRoot } of catalog.listProjectFolders()) {
      this.#away.add(projectId);
      const key = revisionsKey(projectId);
      if (!isClosedFolder({ projectId, projectRoot })) {
        this.settleReturned({ projectId, projectRoot });
      } else if (!catalog.getMetadata(key)) {
        catalog.setMetadata(key, JSON.stringify(repository.listDocumentRevisions(projectId)));
      }
    }
  }

  /** Called before a folder is read. Does nothing for one that was there at the start. */
  settleReturned({ projectId, projectRoot }: ProjectFolderOwner): void {
    if (!this.#away.delete(projectId)) return;
    const { catalog, repository } = this.#deps;
    const key = revisionsKey(projectId);
    const noted = parseJson(catalog.getMetadata(key) || 'null');
    const revisions = isRecord(noted) ? noted : repository.listDocumentRevisions(projectId);
    recoverInterruptedFileMoves({
      projectRoots: [projectRoot],
      documentRevision: (vevaviId) => revisions[vevaviId] as number | undefined,
    });
    if (noted) catalog.setMetadata(key, '');
  }
}
