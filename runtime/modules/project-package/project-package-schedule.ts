import { startUnreferencedTimer } from '../../kernel/unreferenced-timer.js';
import type { MaintenanceOptions } from '../workspace/project-workspace.js';
import type { ProjectPackageProjectionService } from './project-package-projection-service.js';

export interface ProjectPackageScheduleDependencies {
  projections: Pick<ProjectPackageProjectionService, 'persist' | 'persistUnlessWhole' | 'reconcile'>;
  /** Hears of packages that could not be written later on, when nobody waits for them any more. */
  onFailure: NonNullable<MaintenanceOptions['onFailure']>;
  /** How long a project has to be left alone before its package is written. */
  idleMs?: number;
  /** How long a package may stay behind while its project goes on changing. */
  maximumMs?: number;
}

/** Writing a package takes as long as the project is large, so the many small changes of a user at work share one. */
export class ProjectPackageSchedule {
  readonly #deps: Required<ProjectPackageScheduleDependencies>;
  readonly #waiting = new Map<string, { latest: number; stop: () => void }>();

  constructor(deps: ProjectPackageScheduleDependencies) {
    this.#deps = { idleMs: 500, maximumMs: 5_000, ...deps };
  }

  request(projectId: string): void {
    const { idleMs, maximumMs } = this.#deps;
    const now = performance.now();
    const latest = this.#waiting.get(projectId)?.latest ?? now + maximumMs;
    this.#forget(projectId);
    const stop = startUnreferencedTimer(Math.max(0, Math.min(idleMs, latest - now)), () => this.#write(projectId));
    this.#waiting.set(projectId, { latest, stop });
  }

  /** Writes the package of the project now, requested or not; without a project, every package that is behind. */
  flush(projectId?: string): void {
    const { projections } = this.#deps;
    if (projectId === undefined) {
      for (const id of [...this.#waiting.keys()]) this.#forget(id);
      projections.reconcile({ failOnError: true });
    } else {
      this.#forget(projectId);
      projections.persist(projectId);
    }
  }

  #write(projectId: string): void {
    this.#waiting.delete(projectId);
    try {
      // Somebody else may have written it by now.
      this.#deps.projections.persistUnlessWhole(projectId);
    } catch (error) {
      this.#deps.onFailure({ projectId, error });
    }
  }

  #forget(projectId: string): void {
    this.#waiting.get(projectId)?.stop();
    this.#waiting.delete(projectId);
  }
}
