import { join, relative, resolve } from 'node:path';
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
