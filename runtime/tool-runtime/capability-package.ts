/*
 * Groups tool definitions, adapters, effect handlers, task bindings and a policy into packages,
 * and takes a package only if its parts agree with one another and with the packages already held.
 * Registration checks the newcomer alone, then together with the rest, and stores it last. The
 * catalog, effect broker and policy are built from the packages held at the moment of the call, so
 * one registered later does not reach a catalog made before. Tools are matched across the parts by
 * capability and version, adapters by id and version.
 */
import type { BoundToolDescriptor } from './bound-tool.js';
import { routeKey, ToolCatalog, ToolCatalogConflictError, versionKey } from './catalog.js';
import { ToolEffectBroker } from './effect-broker.js';
import type { ToolAdapter, ToolAdapterRoute, ToolDefinition, ToolSpec } from './tool-adapter.js';
import type { ToolEffectHandler, ToolManifest } from './tool-effects.js';

export interface ToolPolicyInput {
  spec: ToolSpec;
  adapter: ToolAdapterRoute;
  manifest: ToolManifest;
}

export interface ToolPolicyDecision {
  decision: 'allow' | 'deny';
  /** Receipts keep it. */
  policyVersion: string;
  reason?: string;
}

/** Judges what a tool is about to do. */
export interface ToolPolicy {
  evaluate(input: ToolPolicyInput): ToolPolicyDecision;
}

/** Some tools with everything that they need. */
export interface HostCapabilityPackage {
  id: string;
  version: string;
  definitions: readonly ToolDefinition[];
  adapters: readonly ToolAdapter[];
  effectHandlers: readonly ToolEffectHandler[];
  /** One for each definition. */
  bindings: readonly BoundToolDescriptor[];
  policy: ToolPolicy;
}

/**
 * Lower case only, 1 to 128 characters, with a letter or digit first: "1" and "a.b-2" pass, "A"
 * does not.
 */
const identityPattern = /^[a-z0-9][a-z0-9._-]{0,127}$/;

/** Takes a package whole or not at all. */
export class HostCapabilityPackageRegistry {
  readonly #packages: HostCapabilityPackage[] = [];

