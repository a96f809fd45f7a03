import { isDeepStrictEqual } from 'node:util';
import { list, text } from '../../shared/contracts/value-tests.js';

/** The part of a paid call that its approval must cover to the letter. */
export interface AmbrelCliApprovalEffect {
  mode: 'execute';
  args: string[];
  cwdId: string;
  assetVersionIds: string[];
  timeoutMs: number;
}

export const usualExecuteTimeoutMs = 20 * 60 * 1_000;

export function ambrelCliApprovalEffectInput({
  args,
  cwdId,
  assetVersionIds = [],
  timeoutMs,
}: {
  args: unknown;
  cwdId?: unknown;
  assetVersionIds?: unknown;
  timeoutMs?: unknown;
}): AmbrelCliApprovalEffect {
  if (!isTextList(args)) throw new Error('Ambrel paid-operation approval argv is invalid');
  if (!isTextList(assetVersionIds)) throw new Error('Ambrel paid-operation approval asset identity is invalid');
  return {
    mode: 'execute',
    args: [...args],
    cwdId: typeof cwdId === 'string' && cwdId ? cwdId : 'session',
    assetVersionIds: [...assetVersionIds],
    timeoutMs: typeof timeoutMs === 'number' ? timeoutMs : usualExecuteTimeoutMs,
  };
}

export function assertAmbrelCliApproval(approvedInput: unknown, effect: AmbrelCliApprovalEffect): void {
  const approved = approvedInput as Record<string, unknown>;
  if (approved?.mode !== 'execute') {
    throw new Error('Ambrel paid-operation approval can only authorize execute mode');
  }
  if (!isDeepStrictEqual(ambrelCliApprovalEffectInput({ args: approved.args, ...approved }), effect)) {
    throw new Error('Ambrel paid execution does not match the approved effect');
  }
}

const isTextList = list(text());
