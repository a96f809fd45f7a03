import { spawn } from 'node:child_process';
import { canonicalPath } from '../../../platform/canonical-path.js';
import { compileMacSeatbeltProfile, macSeatbeltSystemReadRoots } from './mac-seatbelt-profile.js';
import { runtimeBundleEnvironment } from './runtime-bundle-environment.js';
import { captureSandboxProcess, killProcessGroup } from './sandbox-process-capture.js';
import type { SandboxCommandResult, SandboxRunner, SandboxRunnerRequest } from './sandbox-runner.js';

/** Runs commands under the sandbox of macOS, each with a profile of its own. */
export class MacSeatbeltRunner implements SandboxRunner {
  readonly backend = 'seatbelt';
  readonly #sandboxExecutable: string;

  constructor(sandboxExecutable = '/usr/bin/sandbox-exec') {
    this.#sandboxExecutable = sandboxExecutable;
  }

  async run(request: SandboxRunnerRequest): Promise<SandboxCommandResult> {
    const { readRoots, writeRoots, closedRoots = [], runtimeBundles, executable, cwd } = request;
    const env = { ...runtimeBundleEnvironment(request), ...request.environment };
    const bundleRoots = runtimeBundles.flatMap(({ readOnlyRoots }) => readOnlyRoots);
    const profile = compileMacSeatbeltProfile({
      readRoots: [...readRoots, ...bundleRoots].map(canonicalPath),
      writeRoots: writeRoots.map(canonicalPath),
      closedRoots: closedRoots.map(canonicalPath),
      systemReadRoots: macSeatbeltSystemReadRoots(env.PATH).map(canonicalPath),
      networkAccess: request.networkAccess,
      networkProxyPort: request.networkProxyPort,
      automationBundleIds: request.automationBundleIds,
    });
    return captureSandboxProcess({
      ...request,
      start: () =>
        spawn(this.#sandboxExecutable, ['-p', profile, executable, ...request.arguments], {
          cwd,
          env,
          stdio: ['ignore', 'pipe', 'pipe'],
          detached: true,
        }),
      end: killProcessGroup,
    });
  }
}
