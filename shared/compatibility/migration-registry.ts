import {
  InvalidMigrationDescriptorError,
  type MigrationDescriptor,
  MigrationPlanUnavailableError,
} from './migration.js';
import { validateMigrationDescriptor } from './validate-migration-descriptor.js';

export interface PlannedMigrationStep<C = unknown> {
  readonly descriptor: MigrationDescriptor<C>;
  readonly ordinal: number;
}

export interface UnhashedMigrationPlan<C = unknown> {
  readonly resource: string;
  readonly sourceVersion: number;
  readonly targetVersion: number;
  readonly steps: readonly PlannedMigrationStep<C>[];
  readonly canonicalIdentity: string;
}

export interface MigrationPlan<C = unknown> extends UnhashedMigrationPlan<C> {
  /** SHA-256 of `canonicalIdentity`. */
  readonly hash: string;
}

/**
 * Knows every upgrade step of a kind of data and lines them up into plans; running them is the executors' business.
 * At most one step leaves each version of a resource, so a plan is a walk without choices.
 */
export class MigrationRegistry<C = unknown> {
  readonly #descriptors: readonly MigrationDescriptor<C>[];
  readonly #byId = new Map<string, MigrationDescriptor<C>>();
  readonly #byEdge = new Map<string, MigrationDescriptor<C>>();

  constructor(descriptors: readonly MigrationDescriptor<C>[]) {
    for (const descriptor of descriptors) this.#register(descriptor);
    this.#descriptors = Object.freeze([...descriptors]);
  }

  list(): readonly MigrationDescriptor<C>[] {
    return this.#descriptors;
  }

  get(id: string): MigrationDescriptor<C> | undefined {
    return this.#byId.get(id);
  }

  plan(resource: string, sourceVersion: number, targetVersion: number): UnhashedMigrationPlan<C> {
    if (!Number.isSafeInteger(sourceVersion) || sourceVersion < 0) {
      throw new MigrationPlanUnavailableError(`Migration source version is invalid: ${sourceVersion}`);
    }
    if (!Number.isSafeInteger(targetVersion) || targetVersion < sourceVersion) {
      throw new MigrationPlanUnavailableError(
        `Migration downgrade is unsupported: ${resource} ${sourceVersion}->${targetVersion}`,
      );
    }
    const steps = this.#walk(resource, sourceVersion, targetVersion).map((descriptor, ordinal) =>
      Object.freeze({ descriptor, ordinal }),
    );
    const plan = { resource, sourceVersion, targetVersion, steps: Object.freeze(steps) };
    return Object.freeze({ ...plan, canonicalIdentity: canonicalPlanIdentity(plan) });
  }

  #register(descriptor: MigrationDescriptor<C>): void {
    validateMigrationDescriptor(descriptor);
    // The very record is frozen, not a copy: its author could otherwise still change a step that plans refer to.
    Object.freeze(descriptor);
    const { id, resource, from, to } = descriptor;
    if (this.#byId.has(id)) throw new InvalidMigrationDescriptorError(`Migration ID is duplicated: ${id}`);
    const edge = edgeKey(resource, from);
    const rival = this.#byEdge.get(edge);
    if (rival) {
      throw new InvalidMigrationDescriptorError(
        `Migration path is ambiguous: ${resource} ${from} points to both ${rival.to} and ${to}`,
      );
    }
    this.#byId.set(id, descriptor);
    this.#byEdge.set(edge, descriptor);
  }

  #walk(resource: string, sourceVersion: number, targetVersion: number): MigrationDescriptor<C>[] {
    const steps: MigrationDescriptor<C>[] = [];
    for (let version = sourceVersion; version < targetVersion; ) {
      const step = this.#byEdge.get(edgeKey(resource, version));
      if (!step) {
        throw new MigrationPlanUnavailableError(
          `Migration path is incomplete: ${resource} lacks a descriptor with from=${version}`,
        );
      }
      if (step.to > targetVersion) {
        throw new MigrationPlanUnavailableError(`Migration ${step.id} overshoots target version ${targetVersion}`);
      }
      steps.push(step);
      version = step.to;
    }
    return steps;
  }
}

/**
 * The text whose hash identifies a plan. Budget, owner and backup policy stay out of it, so that they can change
 * without a journal taking the plan for another one.
 */
export function canonicalPlanIdentity(plan: Omit<UnhashedMigrationPlan, 'canonicalIdentity'>): string {
  return [
    'ambrel.migration-plan.v1',
    plan.resource,
    `${plan.sourceVersion}->${plan.targetVersion}`,
    ...plan.steps.map(({ descriptor: { id, from, to, checksum } }) => `${id}:${from}->${to}:${checksum}`),
  ].join('\n');
}

const edgeKey = (resource: string, from: number) => `${resource}:${from}`;
