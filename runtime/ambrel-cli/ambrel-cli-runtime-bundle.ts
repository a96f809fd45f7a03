import { existsSync, realpathSync } from 'node:fs';
import { basename, dirname, sep } from 'node:path';
import {
  defineRuntimeBundleManifest,
  type RuntimeBundleManifest,
} from '../infrastructure/process/runtime-bundle-manifest.js';

/** What the sandbox must show of this machine for the CLI to start: its program, and the Node.js that runs it. */
export function ambrelCliRuntimeBundleManifest(
  runtimeExecutable: string,
  cliPath: string,
  platform: NodeJS.Platform = process.platform,
): RuntimeBundleManifest {
  // Elsewhere the executable needs what lies beside it; on macOS, all of its application.
  const [application] = /^.*?\.app/i.exec(runtimeExecutable) ?? [];
  const isAlone = platform === 'win32' && application === undefined;
  return defineRuntimeBundleManifest({
    id: 'builtin.ambrel-cli',
    supportedPlatforms: [platform],
    executable: runtimeExecutable,
    readOnlyRoots: [
      nearestNodeModulesRoot(cliPath),
      dirname(cliPath),
      isAlone ? runtimeExecutable : dirname(runtimeExecutable),
      ...(application === undefined ? [] : [application]),
    ],
    requiredPaths: [runtimeExecutable, cliPath],
    environment: {},
  });
}

/** The first Node.js of those that the environment names, then that of this process. */
export function resolveNodeRuntime(): string {
  const { AMBREL_CLI_NODE_PATH, npm_node_execpath } = process.env;
  const isNodeRuntime = (path?: string) => !!path && existsSync(path) && isNodeRuntimePath(realpathSync(path));
  return [AMBREL_CLI_NODE_PATH, npm_node_execpath].find(isNodeRuntime) ?? process.execPath;
}

export const isNodeRuntimePath = (path: string): boolean => ['node', 'node.exe'].includes(basename(path).toLowerCase());

/** The folder in which a program finds the packages that it needs; its own when it needs none. */
export function nearestNodeModulesRoot(path: string): string {
  const segments = path.split(sep);
  const last = (isRoot: (index: number) => boolean) => segments.findLastIndex((_, index) => isRoot(index));
  const store = last((index) => segments[index] === '.pnpm' && segments[index - 1] === 'node_modules');
  const root = store >= 0 ? store : last((index) => segments[index] === 'node_modules');
  return root >= 0 ? segments.slice(0, root + 1).join(sep) : dirname(path);
}
