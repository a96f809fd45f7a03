import { type FailureReason, reasonOf } from '../../kernel/domain-error.js';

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

/** The last attempt of a step was lost. Whether it had done its work, nobody can tell. */
export const attemptLostCode = 'attempt_lost';
const lastAttemptLostError = 'Execution lease expired after the maximum number of attempts';
export const attemptLost = { error: lastAttemptLostError, reason: { code: attemptLostCode } };

/** What a step keeps of a failure. */
export interface StepFailure {
  error: string;
  /** Where one of our own components knew it. */
  reason?: FailureReason;
}

export function stepFailureOf(error: unknown): StepFailure {
  // The executor has only said of the cause that it may pass.
  const reason = reasonOf(error instanceof RetryableDurableTaskError ? error.cause : error);
  const message = error instanceof Error ? error.message : 'Agent Tool Call execution failed';
  return { error: message, ...(reason && { reason }) };
}

/** A failure in a column that holds one text. */
export function storedFailure({ error, reason }: StepFailure): string {
  // Earlier versions know this one by its text.
  if (!reason || reason.code === attemptLostCode) return error;
  const { code, details: values } = reason;
  return JSON.stringify({ runtimeError: { code, ...(values && { values }) }, diagnostic: error });
}

export const storedStepFailure = ({ error, reason }: Partial<StepFailure>): string | undefined =>
  error === undefined ? undefined : storedFailure({ error, ...(reason && { reason }) });

/** What places that keep one text store of a failure that is told with this message. */
export function failureText(error: unknown, message: string): string {
  const reason = reasonOf(error);
  return storedFailure({ error: message, ...(reason && { reason }) });
}

export function readStoredFailure(text: string): StepFailure {
  if (text === lastAttemptLostError) return attemptLost;
  if (!text.startsWith('{"runtimeError":')) return { error: text };
  try {
    const { runtimeError, diagnostic } = JSON.parse(text);
    const { code, values: details } = runtimeError;
    return { error: diagnostic, reason: { code, ...(details && { details }) } };
  } catch {
    // Cut short, or written by somebody else.
    return { error: text };
  }
}

/** Codes of failures whose texts say everything already. */
const untoldCodes: ReadonlySet<string> = new Set([attemptLostCode, 'command_failed', 'operation_aborted']);

/** What the model reads of a failure: the words of the tool, and the code where the instructions of the model know some. */
export function toldFailure({ error, reason }: StepFailure): string {
  if (!reason || untoldCodes.has(reason.code)) return error;
  const named = ` (${reason.code})`;
  return error.endsWith(named) ? error : error + named;
}

export const durableTaskFailureMessage = (error: unknown): string => storedFailure(stepFailureOf(error));
