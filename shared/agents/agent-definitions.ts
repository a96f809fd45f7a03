/*
 * Describes each built-in agent as plain data: what the model is told, where it works, which tools
 * it may use and what its empty conversation shows. The definitions go into a frozen list, and the
 * shared registry is filled from that list when the module loads. Two of them are versions of one
 * agent, so the order of the list decides which one a lookup by ID alone returns. The functions at
 * the end add a definition, shorten one to a reference, choose one for a conversation and tell
 * where it works.
 */
import {
  type AgentDefinition,
  type AgentDefinitionReference,
  AgentDefinitionRegistry,
} from './agent-definition-registry.js';

// The model reads descriptions and instructions inside XML. Quotes and apostrophes would reach it as entities, so the
// texts do without them.

export const vevaviAgentDefinition: AgentDefinition = {
  id: 'vevavi-agent',
  version: '1.0.0',
  sessionScope: 'vevavi',
  context: {
    kind: 'vevavi_selection',
    description: 'The inputs are the Vevavi Nodes that were selected when the message was sent.',
  },
  prompt: {
    instructions: [
      'Work across the whole Vevavi. Selected Nodes are the inputs of this turn, not fixed output targets: analyze, create, connect, or change whichever Nodes the task needs.',
      'To organize the Vevavi, first read with vevavi_inspect what you do not know of it: stored semantics, groups, generation prompts, Revision provenance, dependency edges, and dimensions. Never use image_inspect or generative tools for layout work.',
      'Decide clusters and positions yourself, from content, upstream and downstream relations, groups, and generation lineage, and place the Nodes with vevavi_move_nodes.',
      'Use vevavi_layout only at the end, for grid alignment and the repair of local collisions; never for semantic decisions or to lay out the whole Vevavi.',
    ].join('\n'),
  },
  workspace: { cwd: 'project' },
  tools: { allow: 'all' },
  skills: { defaults: [] },
  ui: {
    surface: 'vevavi',
    embedded: false,
    ariaLabel: 'Vevavi Agent',
    ariaLabelKey: 'agent.vevavi.ariaLabel',
    placeholder: 'Describe what you want to generate, edit, or process…',
    placeholderKey: 'agent.vevavi.placeholder',
    emptyTitle: 'Start from the Vevavi',
    emptyTitleKey: 'agent.vevavi.emptyTitle',
    emptyDescription:
      'Describe what you want to accomplish. Selected Vevavi Nodes automatically become references for this task.',
    emptyDescriptionKey: 'agent.vevavi.emptyDescription',
    starters: [
      {
        label: 'Analyze this Vevavi',
        labelKey: 'agent.vevavi.starter.analyze',
        prompt: 'Analyze the current Vevavi and suggest the next step.',
      },
      {
        label: 'Start creating',
        labelKey: 'agent.vevavi.starter.create',
        prompt: 'I want to start creating. My goal is:',
      },
    ],
  },
};

/**
 * Serves the conversations whose scope is node. It has the same workspace and tools as the Vevavi
 * agent and differs in its subject: one bound Node is the default target, and other Nodes are
 * touched only when the request needs it. The registry tests derive their throwaway definitions
 * from this one, so a field here that the registry refuses would make those cases fail as well.
 */
export const nodeAgentDefinition: AgentDefinition = {
  id: 'node-agent',
  version: '1.0.0',
  sessionScope: 'node',
  context: {
    kind: 'node_target',
    description: 'The target is the bound Node. The inputs are the direct references of this turn.',
  },
  prompt: {
    instructions:
      'Treat the one bound Node as the default edit target and the direct references as the inputs of this turn. Create, connect, or change other Nodes when the request needs it.',
  },
  workspace: { cwd: 'project' },
  tools: { allow: 'all' },
  skills: { defaults: [] },
  ui: {
    surface: 'node',
    embedded: true,
    ariaLabel: 'Node Agent',
    ariaLabelKey: 'agent.node.ariaLabel',
    placeholder: 'Describe how to process the current Node…',
    placeholderKey: 'agent.node.placeholder',
    emptyTitle: 'Edit the current Node',
    emptyTitleKey: 'agent.node.emptyTitle',
    emptyDescription: 'Describe what this Node should generate or change.',
    emptyDescriptionKey: 'agent.node.emptyDescription',
    starters: [],
  },
};

