/*
 * Installs the packages that a skill pins and tells a script run where its environment is. An
 * installation compares the lock files with the agreed hash, builds in a task folder of the
 * sandbox, and hands over the result when it is complete. A later run hashes the lock files again
 * and asks for an environment made for that hash, so a changed lock file makes the earlier
 * environment unfit. The npm registry, which the check of a Node.js lock needs, is asked for once
 * and kept.
 */
import { copyFileSync, existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { ordinaryFolder } from './ordinary-path.js';
import { validateNodeLock, validatePythonRequirements } from './skill-dependency-lock.js';
import {
  type EnvironmentPurpose,
  installPreparedEnvironment,
  requireEnvironment,
  venvInterpreter,
} from './skill-environment.js';
import { nodeOptions, type SkillSandbox, type SkillTask } from './skill-sandbox.js';
import type { SkillLanguage, SkillOfScripts } from './skill-script.js';

export interface SkillDependencyInstallRequest {
  invocationId: string;
  skill: SkillOfScripts;
  language: SkillLanguage;
  /** What the user has agreed to. */
  expectedDependencyHash: string;
  signal: AbortSignal;
}

/**
 * Three minutes for the npm or pip command alone; creating the virtual environment has a limit of
 * its own.
 */
const installationLimitMs = 180_000;

/** The packages of npm and Python that skills need, each skill with its own in its folder. */
export class SkillPackages {
  readonly #sandbox: SkillSandbox;
  /**
   * Holds the promise and not the value, so that calls at the same time wait for one npm process.
   */
  #registry?: Promise<string>;

  constructor(sandbox: SkillSandbox) {
    this.#sandbox = sandbox;
  }

  /** The digest of the files that pin the packages. Fails when these leave anything open. */
  async hashOf(skillRoot: string, language: SkillLanguage): Promise<string> {
    // Python needs no registry for its check, so no process is started for it.
    if (language === 'python') return validatePythonRequirements(skillRoot).hash;
    return validateNodeLock(skillRoot, await this.#npmRegistry());
  }

  async install(request: SkillDependencyInstallRequest): Promise<void> {
    const { skill, language, expectedDependencyHash, signal } = request;
    const skillRoot = ordinaryFolder(skill.root, 'Skill root');
    // The files may have changed since the user agreed, so the hash is computed anew before
    // anything is built.
    if ((await this.hashOf(skillRoot, language)) !== expectedDependencyHash) {
      throw new Error('Skill dependency lock changed after user approval; installation was rejected');
    }
    // The handover has to happen inside this callback, because the folder with the prepared
    // packages is deleted when it ends.
    await this.#sandbox.inTask(request, async (task) => {
      const work = join(task.folder, 'work');
      mkdirSync(work);
      const prepared =
        language === 'javascript'
          ? await this.#installPackages(task, work, skillRoot, signal)
          : await this.#createVenv(task, work, skillRoot, signal);
      await installPreparedEnvironment(skillRoot, prepared, this.#purpose(language, expectedDependencyHash));
    });
  }

  /** What a script finds besides its own files. Fails when its packages are not installed. */
  async environmentFor(
    skillRoot: string,
    language: SkillLanguage,
  ): Promise<{ interpreter?: string; environment: Record<string, string> }> {
    const lockNames = language === 'javascript' ? ['package.json', 'package-lock.json'] : ['requirements.txt'];
    // One of the names is enough. A skill with a package.json but no package-lock.json counts as
    // needing packages, and then fails when its hash is computed.
    const needsPackages = lockNames.some((name) => existsSync(join(skillRoot, name)));
    // Either false, for a skill that pins nothing, or the path of an environment that fits; one
    // that does not fit throws.
    const folder =
      needsPackages &&
      (await requireEnvironment(skillRoot, this.#purpose(language, await this.hashOf(skillRoot, language))));
    // Node.js finds node_modules in the skill folder by its own lookup. The return stands after
    // the check above, so that missing packages are still reported for JavaScript.
    if (language === 'javascript') return { environment: {} };
    // Keeps packages from the user's own site-packages out, and keeps Python from writing bytecode
    // files beside the modules it imports.
    const environment = { PYTHONNOUSERSITE: '1', PYTHONDONTWRITEBYTECODE: '1' };
    if (!folder) return { environment };
    return {
      interpreter: join(folder, venvInterpreter(this.#sandbox.platform)),
      environment: { ...environment, VIRTUAL_ENV: folder },
    };
  }

  async #installPackages(task: SkillTask, work: string, skillRoot: string, signal: AbortSignal): Promise<string> {
    // npm works on copies, so a failed installation leaves nothing behind in the skill.
    for (const name of ['package.json', 'package-lock.json']) copyFileSync(join(skillRoot, name), join(work, name));
    const { npm_config_registry } = process.env;
    // `npm ci` installs what the lock says and fails when package.json disagrees with it. Install
    // scripts of the packages do not run.
    await this.#sandbox.execute(task, 'JavaScript Skill dependency installation', {
      ...this.#npm(['ci', '--ignore-scripts', '--no-audit', '--no-fund']),
      cwd: work,
      network: 'public',
      // Whoever has a mirror of the registry gets the same packages from there.
      environment: { ...npmEnvironment(task), ...(npm_config_registry && { npm_config_registry }) },
      timeoutMs: installationLimitMs,
      outlastsDownloads: true,
      signal,
    });
    return join(work, 'node_modules');
  }

  async #createVenv(task: SkillTask, work: string, skillRoot: string, signal: AbortSignal): Promise<string> {
    const { platform, runtimes } = this.#sandbox;
    const venv = join(work, '.venv');
    const requirements = join(work, 'requirements.txt');
    // The requirements are checked once more, and pip gets the rebuilt text instead of a copy of
    // the file.
    writeFileSync(requirements, validatePythonRequirements(skillRoot).text, { flag: 'wx' });
    // Needs no network, since Python brings the pip for a new environment along.
    await this.#sandbox.execute(task, 'Python Skill .venv creation', {
      executable: runtimes.python.executable,
      arguments: ['-m', 'venv', venv],
      cwd: work,
      network: 'none',
      environment: {},
      timeoutMs: 60_000,
      signal,
    });
    const interpreter = join(venv, venvInterpreter(platform));
    if (!existsSync(interpreter)) throw new Error('Python Skill .venv is missing its interpreter');
    const quiet = ['--disable-pip-version-check', '--no-input'];
    const { PIP_INDEX_URL } = process.env;
    // pip runs under the interpreter of the new environment and so installs into that one. It
    // takes wheels only, as building a source package would run code of that package.
    await this.#sandbox.execute(task, 'Python Skill dependency installation', {
      executable: interpreter,
      arguments: ['-m', 'pip', 'install', '--require-hashes', '--only-binary=:all:', ...quiet, '-r', requirements],
      cwd: work,
      network: 'public',
      environment: {
        VIRTUAL_ENV: venv,
        PIP_CACHE_DIR: join(task.folder, 'pip-cache'),
        PIP_CONFIG_FILE: platform === 'win32' ? 'NUL' : '/dev/null',
        ...(PIP_INDEX_URL && { PIP_INDEX_URL }),
      },
      timeoutMs: installationLimitMs,
      outlastsDownloads: true,
      signal,
    });
    return venv;
  }

  /** The registry as npm itself knows it, whatever the settings of this machine say. */
  #npmRegistry(): Promise<string> {
    this.#registry ??= this.#sandbox
      .inTask({ invocationId: 'registry', language: 'javascript' }, async (task) => {
        const registry = await this.#sandbox.execute(task, 'npm', {
          ...this.#npm(['config', 'get', 'registry']),
          cwd: task.folder,
          network: 'none',
          environment: npmEnvironment(task),
          timeoutMs: 30_000,
        });
        // The output of npm ends with a line break, and anything that is no URL throws here. For a
        // bare host, `href` adds the closing slash, so that the prefix test of the lock check
        // cannot match a longer host name.
        return new URL(registry.trim()).href;
      })
      .catch((error) => {
        // Callers already waiting get this error, while the next call asks npm again.
        this.#registry = undefined;
        throw error;
      });
    return this.#registry;
  }

  #npm(command: readonly string[]) {
    const { executable, npmCli } = this.#sandbox.runtimes.node;
    return { executable, arguments: [...nodeOptions, npmCli, ...command] };
  }

  #purpose(language: SkillLanguage, dependencyHash: string): EnvironmentPurpose {
    const { version: runtimeVersion } = this.#sandbox.runtimeOf(language);
    // The runtime version belongs to the purpose, so an environment made with another Node.js or
    // Python does not fit.
    return { language, platform: this.#sandbox.platform, runtimeVersion, dependencyHash };
  }
}

const npmEnvironment = ({ folder }: SkillTask) => ({
  npm_config_cache: join(folder, 'npm-cache'),
  // There is no such file, so that npm follows no settings of the user.
  npm_config_userconfig: join(folder, 'empty-npmrc'),
});
