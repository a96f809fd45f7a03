import type { DurableTaskRecord } from './durable-task-record.js';

/** Where tasks are kept. All work is done during the call, transaction included. */
export interface DurableTaskSchedulerPort {
  /** Fails when the id exists. */
  create(record: DurableTaskRecord): Promise<void>;
  read(runId: string): Promise<DurableTaskRecord | undefined>;
  /**
   * Stores what `change` does to the record, or nothing when it throws. A resource key that a running step needs and
   * another task holds fails it with `DurableTaskResourceBusyError`. Leases are judged at `timestamp`; without one, at
   * the record's own last change.
   */
  transact<T>(runId: string, change: (record: DurableTaskRecord) => T, timestamp?: number): Promise<T>;
}
