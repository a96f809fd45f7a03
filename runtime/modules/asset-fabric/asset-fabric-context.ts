import type { AppLocale } from '../../../shared/copy/locale.js';
import type { WorkspaceCopy } from '../../../shared/copy/persisted-workspace-copy.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type { AssetProjectDeletionPlan } from './asset-fabric.js';

/** What the operations of the catalog share. Each takes it first. */
export interface AssetFabricContext {
  readonly database: SQLiteConnection;
  readonly now: () => string;
  readonly copy: WorkspaceCopy;
  /** The language by whose rules names are sorted. */
  readonly locale: () => AppLocale;
  /** A transaction, or a savepoint in that of the caller, which then survives a failure. */
  write<T>(action: () => T): T;
  /** Finds out once what stays true while the writes of `writeTogether` last, and every time outside of them. */
  whileWriting<T>(question: string, findOut: () => T): T;
  /** The plans that `finalizeProjectDeletion` still accepts. */
  readonly deletionPlans: WeakSet<AssetProjectDeletionPlan>;
}
