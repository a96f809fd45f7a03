/*
 * Keeps one ledger row for each execution and moves it through its states: `preparing`,
 * `published` and `committed` for files that find a user, `quarantine_pending` and then
 * `quarantined` or deletion for those given up. Each update names the states it may start from,
 * and `#change` tells whether a row matched, so a row that has moved on is not overwritten. The
 * calls have to come in the order prepare, publish, commit. Rows are read through
 * `readManifestRow`, which refuses one that does not fit its hash.
 */
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { canonicalizeProviderInput } from '../../kernel/canonicalize-provider-input.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import type { ArtifactManifest, ArtifactManifestLifecycle } from './artifact-manifest.js';
import { type ArtifactManifestOwner, assertManifestOwner, type ManifestOwnerReads } from './artifact-manifest-owner.js';
import {
  type ArtifactManifestConsumer,
  type ArtifactObjectManifest,
  type ArtifactObjectManifestRow,
  readManifestRow,
  storedManifest,
} from './artifact-object-manifest.js';

/**
 * What the user of the files believes to be in the ledger. `commit` compares session, tool call
 * and items with the row, and stores only the two consumer values.
 */
export interface ArtifactManifestCommit {
  sessionId: string;
  agentToolCallId: string;
  consumerKind: ArtifactManifestConsumer;
  consumerId: string;
  items: readonly Pick<ArtifactItem, 'id' | 'size' | 'contentHash'>[];
}

/**
 * 86,400,000 ms, the time without a change after which `claimQuarantine` may take a row unless
 * told otherwise.
 */
const dayMs = 24 * 60 * 60 * 1000;

/**
 * Knows for all files in the store who made them and who uses them. Nothing becomes visible there that is not noted here
 * first, so what nobody came to use can be found and deleted.
 */
export class ArtifactObjectManifestService {
  readonly #database: SQLiteConnection;
  /**
   * Joins a lookup with the write that depends on it. `commit` does not use it, as it belongs in
   * the transaction of its caller.
   */
  readonly #unitOfWork: UnitOfWork;
  readonly #owners: ManifestOwnerReads;

  constructor(deps: { database: SQLiteConnection; unitOfWork: UnitOfWork; owners: ManifestOwnerReads }) {
    this.#database = deps.database;
    this.#unitOfWork = deps.unitOfWork;
    this.#owners = deps.owners;
  }

  /** What the writer of one execution needs. */
  lifecycle(owner: ArtifactManifestOwner): ArtifactManifestLifecycle {
    // A wrong owner fails here, before a writer has its hooks. Both hooks check again, since they
    // run later.
    assertManifestOwner(this.#owners, owner);
    return {
      prepare: async (manifest) => this.prepareManifest(owner, manifest),
      markPublished: async (manifest) => this.markManifestPublished(owner, manifest),
    };
  }

  /**
   * Gives undefined for an unknown execution, but throws for a row whose text or hash was altered.
   * The methods that start from here therefore stop at such a row too.
   */
  get(executionId: string): ArtifactObjectManifest | undefined {
    const row = this.#database
      .prepare<[string], ArtifactObjectManifestRow>('SELECT * FROM artifact_object_manifests WHERE execution_id = ?')
      .get(executionId);
    return row && readManifestRow(row);
  }

  /**
   * May be repeated with the same owner and manifest: a row that is preparing, published or
   * committed stays as it is. The same execution with other files or another owner is refused.
   */
  prepareManifest(owner: ArtifactManifestOwner, unchecked: ArtifactManifest): void {
    assertManifestOwner(this.#owners, owner);
    const { manifest, json, hash } = storedManifest(unchecked);
    // Lookup and insert form one unit, as the insert is right only while there is no row for the
    // execution.
    this.#unitOfWork.run(() => {
      const known = this.get(manifest.executionId);
      if (!known) {
        this.#insert({ owner, manifest, json, hash });
        return;
      }
      if (!isSame(known, owner, hash)) throw new Error('Artifact object manifest immutable identity conflicts');
      // The files of such a row are up for deletion or already deleted, so a new run must not
      // count on them.
      if (known.status === 'quarantine_pending' || known.status === 'quarantined') {
        throw new Error('Artifact object manifest is quarantined; execution reuse is rejected');
      }
    });
  }

