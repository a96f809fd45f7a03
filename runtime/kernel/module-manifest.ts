/*
 * Checks what modules declare about themselves and works out an order in which each one follows
 * its dependencies. Ordering puts every manifest through the same normalisation as defining one,
 * so ids are compared trimmed and a dependency list holds no duplicates. The whole set is
 * collected and checked before the graph is walked depth first, and whatever breaks a rule is
 * thrown as an error.
 */
import type { TaskRecovery } from './task-scope.js';

export interface RuntimeModuleManifest {
  readonly id: string;
  readonly version: number;
  readonly dependencies: readonly string[];
  /** How the activation task is recovered; `ephemeral` unless given. */
  readonly activationRecovery?: TaskRecovery;
  readonly activationTimeoutMs?: number;
}

export function defineRuntimeModuleManifest(manifest: RuntimeModuleManifest): RuntimeModuleManifest {
  const id = moduleId(manifest.id);
  if (!Number.isSafeInteger(manifest.version) || manifest.version < 1) {
    throw new Error(`Runtime module ${id} version must be a positive integer`);
  }
  // Trimming comes before the set, so that `['db', ' db ']` becomes `['db']`.
  const dependencies = [...new Set(manifest.dependencies.map(moduleId))];
  if (dependencies.includes(id)) throw new Error(`Runtime module ${id} cannot depend on itself`);
  // The normalised members follow the spread and so win over the given ones. The caller's own
  // object is copied, not frozen.
  return Object.freeze({ ...manifest, id, dependencies: Object.freeze(dependencies) });
}

function moduleId(given: string): string {
  const id = given.trim();
  if (!id) throw new Error('Runtime module id must not be empty');
  if (!/^[a-z][a-z0-9-]*$/.test(id)) throw new Error(`Runtime module id ${given} must use lowercase kebab-case`);
  return id;
}

/**
 * The ids with every module after all of its dependencies; where these leave it open, in the order of registration.
 */
export function orderRuntimeModules(
  modules: readonly { readonly manifest: RuntimeModuleManifest }[],
): readonly string[] {
  const dependenciesOf = new Map<string, readonly string[]>();
  for (const module of modules) {
    const { id, dependencies } = defineRuntimeModuleManifest(module.manifest);
    if (dependenciesOf.has(id)) throw new Error(`Runtime module ${id} is registered more than once`);
    dependenciesOf.set(id, dependencies);
  }
  for (const [id, dependencies] of dependenciesOf) {
    const missing = dependencies.find((dependency) => !dependenciesOf.has(dependency));
    // This has to come before the walk: there an unknown id counts as one without dependencies and
    // would land in the result.
    if (missing) throw new Error(`Runtime module ${id} is missing dependency ${missing}`);
  }

  const ordered = new Set<string>();
  const visit = (id: string, path: readonly string[]) => {
    if (ordered.has(id)) return;
    if (path.includes(id)) {
      // With a -> b -> c -> b the path is [a, b, c]; the message says `b -> c -> b` and leaves out
      // a, which only leads into the cycle.
      const cycle = [...path.slice(path.indexOf(id)), id];
      throw new Error(`Runtime module has a dependency cycle: ${cycle.join(' -> ')}`);
    }
    for (const dependency of dependenciesOf.get(id) ?? []) visit(dependency, [...path, id]);
    ordered.add(id);
  };
  for (const id of dependenciesOf.keys()) visit(id, []);
  return Object.freeze([...ordered]);
}
