/*
 * Checks two decisions of the upgrade on plain objects, without a database: whether a task's
 * leases and receipt prove who worked on it, and what becomes of an observed generation. Each
 * table starts from values that agree with one another and changes a few fields in a row, so the
 * expected outcome follows from that change.
 */
import { describe, expect, it } from 'vitest';
import { type LegacyTaskItem, type LegacyToolReceipt, unprovenReason } from './durable-task-lease-proof-v5.js';
import {
  type JournalledExecution,
  type ObservationOutcome,
  type ProviderObservation,
  settleObservation,
} from './provider-observation-rules-v5.js';

describe('who worked on a task', () => {
  const lease = { leaseToken: 'token', leaseOwner: 'owner', leaseExpiresAtMs: 9 };
  const running: LegacyTaskItem = { ...lease, status: 'running', attempt: 2, resourceKeysJson: '["a","b"]' };
  // Only the status and the resource keys differ from the running item; the lease fields and
  // attempt 2 stay.
  const pending = { ...running, status: 'pending', resourceKeysJson: null };
  // The leases stand in the order b, a while the item names a, b, so the first row also shows that
  // order does not matter.
  const leases = [
    { ...lease, resourceKey: 'b' },
    { ...lease, resourceKey: 'a' },
  ];
  // Same lease, same attempt and a fence of 1; the rows below break one of these at a time.
  const receipt: LegacyToolReceipt = { ...lease, attempt: 2, phase: 'running', fenceGeneration: 1 };
  const mismatch = 'running_lease_identity_mismatch';

  // The resource named twice is the subtle row: two keys meet two leases, so comparing the counts
  // alone would let it pass, yet nothing asks for the lease on b.
  it.each([
    ['a lease on each of its resources', running, leases, undefined, undefined],
    ['a receipt under the same lease', running, leases, receipt, undefined],
    ['no work yet', pending, [], undefined, undefined],
    ['a receipt of another attempt', running, leases, { ...receipt, attempt: 1 }, 'receipt_attempt_mismatch'],
    ['a receipt that asks', pending, [], { ...receipt, phase: 'needs_attention' }, 'receipt_requires_attention'],
    ['a lease without work', pending, leases, undefined, 'orphan_resource_lease'],
    ['a missing lease', running, leases.slice(1), undefined, mismatch],
    ['a lease of somebody else', running, [leases[0]!, { ...leases[1]!, leaseOwner: 'other' }], undefined, mismatch],
    ['a receipt of somebody else', running, leases, { ...receipt, leaseToken: 'other' }, mismatch],
    ['a receipt without a fence', running, leases, { ...receipt, fenceGeneration: 0 }, mismatch],
    ['a resource named twice', { ...running, resourceKeysJson: '["a","a"]' }, leases, undefined, mismatch],
    ['no attempt', { ...running, attempt: 0 }, leases, undefined, mismatch],
  ] as const)('is known by %s, or asked', (_, item, itsLeases, itsReceipt, reason) => {
    // An undefined reason means that the proof holds.
    expect(unprovenReason(item, itsLeases, itsReceipt)).toBe(reason);
  });
});

describe('what was seen of a paid generation', () => {
  // Agrees with the execution and the tool call below in each field that is compared. Its phase
  // 'delivered' corresponds to 'committed' in the journal.
  const observation: ProviderObservation = {
    id: 'seen',
    sessionId: 'talk',
    vevaviId: 'canvas',
    runId: 'run',
    toolCallId: 'call',
    targetNodeId: 'node',
    command: null,
    provider: 'ambrel',
    externalExecutionId: 'remote',
    phase: 'delivered',
    fallbackJson: null,
  };
  // The number is null, which fits whatever number was observed; the row with 'other' shows that a
  // different one does not.
  const execution: JournalledExecution = {
    provider: 'ambrel',
    externalExecutionId: null,
    phase: 'committed',
    sessionId: 'talk',
    runId: 'run',
    toolCallId: 'call',
    vevaviId: 'canvas',
  };
  const toolCall = { sessionId: 'talk', vevaviId: 'canvas' };
  // No execution is known unless a row gives one, so rows without it take the path that creates a
  // record. Since known is spread last, an explicit undefined removes the tool call or the canvas.
  const settle = (seen: Partial<ProviderObservation>, known: object) =>
    settleObservation(
      { ...observation, ...seen },
      { execution: undefined, toolCall, targetVevaviId: 'canvas', ...known },
    );
  const quarantine = (reason: string) => ({ kind: 'quarantine', reason });

  // An observed 'polling' joins a committed record because an open phase may have moved on, while
  // 'delivered' against 'failed' sets two final phases against each other. The fallbacks '[]' and
  // 'null' are valid JSON but no objects, so both are refused.
  it.each<[string, Partial<ProviderObservation>, object, ObservationOutcome | object]>([
    ['joins its record', {}, { execution }, { kind: 'merge' }],
    ['joins a record that has moved on', { phase: 'polling' }, { execution }, { kind: 'merge' }],
    [
      'contradicts a final record',
      {},
      { execution: { ...execution, phase: 'failed' } },
      quarantine('provider_phase_conflict'),
    ],
    ['has a phase that nobody knows', { phase: 'x' }, { execution }, quarantine('provider_phase_conflict')],
    [
      'was another generation',
      {},
      { execution: { ...execution, externalExecutionId: 'other' } },
      quarantine('provider_identity_conflict'),
    ],
    ['cannot be read', { fallbackJson: '[]' }, { execution }, quarantine('provider_fallback_invalid')],
    ['becomes a record', { fallbackJson: '{}' }, {}, { kind: 'create', phase: 'committed' }],
    ['cannot become one', { fallbackJson: 'null' }, {}, quarantine('provider_fallback_invalid')],
    ['belongs to no call', {}, { toolCall: undefined }, quarantine('provider_identity_unresolved')],
    ['was for another canvas', {}, { targetVevaviId: 'other' }, quarantine('provider_identity_unresolved')],
    ['was for no card', { targetNodeId: null }, { targetVevaviId: undefined }, { kind: 'create', phase: 'committed' }],
    ['has no number', { externalExecutionId: '' }, {}, quarantine('provider_identity_unresolved')],
    ['has an unknown phase', { phase: 'x' }, {}, quarantine('provider_phase_unknown')],
  ])('%s', (_, seen, known, outcome) => {
    expect(settle(seen, known)).toEqual(outcome);
  });
});
