import type { AgentDefinition } from '../../../shared/agents/agent-definition-registry.js';
import { escapeXml, promptSection } from './prompt-markup.js';
import { skillPolicy } from './skill-policy.js';

const surfaces: Readonly<Record<AgentDefinition['ui']['surface'], { label: string; focus: string }>> = {
  vevavi: {
    label: 'Vevavi surface',
    focus:
      "the full canvas of the current project, the user's selection, node relationships and canvas-level creative work",
  },
  node: {
    label: 'Node surface',
    focus: "the open bound node, its content and revisions, and this turn's direct references",
  },
  'material-library': {
    label: 'Material Library surface',
    focus: 'the current material source, collection, filters, visible materials and organisation work',
  },
};

/** Refuses a run that does not bring along what its agent works on. */
export function validateAgentRunContext(
  { id, context: { kind } }: AgentDefinition,
  input: { workspaceContext?: { type: string }; nodeWork?: unknown },
): void {
  const workspaceType = input.workspaceContext?.type;
  if (kind === 'material_library' && workspaceType !== kind) {
    throw new Error('The Material Library Agent is missing its Workspace Context');
  }
  if (kind === 'node_target' && !input.nodeWork) {
    throw new Error('The Node Agent is missing its bound Node work context');
  }
  if (kind.startsWith('business:') && workspaceType !== kind) {
    throw new Error(`Agent ${id} is missing ${kind} Workspace Context`);
  }
}

/**
 * The tools that the agent may use, in their order. `inventory` holds the names of all tools that there are anywhere:
 * one that this machine lacks is not a mistake of the definition.
 */
export function filterAgentTools<T extends { name: string }>(
  { tools }: AgentDefinition,
  kernelTools: readonly T[],
  inventory: readonly string[] = kernelTools.map(({ name }) => name),
): T[] {
  const { allow, deny = [] } = tools;
  const unknown = allow === 'all' ? [] : allow.filter((name) => !inventory.includes(name));
  if (unknown.length > 0) throw new Error(`Agent Definition declares unknown Tools: ${unknown.join(', ')}`);
  return kernelTools.filter(({ name }) => (allow === 'all' || allow.includes(name)) && !deny.includes(name));
}

export function agentDefinitionSystemPrompt({
  id,
  version,
  ui,
  sessionScope,
  context,
  workspace,
  prompt,
}: AgentDefinition): string {
  const { label, focus } = surfaces[ui.surface];
  const attributes = (values: Record<string, string>) =>
    Object.entries(values)
      .map(([name, value]) => ` ${name}="${escapeXml(value)}"`)
      .join('');
  const embedded = String(ui.embedded);
  return [
    promptSection('active_agent_context', [
      `<definition${attributes({ id, version })}/>`,
      `<active_surface${attributes({ id: ui.surface, label, embedded })}>${escapeXml(focus)}</active_surface>`,
      `<session_scope>${escapeXml(sessionScope)}</session_scope>`,
      `<primary_context${attributes({ kind: context.kind })}>${escapeXml(context.description)}</primary_context>`,
      `<filesystem_workspace>${escapeXml(workspace.cwd)}</filesystem_workspace>`,
      `<role>${escapeXml(prompt.instructions)}</role>`,
      `<surface_behavior>${surfaceBehavior}</surface_behavior>`,
    ]),
    skillPolicy,
  ].join('\n\n');
}

const surfaceBehavior =
  'The active surface chooses the default object and the default source of context. It is no permission boundary: work across modules is allowed when the exposed tools, the host contract and the request of the user all allow it.';
