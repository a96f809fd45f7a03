/*
 * Turns an agent definition into what a run needs: a check of the context it brings, the list of
 * tools it may use, and its part of the system prompt. The three functions are independent of each
 * other and keep no state; each reads other fields of the same definition. The first two throw
 * when the definition and the run do not fit together, while the prompt is assembled without such
 * checks. Values from the definition are escaped before they enter the markup.
 */
import type { AgentDefinition } from '../../../shared/agents/agent-definition-registry.js';
import { escapeXml, promptSection } from './prompt-markup.js';

/**
 * Keyed by the surface type of the definition, so a new surface does not compile until it has a
 * label and a focus here.
 */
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
  // A missing workspace and one of the wrong type fail alike, since both differ from `kind`. A
  // kind that matches none of the three conditions passes unchecked.
  const workspaceType = input.workspaceContext?.type;
  if (kind === 'material_library' && workspaceType !== kind) {
    throw new Error('The Material Library Agent is missing its Workspace Context');
  }
  if (kind === 'node_target' && !input.nodeWork) {
    throw new Error('The Node Agent is missing its bound Node work context');
  }
  // The whole kind is compared, not just its prefix: `business:a` accepts a workspace of type
  // `business:a` and refuses `business:b`.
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
  // Only names in `allow` are checked, against `inventory` and not against the tools at hand. With
  // `allow` of `read` and `browser`, an inventory of both and only `read` in `kernelTools`, the
  // result is `read` without an error. A caller that leaves out `inventory` gets the strict form:
  // the same `browser` would then throw.
  const unknown = allow === 'all' ? [] : allow.filter((name) => !inventory.includes(name));
  if (unknown.length > 0) throw new Error(`Agent Definition declares unknown Tools: ${unknown.join(', ')}`);
  // Filtering `kernelTools` rather than walking `allow` keeps the order of the kernel. `deny` wins
  // over `allow`, also when that is `all`.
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
  // Each attribute brings its own leading space, so the result can follow a tag name directly.
  // Only values are escaped; the names are literals in the calls below.
  const attributes = (values: Record<string, string>) =>
    Object.entries(values)
      .map(([name, value]) => ` ${name}="${escapeXml(value)}"`)
      .join('');
  // `attributes` takes strings only, as `escapeXml` is applied to each value.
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

/**
 * Goes into the markup unescaped, unlike the values of the definition, so keep `<` and `&` out of
 * it. It is read when the prompt is built, which is why it can stand below the function.
 */
const surfaceBehavior =
  'The active surface chooses the default object and the default source of context. It is no permission boundary: work across modules is allowed when the exposed tools, the host contract and the request of the user all allow it.';

/** How the model finds the skill for a request, without reading more than it needs. */
const skillPolicy = promptSection('skill_policy', [
  '- This system prompt holds the one effective skill registry, fixed at the start of the session and shared with the skill library and `skill_script`. Official skills are grouped by category with their exact name and path, project and user skills have routing descriptions. The full instructions of a skill are behind `read`.',
  '- Match every substantive request against the registry before you choose tools, and read the smallest set of skill definitions that covers it. Casual talk and answers from what you already know need none.',
  '- Route the operation that is asked for in this turn. Several constraints on one output are one operation.',
  '- Score the routing descriptions once against the whole intent: outcome, roles of the assets, what must be preserved, deliverable, exclusions and cost. Apply exclusions literally. Prefer the most specific route, and the one that transforms least. A transparent or flat-colour background goes to `remove-background`; a generated commercial scene around one protected product goes to `ai-product`.',
  '- When one skill covers the request, read it at once. Do not compare it with its neighbours.',
  '- Consult the protected routing guide only when no owner is obvious, and at most once in a run. After it, enter the owner that you chose.',
  '- For AI generation and semantic editing read the skill of the task first; the schema of the tool `ambrel_cli` owns the invocation.',
  '- For deterministic local media work read `local-media-toolchain` before you use `bash`.',
  '- For compound work read the `<routing_guide>` path of the registry and, when it selects a workflow, the `<workflow_catalog>` and `<workflow_guide>` paths. They are resources of the package: neither skills nor a second agent loop.',
  '- Skill paths begin with aliases that the host defines. Pass them to `read` exactly as written, and use the resolved path in its result for later reads. Never look for them again with `bash`, `find`, `grep`, `ls` or by probing.',
  '- An explicit `/skill:name` selects the `SKILL.md` of exactly that skill.',
  '- Never read unrelated skills, or references before you need them.',
  '- Memory holds durable facts across sessions. Do not use `memory_search` or `session_search` to find out the current request or what is on the canvas.',
  '- A skill only guides how you work. It cannot override host authentication, the ledger of durable operations, permissions, tools or data identities.',
  '- The agent definition acts only inside the capability boundaries of the host.',
]);
