/*
 * Runs the receipt store against a workspace database and checks the pure rules around it: the
 * phase table, the end of an orphaned receipt and the cleaning of stored JSON. `setUp` creates a
 * task with one running item, and its helpers build fences and preparations that fit the lease of
 * a given attempt. A test calls `begin` with the next attempt before it prepares for that attempt,
 * because the store compares both with the item. The clock is faked, so that leases and timestamps
 * depend only on what a test sets.
 */
import * as fc from 'fast-check';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { hashToolJson, type ToolJson } from '../kernel/tool-json.js';
import { testTask } from '../modules/durable-task/durable-task-fixture.js';
import { endStep } from '../modules/durable-task/durable-task-record.js';
import { DurableTaskSQLitePort } from '../modules/durable-task/durable-task-sqlite-port.js';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { endOfOrphanedReceipt } from './orphaned-receipt.js';
import { persistableToolJson, sanitizeToolJson } from './persistable-tool-json.js';
import { ToolReceiptSQLite } from './receipt-sqlite.js';
import { SQLiteToolEffectLedgerRepository } from './sqlite-tool-effect-ledger-repository.js';
import type { ToolManifest } from './tool-effects.js';
import { canTransitionToolReceipt, type ToolReceiptPhase } from './tool-receipt.js';