/** Conversations of earlier releases name this version and keep its smaller set of tools. */
export const materialLibraryAgentDefinitionV1: AgentDefinition = {
  id: 'material-library-agent',
  version: '1.0.0',
  sessionScope: 'vevavi',
  context: {
    kind: 'material_library',
    description:
      'The user is working in the Material Library: focus on the current source, collection, filters, and visible materials, and prefer catalog tools for missing information. The Vevavi is not the primary object.',
  },
  prompt: {
    instructions: [
      'Work on the Material Library. Focus on the current source, collection, filters, and visible materials.',
      'When information is missing, look it up with catalog capabilities before anything else.',
      'Do not treat the Vevavi as the primary object.',
    ].join('\n'),
  },
  workspace: { cwd: 'session' },
  tools: { allow: 'all', deny: ['edit', 'write', 'project_file_publish'] },
  skills: { defaults: [] },
  ui: {
    surface: 'material-library',
    embedded: false,
    ariaLabel: 'Material Library Agent',
    ariaLabelKey: 'agent.materialLibrary.ariaLabel',
    placeholder: 'Find or review materials, or put them on the canvas…',
    placeholderKey: 'agent.materialLibrary.placeholder',
    emptyTitle: 'Find materials',
    emptyTitleKey: 'agent.materialLibrary.emptyTitle',
    emptyDescription:
      'The Agent follows the current library, collection, and filters to help find and review materials.',
    emptyDescriptionKey: 'agent.materialLibrary.emptyDescription',
    starters: [
      {
        label: 'Inventory current materials',
        labelKey: 'agent.materialLibrary.starter.inventory',
        prompt:
          'Inventory the current materials, identify naming, duplication, and classification issues, and propose an organization plan.',
      },
      {
        label: 'Find duplicate materials',
        labelKey: 'agent.materialLibrary.starter.duplicates',
        prompt: 'Find duplicate or similar materials in the current library and list them by priority.',
      },
    ],
  },
};

/**
 * Inherits the ID, which makes it a second version of the same agent and not a new one. The spread
 * is shallow: prompt, workspace, skills and ui are the very objects of version 1.0.0, so a change
 * to them there changes both versions. The tools are replaced as a whole, which drops the deny
 * list, so edit, write and project_file_publish are allowed here. The context is spread separately
 * to keep its kind, and its description continues the older text.
 */
export const materialLibraryAgentDefinition: AgentDefinition = {
  ...materialLibraryAgentDefinitionV1,
  version: '1.1.0',
  context: {
    ...materialLibraryAgentDefinitionV1.context,
    description: `${materialLibraryAgentDefinitionV1.context.description} selectedItems are the materials that were selected when the message was sent, and visibleItems the others in sight; what the message itself names counts more.`,
  },
  tools: { allow: 'all' },
};

/** The agents of this release. The later of two versions of one agent serves new conversations. */
export const builtInAgentDefinitions: readonly AgentDefinition[] = Object.freeze([
  vevaviAgentDefinition,
  nodeAgentDefinition,
  materialLibraryAgentDefinitionV1,
  materialLibraryAgentDefinition,
]);

/**
 * Filled in the order of the list, so material-library-agent without a version gives 1.1.0, and
 * with 1.0.0 the older one. If the two entries traded places, a lookup by ID alone would return
 * the version with fewer tools.
 */
export const agentDefinitionRegistry = new AgentDefinitionRegistry(builtInAgentDefinitions);

/**
 * Adds a definition to the registry that all importers of this module share. From then on it is
 * the latest version of its ID, even if its number is lower than that of an earlier one. The list
 * of built-in agents is frozen and does not grow with it.
 */
export function registerAgentDefinition(definition: AgentDefinition): AgentDefinition {
  // Throws on a malformed ID or version and on a pair of both that is already registered, so the
  // definition is returned only if it was accepted.
  agentDefinitionRegistry.register(definition);
  return definition;
}

/**
 * Keeps the version beside the ID, because an ID alone leads to whichever version was registered
 * last. A reference to material-library-agent 1.0.0 must not turn into 1.1.0.
 */
export function agentDefinitionReference({ id, version }: AgentDefinition): AgentDefinitionReference {
  // Builds a new object, so the prompt and the other fields do not travel along with the
  // reference.
  return { id, version };
}

/**
 * Only the exact word node selects the Node agent; any other string, the empty one included, gives
 * the Vevavi agent. The material library agent is never chosen here, although its sessionScope is
 * vevavi too, so it has to be named. The constants are returned without asking the registry, so
 * registering a newer node-agent does not change this default.
 */
export function defaultAgentDefinitionForSession(scope: string): AgentDefinition {
  return scope === 'node' ? nodeAgentDefinition : vevaviAgentDefinition;
}

/**
 * True for the Vevavi and Node agents, whose cwd is project, and false for both versions of the
 * material library agent, whose cwd is session.
 */
export function agentUsesProjectWorkspace(definition: AgentDefinition): boolean {
  return definition.workspace.cwd === 'project';
}
