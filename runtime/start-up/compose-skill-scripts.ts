import { join } from 'node:path';
import { StructuredSkillScriptRunner } from '../modules/skill-runtime/structured-skill-script-runner.js';
import { StructuredSkillScriptService } from '../modules/skill-runtime/structured-skill-script-service.js';
import { resolvePiSkillExecutionTarget } from '../skills/pi-skill-registry.js';
import type { CommandParts } from './compose-project-shell.js';
import type { RuntimeLaunchArguments } from './runtime-launch-arguments.js';

/** Nothing where the application has no Node.js and Python of its own. */
export function composeSkillScripts(
  { repoRoot, artifactRoot, scratchRoot }: Pick<RuntimeLaunchArguments, 'repoRoot' | 'artifactRoot' | 'scratchRoot'>,
  { skillRuntimes: runtimes, commandExecution, projectShell }: CommandParts,
): StructuredSkillScriptService | undefined {
  if (!runtimes) return undefined;
  return new StructuredSkillScriptService({
    runner: new StructuredSkillScriptRunner({
      runtimes,
      commandExecution,
      scratchRoot: join(scratchRoot, 'skill-script'),
    }),
    resolveSkill(sessionId, skillName) {
      const { displayPath: cwd } = projectShell.agentLocation(sessionId);
      return resolvePiSkillExecutionTarget({ cwd, repoRoot, artifactRoot, skillName });
    },
    resolveWorkspace(sessionId) {
      const location = projectShell.agentLocation(sessionId);
      return { root: location.displayPath, closedRoots: projectShell.closedFolders(location) };
    },
    afterRun: (sessionId) => projectShell.readCanvasFolder(sessionId),
  });
}
