import { existsSync } from 'node:fs';
import { join } from 'node:path';

export const windowsSandboxHelperExecutable = 'ambrel-windows-sandbox-helper.exe';

export interface WindowsSandboxHelperFolders {
  /** Where this copy of the application was built. */
  repoRoot?: string;
  /** What an installed application brings along. */
  resourcesPath?: string;
}

/** The installed helper first, then the one that was built here. */
export function windowsSandboxHelperCandidates({
  repoRoot = process.cwd(),
  resourcesPath,
}: WindowsSandboxHelperFolders = {}): string[] {
  const folders = [resourcesPath, join(repoRoot, '.build', 'windows-sandbox-current')];
  return folders
    .filter((folder) => folder !== undefined)
    .map((folder) => join(folder, 'windows-sandbox', windowsSandboxHelperExecutable));
}

export function resolveWindowsSandboxHelperPath({
  exists = existsSync,
  ...folders
}: WindowsSandboxHelperFolders & { exists?: (path: string) => boolean } = {}): string | undefined {
  return windowsSandboxHelperCandidates(folders).find((path) => exists(path));
}
