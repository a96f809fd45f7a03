import { join } from 'node:path';
import { createPlatformCommandExecution } from '../infrastructure/process/create-platform-sandbox-runner.js';
import { detectHostRuntimes, type HostRuntimes } from '../infrastructure/process/host-runtimes.js';
import type { SandboxedCommandExecutionService } from '../infrastructure/process/sandboxed-command-execution-service.js';
import { localAccountKey } from '../project-folder/storage-identities.js';
import { ProjectShellService } from '../project-tools/project-shell.js';
import type { StoreServices } from '../store/store-services.js';
import type { RuntimeLaunchArguments } from './runtime-launch-arguments.js';

export interface CommandParts {
  hostRuntimes: HostRuntimes;
  /** Serves whoever starts a program for the agent. */
  commandExecution: SandboxedCommandExecutionService;
  projectShell: ProjectShellService;
}

/** All that runs commands on this machine. Without a sandbox it is there, too, and refuses them with the reason. */
export function composeProjectShell(
  { repoRoot, scratchRoot }: Pick<RuntimeLaunchArguments, 'repoRoot' | 'scratchRoot'>,
  services: StoreServices,
): CommandParts {
  const hostRuntimes = detectHostRuntimes({ repoRoot });
  const commandExecution = createPlatformCommandExecution({ repoRoot });
  const workspaceRoot = join(scratchRoot, 'accounts', localAccountKey);
  const projectShell = new ProjectShellService({ services, workspaceRoot, hostRuntimes, commandExecution });
  return { hostRuntimes, commandExecution, projectShell };
}
