import { join } from 'node:path';
import type { SkillWorkspace } from '../modules/skill-runtime/skill-script.js';
import { StructuredSkillScriptRunner } from '../modules/skill-runtime/structured-skill-script-runner.js';
import { StructuredSkillScriptService } from '../modules/skill-runtime/structured-skill-script-service.js';
import type { ProjectShellService } from '../project-tools/project-shell.js';
import { resolvePiSkillExecutionTarget } from '../skills/pi-skill-registry.js';
import type { CommandParts } from './compose-project-shell.js';
import type { RuntimeLaunchArguments } from './runtime-launch-arguments.js';

/**
 * Where the scripts of a conversation work. The sandbox of Windows cannot close a folder inside one that may be written, so
 * there they have the folder of the conversation, and only read the project.
 */
export function workspaceOfScripts(
  projectShell: Pick<ProjectShellService, 'agentLocation' | 'commandFolders' | 'locations'>,
  sessionId: string,
  platform = process.platform,
): SkillWorkspace {
  const location = projectShell.agentLocation(sessionId);
  const { displayPath: root } = location;
  const folders = projectShell.commandFolders(location);
  const own = projectShell.locations(sessionId).find(({ kind }) => kind === 'session');
  if (platform !== 'win32' || folders.closedRoots.length === 0 || !own) return { root, ...folders };
  return { root: own.displayPath, closedRoots: [], readRoots: [root] };
}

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
    resolveWorkspace: (sessionId) => workspaceOfScripts(projectShell, sessionId),
    afterRun: (sessionId) => projectShell.readCanvasFolder(sessionId),
  });
}
