/*
 * Stamps the start and end of each shell command with the time from `now` and leaves the storing
 * to the repository. A run has to be created before it is finished, and it can be finished once:
 * the repository answers false for one that is not running, which becomes an error here.
 */
import type { ProjectShellRun } from '../../../shared/contracts/workspace.js';
import type { ProjectShellRunOutcome, ProjectShellRunStart } from './project-workspace.js';
import type { ProjectShellRunRepository } from './project-workspace-repositories.js';

export interface ProjectShellRunServiceDependencies {
  repository: ProjectShellRunRepository;
  now: () => string;
}

const maximumListedRuns = 50;

/** Keeps the record of every command that an agent runs in a project. */
export class ProjectShellRunService {
  readonly #repository: ProjectShellRunRepository;
  readonly #now: () => string;

  constructor({ repository, now }: ProjectShellRunServiceDependencies) {
    this.#repository = repository;
    this.#now = now;
  }

  create(run: ProjectShellRunStart): void {
    this.#repository.create({ ...run, startedAt: this.#now() });
  }

  finish(runId: string, outcome: ProjectShellRunOutcome): void {
    if (!this.#repository.finish(runId, { ...outcome, finishedAt: this.#now() })) {
      throw new Error('Shell Run has ended or does not exist');
    }
  }

  /** The latest first. */
  list(sessionId: string, limit = 16): ProjectShellRun[] {
    // A limit of 0 becomes 1 and 100 becomes 50; without a limit it is 16.
    return this.#repository.list(sessionId, Math.min(Math.max(limit, 1), maximumListedRuns));
  }
}
