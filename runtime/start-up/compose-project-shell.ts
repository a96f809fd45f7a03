/*
 * Finds out which runtimes this machine has and builds the services that start programs on it. The
 * execution service is made once and shared by the project shell and the runner of Node.js
 * components, so both start programs under the same confinement.
 */
import { join } from 'node:path';
import {
  type BundledNodeComponentRunner,
  createBundledNodeComponentRunner,
} from '../infrastructure/process/bundled-node-component-runner.js';
import { createPlatformCommandExecution } from '../infrastructure/process/create-platform-sandbox-runner.js';
import { detectHostRuntimes, type HostRuntimes } from '../infrastructure/process/host-runtimes.js';
import type { SandboxedCommandExecutionService } from '../infrastructure/process/sandboxed-command-execution-service.js';
import { localAccountKey } from '../project-folder/storage-identities.js';
import { ProjectShellService } from '../project-tools/project-shell.js';
import type { StoreServices } from '../store/store-services.js';
import type { BundledPrograms } from './find-bundled-programs.js';
import type { RuntimeLaunchArguments } from './runtime-launch-arguments.js';

/** All that runs programs on this machine. */
export interface CommandParts extends Pick<BundledPrograms, 'skillRuntimes'> {
  hostRuntimes: HostRuntimes;
  /** Serves whoever starts a program for the agent. Without a sandbox it refuses, with the reason. */
  commandExecution: SandboxedCommandExecutionService;
  projectShell: ProjectShellService;
  /** Absent together with `skillRuntimes`. */
  nodeComponents?: BundledNodeComponentRunner;
}

export function composeProjectShell(
  { repoRoot, artifactRoot, scratchRoot }: Pick<RuntimeLaunchArguments, 'repoRoot' | 'artifactRoot' | 'scratchRoot'>,
  services: StoreServices,
  { mediaBundles = [], skillRuntimes, windowsSandboxHelperPath }: BundledPrograms = {},
): CommandParts {
  // Detection and execution get the same description of the platform, so what is detected fits
  // what later runs.
  const platform = { repoRoot, ...(windowsSandboxHelperPath && { windowsSandboxHelperPath }) };
  const hostRuntimes = detectHostRuntimes(platform);
  const heldFoldersNote = join(scratchRoot, 'held-folders.json');
  const commandExecution = createPlatformCommandExecution({ ...platform, heldFoldersNote });
  // Bundles for media come before those for skills. With none of either the list is empty, and the
  // shell has only what `hostRuntimes` found.
  const projectShell = new ProjectShellService({
    services,
    workspaceRoot: join(scratchRoot, 'accounts', localAccountKey),
    applicationFolders: { artifactRoot, scratchRoot },
    hostRuntimes,
    commandExecution,
    runtimeBundles: [...mediaBundles, ...(skillRuntimes?.bundles ?? [])],
  });
  const parts = { hostRuntimes, commandExecution, projectShell };
  // Without bundled runtimes both optional keys stay out of the result, and later parts take their
  // absence as the sign that there is no Node.js to use.
  if (!skillRuntimes) return parts;
  const nodeComponents = createBundledNodeComponentRunner({
    runtimes: skillRuntimes,
    scratchRoot: join(scratchRoot, 'component-processes'),
    commandExecution,
  });
  // Returned together, which keeps the rule that neither exists without the other.
  return { ...parts, skillRuntimes, nodeComponents };
}
