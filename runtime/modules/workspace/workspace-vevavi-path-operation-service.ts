import { messageOf } from '../../../shared/values/message-of.js';
import { DomainError } from '../../kernel/domain-error.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import { withForwardSlashes } from '../../project-folder/project-paths.js';
import { requireProjectFolder } from '../../project-folder/require-project-folder.js';
import { catalogName } from './catalog-names.js';
import type { MaintenanceOptions } from './project-workspace.js';
import type { WorkspaceCatalogRepository } from './workspace-catalog-repository.js';
import type { ProjectPackages, VevaviFolders } from './workspace-neighbours.js';
import type {
  WorkspaceVevaviPathFilesystem,
  WorkspaceVevaviPathOperation,
  WorkspaceVevaviPathOperationRepository,
  WorkspaceVevaviPathRecord,
} from './workspace-vevavi-path-operations.js';

export interface WorkspaceVevaviPathOperationDependencies {
  catalog: Pick<WorkspaceCatalogRepository, 'listProjectDirectories'>;
  repository: WorkspaceVevaviPathOperationRepository;
  unitOfWork: UnitOfWork;
  filesystem: WorkspaceVevaviPathFilesystem;
  vevaviFolders: VevaviFolders;
  projectPackages: ProjectPackages;
  createOperationId: () => string;
  now: () => string;
}

/**
 * Renames canvases together with their folders. A journal says what is under way, so that the next start can finish what
 * a crash interrupted: it is written before the folder moves, and closed by the transaction that renames the canvas.
 */
export class WorkspaceVevaviPathOperationService {
  readonly #deps: WorkspaceVevaviPathOperationDependencies;

  constructor(deps: WorkspaceVevaviPathOperationDependencies) {
    this.#deps = deps;
  }

  /** False when nothing had to change. An agent names its run, which is at work in the canvas and may rename it. */
  rename(vevaviId: string, title: string, askingRunId?: string): boolean {
    const { repository, vevaviFolders, projectPackages } = this.#deps;
    const name = catalogName(title);
    if (!name) throw new Error('Vevavi title cannot be empty');
    // First, because the next step would make the old folder anew while the real one lies elsewhere.
    if (repository.listRecoverableOperations().some((operation) => operation.vevaviId === vevaviId)) {
      throw new Error('A previous Vevavi directory rename is still pending recovery');
    }
    vevaviFolders.get(vevaviId);
    const vevavi = repository.getVevavi(vevaviId, askingRunId);
    if (!vevavi || vevavi.archived) throw new Error('Vevavi does not exist or is archived');
    if (vevavi.hasActiveTask) {
      throw new DomainError(
        'workspace_vevavi_rename_active_task',
        'Cannot rename the Vevavi directory while a task is running',
      );
    }
    const isRenamed = this.#renameFolder(vevavi, name);
    if (isRenamed) projectPackages.persistProjectPackage(vevavi.projectId);
    return isRenamed;
  }

  /** Finishes what was interrupted. What fails is tried again at the next start. Gives the number of those finished. */
  recover({ projectId, onFailure }: MaintenanceOptions = {}): number {
    let finished = 0;
    for (const operation of this.#deps.repository.listRecoverableOperations()) {
      if (projectId !== undefined && operation.projectId !== projectId) continue;
      try {
        this.#finish(operation);
        finished += 1;
      } catch (error) {
        // Until then the canvas works in the folder that the catalog names.
        this.#moveBack(operation);
        onFailure?.({ projectId: operation.projectId, vevaviId: operation.vevaviId, error });
      }
    }
    return finished;
  }

  /** Gives canvases of older builds the folders that their titles call for. Failures as in `recover`. */
  alignReadableDirectories({ projectId, onFailure }: MaintenanceOptions = {}): number {
    const { repository, filesystem } = this.#deps;
    let aligned = 0;
    for (const vevavi of repository.listVevavies(projectId)) {
      if (vevavi.hasActiveTask || filesystem.isReadableDirectory(vevavi)) continue;
      try {
        if (this.#renameFolder(vevavi, vevavi.title)) aligned += 1;
      } catch (error) {
        onFailure?.({ projectId: vevavi.projectId, vevaviId: vevavi.vevaviId, error });
      }
    }
    return aligned;
  }

  #renameFolder(vevavi: WorkspaceVevaviPathRecord, title: string): boolean {
    const { repository, unitOfWork, now } = this.#deps;
    requireProjectFolder(vevavi);
    const operation = this.#plan(vevavi, title);
    const { sourceTitle, targetTitle, sourceDirectory, targetDirectory } = operation;
    if (sourceTitle === targetTitle && sourceDirectory === targetDirectory) return false;
    unitOfWork.run(() => repository.insertOperation(operation, now()));
    try {
      this.#finish(operation);
      return true;
    } catch (error) {
      this.#undo(operation, error);
      throw isLocked(error) ? new Error('Vevavi directory is locked by another process', { cause: error }) : error;
    }
  }

  #plan(vevavi: WorkspaceVevaviPathRecord, title: string): WorkspaceVevaviPathOperation {
    const { catalog, filesystem, createOperationId } = this.#deps;
    const { vevaviId, projectId, projectRoot } = vevavi;
    const id = createOperationId();
    const sourceDirectory = withForwardSlashes(vevavi.directory);
    const plan = filesystem.plan({
      operationId: id,
      projectRoot,
      targetTitle: title,
      currentDirectory: sourceDirectory,
      occupiedDirectories: catalog.listProjectDirectories(projectId),
    });
    return { id, vevaviId, projectId, sourceTitle: vevavi.title, sourceDirectory, ...plan, phase: 'planned' };
  }

  #finish(operation: WorkspaceVevaviPathOperation): void {
    const { repository, filesystem, unitOfWork, vevaviFolders, now } = this.#deps;
    const vevavi = repository.getVevavi(operation.vevaviId);
    if (!vevavi) throw new Error('Vevavi does not exist or has no workspace directory');
    filesystem.finishMove(vevavi.projectRoot, operation);
    unitOfWork.run(() => repository.markMoved(operation.id, now()));
    unitOfWork.run(() => {
      repository.applyRename(operation, now());
      // The folder is written before the commit: once the journal is closed, nobody would write the new title into it.
      vevaviFolders.persist(operation.vevaviId);
      repository.complete(operation.id, now());
    });
  }

  #undo(operation: WorkspaceVevaviPathOperation, error: unknown): void {
    const { repository, unitOfWork, vevaviFolders, now } = this.#deps;
    // When it cannot be moved back, the journal stays open and the next start finishes the renaming.
    if (!this.#moveBack(operation)) return;
    try {
      unitOfWork.run(() => repository.fail(operation.id, messageOf(error), now()));
      vevaviFolders.persist(operation.vevaviId);
    } catch {
      // The caller is about to hear of the first failure. The next start writes the folder again.
    }
  }

  /** Unless the catalog names the target already. Tells whether the folder lies at the source now. */
  #moveBack(operation: WorkspaceVevaviPathOperation): boolean {
    const { repository, filesystem } = this.#deps;
    try {
      const vevavi = repository.getVevavi(operation.vevaviId);
      if (!vevavi || withForwardSlashes(vevavi.directory) !== operation.sourceDirectory) return false;
      filesystem.compensateMove(vevavi.projectRoot, operation);
      return true;
    } catch {
      // Locked or away, as it was before. The journal says that there is something to finish.
      return false;
    }
  }
}

function isLocked(error: unknown): boolean {
  return error instanceof Error && 'code' in error && ['EBUSY', 'EPERM', 'EACCES'].includes(String(error.code));
}
