import type { ProjectFileLocation } from '../../../../shared/contracts/assets.js';

/** What the canvas asks of the rooms built on it, apart from the host. */

export interface VevaviFileChanges {
  /** Takes over what was changed in the canvas folder from outside; true when the document changed. */
  scan(vevaviId: string): boolean;
}

export interface VevaviProjectFiles {
  projectFilesForVersions(sessionId: string, versionIds: readonly string[]): ReadonlyMap<string, ProjectFileLocation>;
}
