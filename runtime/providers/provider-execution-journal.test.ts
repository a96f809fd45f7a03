/*
 * Runs the journal against a fresh workspace database for each test, with a clock that moves only
 * when told and ids that count up. The tests prepare an order, take a lease as "me" or "you", and
 * move the order through its phases by the journal's own methods. They cover the full path to
 * delivery, the binding of an attempt to one intent, the limits of a lease, and what recovery does
 * with orders that were cut short.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import type { ProviderExecution } from './provider-execution.js';
import { type PreparedExecutionInput, ProviderExecutionJournal } from './provider-execution-journal.js';

/**
 * The tool call id and the attempt find the row, so preparing this twice in one test gives the
 * same order; a second order needs another agentToolCallId or attempt.
 */
const order = {
  sessionId: 'session',
  runId: 'run',
  agentToolCallId: 'call',
  attempt: 1,
  provider: 'ambrel.cli.kling',
  capability: 'ambrel.cli.execute',
  input: { prompt: 'A boat' },
};
const minute = 60_000;

function openJournal() {
  const { connection: database, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  // The clock starts at 2030-01-01T00:00:00.000Z and the first id is execution-0.
  let [time, count] = [Date.UTC(2030, 0), 0];
  const journal = new ProviderExecutionJournal({
    database,
    now: () => new Date(time).toISOString(),
    idFactory: () => `execution-${count++}`,
  });
  const prepare = (changes: Partial<PreparedExecutionInput> = {}) =>
    journal.createPreparedExecution({ ...order, ...changes });
  return {
    journal,
    database,
    prepare,
    wait: (ms: number) => {
      time += ms;
    },
    /** An order that "me" is sending. */
    submit: (changes: Partial<PreparedExecutionInput> = {}) => {
      // The lease taken here runs out one minute after the current test time, so a single
      // wait(minute) lets it lapse.
      const { id } = prepare(changes);
      journal.claimLease(id, 'me', minute);
      return journal.beginSubmission(id, 'me');
    },
  };
}

it('follows an order from its first word to its delivery', () => {
  const { journal, submit } = openJournal();
  const { id } = submit();
  expect(journal.nextAction(id)).toBe('none');
  journal.recordSubmitted(id, 'me', 'remote-1');
  expect(journal.nextAction(id)).toBe('query');
  journal.recordPolling({ id, owner: 'me', result: { progress: 1 } });
  // Polling without a result clears the one stored before, because the undefined member overwrites
  // the value read from the row.
  expect(journal.recordPolling({ id, owner: 'me' })).not.toHaveProperty('result');
  journal.recordRemoteSucceeded(id, 'me', { media: 1 });
  journal.beginStaging(id, 'me');
  journal.markStaged(id, 'me', { files: 1 });
  expect(journal.nextAction(id)).toBe('reconcile');
  journal.beginFinalizing(id, 'me');
  expect(journal.markCommitted(id, 'me', { nodeId: 'card' })).toMatchObject({
    phase: 'committed',
    externalExecutionId: 'remote-1',
    remoteStatus: 'succeeded',
    result: { nodeId: 'card' },
  });
  // A finished order yields no lease, and the next call fails on the transition before the missing
  // lease is even looked at.
  expect(journal.claimLease(id, 'me', minute)).toBeUndefined();
  expect(() => journal.markFailed({ id, owner: 'me', code: 'late', message: 'Late' })).toThrow(
    'Provider execution cannot transition from committed to failed',
  );
});

it('keeps one order for each attempt', () => {
  const { prepare, journal } = openJournal();
  const first = prepare();
  journal.claimLease(first.id, 'me', minute);
  journal.markCancelled(first.id, 'me');
  // An empty target and an empty fallback object count as none given, so this is still the same
  // intent. The cancelled row comes back as it is, not a fresh one.
  expect(prepare({ targetNodeId: '', fallback: {} })).toMatchObject({ id: first.id, phase: 'cancelled' });
  for (const changes of [
    { input: { prompt: 'A ship' } },
    { runId: 'other' },
    { targetNodeId: 'card' },
    { fallback: 1 },
  ]) {
    expect(() => prepare(changes)).toThrow('Agent Tool Call call attempt 1 is already bound to a different Provider');
  }
  expect(prepare({ attempt: 2 }).id).not.toBe(first.id);
  expect(() => prepare({ attempt: 0 })).toThrow('Provider execution attempt must be a positive integer');
});

it('lets one executor at a time move an order, and only while its lease lasts', () => {
  const { journal, prepare, wait } = openJournal();
  const { id } = prepare();
  // Half a millisecond is rounded up to a whole one, hence the .001 at the end.
  expect(journal.claimLease(id, 'me', 0.5)).toMatchObject({ leaseExpiresAt: '2030-01-01T00:00:00.001Z' });
  // The holder may claim again, which here extends the lease to a full minute.
  expect(journal.claimLease(id, 'me', minute)).toBeDefined();
  expect(journal.claimLease(id, 'you', minute)).toBeUndefined();
  expect(() => journal.beginSubmission(id, 'you')).toThrow('lease expired or another executor');
  // The time now equals the expiry exactly. That already counts as lapsed: renewing needs a later
  // expiry, while a claim by another accepts an equal one.
  wait(minute);
  expect(() => journal.renewLease(id, 'me', minute)).toThrow('cannot be renewed');
  expect(() => journal.beginSubmission(id, 'me')).toThrow('lease expired or another executor');
  expect(journal.get(id)).toMatchObject({ phase: 'prepared' });
  expect(journal.claimLease(id, 'you', minute)).toMatchObject({ leaseOwner: 'you' });
  expect(journal.releaseLease(id, 'me')).toBe(false);
  // The longest lease is 86,400,000 ms, so the last value is one too many. NaN is refused because
  // the range check is negated as a whole and every comparison with NaN is false.
  for (const ttl of [0, -1, Number.NaN, 86_400_001]) {
    expect(() => journal.claimLease(id, 'you', ttl)).toThrow('between 1 ms and 24 h');
  }
});

it('never sends an order again whose fate a crash has hidden', () => {
  const { journal, submit, wait } = openJournal();
  const lost = submit();
  const polled = submit({ agentToolCallId: 'second' });
  journal.recordSubmitted(polled.id, 'me', 'remote-2');
  // Both leases are still live, so recovery must leave the two orders alone.
  expect(journal.recoverInterruptedExecutions()).toEqual({ submissionUnknownIds: [], releasedLeaseCount: 0 });
  wait(minute);
  // Only the polled order adds to the count: marking the lost one as unknown has already cleared
  // its lease.
  expect(journal.recoverInterruptedExecutions()).toEqual({ submissionUnknownIds: [lost.id], releasedLeaseCount: 1 });
  expect(journal.get(lost.id)).toMatchObject({ phase: 'submission_unknown', errorCode: 'submission_unknown' });

  // Recovery removed the lease, and reconciling needs a live one.
  journal.claimLease(lost.id, 'me', minute);
  expect(() => journal.beginSubmission(lost.id, 'me')).toThrow('from submission_unknown to submitting');
  expect(journal.reconcileUnknownSubmission(lost.id, 'me', 'remote-1')).toMatchObject({ phase: 'submitted' });
  // The refusal now comes from the known remote id, which is checked before the phase.
  expect(() => journal.beginSubmission(lost.id, 'me')).toThrow('cannot be submitted again');
});

it('takes every lease for that of a dead process when the runtime starts', () => {
  const { journal, submit } = openJournal();
  const { id } = submit();
  // No time has passed, so by the clock the lease is still live; the option alone makes it count
  // as lapsed.
  expect(journal.recoverInterruptedExecutions({ everyLeaseLapsed: true }).submissionUnknownIds).toEqual([id]);
});

// Resuming takes both a remote id and a recoverable code; each failing row lacks one of them. A
// RegExp stands for the expected error.
it.each<[code: string, remoteId: string | undefined, outcome: Partial<ProviderExecution> | RegExp]>([
  ['polling_incomplete', 'remote', { phase: 'submitted', remoteStatus: 'recovery_requested' }],
  ['polling_incomplete', undefined, /cannot be recovered/],
  ['artifact_reconcile_failed', 'remote', /cannot be recovered/],
])('after %s with the id %s a result can be asked for, or not', (code, remoteId, outcome) => {
  const { journal, submit } = openJournal();
  const { id } = submit();
  if (remoteId) journal.recordSubmitted(id, 'me', remoteId);
  journal.markNeedsAttention({ id, owner: 'me', code, message: 'Broken off' });
  // Marking the order gave up the lease, so it has to be claimed again before resuming.
  journal.claimLease(id, 'me', minute);
  const resume = () => journal.resumeAttentionForQuery(id, 'me');
  if (outcome instanceof RegExp) expect(resume).toThrow(outcome);
  else expect(resume()).toMatchObject(outcome);
});

it('keeps an order whose record is damaged for the user, and goes on with the others', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { journal, database, submit } = openJournal();
  const { id } = submit();
  journal.recordSubmitted(id, 'me', 'remote-1');
  const sound = submit({ agentToolCallId: 'second' });
  // Both JSON columns are cut off, but the remote id has a column of its own and survives.
  database.prepare(`UPDATE provider_executions SET input_json = '{"pro', result_json = '{' WHERE id = ?`).run(id);
  journal.recoverInterruptedExecutions({ everyLeaseLapsed: true });
  // The damaged order waits for the user, while the sound one, caught while submitting, takes the
  // usual way to submission_unknown.
  expect(journal.listUnsettled()).toMatchObject([
    { id, phase: 'needs_attention', errorCode: 'damaged_record', externalExecutionId: 'remote-1' },
    { id: sound.id, phase: 'submission_unknown' },
  ]);
  expect(journal.get(id)).not.toHaveProperty('input');
  expect(warn).toHaveBeenCalled();
});

it('frees a tool call whose order never left this machine', () => {
  const { journal, submit } = openJournal();
  const { id } = submit();
  // SQLite's LIKE ignores the case of ASCII letters, so "Fetch Failed" matches the pattern '%fetch
  // failed%'. The order also has no remote id, which recovery requires before it turns this into a
  // failure.
  journal.markNeedsAttention({ id, owner: 'me', code: 'missing_media', message: 'TypeError: Fetch Failed' });
  journal.recoverInterruptedExecutions();
  expect(journal.get(id)).toMatchObject({ phase: 'failed', errorCode: 'provider_submission_failed' });
});
