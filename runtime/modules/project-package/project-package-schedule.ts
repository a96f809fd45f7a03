import { PostponedWork, type PostponedWorkOptions } from '../../kernel/postponed-work.js';
import type { MaintenanceOptions } from '../workspace/project-workspace.js';
import type { ProjectPackageProjectionService } from './project-package-projection-service.js';

export interface ProjectPackageScheduleDependencies extends Partial<PostponedWorkOptions> {
  projections: Pick<
    ProjectPackageProjectionService,
    'prepare' | 'persist' | 'persistIfBehind' | 'complete' | 'reconcile' | 'listBehind'
  >;
  /** Hears of packages that could not be written later on, when nobody waits for them any more. */
  onFailure: NonNullable<MaintenanceOptions['onFailure']>;
}

/** Stands for all of them: to find out which are behind means a look into the folder of each. */
const everyProject = '(any)';

/** Each package is copied as a whole, up to 100 MB and more, so the many small changes of a user at work share one. */
export class ProjectPackageSchedule {
  readonly #deps: ProjectPackageScheduleDependencies;
  readonly #postponed: PostponedWork;

  constructor(deps: ProjectPackageScheduleDependencies) {
    const { idleMs = 2_000, maximumMs = 5_000 } = deps;
    this.#deps = deps;
    this.#postponed = new PostponedWork((projectId) => this.#write(projectId), { idleMs, maximumMs });
  }

  request(projectId: string): void {
    this.#deps.projections.prepare(projectId);
    this.#postponed.request(projectId);
  }

  /** Every package that is behind, without keeping anybody waiting. */
  requestAll(): void {
    this.#postponed.request(everyProject);
  }

  /** Writes the package of the project now, requested or not. */
  persistProjectPackage(projectId: string): void {
    this.#postponed.cancel(projectId);
    this.#deps.projections.persist(projectId);
  }

  /** Writes the package after a change that is committed; no failure because it is behind for a while. */
  tryToPersist(projectId: string): void {
    try {
      this.persistProjectPackage(projectId);
    } catch (error) {
      this.#deps.onFailure({ projectId, error });
    }
  }

  /** Writes what the folder of the project does not have yet. Fails when that is not possible. */
  completeProjectFolder(projectId: string): void {
    this.#postponed.cancel(projectId);
    this.#deps.projections.complete(projectId);
  }

  /** Writes every package that is behind. */
  flush(): void {
    this.#postponed.cancelAll();
    this.#deps.projections.reconcile({ failOnError: true });
  }

  #write(projectId: string): void {
    const { projections, onFailure } = this.#deps;
    try {
      if (projectId === everyProject) for (const behind of projections.listBehind()) this.request(behind);
      // Somebody else may have written it by now.
      else if (projections.persistIfBehind(projectId) === false) this.#postponed.request(projectId);
    } catch (error) {
      onFailure({ projectId, error });
    }
  }
}
