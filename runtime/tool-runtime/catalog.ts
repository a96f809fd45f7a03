/*
 * Keeps tool definitions by capability and version, and adapters by id and version, and finds the
 * ones that serve a call. Registration checks everything before it writes, so a refused entry
 * leaves no trace. A new call goes through resolveAdapter, which weighs priority and availability;
 * a stored call goes through requireAdapter, which accepts only the same route with the same
 * digest. Adapters may be registered before the definitions they offer, since the two are matched
 * only at lookup.
 */
import { isSha256 } from '../../shared/values/is-sha256.js';
import { cloneToolJson, type ToolJson } from '../kernel/tool-json.js';
import type { ToolAdapter, ToolAdapterContext, ToolAdapterRoute, ToolDefinition, ToolSpec } from './tool-adapter.js';

/** A tool cannot be registered as it is, or beside those that are. */
export class ToolCatalogConflictError extends Error {
  override readonly name = 'ToolCatalogConflictError';
}

const capabilityPattern = /^[a-z][a-z0-9._-]{0,127}$/;
/**
 * Narrower than a capability, with no dots or hyphens and at most 64 characters: test_look passes,
 * test.look does not.
 */
const modelNamePattern = /^[a-z][a-z0-9_]{0,63}$/;
/**
 * Upper case is allowed here, unlike in a capability.
 */
const routePattern = /^[a-z0-9][a-z0-9._-]{0,127}$/i;

/** The tools that exist, and the adapters that carry them out. Built once. */
export class ToolCatalog {
  readonly #definitions = new Map<string, ToolDefinition>();
  /**
   * The highest version registered for each capability, used when a caller names none.
   */
  readonly #currentVersions = new Map<string, number>();
  /** Capabilities by the name that the model calls. */
  readonly #modelNames = new Map<string, string>();
  readonly #adapters = new Map<string, ToolAdapter>();

