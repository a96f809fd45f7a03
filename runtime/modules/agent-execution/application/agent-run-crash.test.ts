/*
 * Replays a crash after every commit of one run. A spy on the unit of work stores the whole
 * database as bytes whenever a transaction ends, while the test drives the run from its approval
 * through two tool calls to its final answer. Each stored copy is then opened as a database of its
 * own, put through recovery and reduced to a few values. The list of those values shows what
 * survives at each point, so the order of the steps in the test must match the order of the
 * expectations.
 */
import { expect, it, vi } from 'vitest';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import { SQLiteUnitOfWork } from '../../../infrastructure/sqlite/sqlite-unit-of-work.js';
import { openApproval } from '../../../testing/approval-fixture.js';
import { createDatabase } from '../../../testing/workspace-database.js';
import { toolResultMessage } from '../domain/durable-agent-context.js';
import { SQLiteRuntimeRecoveryRepository } from '../sqlite/sqlite-runtime-recovery-repository.js';
import { RuntimeRecoveryService } from './runtime-recovery-service.js';

type Opened = ReturnType<typeof openApproval>;

/** The workspace as each commit leaves it: what a process that is killed then leaves behind. */
function keepEveryCommit({ unitOfWork, database }: Opened): Buffer[] {
  const commits: Buffer[] = [];
  // Bound before the spy replaces the method, since the mock would otherwise call itself without
  // end.
  const run = unitOfWork.run.bind(unitOfWork);
  vi.spyOn(unitOfWork, 'run').mockImplementation((operation) => {
    const result = run(operation);
    // A nested call returns while the outer transaction is still open, and nothing is committed
    // then. Skipping it leaves one copy for each outermost commit.
    if (!database.inTransaction) commits.push(database.serialize());
    return result;
  });
  return commits;
}

/** What the user finds after the next start. */
function startAgain({ copy, now, operationNodes }: Opened, commit: Buffer) {
  const { connection, dispose } = createDatabase(commit);
  try {
    // Recovery gets its own connection and unit of work, so its commits do not join the list that
    // is being replayed.
    const recovery = new SQLiteRuntimeRecoveryRepository(connection);
    const unitOfWork = new SQLiteUnitOfWork(connection);
    const service = new RuntimeRecoveryService({ recovery, unitOfWork, operationNodes, copy, now });
    service.recoverInterruptedDurableTasks();
    service.reconcileOrphanedPiDurableTaskCheckpoints();
    return readState(connection);
  } finally {
    dispose();
  }
}

function readState(connection: SQLiteConnection) {
  // Gives the first column of the first row, or undefined when no row matches, as for the call
  // 'move' before it has begun.
  const one = (sql: string) => connection.prepare<[], string | number>(sql).pluck().get();
  return {
    run: one('SELECT status FROM agent_runs'),
    conversation: one('SELECT status FROM sessions'),
    asked: one("SELECT count(*) FROM messages WHERE kind = 'approval'"),
    approved: one('SELECT count(*) FROM agent_approval_decisions'),
    moved: one("SELECT x FROM vevavi_nodes WHERE id = 'card'"),
    moving: one("SELECT status FROM agent_tool_calls WHERE tool_call_id = 'move'"),
    answered: one("SELECT count(*) FROM messages WHERE kind = 'message'"),
  };
}

it('a run that is killed at any moment comes back with what it had done, and says how it stands', () => {
  const opened = openApproval();
  const { runId, pause, decide, storedMessages, toolCalls, runUpdates, completion, database } = opened;
  const commits = keepEveryCommit(opened);
  const stepId = pause()!;
  decide('allow_once');
  toolCalls.completeAgentToolCall(stepId, 'written');
  const written = toolResultMessage({ toolCallId: 'call', toolName: 'write' }, { value: 'written' });
  runUpdates.update(runId, { context: { messages: [...storedMessages(), written] } });
  const move = { toolCallId: 'move', toolName: 'vevavi_layout', kind: 'vevavi_mutation', input: {} } as const;
  toolCalls.executeAtomicToolLoopStep(runId, move, () => database.exec('UPDATE vevavi_nodes SET x = 5'));
  completion.completeAgentRun({ runId, message: 'Moved it', detail: 'Done' });

  // Members left out here are not checked, because toMatchObject compares just those that are
  // named.
  const waiting = { run: 'waiting_approval', conversation: 'waiting_approval', asked: 1, approved: 0 };
  const interrupted = { run: 'queued', conversation: 'ready', approved: 1, moved: 0, answered: 0 };
  // Seven commits are expected: one each for the pause, the decision, the written result and the
  // context, two for the move, and one for the completion. The move first commits its open call,
  // which recovery turns into 'failed' with x still 0, and then x = 5 together with the completed
  // call. There is no copy with the node moved and its call still open.
  expect(commits.map((commit) => startAgain(opened, commit))).toMatchObject([
    waiting,
    interrupted,
    interrupted,
    interrupted,
    { ...interrupted, moving: 'failed' },
    { ...interrupted, moved: 5, moving: 'completed' },
    { run: 'completed', conversation: 'completed', moved: 5, answered: 1 },
  ]);
});
