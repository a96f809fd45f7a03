import { join } from 'node:path';
import { canonicalPath } from '../../platform/canonical-path.js';
import { activePackageSkillsDir } from './skill-package-manager.js';

export interface SkillRoots {
  /** Where the agent works. */
  cwd: string;
  /** The folder of the application's own files. */
  repoRoot: string;
  artifactRoot: string;
}

export type SkillSourceKind = 'project' | 'custom' | 'package' | 'app';

export interface SkillSource {
  sourceId: 'project-pi' | 'project-agents' | 'custom' | 'package' | 'app';
  source: SkillSourceKind;
  root: string;
  writable: boolean;
  /** The lower one wins where two skills have one name. */
  priority: number;
}

/** Where skills are found, the most particular first. */
export function skillSources(roots: SkillRoots): SkillSource[] {
  const { cwd, repoRoot, artifactRoot } = roots;
  const agentsRoot = join(cwd, '.agents', 'skills');
  // The skills by which this application is developed are not for its users.
  const isOwn = canonicalPath(agentsRoot) === canonicalPath(join(repoRoot, '.agents', 'skills'));
  const project = { source: 'project', writable: true } as const;
  return [
    { sourceId: 'project-pi', ...project, root: join(cwd, '.pi', 'skills'), priority: 10 },
    ...(isOwn ? [] : [{ sourceId: 'project-agents', ...project, root: agentsRoot, priority: 20 } as const]),
    { sourceId: 'custom', source: 'custom', root: customSkillsDir(artifactRoot), writable: true, priority: 30 },
    {
      sourceId: 'package',
      source: 'package',
      root: activePackageSkillsDir(artifactRoot),
      writable: false,
      priority: 40,
    },
    { sourceId: 'app', source: 'app', root: bundledAppAgentSkillsDir(repoRoot), writable: false, priority: 50 },
  ];
}

export function customSkillsDir(artifactRoot: string): string {
  return join(artifactRoot, 'pi-agent', 'skills');
}

export function bundledAppAgentSkillsDir(repoRoot: string): string {
  return join(repoRoot, 'resources', 'app-agent-skills');
}
