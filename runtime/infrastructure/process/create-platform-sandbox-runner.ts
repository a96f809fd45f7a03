import { BrowserNetworkProxy } from '../network/browser-network-proxy.js';
import { BubblewrapRunner } from './bubblewrap-runner.js';
import { type HostDetectionOptions, resolveBubblewrapExecutable } from './host-runtimes.js';
import { MacSeatbeltRunner } from './mac-seatbelt-runner.js';
import type { SandboxRunner } from './sandbox-runner.js';
import { SandboxedCommandExecutionService } from './sandboxed-command-execution-service.js';
import { WindowsAppContainerRunner } from './windows-app-container-runner.js';
import { resolveWindowsSandboxHelperPath } from './windows-sandbox-helper.js';

/** Fails where nothing can confine a command. */
export function createPlatformSandboxRunner(options: HostDetectionOptions = {}): SandboxRunner {
  const { platform = process.platform, exists } = options;
  switch (platform) {
    case 'darwin':
      return new MacSeatbeltRunner();
    case 'win32': {
      const helperExecutable = options.windowsSandboxHelperPath ?? resolveWindowsSandboxHelperPath(options);
      if (!helperExecutable) throw new Error('Windows Agent Sandbox has not been built or installed');
      return new WindowsAppContainerRunner({ helperExecutable });
    }
    case 'linux': {
      const bubblewrap = resolveBubblewrapExecutable(exists);
      if (bubblewrap) return new BubblewrapRunner(bubblewrap);
    }
  }
  throw new Error(`The current platform has no trusted Sandbox Runner: ${platform}`);
}

/**
 * The runtime has one, which serves every caller. Without a sandbox it refuses each command with the reason, until the user
 * has installed one.
 */
export function createPlatformCommandExecution(options?: HostDetectionOptions): SandboxedCommandExecutionService {
  return new SandboxedCommandExecutionService({
    runner: () => createPlatformSandboxRunner(options),
    createPublicNetworkProxy: (proxy) => new BrowserNetworkProxy({ ...proxy, discoverUpstreamProxy: true }),
  });
}
