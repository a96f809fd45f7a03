import { SQLiteUnitOfWork } from '../runtime/infrastructure/sqlite/sqlite-unit-of-work.js';
import { RuntimeRecoveryService } from '../runtime/modules/agent-execution/application/runtime-recovery-service.js';
import { SQLiteRuntimeRecoveryRepository } from '../runtime/modules/agent-execution/sqlite/sqlite-runtime-recovery-repository.js';
import { createWorkspaceDatabase, type TestWorkspaceDatabase } from '../runtime/testing/workspace-database.js';
import { defaultPersistedConversationCopy } from '../shared/copy/persisted-conversation-copy.js';
import type { Benchmark } from './benchmark.js';
import { addSettledTasks } from './fixtures/settled-tasks.js';

/** One alone is over too soon to be timed. */
const passesPerRound = 50;

interface Workspace extends TestWorkspaceDatabase {
  recover(): void;
}

let large: Workspace;
let small: Workspace;

/** What a start does for the agent. Each pass finds three runs that were cut off in the middle of a tool call. */
export default {
  name: 'recover interrupted runs among 10,000 settled tasks',
  target: 1.5,

  prepare() {
    large = openWorkspace(10_000);
    small = openWorkspace(100);
  },

  subject: () => timeOfPasses(large),
  baseline: () => timeOfPasses(small),

  dispose() {
    large.dispose();
    small.dispose();
  },
} satisfies Benchmark;

/** The time of some passes, without the time that it takes to interrupt the run again. */
function timeOfPasses({ connection, recover }: Workspace): number {
  let total = 0;
  for (let pass = 0; pass < passesPerRound; pass += 1) {
    connection.exec(`
      UPDATE agent_runs SET status = 'running' WHERE status = 'queued';
      UPDATE agent_tool_calls SET status = 'running', error = NULL WHERE status = 'queued';`);
    const start = performance.now();
    recover();
    total += performance.now() - start;
  }
  return total;
}

function openWorkspace(taskCount: number): Workspace {
  const workspace = createWorkspaceDatabase();
  const { connection } = workspace;
  addSettledTasks(connection, taskCount);
  const recovery = new RuntimeRecoveryService({
    recovery: new SQLiteRuntimeRecoveryRepository(connection),
    unitOfWork: new SQLiteUnitOfWork(connection),
    operationNodes: { updateAgentToolCallVevaviNode: () => {} },
    copy: defaultPersistedConversationCopy,
    now: () => new Date().toISOString(),
  });
  return {
    ...workspace,
    recover: () => {
      recovery.recoverInterruptedDurableTasks();
      recovery.reconcileOrphanedPiDurableTaskCheckpoints();
    },
  };
}
