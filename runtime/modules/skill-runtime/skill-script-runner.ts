/*
 * Runs the scripts of a skill and installs the packages it pins, as sandboxed commands of the
 * application's Node.js or Python. Installing goes ahead only for the hash that the user agreed
 * to, builds in a task folder and hands the result over to the skill. Running works out access,
 * entry file and environment in that order, and starts the script last. Both go through the same
 * pair of private methods: one gives a task its folder and deletes it afterwards, the other runs a
 * command and throws unless it succeeds.
 */
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { delimiter, join, resolve } from 'node:path';
import { isNativePathInside } from '../../../platform/native-path.js';
import { sha256Hex } from '../../../platform/sha256-hex.js';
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
import { ordinaryFile, ordinaryFolder } from './ordinary-path.js';
import { checkNodeLock, checkPythonRequirements } from './skill-dependency-lock.js';
import {
  type EnvironmentPurpose,
  environmentOf,
  installEnvironment,
  requireEnvironment,
  venvInterpreter,
} from './skill-environment.js';
import { additionalAccess } from './skill-run-access.js';
import type {
  SkillDependencies,
  SkillLanguage,
  SkillOfScripts,
  SkillRunPermissions,
  SkillScriptResult,
  SkillWorkspace,
} from './skill-script.js';

export interface SkillScriptRunnerDependencies {
  runtimes: BundledSkillRuntimes;
  /** Where each call gets a folder of its own for as long as it takes. */
  scratchRoot: string;
  commandExecution: Pick<SandboxedCommandExecutionService, 'run'>;
  /**
   * When left out, the platform of this process. It decides where the interpreter of an
   * environment lies and which variables a command gets.
   */
  platform?: string;
}

export interface SkillPreparation {
  /**
   * Goes into the name of the task folder, as a hash, and has no other use here.
   */
  invocationId: string;
  skill: SkillOfScripts;
  language: SkillLanguage;
  /** What the user has agreed to. */
  dependencyHash: string;
  signal: AbortSignal;
}

export interface SkillScriptRun {
  invocationId: string;
  skill: SkillOfScripts;
  language: SkillLanguage;
  /** Below the folder of the skill. */
  entry: string;
  /**
   * Follow the entry file on the command line, in the order given.
   */
  arguments: readonly string[];
  workspace: SkillWorkspace;
  /**
   * In milliseconds. Values outside 1,000 to 120,000 are moved to the nearer end and not refused.
   */
  timeoutMs: number;
  permissions?: SkillRunPermissions;
  signal: AbortSignal;
}

/**
 * What a caller decides about a command; the execute method adds the bundles, the output limit and
 * the base environment.
 */
type SkillCommand = Pick<
  SandboxCommandRequest,
  'executable' | 'arguments' | 'cwd' | 'network' | 'environment' | 'timeoutMs'
> &
  Partial<Pick<SandboxCommandRequest, 'readRoots' | 'writeRoots' | 'closedRoots' | 'signal'>>;

/**
 * Valid only while the callback that receives it is running, since the folder is deleted after
 * that.
 */
interface Task {
  folder: string;
  language: SkillLanguage;
}

/**
 * 262,144 bytes. The message for too much output names this size in words, so both have to change
 * together.
 */
const maxOutputBytes = 256 * 1024;
/**
 * Applies to the npm or pip command by itself, not to the whole installation.
 */
const installationLimitMs = 180_000;
const names = { javascript: 'JavaScript', python: 'Python' };
/**
 * Tested against the real path of the entry. For JavaScript `.js`, `.cjs` and `.mjs` pass; `.jsx`
 * and an upper-case `.JS` do not.
 */
const fileNames = { javascript: /\.[cm]?js$/, python: /\.py$/ };

/** Runs the scripts of skills, and installs what they need, with the Node.js and Python of the application. */
export class SkillScriptRunner {
  readonly #deps: SkillScriptRunnerDependencies;
  readonly #platform: string;
  readonly #tasks: string;
  /**
   * A promise, so that calls made while npm is still answering share its answer.
   */
  #registry?: Promise<string>;

