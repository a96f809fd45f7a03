/*
 * Keeps the record of the last prepared upgrade as one JSON file in the state root. Reading first
 * checks the fields that both schemas share, then either accepts a legacy record as it is or
 * checks a current one in full and brings its backup paths into one form. A record that fails
 * these checks reads as undefined, so callers must be ready to plan anew. Writing does no checks
 * of its own and relies on the type.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonStateFile, writeJsonStateFile } from '../../platform/state-file.js';
import type { DesktopUpgradeFailureCode } from '../../shared/contracts/desktop.js';
import { isRecord } from '../../shared/values/is-record.js';
import { isSha256 } from '../../shared/values/is-sha256.js';
import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { isCount, type JsonRecord } from '../data-root/state-file-values.js';
import { normalizeBackupRelativePath, validBackupRelativePath } from './backup-locator.js';
import { DesktopUpgradeError } from './desktop-upgrade-error.js';
import { type DesktopUpgradeSteps, validUpgradeSteps } from './desktop-upgrade-steps.js';

/**
 * A record with any schema other than these two is refused on reading, so a change to this string
 * makes existing records unreadable.
 */
export const desktopUpgradeStateSchema = 'ambrel.desktop-upgrade-state.v2';
export const legacyDesktopUpgradeStateSchema = 'ambrel.desktop-upgrade-state.v1';

/** 0 means that there are no such data yet. */
export interface UpgradeVersionVector {
  workspaceSchema: number;
  storageLayout: number;
}

/** The upgrade that was prepared last: what it starts from, where it leads, and how far it has come. */
export interface DesktopUpgradeState {
  /**
   * Tells this type apart from the legacy one; callers must look at it before they use runId or
   * steps.
   */
  schema: typeof desktopUpgradeStateSchema;
  /** Stays the same over all attempts; the runtime's migration journal names it. */
  runId: string;
  storageLayoutVersion: number;
  /**
   * Bound to the steps: completed allows only completed or skipped ones, failed needs a failed
   * one. Change both together, or the record is refused at the next read.
   */
  status: 'prepared' | 'completed' | 'failed';
  targetAppVersion: string;
  targetBuildNumber: string;
  compatibilityManifestHash: string;
  /**
   * Must have the form of a SHA-256 hash, like the manifest hash above, or the whole record is
   * refused.
   */
  planHash: string;
  sourceVersions: UpgradeVersionVector;
  targetVersions: UpgradeVersionVector;
  estimate: { requiredFreeBytes: number; availableFreeBytes: number };
  previousAppVersion?: string;
  /**
   * Unlike the record's own backup path, the one in here is required.
   */
  lastRestore?: { status: 'completed'; backupRelativePath: string; completedAt: string };
  /**
   * Goes on counting over a new plan as long as an earlier record could be read.
   */
  attempt: number;
  startedAt: string;
  completedAt?: string;
  failureCode?: DesktopUpgradeFailureCode;
  /**
   * Relative, and checked on reading, so a path with '..' in it makes the record unusable.
   */
  backupRelativePath?: string;
  steps: DesktopUpgradeSteps;
}

/** Read for its versions only; such an upgrade is never resumed. */
export interface LegacyDesktopUpgradeState
  extends Pick<DesktopUpgradeState, 'storageLayoutVersion' | 'status' | 'targetAppVersion' | 'attempt' | 'startedAt'> {
  schema: typeof legacyDesktopUpgradeStateSchema;
}

/** A damaged one is set aside: the plan is made again, from whatever data there are. */
export function readState(layout: DesktopStorageLayout): DesktopUpgradeState | LegacyDesktopUpgradeState | undefined {
  try {
    // An undefined from parseState means that the content is not a usable record. That is not an
    // error here.
    return readJsonStateFile(statePath(layout), parseState);
  } catch (cause) {
    // Whatever the read throws is reported as unavailable data, with the cause attached, and is
    // not mistaken for an absent record, which would lead to a new plan.
    throw new DesktopUpgradeError('data_unavailable', 'Unable to read Desktop upgrade state', { cause });
  }
}