  register(capabilityPackage: HostCapabilityPackage): this {
    checkPackage(capabilityPackage);
    // The checks below run on a new array that includes the newcomer. A refusal at any of them
    // therefore leaves the held packages as they were.
    const all = [...this.#packages, capabilityPackage];
    refuseRepeats(all.map(routeKey), 'Duplicate Host Capability Package identity');
    const specs = all.flatMap(({ definitions }) => definitions.map(({ spec }) => spec));
    refuseRepeats(specs.map(specKey), 'Duplicate Host Capability capability/version');
    // Stricter than the catalog, which lets versions of one capability share a model name. Here
    // two versions of a tool under one name count as a repeat.
    refuseRepeats(specs.map(modelName), 'Duplicate Host Capability model Tool name');
    const adapters = all.flatMap((registered) => registered.adapters);
    refuseRepeats(adapters.map(routeKey), 'Duplicate Host Capability adapter route');
    this.#packages.push(capabilityPackage);
    return this;
  }

  createCatalog(): ToolCatalog {
    const catalog = new ToolCatalog();
    for (const { definitions, adapters } of this.#packages) {
      // The catalog checks what registration does not look at, such as schema types and adapter
      // digests, so this can still throw for a package that was taken.
      for (const definition of definitions) catalog.registerDefinition(definition);
      for (const adapter of adapters) catalog.registerAdapter(adapter);
    }
    return catalog;
  }

  createEffectBroker(): ToolEffectBroker {
    return new ToolEffectBroker(this.#packages.flatMap(({ effectHandlers }) => effectHandlers));
  }

  createPolicy(): HostCapabilityPackagePolicy {
    return new HostCapabilityPackagePolicy(this.#packages);
  }

  listBindings(): BoundToolDescriptor[] {
    return this.#packages.flatMap(({ bindings }) => bindings);
  }

  listPackages(): HostCapabilityPackage[] {
    // The array is a copy, so changing it adds or removes nothing here. The packages in it are the
    // registered objects themselves.
    return [...this.#packages];
  }
}

/** Asks the policy of the package that a tool comes from. */
export class HostCapabilityPackagePolicy implements ToolPolicy {
  /**
   * Keyed like test.look@1. All definitions of a package lead to the same policy object.
   */
  readonly #policies: ReadonlyMap<string, ToolPolicy>;

  constructor(packages: readonly HostCapabilityPackage[]) {
    this.#policies = new Map(
      packages.flatMap(({ definitions, policy }) => definitions.map(({ spec }) => [specKey(spec), policy])),
    );
  }

  evaluate(input: ToolPolicyInput): ToolPolicyDecision {
    // A tool that no package defines is denied with a reason instead of causing an error.
    const key = specKey(input.spec);
    return (
      this.#policies.get(key)?.evaluate(input) ?? {
        decision: 'deny',
        policyVersion: 'ambrel.host-capability-package.v1',
        reason: `Capability Package policy is not registered: ${key}`,
      }
    );
  }
}

function checkPackage({ id, version, definitions, adapters, bindings }: HostCapabilityPackage): void {
  if (!identityPattern.test(id) || !identityPattern.test(version)) {
    refuse('Host Capability Package id/version is invalid');
  }
  if (!definitions.length) refuse(`Host Capability Package ${id} has no definition`);
  if (!adapters.length) refuse(`Host Capability Package ${id} has no adapter`);
  const specs = definitions.map(({ spec }) => spec);
  refuseRepeats(specs.map(specKey), 'Package contains duplicate capability/version entries');
  refuseRepeats(specs.map(modelName), 'Package contains duplicate model Tool names');
  refuseRepeats(adapters.map(routeKey), 'Package contains duplicate adapter routes');
  refuseRepeats(bindings.map(specKey), 'Package contains duplicate Durable Task bindings');
  refuseRepeats(
    bindings.map(({ modelToolName }) => modelToolName),
    'Package contains duplicate Durable Task model Tool names',
  );

  // The two sets are compared in both directions: an offer without a definition is refused first,
  // then a definition without an offer.
  const defined = new Set(specs.map(specKey));
  // An offer is unfolded into one key per version: test.look with versions [1, 2] gives
  // test.look@1 and test.look@2.
  const offered = new Set(
    adapters.flatMap(({ offers }) =>
      offers.flatMap(({ capability, specVersions }) =>
        specVersions.map((specVersion) => versionKey(capability, specVersion)),
      ),
    ),
  );
  for (const key of offered) {
    if (!defined.has(key)) refuse(`Package ${id} adapter offer has no definition in the same package: ${key}`);
  }
  for (const spec of specs) {
    const key = specKey(spec);
    if (!offered.has(key)) refuse(`Package ${id} definition has no adapter: ${key}`);
    // The model name must match too, so a binding with the right capability and version but
    // another name does not count.
    if (!bindings.some((binding) => specKey(binding) === key && binding.modelToolName === spec.model.name)) {
      refuse(`Package ${id} definition/binding is incomplete: ${key}`);
    }
  }
  // The loop has found a binding for each definition, but not whether some are left over. With
  // repeats already refused, equal counts settle that: one definition with two bindings passes the
  // loop and fails here.
  if (bindings.length !== definitions.length) {
    refuse(`Package ${id} Durable Task bindings must map one-to-one to definitions`);
  }
}

/**
 * Specs and bindings both carry these two fields, so their keys can be compared directly.
 */
const specKey = (spec: { capability: string; specVersion: number }) => versionKey(spec.capability, spec.specVersion);
const modelName = ({ model }: ToolSpec) => model.name;

function refuseRepeats(values: readonly string[], message: string): void {
  if (new Set(values).size < values.length) refuse(message);
}

function refuse(message: string): never {
  throw new ToolCatalogConflictError(message);
}
