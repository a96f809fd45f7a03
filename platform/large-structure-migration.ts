import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { renameSync } from './rename.js';
import { writeJsonStateFile } from './state-file.js';

export { copyVerifiedDirectory, copyVerifiedFile, mergeVerifiedDirectory } from './verified-copy.js';
export { verifiedDirectoryDigest, verifiedFileDigest } from './verified-tree.js';

export type PromotionStep = 'target_moved' | 'staging_promoted';

export interface PromotionEntry {
  target: string;
  staging: string;
  rollback: string;
  /** Whether there was a target before the promotion. */
  targetExisted: boolean;
}

export interface PromotionState {
  schema: string;
  migrationId: string;
  entries: PromotionEntry[];
  /** The new content is final and the old may be half deleted: from here on there is no way back. */
  committed?: true;
}

const markerSchema = 'ambrel.large-structure-migration-promotion.v1';

/**
 * Switches staged folders into place by renames. A marker file stands from before the first rename until the commit or
 * rollback, so that a crash at any moment can be undone at the next start. The caller keeps other processes away.
 */
export class LargeStructureMigrationPromotion {
  readonly #migrationId: string;
  readonly #markerPath: string;
  readonly #onPromotionStep?: (step: PromotionStep, target: string) => void;

  constructor(
    migrationId: string,
    stateRoot: string,
    options: { onPromotionStep?(step: PromotionStep, target: string): void } = {},
  ) {
    if (!/^[A-Za-z0-9._-]+$/.test(migrationId)) throw new Error('Large structure migration ID is invalid');
    mkdirSync(stateRoot, { recursive: true });
    this.#migrationId = migrationId;
    this.#markerPath = join(stateRoot, 'promotion.json');
    this.#onPromotionStep = options.onPromotionStep;
  }

  /** Where the new content of the target is prepared: beside it, because renames work only within a volume. */
  stagingPath(target: string): string {
    return `${resolve(target)}.${this.#migrationId}.staging`;
  }

  rollbackPath(target: string): string {
    return `${resolve(target)}.${this.#migrationId}.rollback`;
  }

  /** The marker names paths that will be deleted, so nothing in it is taken on trust. */
  readState(allowedTargets: ReadonlySet<string>): PromotionState | undefined {
    if (!existsSync(this.#markerPath)) return undefined;
    const state: unknown = JSON.parse(readFileSync(this.#markerPath, 'utf8'));
    if (!isPromotionState(state, this.#migrationId)) {
      throw new Error('Large structure migration promotion marker is invalid');
    }
    const seen = new Set<string>();
    for (const entry of state.entries) {
      assertEntry(entry, allowedTargets);
      if (seen.has(entry.target)) {
        throw new Error('Large structure migration promotion marker contains duplicate targets');
      }
      seen.add(entry.target);
      if (entry.staging !== this.stagingPath(entry.target) || entry.rollback !== this.rollbackPath(entry.target)) {
        throw new Error('Large structure migration promotion marker path is invalid');
      }
    }
    return state;
  }

  /** Puts the staged content of all targets into place, or restores them all. The old content stays until `recover`. */
  promote(targets: readonly string[], allowedTargets: ReadonlySet<string>): void {
    if (existsSync(this.#markerPath)) throw new Error('Large structure migration has an unrecovered promotion');
    const paths = targets.map((target) => resolve(target));
    if (new Set(paths).size !== paths.length) {
      throw new Error('Large structure migration promotion contains duplicate targets');
    }
    const entries = paths.map((target) => this.#plan(target, allowedTargets));
    writeJsonStateFile(this.#markerPath, { schema: markerSchema, migrationId: this.#migrationId, entries });
    try {
      for (const entry of entries) this.#switch(entry);
    } catch (error) {
      try {
        this.recover(allowedTargets, false);
      } catch {
        // The marker still stands, so the next start tries again; the first failure tells more.
      }
      throw error;
    }
  }

  /**
   * Ends a promotion: commits it when `completed`, else puts the old content back. A commit that a crash interrupted is
   * always finished. False when there was no promotion.
   */
  recover(allowedTargets: ReadonlySet<string>, completed: boolean): boolean {
    const state = this.readState(allowedTargets);
    if (!state) return false;
    if (completed && !state.committed) this.#markAsCommitted(state);
    const end = completed || state.committed ? commit : rollBack;
    for (const entry of state.entries.toReversed()) {
      end(entry);
      remove(entry.staging);
    }
    remove(this.#markerPath);
    return true;
  }

  #markAsCommitted(state: PromotionState): void {
    const missing = state.entries.find(({ target }) => !existsSync(target));
    if (missing) throw new Error(`Large structure migration completed target is missing: ${missing.target}`);
    writeJsonStateFile(this.#markerPath, { ...state, committed: true });
  }

  #plan(target: string, allowedTargets: ReadonlySet<string>): PromotionEntry {
    assertAllowed(target, allowedTargets);
    const staging = this.stagingPath(target);
    const rollback = this.rollbackPath(target);
    if (!existsSync(staging)) throw new Error(`Large structure migration staging is missing: ${staging}`);
    if (existsSync(rollback)) throw new Error(`Large structure migration rollback conflict: ${rollback}`);
    return { target, staging, rollback, targetExisted: existsSync(target) };
  }

  #switch({ target, staging, rollback, targetExisted }: PromotionEntry): void {
    mkdirSync(dirname(target), { recursive: true });
    if (targetExisted) renameSync(target, rollback);
    this.#onPromotionStep?.('target_moved', target);
    renameSync(staging, target);
    this.#onPromotionStep?.('staging_promoted', target);
  }
}

function isPromotionState(value: unknown, migrationId: string): value is PromotionState {
  const state = value as Partial<PromotionState> | null;
  return state?.schema === markerSchema && state.migrationId === migrationId && Array.isArray(state.entries);
}

function assertEntry(
  entry: PromotionEntry | null,
  allowedTargets: ReadonlySet<string>,
): asserts entry is PromotionEntry {
  const paths = [entry?.target, entry?.staging, entry?.rollback];
  if (!paths.every((path) => typeof path === 'string') || typeof entry?.targetExisted !== 'boolean') {
    throw new Error('Large structure migration promotion marker entry is invalid');
  }
  assertAllowed(entry.target, allowedTargets);
}

function assertAllowed(target: string, allowedTargets: ReadonlySet<string>): void {
  if (!allowedTargets.has(target)) {
    throw new Error(`Large structure migration promotion target is out of bounds: ${target}`);
  }
}

function commit({ rollback }: PromotionEntry): void {
  remove(rollback);
}

function rollBack({ target, staging, rollback, targetExisted }: PromotionEntry): void {
  if (existsSync(rollback)) {
    remove(target);
    renameSync(rollback, target);
  } else if (!targetExisted && !existsSync(staging)) {
    // The staged content had been promoted to a target that did not exist before.
    remove(target);
  } else if (targetExisted && !existsSync(target)) {
    throw new Error(`Large structure migration rollback source and target are both missing: ${target}`);
  }
}

function remove(path: string): void {
  rmSync(path, { recursive: true, force: true });
}
