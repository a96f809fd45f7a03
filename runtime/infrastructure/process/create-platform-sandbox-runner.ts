/*
 * Chooses the runner that confines a command on this platform and builds the one service that
 * commands go through. The service gets the choice as a function, so a missing sandbox throws when
 * a runner is asked for, not when the service is built. The runners for macOS and Linux that come
 * out of one service share its `HeldFolders`.
 */
import { BrowserNetworkProxy } from '../network/browser-network-proxy.js';
import { BubblewrapRunner } from './bubblewrap-runner.js';
import { HeldFolders } from './held-folders.js';
import { type HostDetectionOptions, resolveBubblewrapExecutable } from './host-runtimes.js';
import { MacSeatbeltRunner } from './mac-seatbelt-runner.js';
import { OwnProgramRunner } from './own-program-runner.js';
import type { SandboxCommandRequest, SandboxRunner } from './sandbox-runner.js';
import { SandboxedCommandExecutionService } from './sandboxed-command-execution-service.js';
import { WindowsAppContainerRunner } from './windows-app-container-runner.js';
import { resolveWindowsSandboxHelperPath } from './windows-sandbox-helper.js';

const explanationsForCommands = {
  refused:
    'Ambrel: only the public internet can be reached from here. For this computer or a private network use shell_exec with localNetwork.',
  unreachable: 'Ambrel: this address could not be reached.',
};

/** Fails where nothing can confine a command. */
export function createPlatformSandboxRunner(
  options: HostDetectionOptions = {},
  heldFolders = new HeldFolders(),
  { isOwnProgram }: Pick<SandboxCommandRequest, 'isOwnProgram'> = {},
): SandboxRunner {
  const { platform = process.platform, exists } = options;
  switch (platform) {
    case 'darwin':
      return new MacSeatbeltRunner(heldFolders);
    case 'win32': {
      const helperExecutable = options.windowsSandboxHelperPath ?? resolveWindowsSandboxHelperPath(options);
      if (helperExecutable) return new WindowsAppContainerRunner({ helperExecutable });
      // Comes after the helper, so the application's own programs take the sandbox, too, where
      // there is one.
      if (isOwnProgram) return new OwnProgramRunner();
      throw new Error('Windows Agent Sandbox has not been built or installed');
    }
    case 'linux': {
      const bubblewrap = resolveBubblewrapExecutable(exists);
      if (bubblewrap) return new BubblewrapRunner(bubblewrap, heldFolders);
    }
  }
  // Linux without bubblewrap ends up here as well: its case is the last and finishes without a
  // return.
  throw new Error(`The current platform has no trusted Sandbox Runner: ${platform}`);
}

/**
 * The runtime has one, which serves every caller. Without a sandbox it refuses each command with the reason, until the user
 * has installed one.
 */
export function createPlatformCommandExecution({
  heldFoldersNote,
  ...options
}: HostDetectionOptions & { heldFoldersNote?: string } = {}): SandboxedCommandExecutionService {
  // With one for each runner, a second would find the folder that the first had made and not count
  // itself, and the first would remove it too early.
  const heldFolders = new HeldFolders(heldFoldersNote);
  return new SandboxedCommandExecutionService({
    runner: (request) => createPlatformSandboxRunner(options, heldFolders, request),
    // `proxy` is spread first, so nothing in it can replace the settings that follow.
    createPublicNetworkProxy: (proxy) =>
      new BrowserNetworkProxy({ ...proxy, discoverUpstreamProxy: true, explanations: explanationsForCommands }),
  });
}
