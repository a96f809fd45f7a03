/*
 * Checks one migration step at run time and throws for the first fault. The id is tested on its
 * own before the table of checks, because the later messages quote it to name the step.
 */
import {
  InvalidMigrationDescriptorError,
  type MigrationDescriptor,
  migrationBackups,
  migrationModes,
  migrationResources,
  migrationStartupBudgetPolicy,
} from './migration.js';

type Check = readonly [passes: (step: Unchecked) => boolean, complaint: string];
/**
 * Every field is unknown, so that a check has to test the value itself and cannot lean on the
 * declared type.
 */
type Unchecked = { readonly [Field in keyof MigrationDescriptor]: unknown };

/**
 * The type is tested first because `test` turns its argument into text: undefined would pass /\S/
 * as "undefined".
 */
const isText = (value: unknown, pattern: RegExp) => typeof value === 'string' && pattern.test(value);
/**
 * The cast only satisfies the compiler; a value that is no string is simply not found.
 */
const isOneOf = (value: unknown, allowed: readonly string[]) => allowed.includes(value as string);
const isOperation = (value: unknown) => typeof value === 'function';

// The first check that fails names the fault, so their order decides what the author of a step reads.
const checks: readonly Check[] = [
  [({ ownerModule }) => isText(ownerModule, /\S/), 'ownerModule must not be empty'],
  [({ resource }) => isOneOf(resource, migrationResources), 'resource is invalid'],
  [({ mode }) => isOneOf(mode, migrationModes), 'mode is invalid'],
  [
    ({ startupBudget }) => isOneOf(startupBudget, Object.keys(migrationStartupBudgetPolicy)),
    'startupBudget is invalid',
  ],
  [({ backup }) => isOneOf(backup, migrationBackups), 'backup policy is invalid'],
  [({ from }) => Number.isSafeInteger(from) && Number(from) >= 0, 'from version is invalid'],
  [({ from, to }) => Number.isSafeInteger(to) && Number(to) > Number(from), 'to version must exceed from'],
  [({ introducedIn }) => isText(introducedIn, /^\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?$/), 'introducedIn is invalid'],
  [({ checksum }) => isText(checksum, /^[a-f0-9]{64}$/), 'checksum is invalid'],
  [({ preflight }) => isOperation(preflight), 'preflight is missing'],
  [({ execute }) => isOperation(execute), 'execute is missing'],
  [({ verify }) => isOperation(verify), 'verify is missing'],
];

export function validateMigrationDescriptor(step: Unchecked): void {
  // Needs at least two characters, so "a" is refused.
  if (!isText(step.id, /^[a-z0-9][a-z0-9.-]+$/)) {
    throw new InvalidMigrationDescriptorError(`Migration ID is invalid: ${step.id}`);
  }
  const failed = checks.find(([passes]) => !passes(step));
  if (failed) throw new InvalidMigrationDescriptorError(`Migration ${step.id} ${failed[1]}`);
}
