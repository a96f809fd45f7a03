import { spawn } from 'node:child_process';
import { captureSandboxProcess } from './sandbox-process-capture.js';
import type { SandboxCommandResult, SandboxRunner, SandboxRunnerRequest } from './sandbox-runner.js';

/**
 * Runs a program for Node.js that the application itself brings, where nothing can confine a command. Node.js then keeps it to
 * the files of the request, and lets it start nothing else. That holds a program to its task, and no attacker: nothing that an
 * agent has written may get here.
 */
export class OwnProgramRunner implements SandboxRunner {
  readonly backend = 'node-permissions';

  run(request: SandboxRunnerRequest): Promise<SandboxCommandResult> {
    return captureSandboxProcess({
      ...request,
      start: () =>
        spawn(request.executable, [...permissions(request), ...request.arguments], {
          cwd: request.cwd,
          env: request.environment,
          windowsHide: true,
          stdio: ['ignore', 'pipe', 'pipe'],
        }),
      end: (program, signal) => program.kill(signal),
    });
  }
}

function permissions({ readRoots, writeRoots, runtimeBundles, networkAccess }: SandboxRunnerRequest): string[] {
  const readable = [...readRoots, ...runtimeBundles.flatMap(({ readOnlyRoots }) => readOnlyRoots)];
  // Earlier ones know no such switch, and refuse no network.
  const knowsNetwork = process.allowedNodeEnvironmentFlags.has('--allow-net');
  return [
    '--permission',
    '--no-warnings', // the network is "experimental", and the output is read
    // To find out where links lead it would have to read the folders around the program.
    ...['--preserve-symlinks', '--preserve-symlinks-main'],
    ...readable.map((path) => `--allow-fs-read=${path}`),
    ...writeRoots.map((path) => `--allow-fs-write=${path}`),
    ...(networkAccess && knowsNetwork ? ['--allow-net'] : []),
  ];
}
