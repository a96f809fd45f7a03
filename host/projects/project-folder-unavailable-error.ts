import type { RuntimeErrorCode } from '../../shared/failures/agent-error-category.js';

/** No folder stands where the project has its own. The code lets pages say so, as the user may have moved it. */
export class ProjectFolderUnavailableError extends Error {
  override readonly name = 'ProjectFolderUnavailableError';
  readonly code = 'project_folder_unavailable' satisfies RuntimeErrorCode;
}
