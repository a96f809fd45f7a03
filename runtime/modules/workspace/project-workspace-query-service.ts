/*
 * Looks up a project by its conversation or by its own id, and throws when there is none, so
 * callers need not handle undefined.
 */
import { DomainError } from '../../kernel/domain-error.js';
import type { ProjectWorkspace } from './project-workspace.js';
import type { ProjectWorkspaceReadRepository } from './project-workspace-repositories.js';

export class ProjectWorkspaceQueryService {
  readonly #repository: ProjectWorkspaceReadRepository;

  constructor(repository: ProjectWorkspaceReadRepository) {
    this.#repository = repository;
  }

  get(sessionId: string): ProjectWorkspace {
    const project = this.#repository.findBySessionId(sessionId);
    if (!project) throw new Error('Session or Project does not exist');
    return project;
  }

  getByProjectId(projectId: string): ProjectWorkspace {
    const project = this.#repository.findByProjectId(projectId);
    // The code `project_missing` lets a caller recognise this case without reading the message;
    // `get` throws a plain error.
    if (!project) throw new DomainError('project_missing', 'Project does not exist');
    return project;
  }
}
