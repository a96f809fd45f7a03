/*
 * Stores one receipt for each task item in SQLite, together with a log of events. `prepare`
 * creates the receipt or takes it up for a new attempt, `transition` moves it through its phases,
 * and `reconcileDurableTaskTerminal` ends it when its item has ended first. Input is checked and
 * turned into JSON before the transaction where possible. Inside it, a writer's lease is compared
 * with the item's row, the receipt is changed against the revision just read, and an event is
 * appended, so that receipt and log change together. The methods share one connection and its
 * prepared statements until `close`.
 */
import {
  openSQLiteConnection,
  type SQLiteConnection,
  withSQLiteTransaction,
} from '../infrastructure/sqlite/connection.js';
import { assertToolReceiptSchemaV5 } from '../infrastructure/sqlite/migrations/v5/tool-receipt-schema-v5.js';
import { hashToolJson, stableToolId, type ToolJson, type ToolJsonObject } from '../kernel/tool-json.js';
import type { DurableTaskFence } from '../modules/durable-task/durable-task-fence-repository.js';
import { endOfOrphanedReceipt, recordedEffectTables } from './orphaned-receipt.js';
import { persistableToolJson, sanitizeToolJson } from './persistable-tool-json.js';
import { readToolEvent, readToolReceipt, storedJson } from './receipt-mapping.js';
import { prepareReceiptStatements, type ReceiptLease } from './receipt-statements.js';
import type { ToolOutcome } from './tool-effects.js';
import { ToolEventLog } from './tool-event-log.js';
import {
  canTransitionToolReceipt,
  isTerminalToolReceiptPhase,
  type ToolEvent,
  type ToolReceipt,
  ToolReceiptConflictError,
  ToolReceiptLeaseError,
  type ToolReceiptPhase,
  type ToolRequest,
  toolReceiptId,
} from './tool-receipt.js';

/**
 * Both limits count the UTF-8 bytes of the JSON text, after cleaning where a fact is cleaned. The
 * smaller one applies to manifests, errors and event payloads.
 */
const maxResultBytes = 2 * 1024 * 1024;
const maxNoteBytes = 256 * 1024;

export type ToolReceiptPreparation = DurableTaskFence & ToolRequest;

export interface ToolReceiptTransition {
  receiptId: string;
  /** The writer's last sight of the receipt. */
  expectedRevision: number;
  fence: DurableTaskFence;
  phase: ToolReceiptPhase;
  options?: {
    /** Only with `completed`. */
    result?: ToolOutcome;
    /**
     * Accepted only with `failed`, `cancelled`, `needs_attention` or `running`.
     */
    error?: ToolJsonObject;
    /** `receipt.<phase>` unless named. */
    eventType?: string;
    eventPayload?: ToolJson;
  };
}

/**
 * The receipts of the workspace. Only the holder of the item's live lease, over exactly the resource keys of the plan,
 * can write to one. Joins a transaction of the caller with a savepoint of its own.
 */
export class ToolReceiptSQLite {
  readonly #database: SQLiteConnection;
  readonly #ownsDatabase: boolean;
  readonly #statements: ReturnType<typeof prepareReceiptStatements>;
  readonly #events: ToolEventLog;
  #isClosed = false;

