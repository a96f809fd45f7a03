import type {
  SkillDependencyInspection,
  SkillLanguage,
  SkillOfScripts,
  SkillRunPermissions,
  SkillWorkspace,
  StructuredSkillScriptResult,
} from './skill-script.js';
import type { StructuredSkillScriptRunner } from './structured-skill-script-runner.js';

export type StructuredSkillScriptInput =
  | { action: 'prepare'; skillName: string; language: SkillLanguage; dependencyHash: string }
  | {
      action: 'run';
      skillName: string;
      language: SkillLanguage;
      entry: string;
      arguments: string[];
      timeoutMs: number;
      permissions?: SkillRunPermissions;
    };

export interface SkillScriptRequest {
  /** Each call has its own. */
  invocationId: string;
  sessionId: string;
  input: StructuredSkillScriptInput;
  signal: AbortSignal;
  /** Gets what the script has printed so far. */
  onOutput?(output: string): void;
}

export interface StructuredSkillScriptServiceDependencies {
  runner: StructuredSkillScriptRunner;
  /** Official skills come with what they need, and are not written to. */
  resolveSkill(sessionId: string, skillName: string): SkillOfScripts & { writable: boolean };
  resolveWorkspace(sessionId: string): SkillWorkspace;
  /** Scripts may have changed the files of cards. */
  afterRun(sessionId: string): void;
}

/** Scripts of the skills that a conversation has. */
export class StructuredSkillScriptService {
  readonly #deps: StructuredSkillScriptServiceDependencies;

  constructor(deps: StructuredSkillScriptServiceDependencies) {
    this.#deps = deps;
  }

  /** What there is to install, for the user to agree to. */
  async previewPreparation(
    sessionId: string,
    skillName: string,
    language: SkillLanguage,
  ): Promise<SkillDependencyInspection> {
    return this.#deps.runner.inspectDependencies(this.#requireWritable(sessionId, skillName), language);
  }

  /** What the user has to be asked for; nothing when the script may reach all of it anyway. */
  async previewRun(
    sessionId: string,
    script: Extract<StructuredSkillScriptInput, { action: 'run' }>,
  ): Promise<SkillRunPermissions | undefined> {
    const { runner, resolveSkill: findSkill, resolveWorkspace: findWorkspace } = this.#deps;
    const { skillName, language, entry, permissions } = script;
    const [skill, workspace] = [findSkill(sessionId, skillName), findWorkspace(sessionId)];
    return runner.inspectRun({ skill, workspace, language, entry, ...(permissions && { permissions }) });
  }

  async execute({ sessionId, input, ...call }: SkillScriptRequest): Promise<StructuredSkillScriptResult> {
    call.signal.throwIfAborted();
    const { runner, resolveSkill: findSkill, resolveWorkspace: findWorkspace, afterRun } = this.#deps;
    if (input.action === 'prepare') {
      const { language, dependencyHash: expectedDependencyHash } = input;
      const skill = this.#requireWritable(sessionId, input.skillName);
      return runner.installDependencies({ ...call, skill, language, expectedDependencyHash });
    }
    const { skillName, action: _run, ...script } = input;
    const [skill, workspace] = [findSkill(sessionId, skillName), findWorkspace(sessionId)];
    try {
      return await runner.run({ ...script, ...call, skill, workspace });
    } finally {
      afterRun(sessionId);
    }
  }

  #requireWritable(sessionId: string, skillName: string): SkillOfScripts {
    const skill = this.#deps.resolveSkill(sessionId, skillName);
    if (skill.writable) return skill;
    throw new Error('Official or read-only Skills cannot install local dependencies');
  }
}
