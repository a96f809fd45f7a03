import { join } from 'node:path';
import { SkillScriptRunner } from '../modules/skill-runtime/skill-script-runner.js';
import { SkillScriptService } from '../modules/skill-runtime/skill-script-service.js';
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
      const location = projectShell.agentLocation(sessionId);
      return { root: location.displayPath, closedRoots: projectShell.closedFolders(location) };
    },
    afterRun: (sessionId) => projectShell.readCanvasFolder(sessionId),
  });
}