  constructor(deps: SkillScriptRunnerDependencies) {
    this.#deps = deps;
    this.#platform = deps.platform ?? process.platform;
    mkdirSync(deps.scratchRoot, { recursive: true });
    this.#tasks = ordinaryFolder(resolve(deps.scratchRoot), 'Structured Skill scratch root');
  }

  /**
   * Gives the hash that an installation has to be called with later. For JavaScript this can start
   * an npm process, as the check needs the registry.
   */
  async inspectDependencies({ root }: SkillOfScripts, language: SkillLanguage): Promise<SkillDependencies> {
    const skillRoot = ordinaryFolder(root, 'Skill root');
    return { dependencyHash: await this.#hashOf(skillRoot, language), environment: environmentOf(language) };
  }

  /** Nothing when the script may reach all of it anyway. */
  inspectRunAccess(
    skill: SkillOfScripts,
    workspace: SkillWorkspace,
    permissions: SkillRunPermissions,
  ): SkillRunPermissions | undefined {
    // Both roots are made real first, because the granted folders are compared with them by real
    // path.
    const skillRoot = ordinaryFolder(skill.root, 'Skill root');
    const workspaceRoot = ordinaryFolder(workspace.root, 'Skill workspace root');
    return additionalAccess(permissions, { skillRoot, workspaceRoot, platform: this.#platform });
  }

  async installDependencies(preparation: SkillPreparation): Promise<SkillScriptResult> {
    const { skill, language, dependencyHash, signal } = preparation;
    // An invocation already cancelled stops before it touches the file system.
    signal.throwIfAborted();
    const skillRoot = ordinaryFolder(skill.root, 'Skill root');
    // Time has passed since the user agreed, so the hash is taken from the files as they are now.
    if ((await this.#hashOf(skillRoot, language)) !== dependencyHash) {
      throw new Error('Skill dependency lock changed after user approval; installation was rejected');
    }
    // The result has to be handed over within this callback, as the prepared packages lie in the
    // folder that goes away with the task.
    await this.#inTask(preparation, async (task) => {
      const work = join(task.folder, 'work');
      mkdirSync(work);
      const prepared =
        language === 'javascript'
          ? await this.#installPackages(task, work, skillRoot, signal)
          : await this.#createVenv(task, work, skillRoot, signal);
      // Records the agreed hash, which at this point equals the one just computed.
      await installEnvironment(skillRoot, prepared, this.#purpose(language, dependencyHash));
    });
    const environment = environmentOf(language);
    return { ...resultOf(preparation), action: 'prepare', status: 'prepared', environment, dependencyHash };
  }

  async run(script: SkillScriptRun): Promise<SkillScriptResult> {
    const { skill, language, workspace, permissions = {}, signal } = script;
    signal.throwIfAborted();
    const skillRoot = ordinaryFolder(skill.root, 'Skill root');
    const workspaceRoot = ordinaryFolder(workspace.root, 'Skill workspace root');
    // The access is worked out again at the time of the run. Nothing beyond the two roots comes
    // back as undefined, which then reads as no local network and no further folders.
    const { localNetwork, filesystem = [] } = this.inspectRunAccess(skill, workspace, permissions) ?? {};
    // Comes before the environment, so that a wrong entry fails without any process being started.
    const entry = findEntry(skillRoot, script);
    // For JavaScript with packages this may open and close a task of its own to ask for the
    // registry, before the task of the script begins.
    const prepared = await this.#preparedFor(skillRoot, language);
    // The skill folder is listed for reading only, the workspace for both. A folder granted as
    // `read` joins the first list, one granted as `read_write` both lists. The network is `public`
    // unless local access was granted. A timeout of 500 becomes 1,000 and one of 300,000 becomes
    // 120,000.
    const output = await this.#inTask(script, (task) =>
      this.#execute(task, `${names[language]} Skill script`, {
        executable: prepared.interpreter ?? this.#runtimeOf(language).executable,
        arguments: [...nodeOptions(language), entry, ...script.arguments],
        cwd: workspaceRoot,
        readRoots: [skillRoot, workspaceRoot, ...filesystem.map(({ directory }) => directory)],
        writeRoots: [
          workspaceRoot,
          ...filesystem.flatMap(({ directory, access }) => (access === 'read_write' ? [directory] : [])),
        ],
        closedRoots: workspace.closedRoots,
        network: localNetwork ? 'all' : 'public',
        environment: prepared.environment,
        timeoutMs: Math.min(Math.max(script.timeoutMs, 1_000), 120_000),
        signal,
      }),
    );
    return { ...resultOf(script), action: 'run', status: 'completed', output };
  }

