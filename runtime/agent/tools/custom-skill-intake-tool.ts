/*
 * Gives the model a single tool that either checks or installs a custom Skill from its folder. A
 * call first turns intakePath into a folder, then gathers that folder, the artifact root, the
 * component runner and the conversation copy into one intake object that both actions share. The
 * outcome of the chosen action goes back to the model as JSON.
 */
import type { AgentTool } from '../../../packages/agent-loop/index.js';
import type { BundledNodeComponentRunner } from '../../infrastructure/process/bundled-node-component-runner.js';
import { resolvePathAlias, skillPathAliases } from '../../project-tools/skill-path-alias.js';
import { checkCustomSkillIntake, installCustomSkillIntake } from '../../skills/custom-skill-intake.js';
import { customSkillsDir } from '../../skills/skill-sources.js';
import { closedObject, defineTool, oneOf, textOf } from './define-tool.js';
import { jsonResult } from './json-result.js';
import type { PiRunContext } from './pi-run-context.js';

/** Checks and installs what a user has imported, or what the agent has written in the same place. */
export function createCustomSkillIntakeTool(
  { artifactRoot, services }: Pick<PiRunContext, 'artifactRoot' | 'services'>,
  nodeComponents: BundledNodeComponentRunner,
): AgentTool {
  return defineTool({
    name: 'custom_skill_intake',
    label: 'Custom Skill Intake',
    description:
      'Mechanically validate or safely install a custom Skill that Vevavi has isolated. Pass the intakePath from the page exactly, or CUSTOM:name for a Skill that you have written there: do not probe command-line tools, do not use bash or shell_exec, and do not rewrite /tmp as /private/tmp. Installing checks the content again, leaves out .git, intake.md and symbolic links, and installs only into the own Skill directory of the user. A name conflict never overwrites.',
    promptSnippet: 'Check or safely install an isolated custom Skill',
    executionMode: 'sequential',
    parameters: closedObject({
      action: oneOf(['check', 'install']),
      intakePath: textOf(1, 2_048),
      name: textOf(1, 64),
    }),
    async execute(_toolCallId, { action, intakePath, name }, signal) {
      const copy = services.conversationCopy;
      const aliases = skillPathAliases({ CUSTOM: customSkillsDir(artifactRoot) });
      // A path that matches no alias is used as it came, so CUSTOM:name and the plain path from
      // the page go through the same line.
      const folder = resolvePathAlias(aliases, intakePath) ?? intakePath;
      const intake = { artifactRoot, intakePath: folder, nodeComponents, copy, ...(signal && { signal }) };
      // The schema requires a name for both actions, but it matters for the install alone, where
      // it is passed as expectedName. The schema admits two actions, so whatever is not a check is
      // an install.
      return jsonResult(
        action === 'check'
          ? await checkCustomSkillIntake(intake)
          : await installCustomSkillIntake({ ...intake, expectedName: name }),
      );
    },
  });
}