  registerDefinition(definition: ToolDefinition): this {
    const { spec } = definition;
    const { capability, specVersion, model } = spec;
    if (!capabilityPattern.test(capability)) refuse(`Tool capability is invalid: ${capability}`);
    if (!isSpecVersion(specVersion)) refuse(`Tool ${capability} specVersion is invalid`);
    if (!modelNamePattern.test(model.name)) refuse(`Tool ${capability} model name is invalid`);
    if (!model.description.trim()) refuse(`Tool ${capability} is missing a model-visible description`);
    if (model.inputSchema.type !== 'object' || spec.outputSchema.type !== 'object') {
      refuse(`Tool ${capability} must use object input/output schemas`);
    }
    const key = versionKey(capability, specVersion);
    if (this.#definitions.has(key)) refuse(`Tool capability/version is already registered: ${key}`);
    // A free name counts as owned by this capability. One comparison then covers both a free name
    // and a further version of the same tool, and refuses only a name held by another.
    const owner = this.#modelNames.get(model.name) ?? capability;
    if (owner !== capability) refuse(`Model Tool name ${model.name} is already used by ${owner}`);
    // The normalizers are bound to the object that was given, so they still see its later state.
    this.#definitions.set(key, {
      spec: cloneToolJson(spec),
      normalizeInput: definition.normalizeInput.bind(definition),
      normalizeOutput: definition.normalizeOutput.bind(definition),
    });
    // A version with a new model name adds an entry, and the older name stays taken by this
    // capability.
    this.#modelNames.set(model.name, capability);
    // Versions start at 1, so 0 can stand for none yet. After version 2, registering version 1
    // keeps 2 as the current one.
    this.#currentVersions.set(capability, Math.max(specVersion, this.#currentVersions.get(capability) ?? 0));
    return this;
  }

  registerAdapter(adapter: ToolAdapter): this {
    const { id, version, digest, effectEnvelope, offers } = adapter;
    if (!routePattern.test(id) || !routePattern.test(version)) refuse('Tool Adapter id/version is invalid');
    const route = routeKey(adapter);
    if (!isSha256(digest)) refuse(`Tool Adapter ${route} digest must be SHA-256`);
    // The envelope must name at least one effect and none twice.
    if (!effectEnvelope.length || new Set(effectEnvelope).size < effectEnvelope.length) {
      refuse(`Tool Adapter ${route} effectEnvelope is invalid`);
    }
    // The same id with another version is a separate route, so several versions of an adapter can
    // stand side by side.
    if (this.#adapters.has(route)) refuse(`Tool Adapter route is already registered: ${route}`);
    if (!offers.length) refuse(`Tool Adapter ${route} declares no capabilities`);
    if (!offers.every(isOffer)) refuse(`Tool Adapter ${route} offer is invalid`);
    this.#adapters.set(route, frozenAdapter(adapter));
    return this;
  }

  /** The current version unless one is named. */
  getDefinition(capability: string, specVersion?: number): ToolDefinition {
    const version = specVersion ?? this.#currentVersions.get(capability);
    const definition = version === undefined ? undefined : this.#definitions.get(versionKey(capability, version));
    if (definition) return definition;
    const suffix = specVersion === undefined ? '' : ` v${specVersion}`;
    throw new Error(`Tool capability is not registered: ${capability}${suffix}`);
  }

  normalizeInput(capability: string, input: unknown, specVersion?: number): ToolJson {
    // With a version named, that version's own rules apply, even when a newer one is current.
    return cloneToolJson(this.getDefinition(capability, specVersion).normalizeInput(input));
  }

  normalizeOutput(capability: string, output: unknown, specVersion?: number): ToolJson {
    return cloneToolJson(this.getDefinition(capability, specVersion).normalizeOutput(output));
  }

  listModelSpecs(): ToolSpec[] {
    // Gives one spec per capability, the current one. Older versions remain reachable through
    // getDefinition by number.
    return this.listCapabilities().map((capability) => cloneToolJson(this.getDefinition(capability).spec));
  }

  listCapabilities(): string[] {
    return [...this.#currentVersions.keys()].sort((left, right) => left.localeCompare(right));
  }

  /** The adapter for a new call: the first that is available, by priority and then by name. */
  resolveAdapter(
    capability: string,
    context: Omit<ToolAdapterContext, 'specVersion'> & { specVersion?: number },
  ): ToolAdapter {
    if (context.capability !== capability) refuse('Tool Adapter context capability does not match');
    // Settles the version once: an omitted one becomes the current one, and the same number then
    // serves the filter and the question to the adapters.
    const { specVersion } = this.getDefinition(capability, context.specVersion).spec;
    // Sorts a new array, so the map keeps its order. Higher priority comes first and a missing one
    // counts as 0. Ties go by the route as text, so a@10 comes before a@2.
    const candidates = [...this.#adapters.values()]
      .filter((adapter) => offersVersion(adapter, capability, specVersion))
      .sort(
        (left, right) => (right.priority ?? 0) - (left.priority ?? 0) || routeKey(left).localeCompare(routeKey(right)),
      );
    const reasons: string[] = [];
    for (const adapter of candidates) {
      // Adapters are asked one at a time and the first that agrees ends the search. An error
      // thrown here ends it as well, without trying the next.
      const answer = adapter.availability({ ...context, specVersion, input: cloneToolJson(context.input) });
      if (answer.available) return adapter;
      if (answer.reason) reasons.push(`${routeKey(adapter)}: ${answer.reason}`);
    }
    throw new Error(
      reasons.length
        ? `Tool ${capability} has no available Adapter: ${reasons.join('; ')}`
        : `Tool ${capability} has no registered Adapter`,
    );
  }

  /** The adapter with which a call began. Fails when it has changed since. */
  requireAdapter(route: ToolAdapterRoute & { capability: string; specVersion: number }): ToolAdapter {
    const { capability, specVersion } = route;
    const key = routeKey(route);
    const adapter = this.#adapters.get(key);
    if (!adapter) throw new Error(`Tool Adapter is unavailable: ${key}`);
    // Called only for its error when the definition is not registered; the result is not needed.
    this.getDefinition(capability, specVersion);
    if (!offersVersion(adapter, capability, specVersion)) {
      throw new Error(`Tool Adapter ${key} does not support ${capability} v${specVersion}`);
    }
    // The id and version can stay the same while the digest differs, so matching the route is not
    // enough to continue a call.
    if (adapter.digest !== route.digest) throw new Error(`Tool Adapter ${key} digest changed`);
    return adapter;
  }
}

export function versionKey(capability: string, specVersion: number): string {
  // In the catalog, neither capabilities nor adapter ids can contain @, so two different pairs
  // cannot give the same key.
  return `${capability}@${specVersion}`;
}

export function routeKey({ id, version }: Pick<ToolAdapterRoute, 'id' | 'version'>): string {
  return `${id}@${version}`;
}

function offersVersion({ offers }: ToolAdapter, capability: string, specVersion: number): boolean {
  // Versions must match exactly: an offer of [1, 3] does not cover 2.
  return offers.some((offer) => offer.capability === capability && offer.specVersions.includes(specVersion));
}

function isOffer({ capability, specVersions }: ToolAdapter['offers'][number]): boolean {
  // The length is tested separately because every is true for an empty list.
  return capabilityPattern.test(capability) && specVersions.length > 0 && specVersions.every(Number.isInteger);
}

function isSpecVersion(value: number): boolean {
  return Number.isInteger(value) && value >= 1;
}

/** Later changes to the object that was registered do not reach the catalog. */
function frozenAdapter(adapter: ToolAdapter): ToolAdapter {
  // The freeze covers the top level, and the arrays are copied so that the caller's own are not
  // shared. Methods stay bound to the original adapter and keep using its live state. The optional
  // members appear only if the adapter has them, so testing for their presence still works.
  return Object.freeze({
    id: adapter.id,
    version: adapter.version,
    digest: adapter.digest,
    effectEnvelope: [...adapter.effectEnvelope],
    offers: adapter.offers.map(({ capability, specVersions }) => ({ capability, specVersions: [...specVersions] })),
    ...(adapter.priority !== undefined && { priority: adapter.priority }),
    availability: adapter.availability.bind(adapter),
    plan: adapter.plan.bind(adapter),
    invoke: adapter.invoke.bind(adapter),
    ...(adapter.reconcile && { reconcile: adapter.reconcile.bind(adapter) }),
    ...(adapter.isRetryable && { isRetryable: adapter.isRetryable.bind(adapter) }),
  });
}

function refuse(message: string): never {
  throw new ToolCatalogConflictError(message);
}
