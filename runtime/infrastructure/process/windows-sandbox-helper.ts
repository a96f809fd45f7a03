import { copyFileSync, existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { renameSync } from '../../../platform/rename.js';
import { sha256Hex } from '../../../platform/sha256-hex.js';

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

/**
 * A copy of the helper under the hash of its content, which no later build replaces while it runs. Nothing on other
 * systems.
 */
export function materializeWindowsSandboxHelper({
  platform = process.platform,
  artifactRoot,
  ...folders
}: WindowsSandboxHelperFolders & { platform?: string; artifactRoot: string }): string | undefined {
  if (platform !== 'win32') return undefined;
  const source = resolveWindowsSandboxHelperPath(folders);
  if (!source) throw new Error('Windows Agent Sandbox has not been built or installed');
  const digest = sha256Hex(readFileSync(source));
  const copies = join(artifactRoot, 'windows-sandbox-helpers');
  const destination = join(copies, digest, windowsSandboxHelperExecutable);
  const isWhole = (path: string) => existsSync(path) && sha256Hex(readFileSync(path)) === digest;
  if (isWhole(destination)) return destination;
  mkdirSync(join(copies, digest), { recursive: true });
  const staging = join(copies, `.staging-${process.pid}-${Date.now()}.exe`);
  try {
    copyFileSync(source, staging);
    if (!isWhole(staging)) throw new Error('Windows Agent Sandbox Helper copy validation failed');
    if (!existsSync(destination)) renameSync(staging, destination);
  } finally {
    rmSync(staging, { force: true });
  }
  if (!isWhole(destination)) throw new Error('Windows Agent Sandbox Helper preparation failed');
  return destination;
}
