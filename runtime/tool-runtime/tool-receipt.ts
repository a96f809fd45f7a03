import type { ToolJson, ToolJsonObject } from '../kernel/tool-json.js';
import { stableToolId } from '../kernel/tool-json.js';
import type { ToolManifest, ToolOutcome } from './tool-effects.js';

/** The phases in which a tool works. They follow each other in this order, and each may be left out. */
export type ToolWorkingPhase = 'running' | 'waiting_external' | 'staging' | 'validating' | 'publishing';

export type ToolReceiptPhase =
  | 'prepared'
  | 'awaiting_approval'
  | ToolWorkingPhase
  | 'cancel_requested'
  | 'completed'
  | 'failed'
  | 'cancelled'
  | 'needs_attention';

/** What exactly a tool was asked to do, which never changes. */
export interface ToolRequest {
  sessionId: string;
  capability: string;
  specVersion: number;
  adapterId: string;
  adapterVersion: string;
  adapterDigest: string;
  inputHash: string;
  manifest: ToolManifest;
  manifestHash: string;
  policyVersion: string;
  approvalId?: string;
  effectKey: string;
}

/** The journal of one tool call: what was asked, how far it came, and what it gave. */
export interface ToolReceipt extends ToolRequest {
  id: string;
  invocationId: string;
  durableTaskId: string;
  itemId: string;
  /** The last that held the receipt. */
  attempt: number;
  phase: ToolReceiptPhase;
  /** Grows with every write. */
  revision: number;
  /** Grows with every attempt. */
  fenceGeneration: number;
  leaseOwner: string;
  leaseToken: string;
  /** Epoch milliseconds, like the other times. */
  leaseExpiresAt: number;
  /** The result, there only when `completed`. */
  result?: ToolOutcome;
  error?: ToolJsonObject;
  createdAt: number;
  updatedAt: number;
}

export interface ToolEvent {
  receiptId: string;
  /** Counted from 1 for each receipt. */
  sequence: number;
  type: string;
  payload?: ToolJson;
  createdAt: number;
}

/** What a write says differs from what the receipt says. */
export class ToolReceiptConflictError extends Error {
  override readonly name = 'ToolReceiptConflictError';
}

/** The writer no longer holds the item for which the receipt stands. */
export class ToolReceiptLeaseError extends Error {
  override readonly name = 'ToolReceiptLeaseError';
}

export function toolReceiptId(durableTaskId: string, itemId: string): string {
  return stableToolId('ambrel.tool-receipt.v1', [durableTaskId, itemId]);
}

const workingPhases: readonly ToolReceiptPhase[] = [
  'running',
  'waiting_external',
  'staging',
  'validating',
  'publishing',
];
const terminalPhases: readonly ToolReceiptPhase[] = ['completed', 'failed', 'cancelled', 'needs_attention'];
const allPhases: readonly ToolReceiptPhase[] = [
  'prepared',
  'awaiting_approval',
  ...workingPhases,
  'cancel_requested',
  ...terminalPhases,
];

export function isToolReceiptPhase(phase: unknown): phase is ToolReceiptPhase {
  return allPhases.includes(phase as ToolReceiptPhase);
}

export function isTerminalToolReceiptPhase(phase: ToolReceiptPhase): boolean {
  return terminalPhases.includes(phase);
}

/** Work goes forward or stays, for a note; what has ended never changes. */
export function canTransitionToolReceipt(from: ToolReceiptPhase, to: ToolReceiptPhase): boolean {
  if (isTerminalToolReceiptPhase(from)) return false;
  if (to === 'failed' || to === 'cancelled' || to === 'needs_attention') return true;
  switch (from) {
    case 'prepared':
      return to === 'awaiting_approval' || to === 'running' || to === 'cancel_requested';
    case 'awaiting_approval':
      return to === 'running' || to === 'cancel_requested';
    case 'cancel_requested':
      return to === 'completed';
    default:
      if (to === 'completed' || to === 'cancel_requested') return true;
      return workingPhases.indexOf(to) >= workingPhases.indexOf(from);
  }
}
