/*
 * Runs commands with the Node.js or Python of the application through the sandbox service, each
 * inside a task with a temporary folder. A caller opens the task, may execute several commands in
 * its callback, and must take out what it wants to keep before the callback ends, since the folder
 * is then deleted. Each command gets the task folder, the additional certificates and a base
 * environment on top of what the caller asks for. The outcome comes back as the printed text, or
 * as an error that ends with the last of that text.
 */
import { mkdirSync, mkdtempSync, realpathSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { delimiter, join, resolve } from 'node:path';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import { additionalCertificates } from '../../infrastructure/process/additional-certificates.js';
import {
  type BundledSkillRuntimes,
  skillNodeBundleId,
  skillPythonBundleId,
} from '../../infrastructure/process/bundled-skill-runtimes.js';
import { preflightRuntimeBundles } from '../../infrastructure/process/runtime-bundle-manifest.js';
import type { SandboxCommandRequest } from '../../infrastructure/process/sandbox-runner.js';
import type {
  SandboxedCommandExecutionService,
  SandboxedCommandOutcome,
} from '../../infrastructure/process/sandboxed-command-execution-service.js';
import { DomainError } from '../../kernel/domain-error.js';
import { ordinaryFolder } from './ordinary-path.js';
import type { SkillLanguage } from './skill-script.js';

export interface SkillSandboxDependencies {
  runtimes: BundledSkillRuntimes;
  /** Where each call gets a folder of its own for as long as it takes. */
  scratchRoot: string;
  commandExecution: Pick<SandboxedCommandExecutionService, 'run'>;
  platform?: string;
}

export interface SkillTask {
  folder: string;
  language: SkillLanguage;
}

/**
 * What a caller decides about a command. Bundles and output limits are set by the execute method
 * itself.
 */
type SkillCommand = Pick<
  SandboxCommandRequest,
  'executable' | 'arguments' | 'cwd' | 'network' | 'environment' | 'timeoutMs'
> &
  Partial<
    Pick<
      SandboxCommandRequest,
      'outlastsDownloads' | 'readRoots' | 'writeRoots' | 'allowedRoots' | 'closedRoots' | 'signal' | 'onOutput'
    >
  >;

/** The model reads no more of a command either. */
const maxOutputBytes = 40 * 1024;

/** Runs the Node.js and Python of the application for skills, shut off from the rest of the machine. */
export class SkillSandbox {
  readonly platform: string;
  readonly runtimes: BundledSkillRuntimes;
  readonly #commandExecution: SkillSandboxDependencies['commandExecution'];
  readonly #tasks: string;

  constructor({ runtimes, scratchRoot, commandExecution, platform = process.platform }: SkillSandboxDependencies) {
    this.platform = platform;
    this.runtimes = runtimes;
    this.#commandExecution = commandExecution;
    mkdirSync(scratchRoot, { recursive: true });
    // The scratch root is created first, because the check accepts only a folder that exists. Its
    // real path is kept for all tasks.
    this.#tasks = ordinaryFolder(resolve(scratchRoot), 'Structured Skill scratch root');
  }

  runtimeOf(language: SkillLanguage) {
    return language === 'python' ? this.runtimes.python : this.runtimes.node;
  }

  async inTask<T>(
    { invocationId, language }: { invocationId: string; language: SkillLanguage },
    work: (task: SkillTask) => Promise<T>,
  ): Promise<T> {
    // The hash turns an id of any length or characters into 16 that suit a folder name.
    // `mkdtempSync` adds random ones, so two tasks with the same id do not share a folder.
    const prefix = join(this.#tasks, `skill-${sha256Hex(invocationId).slice(0, 16)}-`);
    const folder = realpathSync.native(mkdtempSync(prefix));
    try {
      // The `await` is needed: without it the folder would be deleted while the work is still
      // going on.
      return await work({ folder, language });
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  }

  /** Gives what the program has said. Fails unless it succeeds. */
  async execute(
    { folder, language }: SkillTask,
    label: string,
    { readRoots = [], writeRoots = [], environment, ...command }: SkillCommand,
  ): Promise<string> {
    const bundleId = language === 'python' ? skillPythonBundleId : skillNodeBundleId;
    const manifests = this.runtimes.bundles.filter(({ id }) => id === bundleId);
    // The order of the spreads matters. What follows the command takes precedence over it, while
    // the environment of the caller takes precedence over the base environment.
    const outcome = await this.#commandExecution.run({
      ...command,
      readRoots: [folder, ...additionalCertificates().readRoots, ...readRoots],
      writeRoots: [folder, ...writeRoots],
      automationBundleIds: [],
      runtimeBundles: preflightRuntimeBundles({ manifests, platform: this.platform }),
      environment: { ...this.#baseEnvironment(folder, language), ...environment },
      maxOutputBytes,
      // Stopped because it prints much, a script would leave half of its work.
      keepsEndOfOutput: true,
    });
    const failure = failureOf(outcome, label);
    if (failure) {
      // A cancelled command gets a code of its own, so that callers can tell it from one that
      // failed.
      const code = outcome.terminationReason === 'cancelled' ? 'operation_aborted' : 'command_failed';
      throw new DomainError(code, failure, undefined, { cause: outcome.spawnError });
    }
    // Shortened output opens with a notice, so that its reader does not take the end for the
    // whole.
    return outcome.isOutputShortened ? `${onlyEnd}\n${outcome.output}` : outcome.output;
  }

  #baseEnvironment(folder: string, language: SkillLanguage): Record<string, string> {
    const [home, temporary] = [join(folder, 'home'), join(folder, 'tmp')];
    // Runs for each command; `recursive` lets a second command of the same task find the folders
    // already there.
    for (const path of [home, temporary]) mkdirSync(path, { recursive: true });
    const { binRoot } = this.runtimeOf(language);
    const isWindows = this.platform === 'win32';
    // On Windows the path holds the runtime's own folder and nothing else.
    const systemPrograms = isWindows ? [] : ['/usr/bin', '/bin', '/usr/sbin', '/sbin'];
    return {
      HOME: home,
      TMPDIR: temporary,
      PATH: [binRoot, ...systemPrograms].join(delimiter),
      LANG: 'en_US.UTF-8',
      LC_ALL: 'en_US.UTF-8',
      ...additionalCertificates().environment,
      ...(isWindows && { USERPROFILE: home, TEMP: temporary, TMP: temporary, NO_PROXY: '*', no_proxy: '*' }),
    };
  }
}

/**
 * The size in this text repeats the limit set above, so the two have to change together.
 */
const onlyEnd =
  '[Ambrel] Output exceeded 40 KiB; only its end was kept. Have the script write long results into a file.';

/** Node.js would look for real paths through folders that the sandbox does not show. */
export const nodeOptions: readonly string[] = ['--preserve-symlinks', '--preserve-symlinks-main'];

function failureOf(
  { spawnError, terminationReason, exitCode, output }: SandboxedCommandOutcome,
  label: string,
): string | undefined {
  if (spawnError) return `${label} could not start`;
  // An exit code of 0 is not enough: a command that was stopped counts as failed even then.
  if (exitCode === 0 && !terminationReason) return undefined;
  const ends = {
    cancelled: `${label} was cancelled`,
    timed_out: `${label} timed out`,
    output_limit: `${label} output is too large`,
  };
  const end = terminationReason ? ends[terminationReason] : `${label} failed with exit code ${exitCode}`;
  // Keeps the end, where programs tend to print what went wrong: of 10,000 characters, the last
  // 4,000.
  const detail = output.trim().slice(-4_000);
  return detail ? `${end}: ${detail}` : end;
}