  /** A path is opened, and closed again with the store. */
  constructor(database: SQLiteConnection | string, busyTimeoutMs = 5000) {
    // A connection handed in by the caller is left open, both by `close` and when the constructor
    // fails.
    this.#ownsDatabase = typeof database === 'string';
    this.#database =
      typeof database === 'string'
        ? openSQLiteConnection(database, { busyTimeoutMs: Math.max(0, Math.floor(busyTimeoutMs)) })
        : database;
    // If the schema or a statement does not fit, the caller never gets a store to close, so a
    // connection opened here has to be closed here.
    try {
      assertToolReceiptSchemaV5(this.#database);
      this.#statements = prepareReceiptStatements(this.#database);
      this.#events = new ToolEventLog(this.#database);
    } catch (error) {
      if (this.#ownsDatabase) this.#database.close();
      throw error;
    }
  }

  /** Begins the receipt of an item, or takes it up again for a new attempt. One that has ended is given as it is. */
  prepare(input: ToolReceiptPreparation): ToolReceipt {
    this.#requireOpen();
    const timestamp = Date.now();
    const manifestJson = persistableToolJson('Tool manifest', input.manifest, maxNoteBytes);
    checkManifest(input);
    // What must stay the same over all attempts of an item. Attempt and lease are left out because
    // they change with each attempt. The manifest is represented by its hash, which
    // `checkManifest` has just tied to its contents.
    const identity = {
      invocationId: stableToolId('ambrel.tool-invocation.v1', [input.durableTaskId, input.itemId]),
      durableTaskId: input.durableTaskId,
      itemId: input.itemId,
      sessionId: input.sessionId,
      capability: input.capability,
      specVersion: input.specVersion,
      adapterId: input.adapterId,
      adapterVersion: input.adapterVersion,
      adapterDigest: input.adapterDigest,
      inputHash: input.inputHash,
      manifestHash: input.manifestHash,
      policyVersion: input.policyVersion,
      approvalId: input.approvalId,
      effectKey: input.effectKey,
    };
    // Depends only on the task and the item, so a later attempt finds the receipt of an earlier
    // one.
    const id = toolReceiptId(input.durableTaskId, input.itemId);
    return this.#inTransaction(() => {
      // Comes before the lookup, so even a receipt that has ended is returned only to the holder
      // of the lease.
      const lease = this.#heldLease(input, input.manifest.resourceKeys);
      const stored = this.get(id);
      if (stored) {
        // An approval missing on both sides is undefined on both and passes. One that is present
        // on just one side is a conflict.
        for (const [field, value] of Object.entries(identity)) {
          if (stored[field as keyof typeof identity] === value) continue;
          throw new ToolReceiptConflictError(`Tool Receipt ${id} has a conflicting ${field}`);
        }
        return this.#resume(stored, { ...lease, attempt: input.attempt, timestamp });
      }
      // A null column is read back as an absent `approvalId`, which is what the comparison above
      // relies on.
      const approvalId = input.approvalId ?? null;
      this.#statements.insert.run({
        ...identity,
        ...lease,
        id,
        attempt: input.attempt,
        approvalId,
        manifestJson,
        timestamp,
      });
      this.#note(id, 'receipt.prepared', timestamp);
      return this.#require(id);
    });
  }

  transition({ receiptId, expectedRevision, fence, phase, options = {} }: ToolReceiptTransition): ToolReceipt {
    this.#requireOpen();
    const timestamp = Date.now();
    const { result, error, eventType = `receipt.${phase}`, eventPayload } = options;
    // Done before the transaction, so a result that is too large or is no JSON throws before
    // anything is read or written.
    const resultJson = result && factJson('Tool result', result, maxResultBytes);
    const errorJson = error && factJson('Tool error', error);
    if (result && phase !== 'completed') {
      throw new ToolReceiptConflictError('Tool result may only be written to a completed Receipt');
    }
    // `running` is in the list because a call may note an error and carry on. A later completion
    // clears it.
    if (error && !['failed', 'cancelled', 'needs_attention', 'running'].includes(phase)) {
      throw new ToolReceiptConflictError('Tool error cannot be written in the current Receipt phase');
    }
    return this.#inTransaction(() => {
      const receipt = this.get(receiptId);
      if (!receipt) throw new ToolReceiptConflictError(`Tool Receipt does not exist: ${receiptId}`);
      // The keys come from the stored manifest and not from the caller, so a lease over other
      // resources cannot write to this receipt.
      const lease = this.#heldLease(fence, receipt.manifest.resourceKeys);
      if (receipt.revision !== expectedRevision) {
        throw new ToolReceiptConflictError(`Tool Receipt ${receiptId} revision changed`);
      }
      // A live lease is not enough. The fence may belong to another item, or to an attempt that
      // the receipt has not reached: once the item runs attempt 2, a receipt still at attempt 1 is
      // refused until `prepare` has taken it up.
      const { durableTaskId, itemId, attempt } = fence;
      if (receipt.durableTaskId !== durableTaskId || receipt.itemId !== itemId || receipt.attempt !== attempt) {
        throw new ToolReceiptConflictError(`Tool Receipt ${receiptId} fence identity does not match`);
      }
      if (!canTransitionToolReceipt(receipt.phase, phase)) {
        throw new ToolReceiptConflictError(`Tool Receipt cannot transition from ${receipt.phase} to ${phase}`);
      }
      // Writes the lease as just read from the item, so the receipt follows a changed expiry. The
      // revision goes up too, and the writer needs the new one from the returned receipt for its
      // next transition.
      this.#update(receipt, { phase, ...lease, resultJson, errorJson, timestamp });
      this.#note(receiptId, eventType, timestamp, eventPayload);
      return this.#require(receiptId);
    });
  }

  get(receiptId: string): ToolReceipt | undefined {
    this.#requireOpen();
    const row = this.#statements.get.get(receiptId);
    return row && readToolReceipt(row);
  }

  listEvents(receiptId: string): ToolEvent[] {
    this.#requireOpen();
    return this.#events.list(receiptId).map(readToolEvent);
  }

  countEvents(receiptId: string): number {
    this.#requireOpen();
    return this.#events.count(receiptId);
  }

  /** Ends a receipt that was left open when its item ended. Needs no lease: nobody holds the item any more. */
  reconcileDurableTaskTerminal(durableTaskId: string, itemId: string): ToolReceipt | undefined {
    this.#requireOpen();
    const timestamp = Date.now();
    return this.#inTransaction(() => {
      const receipt = this.get(toolReceiptId(durableTaskId, itemId));
      // Covers both no receipt, which gives undefined, and one that has already ended. Repeated
      // calls therefore add no second ending and no further event.
      if (!receipt || isTerminalToolReceiptPhase(receipt.phase)) return receipt;
      const item = this.#statements.item.get(durableTaskId, itemId);
      // Without a row for the item there is no end to derive, and the receipt stays open, just as
      // it does while the item may still go on.
      const end = item && endOfOrphanedReceipt(receipt.manifest, item, this.#hasEffectRecord(receipt));
      if (!end) return receipt;
      const errorJson = factJson('Tool error', end.error);
      // No lease is passed, so the receipt keeps the owner, token and expiry of its last writer.
      this.#update(receipt, { phase: end.phase, errorJson, timestamp });
      this.#note(receipt.id, `receipt.${end.phase}`, timestamp, { source: 'scheduler_terminal' });
      return this.#require(receipt.id);
    });
  }

  close(): void {
    if (this.#isClosed) return;
    // Set before the connection is closed, so a second call does nothing and the other public
    // methods throw from here on.
    this.#isClosed = true;
    if (this.#ownsDatabase) this.#database.close();
  }

  #resume(receipt: ToolReceipt, next: ReceiptLease & { attempt: number; timestamp: number }): ToolReceipt {
    // Preparing twice within one attempt is no new attempt: the receipt comes back with the same
    // revision and without an event. Going from attempt 1 to 2 takes a fresh receipt from revision
    // 0 to 1 and its fence generation from 1 to 2.
    if (isTerminalToolReceiptPhase(receipt.phase) || receipt.attempt === next.attempt) return receipt;
    const { changes } = this.#statements.resume.run({ ...next, id: receipt.id, revision: receipt.revision });
    requireChange(changes, receipt.id);
    this.#note(receipt.id, 'receipt.resumed', next.timestamp, { attempt: next.attempt });
    return this.#require(receipt.id);
  }

  /** A lease is held until somebody else has taken it, also when its time is over: the machine may have slept. */
  #heldLease(fence: DurableTaskFence, resourceKeys: readonly string[]): ReceiptLease {
    const item = this.#statements.item.get(fence.durableTaskId, fence.itemId);
    // A missing item fails the first comparison. Attempt and token must both fit, so an earlier
    // attempt loses its right to write as soon as the item has been given to another. The expiry
    // is passed on but not compared with the clock.
    if (item?.status !== 'running' || item.attempt !== fence.attempt || item.leaseToken !== fence.leaseToken) {
      throw new ToolReceiptLeaseError('Durable Task lease expired before the Tool Receipt write');
    }
    const leasedKeys = storedJson(item.resourceKeysJson, 'Durable Task resource keys');
    // Compares sorted copies, which leaves the manifest's own order alone. Keys b, a match a lease
    // over a, b, but a, a, b do not, and neither does a mere subset.
    if (
      !Array.isArray(leasedKeys) ||
      JSON.stringify([...leasedKeys].sort()) !== JSON.stringify([...resourceKeys].sort())
    ) {
      throw new ToolReceiptLeaseError('Tool manifest resourceKeys do not match the Durable Task lease');
    }
    const { leaseOwner, leaseToken, leaseExpiresAt } = item;
    return { leaseOwner, leaseToken, leaseExpiresAt };
  }

  /** What is left out stays, except that a completed receipt keeps no error. */
  #update(
    receipt: ToolReceipt,
    change: {
      phase: ToolReceiptPhase;
      resultJson?: string;
      errorJson?: string;
      timestamp: number;
    } & Partial<ReceiptLease>,
  ): void {
    // The revision read earlier goes along as a condition. A null for result or error means "not
    // given" and does not by itself erase what is stored.
    const { changes } = this.#statements.update.run({
      id: receipt.id,
      revision: receipt.revision,
      phase: change.phase,
      leaseOwner: change.leaseOwner ?? receipt.leaseOwner,
      leaseToken: change.leaseToken ?? receipt.leaseToken,
      leaseExpiresAt: change.leaseExpiresAt ?? receipt.leaseExpiresAt,
      resultJson: change.resultJson ?? null,
      errorJson: change.errorJson ?? null,
      timestamp: change.timestamp,
    });
    requireChange(changes, receipt.id);
  }

  #hasEffectRecord({ id, capability }: ToolReceipt): boolean {
    // A capability without a table of its own counts as having no record here. `mayHaveHadEffect`
    // does not take that as proof that nothing happened.
    const table = recordedEffectTables.get(capability);
    return table !== undefined && this.#statements[table].get(id) !== undefined;
  }

  #note(receiptId: string, type: string, timestamp: number, payload?: ToolJson): void {
    // Thrown within the transaction of the write, so a blank event type also prevents the change
    // of phase that it was meant to describe.
    if (!type.trim()) throw new Error('Tool event type cannot be empty');
    const payloadJson = payload === undefined ? null : factJson('Tool event', payload);
    this.#events.append({ receiptId, type, payloadJson, timestamp });
  }

  #require(receiptId: string): ToolReceipt {
    // Called only after the row was inserted or updated in the same transaction, so it must be
    // there. Reading it again gives the caller the new revision.
    return this.get(receiptId)!;
  }

  #inTransaction<T>(operation: () => T): T {
    // Nothing is awaited inside the operations, so the lease that was checked is still the one in
    // force when the receipt is written. With a savepoint, a refused write undoes its own part and
    // leaves the caller's earlier work in place.
    return withSQLiteTransaction(this.#database, operation, { nesting: 'savepoint' });
  }

  #requireOpen(): void {
    if (this.#isClosed) throw new Error('ToolReceiptSQLite is closed');
  }
}

