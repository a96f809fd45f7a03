import type { DurableTaskFence } from '../modules/durable-task/durable-task-fence-repository.js';
import type { ToolManifest } from './tool-effects.js';
import type { ToolReceiptPhase } from './tool-receipt.js';

/** What an effect must know of the receipt under which it happens. */
export interface ToolEffectReceipt extends DurableTaskFence {
  id: string;
  phase: ToolReceiptPhase;
  revision: number;
  sessionId: string;
  capability: string;
  specVersion: number;
  adapterDigest: string;
  inputHash: string;
  manifestHash: string;
  effectKey: string;
  manifest: ToolManifest;
  /** The stored text itself. */
  resultJson?: string;
  approvalId?: string;
}

/** What a receipt says of its approval. With an `approvalId` it takes that on, unless it names another one. */
export type ReceiptApprovalRule = { approvalId?: string | null } | { approvalIdMustBeNull: true };

export type ReceiptCompletion = {
  receiptId: string;
  expectedRevision: number;
  attempt: number;
  leaseToken: string;
  outcomeJson: string;
  timestamp: number;
} & ReceiptApprovalRule;

/** Lets an effect complete its own receipt in the transaction of its change. Runs inside that transaction. */
export interface ToolEffectLedgerRepository {
  getReceipt(receiptId: string): ToolEffectReceipt | undefined;
  /** False, and nothing written, unless the receipt runs and is as the effect last saw it. */
  completeReceipt(completion: ReceiptCompletion): boolean;
  /** Gives the sequence number. */
  appendEvent(event: { receiptId: string; type: string; payloadJson: string; timestamp: number }): number;
}
