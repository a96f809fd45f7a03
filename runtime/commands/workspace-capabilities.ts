/*
 * Gathers the project, shell, skills, models and tools for one conversation into a single answer,
 * read afresh from their owners on each call so that nothing here can go stale.
 */
import type { WorkspaceCapabilities } from '../../shared/contracts/workspace.js';
import type { ModelCapabilityRegistry } from '../gateway/model-capabilities.js';
import type { ProjectShellService } from '../project-tools/project-shell.js';
import type { Services } from '../store/store-services.js';
import type { InstalledSkills } from './installed-skills.js';

export interface WorkspaceCapabilityDependencies {
  services: Services<'projectWorkspaceQueries'>;
  projectShell: Pick<ProjectShellService, 'snapshot'>;
  skills: Pick<InstalledSkills, 'list' | 'featured' | 'packageStatus'>;
  models: Pick<ModelCapabilityRegistry, 'snapshot'>;
  /** Asked each time: users install what is missing. */
  listTools(): WorkspaceCapabilities['tools'];
}

/** What the agent of a conversation can use, as its settings show it. It grants nothing. */
export function createWorkspaceCapabilities(
  dependencies: WorkspaceCapabilityDependencies,
): (sessionId: string) => WorkspaceCapabilities {
  const { services, projectShell, skills, models, listTools } = dependencies;
  return (sessionId) => {
    const { id: projectId, folder } = services.projectWorkspaceQueries.get(sessionId);
    const shell = projectShell.snapshot(sessionId);
    // The project's own folder wins. Without one, the first location of the shell stands in, and
    // with neither the result is `undefined`.
    const workingDirectory = folder?.path ?? shell.locations[0]?.displayPath;
    // Skills are looked for in a directory, so without one their list is empty. Featured skills
    // and the state of the package do not depend on it and are answered all the same.
    return {
      sessionId,
      projectId,
      shell,
      skills: workingDirectory === undefined ? [] : skills.list(workingDirectory),
      featuredSkills: skills.featured(),
      skillPackage: skills.packageStatus(),
      models: models.snapshot(),
      tools: listTools(),
    };
  };
}
