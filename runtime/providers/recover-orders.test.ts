/*
 * Checks that open orders survive the replacement of a damaged database. One journal is filled and
 * backed up to a file, a second one with a database of its own recovers from that file, and its
 * unsettled orders are compared.
 */
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { ProviderExecutionJournal } from './provider-execution-journal.js';
import { noteSignedInAccount } from './signed-in-account.js';

function openJournal() {
  const { connection: database, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  noteSignedInAccount(database, 'ada');
  const journal = new ProviderExecutionJournal({ database, now: () => new Date().toISOString() });
  const order = (id: string, externalExecutionId?: string) => {
    const call = { sessionId: 'session', runId: 'run', agentToolCallId: `call of ${id}`, attempt: 1 };
    journal.createPreparedExecution({
      ...call,
      id,
      provider: 'ambrel',
      capability: 'ambrel.cli.execute',
      input: { id },
    });
    // Recovery passes over orders that are still `prepared`, so each one here is taken on to its
    // submission.
    journal.claimLease(id, 'me', 60_000);
    journal.beginSubmission(id, 'me');
    if (externalExecutionId) journal.recordSubmitted(id, 'me', externalExecutionId);
  };
  return { database, journal, order };
}

it('brings back what was ordered since the copy of a damaged database was made, with its account', async () => {
  const damaged = openJournal();
  damaged.order('in both', 'remote-1');
  damaged.order('newer', 'remote-2');
  damaged.order('unanswered');
  const path = join(temporaryFolder(), 'workspace.sqlite');
  await damaged.database.backup(path);

  const { journal, order } = openJournal();
  // Has no remote id here, so the row gives way to the one from the backup, which knows
  // 'remote-1'.
  order('in both');
  journal.recoverOrders(path);
  // A second run must neither double an order nor lose one.
  journal.recoverOrders(path);
  vi.spyOn(console, 'warn').mockImplementationOnce(() => {});
  // With no database to read, what was recovered before has to stay.
  journal.recoverOrders(join(temporaryFolder(), 'none.sqlite'));
  // The lease of 'me' was still running when the backup was made. It must not come along, or the
  // order would look as if somebody worked on it.
  expect(
    journal
      .listUnsettled()
      .map(({ id, externalExecutionId, accountId, leaseOwner }) => [id, externalExecutionId, accountId, leaseOwner]),
  ).toEqual([
    ['in both', 'remote-1', 'ada', undefined],
    ['newer', 'remote-2', 'ada', undefined],
    ['unanswered', undefined, 'ada', undefined],
  ]);
});