  /**
   * Needs the row of `prepareManifest`, with the same owner and hash. A repeat is accepted.
   */
  markManifestPublished(owner: ArtifactManifestOwner, unchecked: ArtifactManifest): void {
    assertManifestOwner(this.#owners, owner);
    const { manifest, hash } = storedManifest(unchecked);
    const known = this.get(manifest.executionId);
    if (!known) throw new Error('Artifact object manifest is missing its prepare ledger');
    if (!isSame(known, owner, hash)) throw new Error('Artifact object manifest publish identity conflicts');
    // Going on would match no row and throw, though a writer that repeats its run after the commit
    // has done nothing wrong.
    if (known.status === 'committed') return;
    // `coalesce` keeps the time of the first publication, while `updated_at_ms` moves on and so
    // restarts the age that `claimQuarantine` measures.
    const isChanged = this.#change(
      `UPDATE artifact_object_manifests
       SET status = 'published', published_at_ms = coalesce(published_at_ms, @now), updated_at_ms = @now
       WHERE execution_id = @executionId AND status IN ('preparing', 'published')`,
      { executionId: known.executionId, now: Date.now() },
    );
    // The states left at this point are the two of quarantine, from which there is no way back.
    if (!isChanged) throw new Error('Artifact object manifest cannot be published');
  }