const start = Date.parse('2026-01-01T00:00:00Z');
beforeEach(() => {
  vi.useFakeTimers({ now: start });
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * The resource keys stand in the opposite order to those of the lease in `setUp`, so every
 * successful prepare also shows that their order does not count. Being `read_only`, the plan lets
 * an orphaned receipt end as failed or cancelled instead of needing attention.
 */
const manifest: ToolManifest = {
  schema: 'ambrel.tool-effects.v1',
  capability: 'test.run',
  specVersion: 1,
  resourceKeys: ['b', 'a'],
  effects: [],
  idempotency: 'read_only',
  recovery: 'replay',
  cancellation: 'cooperative',
  requiredGates: [],
};

/** A task whose item runs for a second, at its first attempt. */
async function setUp() {
  const { connection, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  const port = new DurableTaskSQLitePort(connection);
  await port.create(testTask('task', { retry: { maxAttempts: 5, backoffMs: 0 } }));
  // Gives the item to a new attempt by overwriting its lease. The token is the attempt number as
  // text, so `fence(2)` fits only after `begin(2)`.
  const begin = (attempt: number) =>
    port.transact('task', ({ steps }) => {
      const lease = { token: `${attempt}`, owner: 'worker', expiresAt: start + 1000, resourceKeys: ['a', 'b'] };
      Object.assign(steps['item-0']!, { status: 'running', attempt, lease });
    });
  await begin(1);
  const fence = (attempt = 1) => ({ durableTaskId: 'task', itemId: 'item-0', attempt, leaseToken: `${attempt}` });
  // The hash is computed from the plan that is passed in, so a changed plan gets past the hash
  // check and fails at the rule under test. `members` come last and can override any field.
  const preparation = (attempt = 1, members: object = {}, plan = manifest) => ({
    ...fence(attempt),
    sessionId: 'session',
    capability: 'test.run',
    specVersion: 1,
    adapterId: 'adapter',
    adapterVersion: '1',
    adapterDigest: 'digest',
    inputHash: 'input',
    manifest: plan,
    manifestHash: hashToolJson('ambrel.tool-manifest.v1', plan),
    policyVersion: 'policy',
    effectKey: 'key',
    ...members,
  });
  return { port, begin, fence, preparation, receipts: new ToolReceiptSQLite(connection), connection };
}

describe('a receipt', () => {
  it('belongs to one call, whose attempts take it up in turn', async () => {
    const { begin, preparation, receipts } = await setUp();
    const first = receipts.prepare(preparation());
    expect(first).toMatchObject({ phase: 'prepared', revision: 0, fenceGeneration: 1, leaseOwner: 'worker' });
    // A second prepare in the same attempt changes nothing: the revision stays 0 and no event is
    // added, as the list of two events below confirms.
    expect(receipts.prepare(preparation())).toEqual(first);
    await begin(2);
    const second = receipts.prepare(preparation(2));
    expect(second).toMatchObject({ attempt: 2, revision: 1, fenceGeneration: 2, leaseToken: '2' });
    expect(receipts.listEvents(first.id).map(({ type, payload }) => [type, payload])).toEqual([
      ['receipt.prepared', undefined],
      ['receipt.resumed', { attempt: 2 }],
    ]);
    expect(() => receipts.prepare(preparation(2, { inputHash: 'other' }))).toThrow('has a conflicting inputHash');
    // The receipt was stored without an approval, so its undefined differs from 'new'. An approval
    // cannot be added by preparing again.
    expect(() => receipts.prepare(preparation(2, { approvalId: 'new' }))).toThrow('has a conflicting approvalId');
  });

  it('can be written by whoever holds the lease, however long the machine has slept, over exactly its resource keys', async () => {
    const { fence, preparation, receipts } = await setUp();
    // The lease holds a and b once each. The sorted lists a, a, b and a, b differ, so a repeated
    // key counts as a mismatch.
    const twiceA = { ...manifest, resourceKeys: ['a', 'a', 'b'] };
    expect(() => receipts.prepare(preparation(1, {}, twiceA))).toThrow('Tool manifest resourceKeys do not match');
    const secret = {
      ...manifest,
      effects: [{ ordinal: 0, type: 'credential.use', slots: ['/home/me'] }],
    } as ToolManifest;
    expect(() => receipts.prepare(preparation(1, {}, secret))).toThrow('cannot be persisted at $.effects[0].slots[0]');
    const { id } = receipts.prepare(preparation());
    const run = (expectedRevision = 0, attempt = 1) =>
      receipts.transition({ receiptId: id, expectedRevision, fence: fence(attempt), phase: 'running' });
    const lost = 'Durable Task lease expired before the Tool Receipt write';
    // Attempt 2 has not begun, so the fence fits neither the attempt nor the token of the item.
    // The next case holds the lease and fails on the revision alone.
    expect(() => run(0, 2)).toThrow(lost);
    expect(() => run(7)).toThrow(`Tool Receipt ${id} revision changed`);
    // The lease was due to end one second after the start, and eight hours have now gone by. The
    // item still carries the same token, so the write goes through.
    vi.setSystemTime(start + 8 * 60 * 60_000);
    expect(run().revision).toBe(1);
  });

  it('keeps the result of a completed call, but none of its secrets', async () => {
    const { fence, preparation, receipts } = await setUp();
    const { id } = receipts.prepare(preparation());
    // Reads the current revision before each move, so that a refusal here comes from the rules on
    // phases, errors and sizes and not from a stale revision.
    const move = (phase: ToolReceiptPhase, options?: object) =>
      receipts.transition({
        receiptId: id,
        expectedRevision: receipts.get(id)!.revision,
        fence: fence(),
        phase,
        options,
      });
    expect(() => move('completed')).toThrow('Tool Receipt cannot transition from prepared to completed');
    move('running');
    // A running receipt may move to running again and keep an error meanwhile. The completion
    // further down has to remove it.
    move('running', { error: { message: 'not yet' } });
    expect(() => move('staging', { error: {} })).toThrow('Tool error cannot be written');
    // The text alone fills the 2 MiB, and the JSON around it takes the result over the limit. The
    // refusal leaves the receipt running, so the next move can still complete it.
    expect(() => move('completed', { result: { value: 'a'.repeat(2 * 1024 * 1024) } })).toThrow(
      'Tool result exceeds the 2097152-byte limit',
    );
    // `Headers` is dropped for its name, whatever its case, while the path inside `text` is
    // replaced and the words around it stay.
    const done = move('completed', {
      result: { value: [{ text: 'in C:\\films', Headers: {} }] },
      eventType: 'test.done',
      eventPayload: { path: '/home/me/a', count: 1 },
    });
    expect(done).toMatchObject({ phase: 'completed', result: { value: [{ text: 'in [redacted-path]' }] } });
    expect(done).not.toHaveProperty('error');
    // The fourth event after the prepare and two moves to running: the refused moves have left
    // none.
    expect(receipts.listEvents(id).at(-1)).toMatchObject({
      sequence: 4,
      type: 'test.done',
      payload: { path: '[redacted-path]', count: 1 },
    });
    expect(() => move('failed')).toThrow('cannot transition from completed');
  });

  it('is closed after its item has ended, once', async () => {
    const { port, preparation, receipts } = await setUp();
    const { id } = receipts.prepare(preparation());
    const reconcile = () => receipts.reconcileDurableTaskTerminal('task', 'item-0');
    // The item is still running, so the receipt comes back as it was.
    expect(reconcile()).toMatchObject({ phase: 'prepared' });
    await port.transact('task', ({ steps }) => {
      endStep(steps['item-0']!, 'failed', '');
      steps['item-0']!.error = 'No such file: /home/me/film.mov';
    });
    const error = { code: 'scheduler_failed', message: 'No such file: [redacted-path]', retryable: false };
    expect(reconcile()).toMatchObject({ phase: 'failed', error });
    // The receipt is now in a terminal phase, so a second call returns it unchanged. The count of
    // two below covers the prepare and this one ending.
    expect(reconcile()).toEqual(receipts.get(id));
    expect(receipts.countEvents(id)).toBe(2);
    expect(receipts.reconcileDurableTaskTerminal('other', 'item-0')).toBeUndefined();
  });

  // The columns are the approval at prepare, the one given on completion, whether completion
  // succeeds, and what is stored afterwards. Undefined on completion leaves the member out and
  // accepts whatever is stored. Null is an explicit statement that there is none, so it conflicts
  // with 'old' but agrees with an empty column.
  it.each([
    [undefined, undefined, true, null],
    [undefined, 'new', true, 'new'],
    ['old', undefined, true, 'old'],
    ['old', 'new', false, 'old'],
    ['old', null, false, 'old'],
    [undefined, null, true, null],
  ])('that has approval %s is completed with %s: %s', async (given, approvalId, expected, kept) => {
    const { fence, preparation, receipts, connection } = await setUp();
    const { id } = receipts.prepare(preparation(1, { approvalId: given }));
    const ledger = new SQLiteToolEffectLedgerRepository(connection);
    const complete = (expectedRevision: number) =>
      ledger.completeReceipt({
        ...fence(),
        receiptId: id,
        expectedRevision,
        outcomeJson: '{"value":1}',
        timestamp: start,
        ...(approvalId !== undefined && { approvalId }),
      });
    expect(complete(0)).toBe(false); // not running yet
    // Takes the receipt to revision 1, which the next call to `complete` expects.
    receipts.transition({ receiptId: id, expectedRevision: 0, fence: fence(), phase: 'running' });
    expect(complete(1)).toBe(expected);
    expect(ledger.getReceipt(id)?.approvalId ?? null).toBe(kept);
  });
});

it('goes through its phases in one direction', () => {
  const ends: ToolReceiptPhase[] = ['completed', 'failed', 'cancelled'];
  const always: ToolReceiptPhase[] = ['needs_attention', 'cancel_requested'];
  // The order matters: each slice below starts at the phase itself. A receipt may thus stay where
  // it is or skip ahead, but not go back: `slice(2)` lets staging move to staging, validating or
  // publishing.
  const working: ToolReceiptPhase[] = ['running', 'waiting_external', 'staging', 'validating', 'publishing'];
  const allowed: Record<ToolReceiptPhase, ToolReceiptPhase[]> = {
    prepared: ['awaiting_approval', 'running', 'failed', 'cancelled', ...always],
    awaiting_approval: ['running', 'failed', 'cancelled', ...always],
    running: [...working, ...ends, ...always],
    waiting_external: [...working.slice(1), ...ends, ...always],
    staging: [...working.slice(2), ...ends, ...always],
    validating: [...working.slice(3), ...ends, ...always],
    publishing: [...working.slice(4), ...ends, ...always],
    cancel_requested: [...ends, 'needs_attention'],
    completed: [],
    failed: [],
    cancelled: [],
    needs_attention: [],
  };
  const phases = Object.keys(allowed) as ToolReceiptPhase[];
  // Tries every pair of the twelve phases, 144 in all, so a transition that is allowed by mistake
  // fails as surely as one that is missing.
  for (const from of phases) {
    expect(phases.filter((to) => canTransitionToolReceipt(from, to)).sort(), from).toEqual(allowed[from].sort());
  }
});

describe('the end of a receipt that its item has left behind', () => {
  const unsafe = { idempotency: 'none' } as const;
  const collect = { capability: 'asset.catalog.collect', idempotency: 'effect_key' } as const;
  // The rows with `collect` differ only in the record: without one the effect did not happen, so
  // the failure is plain. The last row keeps the capability `test.run`, which has no record table,
  // so its effect may have happened unseen even though no record was found.
  it.each([
    ['running', {}, false, undefined],
    ['completed', {}, false, 'needs_attention scheduler_completed_without_receipt'],
    ['failed', {}, false, 'failed scheduler_failed'],
    ['skipped', {}, false, 'cancelled scheduler_cancelled'],
    ['failed', unsafe, false, 'needs_attention external_effect_terminal_unknown'],
    ['failed', collect, false, 'failed scheduler_failed'],
    ['failed', collect, true, 'needs_attention external_effect_terminal_unknown'],
    ['failed', { idempotency: 'effect_key' }, false, 'needs_attention external_effect_terminal_unknown'],
  ] as const)('%s with %j (recorded: %s) is %s', (status, members, hasRecord, expected) => {
    const end = endOfOrphanedReceipt({ ...manifest, ...members }, { status, error: null, detail: null }, hasRecord);
    expect(end && `${end.phase} ${end.error.code}`).toBe(expected);
  });
});

// Whatever `sanitizeToolJson` returns has to pass the check in `persistableToolJson`, which
// refuses any text that cleaning would change again. Cleaning must therefore settle in one pass.
it('can store whatever was cleaned', async () => {
  const secrets = [
    'Bearer abcdefgh',
    '/home/me/a',
    'C:\\a\\b',
    '\\\\host\\share',
    '?token=a&sig=b',
    '/Users/',
    '"',
    ' ',
    'x',
  ];
  // The fragments are joined without a separator, so that a path or credential can also arise
  // across a seam, as when '/Users/' is followed by 'x'.
  const text = fc.array(fc.constantFrom(...secrets), { maxLength: 6 }).map((parts) => parts.join(''));
  // `title` and `headersCount` are names that may be stored and the others are refused.
  // `headersCount` shows that a name is matched as a whole and not by its beginning.
  const names = fc.constantFrom('title', 'cwd', 'Api-Key', 'set-cookie', 'signed_url', 'headers', 'headersCount');
  const { value } = fc.letrec<{ value: ToolJson }>((tie) => ({
    value: fc.oneof({ maxDepth: 3 }, text, fc.integer(), fc.array(tie('value')), fc.dictionary(names, tie('value'))),
  }));
  await fc.assert(
    fc.property(value, (given) => {
      const clean = sanitizeToolJson(given);
      expect(JSON.parse(persistableToolJson('Clean', clean, 1e6))).toEqual(clean);
    }),
  );
  expect(sanitizeToolJson({ title: 'a/b', headersCount: 1, Cwd: 'x' })).toEqual({ title: 'a/b', headersCount: 1 });
});