/**
 * What has happened is cleaned, not refused: the tool cannot take it back, and an unwritten result would have it done
 * again. A plan with something in it that may not be stored is refused, because nothing has happened yet.
 */
function factJson(label: string, fact: ToolJson, maxBytes = maxNoteBytes): string {
  // Cleaning has to come first, because the check refuses what cleaning would have replaced. After
  // it, a fact can still fail for its size.
  return persistableToolJson(label, sanitizeToolJson(fact), maxBytes);
}

function checkManifest({ manifest, manifestHash, capability, specVersion }: ToolReceiptPreparation): void {
  if (
    manifest.schema !== 'ambrel.tool-effects.v1' ||
    manifest.capability !== capability ||
    manifest.specVersion !== specVersion
  ) {
    throw new ToolReceiptConflictError('Tool manifest does not match Receipt capability/specVersion');
  }
  // `map` gives a new array, so sorting does not reorder the manifest. After sorting, each ordinal
  // must equal its index: 1, 0 passes, while 0, 2 and 0, 0 both fail at index 1. A plan without
  // effects passes.
  const ordinals = manifest.effects.map(({ ordinal }) => ordinal).sort((left, right) => left - right);
  if (ordinals.some((ordinal, index) => ordinal !== index)) {
    throw new ToolReceiptConflictError('Tool manifest effect ordinals must be unique and contiguous from 0');
  }
  // Once the hash is proven here, comparing `manifestHash` in `prepare` is enough to notice a
  // changed plan.
  if (hashToolJson('ambrel.tool-manifest.v1', manifest) !== manifestHash) {
    throw new ToolReceiptConflictError('Tool manifestHash does not match the canonical manifest');
  }
}

/**
 * The update is bound to the id and the revision that was read. Zero changed rows mean that the
 * receipt no longer had that revision, and throwing keeps the event from being appended.
 */
function requireChange(changes: number, receiptId: string): void {
  if (changes !== 1) throw new ToolReceiptConflictError(`Tool Receipt ${receiptId} CAS failed`);
}
