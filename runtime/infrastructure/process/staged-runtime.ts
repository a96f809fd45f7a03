import { existsSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { isNativePathInside } from '../../../platform/native-path.js';

export interface RuntimeFolders {
  /** The folder of the application's own files, where a development build stages what an installed one brings along. */
  repoRoot: string;
  resourcesPath?: string;
}

/** What the log advises where a runtime is missing. */
export function stagingAdvice(platform: string = process.platform): string {
  if (platform === 'win32') return 'no build stages it on Windows yet';
  return 'stage it with "npm run build" once its programs are installed';
}

/** Where a runtime of this name may lie, the installed one first. */
export function stagedRuntimeFolders(name: string, { repoRoot, resourcesPath }: RuntimeFolders): string[] {
  return [
    ...(resourcesPath === undefined ? [] : [join(resourcesPath, name)]),
    join(repoRoot, '.build', `${name}-current`, name),
  ];
}

/** What a runtime that is put together from links needs besides its own folder. */
export function rootsBehindLinks(root: string, paths: readonly string[]): string[] {
  const linked = paths.filter((path) => existsSync(path)).map((path) => realpathSync.native(path));
  return [...new Set(linked)].filter((path) => !isNativePathInside(realpathSync.native(root), path));
}

/** Puts folders at the front of `PATH`, whatever the system calls it. Programs there win over those of the same name. */
export function putFirstOnPath(env: NodeJS.ProcessEnv, folders: readonly string[], platform: string): void {
  const name = Object.keys(env).find((key) => key.toLowerCase() === 'path') ?? 'PATH';
  const separator = platform === 'win32' ? ';' : ':';
  const others = (env[name] ?? '').split(separator).filter((entry) => entry && !folders.includes(entry));
  env[name] = [...folders, ...others].join(separator);
}
