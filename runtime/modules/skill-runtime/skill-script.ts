export type SkillLanguage = 'javascript' | 'python';

/** A skill whose scripts may run. */
export interface SkillOfScripts {
  name: string;
  /** The real path of its folder. */
  root: string;
}

/** What a script may reach besides its skill, its workspace and the public internet. */
export type SkillRunPermissions = {
  localNetwork?: true;
  filesystem?: SkillFolderGrant[];
};

export type SkillFolderGrant = { directory: string; access: 'read' | 'read_write' };

export interface SkillDependencyInspection {
  /** The digest of the files that pin them. What the user agrees to is this and nothing else. */
  dependencyHash: string;
  /** The folder of the skill into which they are installed. */
  environment: 'node_modules' | '.venv';
}

export type StructuredSkillScriptResult = {
  schema: 'ambrel.structured-skill-script-result.v1';
  skillName: string;
  language: SkillLanguage;
} & (
  | {
      action: 'prepare';
      status: 'prepared';
      environment: SkillDependencyInspection['environment'];
      dependencyHash: string;
    }
  | { action: 'run'; status: 'completed'; output: string }
);

export interface SkillWorkspace {
  /** Where the script works. */
  root: string;
  /** Folders in it that stay as they are. */
  closedRoots: readonly string[];
  /** Folders in it that it may write, but not replace. */
  canvasRoots?: readonly string[];
  /** Called after the script, which may have made repositories whose settings would run something for the user. */
  disarmRepositories?(): void;
  /** Places beside it that the script may read. */
  readRoots?: readonly string[];
}
