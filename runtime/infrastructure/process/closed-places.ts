import { join, relative, resolve, sep } from 'node:path';
import { canonicalPath } from '../../../platform/canonical-path.js';
import { isNativePathInside } from '../../../platform/native-path.js';
import type { SandboxRunnerRequest } from './sandbox-runner.js';

/**
 * The closed folders that a command could change, under the real path of the folder that it may write. Below that they keep
 * their names: where one of them is a link, the link must be closed, too, or a command puts a folder of its own in its place.
 */
export function closedPlaces({
  writeRoots,
  closedRoots = [],
}: Pick<SandboxRunnerRequest, 'writeRoots' | 'closedRoots'>): string[] {
  const roots = writeRoots.map((root) => ({ named: resolve(root), real: canonicalPath(root) }));
  return closedRoots.flatMap((path) => {
    const around = roots.find(({ named, real }) => [named, real].some((root) => isNativePathInside(root, path)));
    if (around) {
      const root = isNativePathInside(around.named, path) ? around.named : around.real;
      return [join(around.real, relative(root, path))];
    }
    const target = canonicalPath(path);
    return roots.some(({ real }) => isNativePathInside(real, target)) ? [target] : [];
  });
}

/** Gives the real paths of roots. What the user has allowed is one already, and looked up again could lead elsewhere. */
export function realPathOfRoots({
  allowedRoots = [],
}: Pick<SandboxRunnerRequest, 'allowedRoots'>): (root: string) => string {
  for (const root of allowedRoots) {
    if (canonicalPath(root) !== root) throw new ExchangedPlaceError(root);
  }
  return (root) => (allowedRoots.includes(root) ? root : canonicalPath(root));
}

export class ExchangedPlaceError extends Error {
  override readonly name = 'ExchangedPlaceError';

  constructor(path: string, options?: ErrorOptions) {
    super(`${path} leads elsewhere than when it was allowed. Ask again`, options);
  }
}

/** The folders from the one that may be written to a closed one, which comes last. */
export function wayToClosedPlace(path: string, writableRoots: readonly string[]): string[] {
  const root = writableRoots.find((candidate) => isNativePathInside(candidate, path));
  if (root === undefined) return [];
  const names = relative(root, path).split(sep).filter(Boolean);
  return names.map((_, index) => join(root, ...names.slice(0, index + 1)));
}

export class ReplaceableLinkError extends Error {
  override readonly name = 'ReplaceableLinkError';

  constructor(link: string) {
    super(`${link} is a link, which a command could replace. Make it a folder to run commands here`);
  }
}
