import { isRecord } from '../../shared/values/is-record.js';
import { DomainError } from '../kernel/domain-error.js';
import { sanitizePersistedText, type ToolJsonObject } from '../kernel/tool-json.js';
import { stepFailureOf } from '../modules/durable-task/durable-task-errors.js';
import { mayHaveHadEffect } from './orphaned-receipt.js';
import { sanitizeToolJson } from './persistable-tool-json.js';
import { isTerminalToolReceiptPhase, type ToolReceipt } from './tool-receipt.js';

/** A call ended midway, and nobody can tell whether it has had its effect. */
export class ToolInterruptedError extends Error {
  override readonly name = 'ToolInterruptedError';

  constructor(capability: string, options?: ErrorOptions) {
    super(interruption(capability), options);
  }
}

const interruption = (capability: string) =>
  `Tool ${capability} was interrupted and may have taken effect; check that before running it again`;

/**
 * What to throw when a call that had begun cannot be taken up again. The reason alone would have the agent repeat what
 * may be done already.
 */
export function failureToGoOn(error: unknown, { phase, capability, manifest }: ToolReceipt): unknown {
  const hasBegunWork = phase !== 'prepared' && phase !== 'awaiting_approval';
  // A recorded effect would have ended the receipt with it.
  const isInDoubt = hasBegunWork && !isTerminalToolReceiptPhase(phase) && mayHaveHadEffect(manifest, false);
  if (!isInDoubt || !(error instanceof Error)) return error;
  return new Error(`${error.message}. ${interruption(capability)}`, { cause: error });
}

/** The code of failures without one of their own. */
const plainCode = 'tool_execution_failed';

/** Well below the limit of a receipt, whatever the characters. */
const maxMessageLength = 16_000;

/** A failure as a receipt keeps it. */
export function toolFailureNote(error: unknown, retryable: boolean): ToolJsonObject {
  const { error: message, reason } = stepFailureOf(error);
  return {
    code: reason?.code ?? plainCode,
    message: sanitizePersistedText(message).slice(0, maxMessageLength),
    ...(reason?.details && { details: sanitizeToolJson(reason.details as ToolJsonObject) }),
    retryable,
  };
}

/** The failure with which the call of a receipt has ended. */
export function failureOfReceipt({ id, phase, error }: ToolReceipt): Error {
  const message = typeof error?.message === 'string' ? error.message : `Tool Receipt ${id} has ended as ${phase}`;
  if (typeof error?.code !== 'string' || error.code === plainCode) return new Error(message);
  return new DomainError(error.code, message, isRecord(error.details) ? error.details : undefined);
}
