import { sha256Hex } from '../../../../platform/sha256-hex.js';
import type { MigrationPlan, MigrationRegistry } from '../../../../shared/compatibility/migration-registry.js';

/** Seals a plan with its hash: steps, journal rows and the host's upgrade record name one exact plan by it. */
export class MigrationPlanningService<C = unknown> {
  readonly #registry: MigrationRegistry<C>;

  constructor(registry: MigrationRegistry<C>) {
    this.#registry = registry;
  }

  createPlan(resource: string, sourceVersion: number, targetVersion: number): MigrationPlan<C> {
    const plan = this.#registry.plan(resource, sourceVersion, targetVersion);
    return Object.freeze({ ...plan, hash: sha256Hex(plan.canonicalIdentity) });
  }
}
