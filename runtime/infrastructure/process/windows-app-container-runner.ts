import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, toNamespacedPath } from 'node:path';
import { captureSandboxProcess } from './sandbox-process-capture.js';
import type { SandboxCommandResult, SandboxRunner, SandboxRunnerRequest } from './sandbox-runner.js';
import { windowsSandboxHelperRequest } from './windows-sandbox-request.js';

/** Runs commands through a program of our own, which puts each into an AppContainer and ends it with all its children. */
export class WindowsAppContainerRunner implements SandboxRunner {
  readonly backend = 'windows-restricted-runner';
  readonly #helperExecutable: string;
  readonly #spawnProcess: typeof spawn;

  constructor({
    helperExecutable,
    spawnProcess = spawn,
  }: {
    helperExecutable: string;
    spawnProcess?: typeof spawn;
  }) {
    this.#helperExecutable = helperExecutable;
    this.#spawnProcess = spawnProcess;
  }

  async run(request: SandboxRunnerRequest): Promise<SandboxCommandResult> {
    if (request.automationBundleIds.length > 0) {
      throw new Error('Windows Sandbox does not support macOS Automation capabilities');
    }
    if (request.networkProxyPort !== undefined) {
      throw new Error('Windows AppContainer does not accept macOS loopback proxy configuration');
    }
    // The helper knows folders that open, none that close.
    if (request.closedRoots?.length) throw new Error('Windows AppContainer cannot close folders inside a writable one');
    const helperRequest = windowsSandboxHelperRequest(request, process.env);
    const folder = mkdtempSync(join(tmpdir(), 'ambrel-sandbox-request-'));
    try {
      const file = join(folder, 'request.json');
      writeFileSync(file, JSON.stringify(helperRequest), { mode: 0o600 });
      return await captureSandboxProcess({
        ...request,
        start: () =>
          this.#spawnProcess(this.#helperExecutable, ['--request', file], {
            cwd: toNamespacedPath(request.cwd),
            // The helper needs the services of the signed-in user. The command gets what the file says.
            env: process.env,
            windowsHide: true,
            stdio: ['ignore', 'pipe', 'pipe'],
          }),
        end: (helper) => helper.kill(),
      });
    } finally {
      rmSync(folder, { recursive: true, force: true });
    }
  }
}
