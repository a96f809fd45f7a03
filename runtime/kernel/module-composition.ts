import { defineRuntimeModuleManifest, orderRuntimeModules, type RuntimeModuleManifest } from './module-manifest.js';
import type { TaskScope } from './task-scope.js';

export { defineRuntimeModuleManifest, orderRuntimeModules, type RuntimeModuleManifest };

export interface RuntimeModuleActivation {
  /** Undoes the activation. */
  dispose(): Promise<void>;
}

export interface RuntimeModule {
  readonly manifest: RuntimeModuleManifest;
  // biome-ignore lint/suspicious/noConfusingVoidType: a module with nothing to undo just returns.
  activate(scope: TaskScope): void | RuntimeModuleActivation | Promise<void | RuntimeModuleActivation>;
}

export interface RuntimeModuleComposition {
  readonly orderedModuleIds: readonly string[];
  /** Only the first call does work. */
  dispose(): Promise<void>;
}

/**
 * Activates the modules one after the other, each after its dependencies; all of them or none. Meant for a runtime whose
 * modules bring services of their own to start and stop; ours are wired in `runtime/store` and need none.
 */
export async function composeRuntimeModules(
  modules: readonly RuntimeModule[],
  scope: TaskScope,
): Promise<RuntimeModuleComposition> {
  const orderedModuleIds = orderRuntimeModules(modules);
  const moduleOf = new Map(modules.map((module) => [defineRuntimeModuleManifest(module.manifest).id, module]));
  const activations: RuntimeModuleActivation[] = [];

  try {
    for (const id of orderedModuleIds) {
      const activation = await activateModule(id, moduleOf.get(id)!, scope);
      if (activation) activations.push(activation);
    }
  } catch (error) {
    throw await undo(activations, error, 'Runtime module composition and rollback failed');
  }

  let disposed = false;
  let release = () => {};
  const dispose = async () => {
    if (disposed) return;
    disposed = true;
    // Before the work, so that the scope does not dispose the modules a second time.
    release();
    await disposeNewestFirst(activations);
  };
  try {
    release = scope.ownResource({ owner: 'runtime.module-composition', resourceKey: 'modules:composition' }, dispose);
  } catch (error) {
    throw await undo(activations, error, 'Runtime module owner registration failed after composition');
  }
  return Object.freeze({ orderedModuleIds, dispose });
}

function activateModule(id: string, module: RuntimeModule, scope: TaskScope) {
  const { activationRecovery = 'ephemeral', activationTimeoutMs } = module.manifest;
  return scope.run(
    {
      owner: `runtime.module.${id}`,
      resourceKey: `module:${id}`,
      recovery: activationRecovery,
      timeoutMs: activationTimeoutMs,
    },
    () => module.activate(scope),
  );
}

/** Gives the error to throw: the cause, together with the failure to undo when there is one. */
async function undo(activations: RuntimeModuleActivation[], cause: unknown, message: string): Promise<unknown> {
  try {
    await disposeNewestFirst(activations);
    return cause;
  } catch (disposalError) {
    return new AggregateError([cause, disposalError], message);
  }
}

async function disposeNewestFirst(activations: readonly RuntimeModuleActivation[]): Promise<void> {
  const failures: unknown[] = [];
  for (const activation of activations.toReversed()) {
    try {
      await activation.dispose();
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw new AggregateError(failures, 'Runtime module shutdown failed');
}
