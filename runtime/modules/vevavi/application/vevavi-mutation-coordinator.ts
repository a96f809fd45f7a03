import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { WorkspaceCatalogRepository } from '../../workspace/workspace-catalog-repository.js';
import type { VevaviMutation } from '../ports/vevavi-host.js';
import type { VevaviFolderWriter } from '../ports/vevavi-neighbours.js';
import { resolveVevaviId } from './vevavi-document-identity-service.js';
import type { VevaviRevisionService } from './vevavi-revision-service.js';

export interface VevaviMutationCoordinatorDependencies {
  catalog: Pick<WorkspaceCatalogRepository, 'resolveVevaviId' | 'touchVevaviAndProject'>;
  unitOfWork: UnitOfWork;
  revisions: Pick<VevaviRevisionService, 'record'>;
  vevaviFolders: VevaviFolderWriter;
  now: () => string;
}

/** Stands around every change of a canvas, so that each one can be undone and counts as use of its project. */
export class VevaviMutationCoordinator {
  readonly #deps: VevaviMutationCoordinatorDependencies;

  constructor(deps: VevaviMutationCoordinatorDependencies) {
    this.#deps = deps;
  }

  resolveVevaviId(sessionOrVevaviId: string): string {
    return resolveVevaviId(this.#deps.catalog, sessionOrVevaviId);
  }

  mutateDatabase<T>(change: VevaviMutation<T>): T {
    const { reason, mutation, recordHistory = true, rewrittenTexts } = change;
    const { unitOfWork, revisions, catalog, now } = this.#deps;
    const vevaviId = this.resolveVevaviId(change.vevaviId);
    return unitOfWork.run(() => {
      // Before the mutation: the entry holds the state that undo goes back to.
      if (recordHistory) revisions.record(vevaviId, reason, rewrittenTexts);
      const result = mutation();
      catalog.touchVevaviAndProject(vevaviId, now());
      return result;
    });
  }

  /** Also brings the canvas folder up to date; its failure reaches the caller, while the change stays. */
  mutate<T>(mutation: VevaviMutation<T>): T {
    const vevaviId = this.resolveVevaviId(mutation.vevaviId);
    const result = this.mutateDatabase({ ...mutation, vevaviId });
    this.#deps.vevaviFolders.persist(vevaviId);
    return result;
  }
}
