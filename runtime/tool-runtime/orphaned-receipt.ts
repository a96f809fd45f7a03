import { sanitizePersistedText, type ToolJsonObject } from '../kernel/tool-json.js';
import { readStoredFailure } from '../modules/durable-task/durable-task-errors.js';
import type { DurableTaskStepStatus } from '../modules/durable-task/durable-task-record.js';
import type { ToolManifest } from './tool-effects.js';

/** Effects that leave a record in the same transaction: without the record nothing has happened. */
export const recordedEffectTables: ReadonlyMap<string, 'tool_vevavi_effects' | 'tool_asset_effects'> = new Map([
  ['vevavi.layout.apply', 'tool_vevavi_effects'],
  ['asset.catalog.collect', 'tool_asset_effects'],
  ['vevavi.asset.project', 'tool_asset_effects'],
  ['document.html.publish', 'tool_asset_effects'],
  ['image.transform', 'tool_asset_effects'],
]);

export interface OrphanedReceiptEnd {
  phase: 'failed' | 'cancelled' | 'needs_attention';
  error: ToolJsonObject;
}

/**
 * How a receipt ends whose item has ended without it. Gives nothing while the item may still go on. Where an effect may
 * have happened unseen, only a person can tell.
 */
export function endOfOrphanedReceipt(
  manifest: ToolManifest,
  item: { status: DurableTaskStepStatus; error: string | null; detail: string | null },
  hasEffectRecord: boolean,
): OrphanedReceiptEnd | undefined {
  const { status } = item;
  if (status !== 'completed' && status !== 'failed' && status !== 'cancelled' && status !== 'skipped') return undefined;
  if (mayHaveHadEffect(manifest, hasEffectRecord)) {
    return end(
      'needs_attention',
      'external_effect_terminal_unknown',
      'Durable Task Scheduler terminated; external side effects require independent reconciliation',
    );
  }
  if (status === 'completed') {
    return end(
      'needs_attention',
      'scheduler_completed_without_receipt',
      'Durable Task Scheduler completed, but the Tool Receipt has no trusted result',
    );
  }
  return status === 'failed'
    ? end(
        'failed',
        'scheduler_failed',
        shortText(item.error && readStoredFailure(item.error).error) ?? 'Durable Task Item execution failed',
      )
    : end('cancelled', 'scheduler_cancelled', shortText(item.detail) ?? 'Durable Task Item was cancelled');
}

/** Tells whether a call that has begun, and whose receipt tells no end, may have had an effect. */
export function mayHaveHadEffect({ idempotency, capability }: ToolManifest, hasEffectRecord: boolean): boolean {
  const leavesRecord = idempotency === 'effect_key' && recordedEffectTables.has(capability);
  return idempotency !== 'read_only' && (!leavesRecord || hasEffectRecord);
}

function end(phase: OrphanedReceiptEnd['phase'], code: string, message: string): OrphanedReceiptEnd {
  return { phase, error: { code, message, retryable: false } };
}

function shortText(text: string | null): string | undefined {
  return text ? sanitizePersistedText(text).slice(0, 1000) : undefined;
}
