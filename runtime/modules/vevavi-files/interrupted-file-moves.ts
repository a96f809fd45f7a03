import { attemptEach } from '../../../shared/values/attempt-each.js';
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
  /** Projects whose folder, or a part of it, could not be read yet. */
  readonly #away = new Set<string>();

  constructor(deps: InterruptedFileMovesDependencies) {
    this.#deps = deps;
  }

  /** Called before anybody can read a canvas: a card whose file is elsewhere would count as having lost it. */
  settleAll(): void {
    const failures = attemptEach(this.#deps.catalog.listProjectFolders(), ({ projectId, path: projectRoot }) => {
      this.#away.add(projectId);
      if (isClosedFolder({ projectId, projectRoot })) this.#noteRevisions(projectId);
      else this.settleReturned({ projectId, projectRoot });
    });
    for (const { item, error } of failures) {
      console.error(`Interrupted moves of files in ${item.path} wait until the project is opened`, error);
    }
  }

  /** Called before a folder is read. Does nothing for one that was there at the start, and whole. */
  settleReturned({ projectId, projectRoot }: ProjectFolderOwner): void {
    if (!this.#away.has(projectId)) return;
    const { catalog, repository } = this.#deps;
    const noted = parseJson(catalog.getMetadata(revisionsKey(projectId)) || 'null');
    const revisions = isRecord(noted) ? noted : repository.listDocumentRevisions(projectId);
    const failures = recoverInterruptedFileMoves({
      projectRoots: [projectRoot],
      documentRevision: (vevaviId) => revisions[vevaviId] as number | undefined,
    });
    if (failures.length > 0) {
      // The canvases can go on meanwhile, as without the folder.
      this.#noteRevisions(projectId);
      return;
    }
    if (noted) catalog.setMetadata(revisionsKey(projectId), '');
    this.#away.delete(projectId);
  }

  #noteRevisions(projectId: string): void {
    const { catalog, repository } = this.#deps;
    const key = revisionsKey(projectId);
    if (!catalog.getMetadata(key)) {
      catalog.setMetadata(key, JSON.stringify(repository.listDocumentRevisions(projectId)));
    }
  }
}
