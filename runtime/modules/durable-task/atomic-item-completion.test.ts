/*
 * Checks that an effect can complete its durable task item through the fence repositories while
 * the scheduler is still running that item. The helper builds a fresh database with one bound task
 * and hands the test's callback the live fence, so the callback acts in the middle of an attempt.
 * The tests then run the scheduler and look at what was stored: once after a valid completion,
 * once after completions that had to be refused.
 */
import { expect, it, onTestFinished } from 'vitest';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import type { DurableTaskExecutionContext } from './durable-task-executor.js';
import type { DurableTaskFence } from './durable-task-fence-repository.js';
import { effectRepositories, insertAgentRun, insertToolCall, testBinding, testTask } from './durable-task-fixture.js';
import { DurableTaskScheduler } from './durable-task-scheduler.js';
import { DurableTaskSQLitePort } from './durable-task-sqlite-port.js';

/** Runs a task whose executor has the repositories at hand, as an effect does. */
async function runTask(
  execute: (work: DurableTaskExecutionContext & { fence: DurableTaskFence; timestamp: number }) => void,
) {
  const { connection: database, dispose } = createWorkspaceDatabase();
  // Registered right after creation, so the database is disposed of whether the test passes or
  // fails.
  onTestFinished(dispose);
  const port = new DurableTaskSQLitePort(database);
  const { fences, atomicEffects: effects } = effectRepositories(database);
  const task = testTask('task', {});
  const binding = testBinding(task, 'run');
  // The binding names this run, and the first test reads its status back as parentStatus.
  insertAgentRun(database, 'run');
  port.createBound(task, [binding]);
  const scheduler = new DurableTaskScheduler({
    port,
    executors: new Map([
      [
        'test.run',
        {
          // Given out of order: claiming passes them through normalizeResourceKeys, and the first
          // test reads them back as ["a","b"].
          resourceKeys: () => ['b', 'a'],
          execute: async (context) => {
            const { runId, item, attempt, lease } = context;
            const fence = { durableTaskId: runId, itemId: item.id, attempt, leaseToken: lease.token };
            execute({ ...context, fence, timestamp: Date.now() });
            // Differs from the effect's output, so a scheduler that overwrote the completed step
            // would be noticed.
            return 'what the executor returns';
          },
        },
      ],
    ]),
  });
  return { database, port, fences, effects, binding, scheduler, run: () => scheduler.run('task') };
}

/**
 * outputJson is JSON text, hence the inner quotes: the attempt row keeps them, while the step read
 * back holds the plain string.
 */
const output = { outputJson: '"from the effect"', detail: 'Done by the effect' };

it('lets an effect complete its item, to which the scheduler adds nothing', async () => {
  const { database, fences, effects, binding, run } = await runTask(({ fence, timestamp }) => {
    insertToolCall(database, 'step', binding);
    expect(fences.getItemLease('task', 'item-0')).toMatchObject({
      status: 'running',
      leaseToken: fence.leaseToken,
      resourceKeysJson: '["a","b"]',
    });
    expect(fences.getTaskFence('task')).toEqual({ status: 'running', cancelRequested: false });
    expect(fences.getResourceLease('a')).toMatchObject({ durableTaskId: 'task', leaseToken: fence.leaseToken });
    expect(fences.getBinding('task', 'item-0')).toMatchObject({ agentRunId: 'run', parentStatus: 'running' });
    expect(effects.getToolEffectIdentity('task', 'item-0')).toBeUndefined(); // not projected yet

    expect(fences.completeItem({ ...fence, ...output, timestamp })).toBe(true);
    expect(fences.releaseResourceLease('a', fence)).toBe(true);
    // The right token is not enough; the attempt number has to match too.
    expect(fences.releaseResourceLease('b', { ...fence, attempt: 2 })).toBe(false);
    // The clock was set back in the meantime: the task must stay readable.
    expect(effects.completeCanaryRun('task', 1)).toBe(true);
    // Refused because the call before has already ended the task.
    expect(effects.completeCanaryRun('task', timestamp)).toBe(false);
  });
  expect(await run()).toMatchObject({
    status: 'completed',
    progress: 100,
    steps: { 'item-0': { status: 'completed', output: 'from the effect', detail: 'Done by the effect' } },
  });
  // A single row also shows that the item was not attempted a second time.
  expect(database.prepare('SELECT status, result_json FROM durable_task_attempts').raw().all()).toEqual([
    ['completed', output.outputJson],
  ]);
  expect(fences.countItems('task')).toBe(1);
});

it('refuses an effect whose lease somebody else holds, or whose task was cancelled', async () => {
  // Collected here and compared after the run, since an expectation that throws inside the
  // executor is handled as a failure of the step.
  const answers: boolean[] = [];
  const { port, fences, effects, scheduler, run } = await runTask(({ fence, timestamp }) => {
    // The change is spread last, so it overrides one field of an otherwise valid fence.
    const complete = (change: object) => fences.completeItem({ ...fence, ...output, timestamp, ...change });
    answers.push(complete({ leaseToken: 'other' }), complete({ attempt: 2 }));
    void scheduler.cancelRun('task'); // done within the call
    answers.push(complete({}), effects.completeCanaryRun('task', timestamp));
  });
  expect((await run()).status).toBe('cancelled');
  expect(answers).toEqual([false, false, false, false]);
  // Neither the refused completions nor the executor's own return value may have reached the step.
  expect((await port.read('task'))!.steps['item-0']).not.toHaveProperty('output');
});
