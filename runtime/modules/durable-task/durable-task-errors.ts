import { DomainError } from '../../kernel/domain-error.js';

/** A spec, a run id, a referenced value or an executor's output breaks the rules of durable tasks. */
export class DurableTaskValidationError extends Error {
  override readonly name = 'DurableTaskValidationError';
}

/** A reference in an input template names no value. */
export class DurableTaskInputResolutionError extends Error {
  override readonly name = 'DurableTaskInputResolutionError';
}

/** Thrown by an executor whose failure may pass when the attempt is repeated. */
export class RetryableDurableTaskError extends Error {
  override readonly name = 'RetryableDurableTaskError';
}

export class DurableTaskResourceBusyError extends Error {
  override readonly name = 'DurableTaskResourceBusyError';
  readonly resourceKey: string;

  constructor(resourceKey: string) {
    super(`Durable Task resource ${resourceKey} is in use by another Run`);
    this.resourceKey = resourceKey;
  }
}

/** Written to a step that is to run again, and to the row of its lost attempt. */
export const leaseExpiredError = 'Execution lease expired; awaiting safe recovery';

/** The error of a step whose last attempt was lost. Whether it had done its work, nobody can tell. */
export const lastAttemptLostError = 'Execution lease expired after the maximum number of attempts';

/** The text that a step keeps. The code of a business refusal stays in it, so that pages can word the failure later. */
export function durableTaskFailureMessage(error: unknown): string {
  if (error instanceof DomainError) {
    return JSON.stringify({ runtimeError: { code: error.code }, diagnostic: error.message });
  }
  return error instanceof Error ? error.message : 'Agent Tool Call execution failed';
}