function parseState(state: unknown): DesktopUpgradeState | LegacyDesktopUpgradeState | undefined {
  if (!isRecord(state) || !hasCommonFields(state)) return undefined;
  // Only the common fields have been checked, so no more than those may be relied on in a legacy
  // record.
  if (state.schema === legacyDesktopUpgradeStateSchema) return state as unknown as LegacyDesktopUpgradeState;
  // The paths are normalized after the check, so the check itself has to accept the backslash
  // form.
  return isState(state) ? withNormalizedLocators(state) : undefined;
}

/** The folder must exist. */
export function writeState(layout: DesktopStorageLayout, state: DesktopUpgradeState): DesktopUpgradeState {
  writeJsonStateFile(statePath(layout), state);
  return state;
}

/** The next start makes a new plan, from whatever data it finds. */
export function forgetState(layout: DesktopStorageLayout): void {
  // With force, a file that is already gone is not an error.
  rmSync(statePath(layout), { force: true });
}

function hasCommonFields(state: JsonRecord): boolean {
  return (
    (state.schema === desktopUpgradeStateSchema || state.schema === legacyDesktopUpgradeStateSchema) &&
    typeof state.storageLayoutVersion === 'number' &&
    ['prepared', 'completed', 'failed'].includes(state.status as string) &&
    typeof state.targetAppVersion === 'string' &&
    typeof state.attempt === 'number' &&
    typeof state.startedAt === 'string'
  );
}

/**
 * Expects hasCommonFields to have passed: the cast of the status below rests on that, and neither
 * the schema nor the start time is looked at again.
 */
function isState(state: JsonRecord): state is JsonRecord & DesktopUpgradeState {
  const { targetBuildNumber, runId, lastRestore } = state;
  return (
    typeof targetBuildNumber === 'string' &&
    targetBuildNumber.trim() !== '' &&
    typeof runId === 'string' &&
    /^[0-9a-f-]{36}$/.test(runId) &&
    isSha256(state.compatibilityManifestHash) &&
    isSha256(state.planHash) &&
    hasCounts(state.sourceVersions, 'workspaceSchema', 'storageLayout') &&
    hasCounts(state.targetVersions, 'workspaceSchema', 'storageLayout') &&
    hasCounts(state.estimate, 'requiredFreeBytes', 'availableFreeBytes') &&
    validBackupRelativePath(state.backupRelativePath) &&
    validUpgradeSteps(state.steps, state.status as DesktopUpgradeState['status']) &&
    (lastRestore === undefined || isRestore(lastRestore))
  );
}

/**
 * The check against undefined is needed because the path check accepts an absent path, which is
 * right for the record itself but not for a restore.
 */
function isRestore(value: unknown): boolean {
  return (
    isRecord(value) &&
    value.status === 'completed' &&
    value.backupRelativePath !== undefined &&
    validBackupRelativePath(value.backupRelativePath) &&
    typeof value.completedAt === 'string'
  );
}

/**
 * Fields that are not named are ignored, so a record with additional ones still passes.
 */
const hasCounts = (value: unknown, ...names: string[]) =>
  isRecord(value) && names.every((name) => isCount(value[name]));

/** Older Windows builds wrote backslashes. */
function withNormalizedLocators(state: DesktopUpgradeState): DesktopUpgradeState {
  // The order counts: the first spread copies the old lastRestore and steps, and the later entries
  // replace them. If there is no restore, the spread of undefined adds no key.
  return {
    ...normalized(state),
    ...(state.lastRestore && { lastRestore: normalized(state.lastRestore) }),
    steps: state.steps.map((step) =>
      step.verification ? { ...step, verification: normalized(step.verification) } : step,
    ),
  };
}

function normalized<T extends { backupRelativePath?: unknown }>(record: T): T {
  const backupRelativePath = normalizeBackupRelativePath(record.backupRelativePath);
  // Without a path the same object is returned, so no key with an undefined value appears.
  // Otherwise a copy is made, for example with 'backups\\a' turned into 'backups/a'.
  return backupRelativePath === undefined ? record : { ...record, backupRelativePath };
}

const statePath = ({ stateRoot }: DesktopStorageLayout) => join(stateRoot, 'desktop-upgrade-state.json');
