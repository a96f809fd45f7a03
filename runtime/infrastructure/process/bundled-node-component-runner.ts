/*
 * Runs a script with the bundled Node.js inside the sandbox and hands back its output and exit
 * code. Creating the runner finds and checks the Node bundle and fixes the real path of the
 * scratch folder, once for all runs. Each run then makes a task folder there, builds the
 * environment inside it, passes the request to the command execution service and removes the
 * folder again. A start that failed or an early stop becomes an error in both methods, while a
 * nonzero exit code is an ordinary answer of run and an error only in runRequired.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { additionalCertificates } from './additional-certificates.js';
import { type BundledSkillRuntimes, skillNodeBundleId } from './bundled-skill-runtimes.js';
import { preflightRuntimeBundles } from './runtime-bundle-manifest.js';
import type { SandboxCommandRequest, SandboxCommandResult } from './sandbox-runner.js';
import type { SandboxedCommandExecutionService } from './sandboxed-command-execution-service.js';

export interface BundledNodeComponentRequest
  extends Pick<
    SandboxCommandRequest,
    | 'arguments'
    | 'readRoots'
    | 'writeRoots'
    | 'network'
    | 'admittedOrigins'
    | 'timeoutMs'
    | 'outlastsDownloads'
    | 'signal'
  > {
  /** The absolute path of the script. */
  entry: string;
  /** A folder of its own unless given. */
  cwd?: string;
}

/** Runs scripts of the application itself, confined like those of anybody else. */
export interface BundledNodeComponentRunner {
  /**
   * Resolves for a nonzero exit code too, so the caller has to look at it. Rejects when the
   * process did not start or was stopped early.
   */
  run(request: BundledNodeComponentRequest): Promise<{ stdout: string; exitCode: number | null }>;
  /** Runs a script and answers its output. Fails unless the script succeeds. */
  runRequired(request: BundledNodeComponentRequest): Promise<string>;
}

const maxOutputBytes = 1024 * 1024;

export function createBundledNodeComponentRunner({
  runtimes,
  scratchRoot,
  commandExecution,
  platform = process.platform,
}: {
  runtimes: BundledSkillRuntimes;
  scratchRoot: string;
  commandExecution: Pick<SandboxedCommandExecutionService, 'run'>;
  platform?: string;
}): BundledNodeComponentRunner {
  const bundle = runtimes.bundles.find(({ id }) => id === skillNodeBundleId);
  if (!bundle) throw new Error('Runtime component execution requires a bundled Node runtime');
  const runtimeBundles = preflightRuntimeBundles({ manifests: [bundle], platform });
  mkdirSync(scratchRoot, { recursive: true });
  // The folder has to exist by now, as looking up the real path of a missing one throws.
  const tasks = realpathSync.native(scratchRoot);

  const run: BundledNodeComponentRunner['run'] = async ({ entry, cwd, ...request }) => {
    const task = realpathSync.native(mkdtempSync(join(tasks, 'node-')));
    try {
      const workingFolder = cwd === undefined ? task : realpathSync.native(cwd);
      // The request is spread first, so that the fields below win over it. A given cwd becomes
      // readable here, but writable only if the request also names it, or a folder around it, in
      // writeRoots.
      const result = await commandExecution.run({
        ...request,
        executable: runtimes.node.executable,
        // Node.js would look for real paths through folders that the sandbox does not show.
        arguments: ['--preserve-symlinks', '--preserve-symlinks-main', entry, ...request.arguments],
        cwd: workingFolder,
        readRoots: [task, workingFolder, dirname(entry), ...additionalCertificates().readRoots, ...request.readRoots],
        writeRoots: [task, ...request.writeRoots],
        automationBundleIds: [],
        runtimeBundles,
        environment: componentEnvironment(task, runtimes.node.binRoot, platform),
        maxOutputBytes,
      });
      const failure = failureOf(result);
      if (failure) throw new Error(`Bundled Node component process ${failure}`, { cause: result.spawnError });
      return { stdout: result.output, exitCode: result.exitCode };
    } finally {
      // Runs after errors as well. Whatever the script should leave behind must therefore go to
      // one of the requested writeRoots.
      rmSync(task, { recursive: true, force: true });
    }
  };
  return {
    run,
    async runRequired(request) {
      const { stdout, exitCode } = await run(request);
      // A null exit code fails like any other than 0. The script's own words become the message,
      // without the space around them.
      if (exitCode !== 0) throw new Error(stdout.trim() || 'Bundled Node component process failed');
      return stdout;
    },
  };
}

/**
 * Call it once for each task: it makes the two folders without the recursive option, which throws
 * if they exist.
 */
function componentEnvironment(task: string, binRoot: string, platform: string): Record<string, string> {
  const [home, temporary] = [join(task, 'home'), join(task, 'tmp')];
  for (const folder of [home, temporary]) mkdirSync(folder);
  const { npm_config_registry } = process.env;
  return {
    HOME: home,
    TMPDIR: temporary,
    PATH: binRoot,
    LANG: 'en_US.UTF-8',
    LC_ALL: 'en_US.UTF-8',
    npm_config_cache: join(task, 'npm-cache'),
    // There is no such file, so that npm follows no settings of the user.
    npm_config_userconfig: join(task, 'empty-npmrc'),
    // Without it npm asks the public registry.
    ...(npm_config_registry && { npm_config_registry }),
    ...additionalCertificates().environment,
    ...(platform === 'win32' && { USERPROFILE: home, TEMP: temporary, TMP: temporary }),
  };
}

/**
 * Answers undefined when the process ended by itself, whatever its exit code.
 */
function failureOf({ spawnError, terminationReason }: SandboxCommandResult): string | undefined {
  if (spawnError) return 'could not start';
  switch (terminationReason) {
    case 'timed_out':
      return 'timed out';
    case 'output_limit':
      return 'output exceeded the limit';
    case 'cancelled':
      return 'was cancelled';
  }
}