  /** Binds the files to the one who uses them from now on, in the transaction in which that becomes true. */
  commit(executionId: string, expected: ArtifactManifestCommit): ArtifactObjectManifest {
    // The row is checked in full before anything is written, so a refused commit leaves it as it
    // was.
    const known = this.get(executionId);
    if (!known) throw new Error('Artifact object manifest is not in the durable ledger');
    const { sessionId, agentToolCallId, consumerKind, consumerId, items } = expected;
    if (known.sessionId !== sessionId || known.agentToolCallId !== agentToolCallId || !consumerId.trim()) {
      throw new Error('Artifact object manifest consumer identity does not match');
    }
    // A subset is refused as well: a file left out would be bound to a user that does not know of
    // it.
    if (!listsExactly(known.manifest, items)) {
      throw new Error('Artifact object manifest does not match the pending Artifact delivery');
    }
    // The same user may commit again and gets the stored row. Files have one user, so another one
    // is refused.
    if (known.status === 'committed') {
      if (known.consumerKind === consumerKind && known.consumerId === consumerId) return known;
      throw new Error('Artifact object manifest is already bound to a different consumer');
    }
    // The condition on `published` stops a commit while the row is still `preparing` or after it
    // was claimed for quarantine.
    const isChanged = this.#change(
      `UPDATE artifact_object_manifests
       SET status = 'committed', consumer_kind = @consumerKind, consumer_id = @consumerId,
           committed_at_ms = @now, updated_at_ms = @now
       WHERE execution_id = @executionId AND status = 'published'`,
      { executionId, consumerKind, consumerId, now: Date.now() },
    );
    if (!isChanged) throw new Error('Artifact object manifest is not fully published');
    return { ...known, status: 'committed', consumerKind, consumerId };
  }

  /**
   * Claims artifacts whose tool call has ended without using them. Each is given again at every call until its files
   * are deleted and `completeQuarantine` has said so.
   */
  claimQuarantine({ maxAgeMs = dayMs, nowMs = Date.now() } = {}): ArtifactObjectManifest[] {
    // Marks the rows that are due, then reads all pending ones, so those of earlier calls and of
    // `giveUp` come along whatever their age. A row is due if its tool call has failed, was
    // cancelled or no longer exists; a call in any other state protects it. With `nowMs`
    // 100,000,000 and the default age the limit is 13,600,000: a row last changed at exactly that
    // time is taken, one changed a millisecond later is not.
    return this.#unitOfWork.run(() => {
      this.#change(
        `UPDATE artifact_object_manifests
         SET status = 'quarantine_pending', updated_at_ms = @nowMs,
             quarantine_reason = 'terminal Durable Task left an uncommitted artifact object manifest'
         WHERE status IN ('preparing', 'published') AND updated_at_ms <= @oldestMs
           AND NOT EXISTS (SELECT 1 FROM agent_tool_calls AS call
                           WHERE call.id = agent_tool_call_id AND call.status NOT IN ('failed', 'cancelled'))`,
        { nowMs, oldestMs: nowMs - maxAgeMs },
      );
      // The id settles the order of rows created in the same millisecond.
      return this.#database
        .prepare<[], ArtifactObjectManifestRow>(
          `SELECT * FROM artifact_object_manifests WHERE status = 'quarantine_pending'
           ORDER BY created_at_ms, execution_id`,
        )
        .all()
        .map(readManifestRow);
    });
  }

  /** The files that were made in conversations which are gone. Others may use them all the same. */
  listForgotten(): (ArtifactObjectManifest & { updatedAtMs: number })[] {
    // Rows that were never committed are left out, since `claimQuarantine` deals with them.
    return this.#database
      .prepare<[], ArtifactObjectManifestRow & { updated_at_ms: number }>(
        `SELECT * FROM artifact_object_manifests
         WHERE status = 'committed' AND session_id NOT IN (SELECT id FROM sessions)`,
      )
      .all()
      .map((row) => ({ ...readManifestRow(row), updatedAtMs: row.updated_at_ms }));
  }

  /** Claims files that nothing names any more, as `claimQuarantine` does with those that nobody came to use. */
  giveUp(executionId: string): void {
    // Does nothing, and does not fail, unless the row is committed. The next `claimQuarantine`
    // hands it out without waiting for an age.
    this.#change(
      `UPDATE artifact_object_manifests
       SET status = 'quarantine_pending', updated_at_ms = @now, quarantine_reason = 'deleted conversation'
       WHERE execution_id = @executionId AND status = 'committed'`,
      { executionId, now: Date.now() },
    );
  }

  /**
   * Call this after the files are deleted, with the manifest that `claimQuarantine` gave. The hash
   * ties the call to the row that was claimed.
   */
  completeQuarantine({ executionId, manifestHash }: ArtifactObjectManifest, nowMs = Date.now()): void {
    // Where the conversation is gone, nobody can ask for the same files again.
    const isGone = this.#change(
      `DELETE FROM artifact_object_manifests
       WHERE execution_id = @executionId AND manifest_hash = @manifestHash AND status = 'quarantine_pending'
         AND session_id NOT IN (SELECT id FROM sessions)`,
      { executionId, manifestHash },
    );
    // The row no longer exists, so the update below would find nothing and throw.
    if (isGone) return;
    // While the conversation exists the row stays as a mark, by which `prepareManifest` refuses
    // the same execution later.
    const isChanged = this.#change(
      `UPDATE artifact_object_manifests SET status = 'quarantined', quarantined_at_ms = @nowMs, updated_at_ms = @nowMs
       WHERE execution_id = @executionId AND manifest_hash = @manifestHash AND status = 'quarantine_pending'`,
      { executionId, manifestHash, nowMs },
    );
    // Reached when the row is not pending, as on a second call for the same claim.
    if (!isChanged) throw new Error('Artifact quarantine completion fence is invalid');
  }

  /**
   * Stores the owner and the hash that `isSame` compares on each later call. Both times start
   * equal, so the age counts from here until the next change.
   */
  #insert(input: { owner: ArtifactManifestOwner; manifest: ArtifactManifest; json: string; hash: string }): void {
    const { owner, manifest, json, hash } = input;
    this.#change(
      `INSERT INTO artifact_object_manifests
         (execution_id, execution_key, session_id, agent_tool_call_id, owner_kind, owner_id, manifest_json, manifest_hash,
          status, created_at_ms, updated_at_ms)
       VALUES (@executionId, @executionKey, @sessionId, @agentToolCallId, @ownerKind, @ownerId, @json, @hash,
               'preparing', @now, @now)`,
      {
        executionId: manifest.executionId,
        executionKey: manifest.executionKey,
        sessionId: owner.sessionId,
        agentToolCallId: owner.agentToolCallId,
        ownerKind: owner.ownerKind,
        ownerId: owner.ownerId,
        json,
        hash,
        now: Date.now(),
      },
    );
  }

  /**
   * True if at least one row matched. SQLite also counts a row that is set to the values it
   * already has, so publishing twice in one millisecond is still a change.
   */
  #change(sql: string, values: Record<string, string | number>): boolean {
    return this.#database.prepare(sql).run(values).changes > 0;
  }
}

/**
 * The hash stands for the whole manifest, so the files need no comparison of their own.
 */
function isSame(known: ArtifactObjectManifest, owner: ArtifactManifestOwner, hash: string): boolean {
  const members = ['sessionId', 'agentToolCallId', 'ownerKind', 'ownerId'] as const;
  return known.manifestHash === hash && members.every((member) => known[member] === owner[member]);
}

/** Whether the manifest lists exactly these items, in any order. */
function listsExactly({ items }: ArtifactManifest, expected: ArtifactManifestCommit['items']): boolean {
  // Makes one text of each file, such as `a 3 x` for id `a`, size 3 and hash `x`, and sorts them
  // so that the order does not count. Duplicates do count: two equal entries differ from one.
  const identities = (files: readonly (readonly unknown[])[]) =>
    canonicalizeProviderInput(files.map((file) => file.join(' ')).sort());
  return (
    identities(items.map(({ itemId, size, sha256 }) => [itemId, size, sha256])) ===
    identities(expected.map(({ id, size, contentHash }) => [id, size, contentHash]))
  );
}
