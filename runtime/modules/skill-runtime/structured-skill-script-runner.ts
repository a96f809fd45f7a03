/*
 * Checks a skill's script, its folders and its packages, then runs it in the sandbox with no more
 * access than the workspace and the agreed permissions give. inspectRun and run share #startOf, so
 * what the user is asked about has passed the same checks as what is later executed. Installing is
 * a separate step, tied to the digest that inspectDependencies reports. One SkillSandbox serves
 * both the packages and the scripts.
 */
import { resolve } from 'node:path';
import { isNativePathInside } from '../../../platform/native-path.js';
import { ordinaryFile, ordinaryFolder } from './ordinary-path.js';
import { environmentOf } from './skill-environment.js';
import { type SkillDependencyInstallRequest, SkillPackages } from './skill-packages.js';
import { additionalAccess } from './skill-run-access.js';
import { nodeOptions, SkillSandbox, type SkillSandboxDependencies } from './skill-sandbox.js';
import type {
  SkillDependencyInspection,
  SkillLanguage,
  SkillOfScripts,
  SkillRunPermissions,
  SkillWorkspace,
  StructuredSkillScriptResult,
} from './skill-script.js';

interface SkillScript {
  skill: SkillOfScripts;
  language: SkillLanguage;
  /** The path of the script below the folder of the skill. */
  entry: string;
  workspace: SkillWorkspace;
  permissions?: SkillRunPermissions;
}

export interface SkillScriptRunRequest extends SkillScript {
  invocationId: string;
  arguments: readonly string[];
  timeoutMs: number;
  signal: AbortSignal;
  onOutput?(output: string): void;
}

const names = { javascript: 'JavaScript', python: 'Python' };
/**
 * Matches `.js`, `.cjs` and `.mjs`, or `.py`, in lower case only.
 */
const fileNames = { javascript: /\.[cm]?js$/, python: /\.py$/ };

/** Runs the scripts of skills, and installs what they need, with the Node.js and Python of the application. */
export class StructuredSkillScriptRunner {
  readonly #sandbox: SkillSandbox;
  readonly #packages: SkillPackages;

  constructor(deps: SkillSandboxDependencies) {
    this.#sandbox = new SkillSandbox(deps);
    this.#packages = new SkillPackages(this.#sandbox);
  }

  async inspectDependencies({ root }: SkillOfScripts, language: SkillLanguage): Promise<SkillDependencyInspection> {
    const skillRoot = ordinaryFolder(root, 'Skill root');
    return { dependencyHash: await this.#packages.hashOf(skillRoot, language), environment: environmentOf(language) };
  }

  /**
   * What the script could not reach anyway, for the user to agree to. Fails when the script could not start even then, so
   * that nobody is asked in vain.
   */
  async inspectRun(script: SkillScript): Promise<SkillRunPermissions | undefined> {
    const { access } = await this.#startOf(script);
    return access;
  }

  async installDependencies(request: SkillDependencyInstallRequest): Promise<StructuredSkillScriptResult> {
    const { language, expectedDependencyHash: dependencyHash, signal } = request;
    signal.throwIfAborted();
    // Rejects when the files no longer have the expected digest, so the digest returned below is
    // the one that was installed.
    await this.#packages.install(request);
    const environment = environmentOf(language);
    return { ...resultOf(request), action: 'prepare', status: 'prepared', environment, dependencyHash };
  }

  async run(script: SkillScriptRunRequest): Promise<StructuredSkillScriptResult> {
    const { language, workspace, signal, onOutput } = script;
    signal.throwIfAborted();
    // `access` is undefined when nothing beyond the usual is requested; the empty default then
    // leads to the public network and no further folders.
    const { skillRoot, workspaceRoot, entry, interpreter, environment, access = {} } = await this.#startOf(script);
    const { localNetwork, filesystem = [] } = access;
    // Node's own options must precede the entry, or they would reach the script as arguments. A
    // `read` grant goes into the read roots only, a `read_write` grant into both lists. The time
    // limit is kept between 1 and 120 seconds: 500 ms become 1,000, and 300,000 become 120,000.
    const run = this.#sandbox.inTask(script, (task) =>
      this.#sandbox.execute(task, `${names[language]} Skill script`, {
        executable: interpreter,
        arguments: [...(language === 'javascript' ? nodeOptions : []), entry, ...script.arguments],
        cwd: workspaceRoot,
        readRoots: [
          skillRoot,
          workspaceRoot,
          ...(workspace.readRoots ?? []),
          ...filesystem.map(({ directory }) => directory),
        ],
        writeRoots: [
          workspaceRoot,
          ...(workspace.canvasRoots ?? []),
          ...filesystem.flatMap(({ directory, access }) => (access === 'read_write' ? [directory] : [])),
        ],
        allowedRoots: filesystem.map(({ directory }) => directory),
        closedRoots: workspace.closedRoots,
        network: localNetwork ? 'all' : 'public',
        environment,
        timeoutMs: Math.min(Math.max(script.timeoutMs, 1_000), 120_000),
        signal,
        ...(onOutput && { onOutput }),
      }),
    );
    // Also happens when the script fails or is aborted, since it may have made repositories by
    // then.
    const output = await run.finally(() => workspace.disarmRepositories?.());
    return { ...resultOf(script), action: 'run', status: 'completed', output };
  }

  /**
   * Changes to the order change which error is reported first: folders, then permissions, then the
   * entry, then packages.
   */
  async #startOf(script: SkillScript) {
    const { skill, language, workspace, permissions = {} } = script;
    const skillRoot = ordinaryFolder(skill.root, 'Skill root');
    const workspaceRoot = ordinaryFolder(workspace.root, 'Skill workspace root');
    const access = additionalAccess(permissions, { skillRoot, workspaceRoot, platform: this.#sandbox.platform });
    const entry = findEntry(skillRoot, script);
    // The interpreter of the installed environment wins, such as the one in `.venv`; the
    // application's runtime is used only when there is none.
    const { environment, interpreter = this.#sandbox.runtimeOf(language).executable } =
      await this.#packages.environmentFor(skillRoot, language);
    return { skillRoot, workspaceRoot, entry, interpreter, environment, access };
  }
}

const resultOf = ({ skill, language }: { skill: SkillOfScripts; language: SkillLanguage }) => ({
  schema: 'ambrel.structured-skill-script-result.v1' as const,
  skillName: skill.name,
  language,
});

function findEntry(skillRoot: string, { entry, language }: SkillScript): string {
  // An absolute `entry` replaces the root here, and `..` can climb out of it, so the result has to
  // be checked.
  const path = resolve(skillRoot, entry);
  if (!isNativePathInside(skillRoot, path)) throw new Error('Skill script entry escapes the Skill root');
  const real = ordinaryFile(path, 'Skill script entry');
  // The first check sees only the written path. With `linked` pointing elsewhere, `linked/x.js`
  // passes it and is caught here by its real path.
  if (!isNativePathInside(skillRoot, real)) throw new Error('Skill script entry resolves outside the Skill root');
  if (!fileNames[language].test(real)) throw new Error(`Skill script entry does not match ${language}`);
  // Callers execute this real path, the one that was checked, instead of resolving `entry` again.
  return real;
}
