/** A stored or given value breaks the rules of the store. */
export class DurableTaskSQLitePortError extends Error {
  override readonly name: string = 'DurableTaskSQLitePortError';
}

export class DurableTaskSQLiteConflictError extends DurableTaskSQLitePortError {
  override readonly name = 'DurableTaskSQLiteConflictError';

  constructor(runId: string) {
    super(`Durable Task Run ${runId} revision conflict`);
  }
}

export class DurableTaskBindingConflictError extends DurableTaskSQLitePortError {
  override readonly name = 'DurableTaskBindingConflictError';

  constructor({ durableTaskId, itemId }: { durableTaskId: string; itemId: string }, options?: ErrorOptions) {
    super(`Durable Task binding ${durableTaskId}/${itemId} is bound to a different projected Step`, options);
  }
}

export function invalid(message: string, options?: ErrorOptions): never {
  throw new DurableTaskSQLitePortError(message, options);
}

export function checkWholeNumber(value: unknown, minimum: number, label: string): void {
  if (!Number.isSafeInteger(value) || (value as number) < minimum) {
    invalid(`${label} must be a safe integer no smaller than ${minimum}`);
  }
}
