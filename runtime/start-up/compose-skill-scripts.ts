import { join } from 'node:path';
import { SkillScriptRunner } from '../modules/skill-runtime/skill-script-runner.js';
import { SkillScriptService } from '../modules/skill-runtime/skill-script-service.js';
import { foldersClosedToAgents } from '../project-tools/protected-paths.js';
import { resolvePiSkillExecutionTarget } from '../skills/pi-skill-registry.js';
import type { CommandParts } from './compose-project-shell.js';
import type { RuntimeLaunchArguments } from './runtime-launch-arguments.js';

/** Nothing where the application has no Node.js and Python of its own. */
export function composeSkillScripts(
  { repoRoot, artifactRoot, scratchRoot }: Pick<RuntimeLaunchArguments, 'repoRoot' | 'artifactRoot' | 'scratchRoot'>,
  { skillRuntimes: runtimes, commandExecution, projectShell }: CommandParts,
): SkillScriptService | undefined {
  if (!runtimes) return undefined;
  return new SkillScriptService({
    runner: new SkillScriptRunner({ runtimes, commandExecution, scratchRoot: join(scratchRoot, 'skill-script') }),
    findSkill(sessionId, skillName) {
      const { displayPath: cwd } = projectShell.agentLocation(sessionId);
      return resolvePiSkillExecutionTarget({ cwd, repoRoot, artifactRoot, skillName });
    },
    findWorkspace(sessionId) {
      const { kind, displayPath: root } = projectShell.agentLocation(sessionId);
      return { root, closedRoots: kind === 'project' ? foldersClosedToAgents.map((name) => join(root, name)) : [] };
    },
    afterRun: (sessionId) => projectShell.readCanvasFolder(sessionId),
  });
}