  async #installPackages(task: Task, work: string, skillRoot: string, signal: AbortSignal): Promise<string> {
    // The command gets no access to the skill folder, so npm needs its own copies of the two
    // files.
    for (const name of ['package.json', 'package-lock.json']) copyFileSync(join(skillRoot, name), join(work, name));
    const { npm_config_registry } = process.env;
    // With `ci`, npm keeps to the lock file and refuses one that does not match package.json.
    // `--ignore-scripts` keeps code of the packages from running during the installation.
    await this.#execute(task, 'JavaScript Skill dependency installation', {
      ...this.#npm(['ci', '--ignore-scripts', '--no-audit', '--no-fund']),
      cwd: work,
      network: 'public',
      // Whoever has a mirror of the registry gets the same packages from there.
      environment: { ...npmEnvironment(task), ...(npm_config_registry && { npm_config_registry }) },
      timeoutMs: installationLimitMs,
      signal,
    });
    return join(work, 'node_modules');
  }

  async #createVenv(task: Task, work: string, skillRoot: string, signal: AbortSignal): Promise<string> {
    const venv = join(work, '.venv');
    const requirements = join(work, 'requirements.txt');
    // The checked text is written out instead of copying the file. The flag makes the write fail
    // if the file is already there.
    writeFileSync(requirements, checkPythonRequirements(skillRoot).text, { flag: 'wx' });
    // The application's Python creates the environment offline; the network is opened only for the
    // pip command after it.
    await this.#execute(task, 'Python Skill .venv creation', {
      executable: this.#deps.runtimes.python.executable,
      arguments: ['-m', 'venv', venv],
      cwd: work,
      network: 'none',
      environment: {},
      timeoutMs: 60_000,
      signal,
    });
    const interpreter = join(venv, venvInterpreter(this.#platform));
    // Stops here with a clear message, as the next command would otherwise fail to start.
    if (!existsSync(interpreter)) throw new Error('Python Skill .venv is missing its interpreter');
    const quiet = ['--disable-pip-version-check', '--no-input'];
    const { PIP_INDEX_URL } = process.env;
    // The interpreter of the environment runs pip, so the packages land there. Hashes are demanded
    // for each package and source packages are refused. The cache lies in the task folder, and the
    // null device as configuration file keeps pip settings of the machine out.
    await this.#execute(task, 'Python Skill dependency installation', {
      executable: interpreter,
      arguments: ['-m', 'pip', 'install', '--require-hashes', '--only-binary=:all:', ...quiet, '-r', requirements],
      cwd: work,
      network: 'public',
      environment: {
        VIRTUAL_ENV: venv,
        PIP_CACHE_DIR: join(task.folder, 'pip-cache'),
        PIP_CONFIG_FILE: this.#platform === 'win32' ? 'NUL' : '/dev/null',
        ...(PIP_INDEX_URL && { PIP_INDEX_URL }),
      },
      timeoutMs: installationLimitMs,
      signal,
    });
    return venv;
  }

  /** What the script finds besides its own files. */
  async #preparedFor(
    skillRoot: string,
    language: SkillLanguage,
  ): Promise<{ interpreter?: string; environment: Record<string, string> }> {
    const lockNames = language === 'javascript' ? ['package.json', 'package-lock.json'] : ['requirements.txt'];
    // A single one of these files counts as a need for packages; a skill with none of them runs
    // without an environment.
    const needsPackages = lockNames.some((name) => existsSync(join(skillRoot, name)));
    // Computing the hash again ties the environment to the lock files as they are now: after a
    // change to them, the run fails until the packages are prepared again.
    const folder =
      needsPackages &&
      (await requireEnvironment(skillRoot, this.#purpose(language, await this.#hashOf(skillRoot, language))));
    // There is nothing to pass on for JavaScript, as Node.js looks for node_modules by itself. The
    // check above has still taken place.
    if (language === 'javascript') return { environment: {} };
    const environment = { PYTHONNOUSERSITE: '1', PYTHONDONTWRITEBYTECODE: '1' };
    // Without packages no interpreter is named, and the caller falls back to the Python of the
    // application.
    if (!folder) return { environment };
    return {
      interpreter: join(folder, venvInterpreter(this.#platform)),
      environment: { ...environment, VIRTUAL_ENV: folder },
    };
  }

  async #hashOf(skillRoot: string, language: SkillLanguage): Promise<string> {
    if (language === 'python') return checkPythonRequirements(skillRoot).hash;
    // The registry is asked for before the lock is looked at, so a failure of npm shows up as a
    // failure to compute the hash.
    return checkNodeLock(skillRoot, await this.#npmRegistry());
  }

  /** As npm itself knows it, whatever the settings of this machine say. */
  #npmRegistry(): Promise<string> {
    // Needs no network, because npm only prints a setting. The fixed id serves for the folder name
    // alone.
    this.#registry ??= this.#inTask({ invocationId: 'registry', language: 'javascript' }, async (task) => {
      const registry = await this.#execute(task, 'npm', {
        ...this.#npm(['config', 'get', 'registry']),
        cwd: task.folder,
        network: 'none',
        environment: npmEnvironment(task),
        timeoutMs: 30_000,
      });
      // Trims the line break that npm prints and brings the address into its standard form; text
      // that is no URL throws.
      return new URL(registry.trim()).href;
    }).catch((error) => {
      // A failed attempt is not kept, so the next call starts a new one.
      this.#registry = undefined;
      throw error;
    });
    return this.#registry;
  }

  #npm(command: readonly string[]) {
    // npm is started as a script of the bundled Node.js, so it needs neither a shell nor a Node.js
    // installed on the machine.
    const { executable, npmCli } = this.#deps.runtimes.node;
    return { executable, arguments: [...nodeOptions('javascript'), npmCli, ...command] };
  }

  #runtimeOf(language: SkillLanguage) {
    const { node, python } = this.#deps.runtimes;
    return language === 'python' ? python : node;
  }

  #purpose(language: SkillLanguage, dependencyHash: string): EnvironmentPurpose {
    // Installing and running both build their purpose here; if the two differed in any member, an
    // environment just installed would be refused.
    const { version: runtimeVersion } = this.#runtimeOf(language);
    return { language, platform: this.#platform, runtimeVersion, dependencyHash };
  }

  async #inTask<T>(
    { invocationId, language }: { invocationId: string; language: SkillLanguage },
    work: (task: Task) => Promise<T>,
  ): Promise<T> {
    // The hash keeps slashes and great length of an id out of the path. The random ending from
    // `mkdtempSync` keeps apart tasks that share an id.
    const prefix = join(this.#tasks, `skill-${sha256Hex(invocationId).slice(0, 16)}-`);
    const folder = realpathSync.native(mkdtempSync(prefix));
    try {
      // Without `await` the `finally` block would run at once and take the folder away from work
      // still going on.
      return await work({ folder, language });
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  }

  /** Gives what the program has said. Fails unless it succeeds. */
  async #execute(
    { folder, language }: Task,
    label: string,
    { readRoots = [], writeRoots = [], environment, ...command }: SkillCommand,
  ): Promise<string> {
    const { runtimes, commandExecution } = this.#deps;
    const bundleId = language === 'python' ? skillPythonBundleId : skillNodeBundleId;
    // Only the bundle for the language of the task is passed on, not the other one.
    const manifests = runtimes.bundles.filter(({ id }) => id === bundleId);
    // Members written after the command replace its own, and the task folder is added to both
    // lists of roots. In the environment it is the other way round: what the caller sets replaces
    // the base.
    const outcome = await commandExecution.run({
      ...command,
      readRoots: [folder, ...readRoots],
      writeRoots: [folder, ...writeRoots],
      automationBundleIds: [],
      runtimeBundles: preflightRuntimeBundles({ manifests, platform: this.#platform }),
      environment: { ...this.#baseEnvironment(folder, language), ...environment },
      maxOutputBytes,
    });
    const failure = failureOf(outcome, label);
    // The error from starting the process, if there was one, stays reachable as the cause.
    if (failure) throw new Error(failure, { cause: outcome.spawnError });
    return outcome.output;
  }

  #baseEnvironment(folder: string, language: SkillLanguage): Record<string, string> {
    // Home and temporary folder lie in the task folder, so what programs leave there goes away
    // with it. They may exist from an earlier command of the same task.
    const [home, temporary] = [join(folder, 'home'), join(folder, 'tmp')];
    for (const path of [home, temporary]) mkdirSync(path, { recursive: true });
    const { binRoot } = this.#runtimeOf(language);
    const isWindows = this.#platform === 'win32';
    const systemPrograms = isWindows ? [] : ['/usr/bin', '/bin', '/usr/sbin', '/sbin'];
    return {
      HOME: home,
      TMPDIR: temporary,
      PATH: [binRoot, ...systemPrograms].join(delimiter),
      LANG: 'en_US.UTF-8',
      LC_ALL: 'en_US.UTF-8',
      ...(isWindows && { USERPROFILE: home, TEMP: temporary, TMP: temporary, NO_PROXY: '*', no_proxy: '*' }),
    };
  }
}

/**
 * The members that the results of preparing and running have in common; each adds its action and
 * status.
 */
const resultOf = ({ skill, language }: { skill: SkillOfScripts; language: SkillLanguage }) => ({
  schema: 'ambrel.structured-skill-script-result.v1' as const,
  skillName: skill.name,
  language,
});

/** Node.js would look for real paths through folders that the sandbox does not show. */
const nodeOptions = (language: SkillLanguage) =>
  language === 'javascript' ? ['--preserve-symlinks', '--preserve-symlinks-main'] : [];

const npmEnvironment = ({ folder }: Task) => ({
  npm_config_cache: join(folder, 'npm-cache'),
  // There is no such file, so that npm follows no settings of the user.
  npm_config_userconfig: join(folder, 'empty-npmrc'),
});

function findEntry(skillRoot: string, { entry, language }: SkillScriptRun): string {
  // An absolute entry replaces the root in `resolve`, and one such as `../other.js` climbs out of
  // it. The test that follows refuses both.
  const path = resolve(skillRoot, entry);
  if (!isNativePathInside(skillRoot, path)) throw new Error('Skill script entry escapes the Skill root');
  const real = ordinaryFile(path, 'Skill script entry');
  // The first test looked at the path as written. A folder on the way may be a link that leads
  // elsewhere, so the real path is tested as well.
  if (!isNativePathInside(skillRoot, real)) throw new Error('Skill script entry resolves outside the Skill root');
  if (!fileNames[language].test(real)) throw new Error(`Skill script entry does not match ${language}`);
  return real;
}

function failureOf(
  { spawnError, terminationReason, exitCode, output }: SandboxedCommandOutcome,
  label: string,
): string | undefined {
  // Looked at first, since a program that never started has no exit code or output to report.
  if (spawnError) return `${label} could not start`;
  // These cases come before the exit code, so that a command that was stopped counts as failed
  // even if it ended with 0.
  switch (terminationReason) {
    case 'cancelled':
      return `${label} was cancelled`;
    case 'timed_out':
      return `${label} timed out`;
    case 'output_limit':
      return `${label} output exceeds 256 KiB`;
  }
  if (exitCode === 0) return undefined;
  // Only the last 4,000 characters go into the message, and output of nothing but blanks is left
  // out altogether.
  const detail = output.trim().slice(-4_000);
  return detail ? `${label} failed: ${detail}` : `${label} failed`;
}
