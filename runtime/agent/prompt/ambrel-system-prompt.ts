import type { AgentDefinition } from '../../../shared/agents/agent-definition-registry.js';
import { agentUsesProjectWorkspace } from '../../../shared/agents/agent-definitions.js';
import { buildPiSkillPromptIndex, type SeenSkills } from '../../skills/pi-skill-prompt-index.js';
import { agentDefinitionSystemPrompt } from './agent-definition-runtime.js';
import {
  collectAgentHostEnvironment,
  type HostEnvironmentOptions,
  renderAgentEnvironmentContext,
} from './agent-host-environment.js';
import { buildAmbrelDesktopProductPrompt } from './ambrel-desktop-product-prompt.js';
import { buildAmbrelHostContractPrompt } from './ambrel-host-contract-prompt.js';

export interface SystemPromptContext extends HostEnvironmentOptions {
  repoRoot?: string;
  artifactRoot?: string;
  /** Where the user gets more power or another plan. */
  membershipPage?: string;
}

/**
 * All that the model reads before a conversation. It holds for the whole session and nothing in it depends on the canvas:
 * that reaches the model with each run.
 */
export function buildAmbrelSystemPrompt(input: {
  context: SystemPromptContext;
  cwd: string;
  definition: AgentDefinition;
  /** Why this machine has no browser for agents, if so. */
  missingBrowser?: string;
  seenSkills?: SeenSkills;
}): string {
  const { context, cwd, definition, missingBrowser, seenSkills } = input;
  const { repoRoot, artifactRoot } = context;
  const projectWorkspace = agentUsesProjectWorkspace(definition);
  return [
    buildAmbrelHostPrompt({ context, cwd, projectWorkspace, missingBrowser }),
    agentDefinitionSystemPrompt(definition),
    ...(repoRoot && artifactRoot ? [buildPiSkillPromptIndex({ cwd, repoRoot, artifactRoot }, seenSkills)] : []),
  ].join('\n\n');
}

export function buildAmbrelHostPrompt(input: {
  context: SystemPromptContext;
  cwd: string;
  projectWorkspace: boolean;
  missingBrowser?: string;
}): string {
  const { context, cwd, projectWorkspace, missingBrowser } = input;
  const environment = collectAgentHostEnvironment(cwd, projectWorkspace, context);
  const { shell } = environment;
  return [
    buildAmbrelDesktopProductPrompt(context.membershipPage),
    buildAmbrelHostContractPrompt({
      projectWorkspace,
      missingShell: shell.available ? undefined : (shell.unavailableReason ?? 'this system has no sandbox'),
      missingBrowser,
    }),
    renderAgentEnvironmentContext(environment),
  ].join('\n\n');
}
