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
  /** The revisions that canvases had at the start, of projects into whose folder nobody could look yet. */
  readonly #unsettled = new Map<string, Record<string, unknown>>();

  constructor(deps: InterruptedFileMovesDependencies) {
    this.#deps = deps;
  }

  /** Called before anybody can change a canvas. Looks into no folder. */
  begin(): void {
    const { catalog, repository } = this.#deps;
    for (const { projectId } of catalog.listProjectFolders()) {
      this.#unsettled.set(projectId, repository.listDocumentRevisions(projectId));
    }
  }

  /** The start calls this for each project, whether its folder is there or not. */
  settle(folder: ProjectFolderOwner): void {
    if (isClosedFolder(folder)) this.#noteRevisions(folder.projectId);
    else this.settleReturned(folder);
  }

  /**
   * Called before a folder is read: a card whose file is elsewhere would count as having lost it. Does nothing once the
   * folder is settled.
   */
  settleReturned({ projectId, projectRoot }: ProjectFolderOwner): void {
    const atStart = this.#unsettled.get(projectId);
    if (!atStart) return;
    const { catalog } = this.#deps;
    const noted = parseJson(catalog.getMetadata(revisionsKey(projectId)) || 'null');
    const revisions = isRecord(noted) ? noted : atStart;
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
    this.#unsettled.delete(projectId);
  }

  #noteRevisions(projectId: string): void {
    const { catalog } = this.#deps;
    const [key, atStart] = [revisionsKey(projectId), this.#unsettled.get(projectId)];
    if (atStart && !catalog.getMetadata(key)) catalog.setMetadata(key, JSON.stringify(atStart));
  }
}
