export interface AgentDefinitionReference {
  readonly id: string;
  readonly version: string;
}

/** What kind of agent a conversation talks to. */
export interface AgentDefinition extends AgentDefinitionReference {
  /** The conversations that it serves: those of the whole canvas, or those bound to one node. */
  readonly sessionScope: 'vevavi' | 'node';
  /** What a run brings along; the description explains it to the model. */
  readonly context: {
    readonly kind: 'vevavi_selection' | 'node_target' | 'material_library' | `business:${string}`;
    readonly description: string;
  };
  readonly prompt: { readonly instructions: string };
  /** Where its files live: in the project folder, or in a scratch folder of the conversation. */
  readonly workspace: { readonly cwd: 'project' | 'session' };
  /** `deny` is applied after `allow`. */
  readonly tools: { readonly allow: 'all' | readonly string[]; readonly deny?: readonly string[] };
  readonly skills: { readonly defaults: readonly string[] };
  readonly ui: AgentPanelTexts & {
    readonly surface: 'vevavi' | 'node' | 'material-library';
    readonly embedded: boolean;
    readonly starters: readonly AgentStarter[];
  };
}

/** Pages show the message of each key; the texts beside the keys are the wording to fall back on. */
interface AgentPanelTexts {
  readonly ariaLabel: string;
  readonly ariaLabelKey: string;
  readonly placeholder: string;
  readonly placeholderKey: string;
  readonly emptyTitle: string;
  readonly emptyTitleKey: string;
  readonly emptyDescription: string;
  readonly emptyDescriptionKey: string;
}

interface AgentStarter {
  readonly label: string;
  readonly labelKey: string;
  /** Goes into the composer; it is not sent by itself. */
  readonly prompt: string;
}

/**
 * Conversations store the exact version that they began with. A changed definition is therefore registered under a
 * new version, and the old one stays.
 */
export class AgentDefinitionRegistry {
  readonly #definitions = new Map<string, AgentDefinition>();
  readonly #latest = new Map<string, AgentDefinition>();

  constructor(definitions: readonly AgentDefinition[] = []) {
    for (const definition of definitions) this.register(definition);
  }

  register(definition: AgentDefinition): this {
    const { id, version } = definition;
    if (!/^[a-z][a-z0-9-]{1,63}$/.test(id)) throw new Error(`Invalid Agent Definition ID: ${id}`);
    if (!/^\d+\.\d+\.\d+$/.test(version)) throw new Error(`Invalid Agent Definition version: ${version}`);
    const name = `${id}@${version}`;
    if (this.#definitions.has(name)) throw new Error(`Agent Definition is already registered: ${name}`);
    Object.freeze(definition);
    this.#definitions.set(name, definition);
    this.#latest.set(id, definition);
    return this;
  }

  /** The definition of that version, or else the one registered last, which need not have the highest number. */
  get(id: string, version?: string): AgentDefinition {
    const definition = this.#find(id, version);
    if (!definition) {
      throw new Error(`Agent Definition is not registered: ${version === undefined ? id : `${id}@${version}`}`);
    }
    return definition;
  }

  has(id: string, version?: string): boolean {
    return this.#find(id, version) !== undefined;
  }

  list(): readonly AgentDefinition[] {
    return [...this.#definitions.values()];
  }

  #find(id: string, version?: string): AgentDefinition | undefined {
    return version === undefined ? this.#latest.get(id) : this.#definitions.get(`${id}@${version}`);
  }
}
