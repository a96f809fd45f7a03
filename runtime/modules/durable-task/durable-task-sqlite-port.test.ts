/*
 * Runs `DurableTaskSQLitePort` against a real workspace database that is made anew for each test.
 * Tasks are written through `create`, `createBound` and `transact`, and the outcome is checked
 * both by reading the task back and by querying the tables directly. The groups cover the stored
 * record and its rules, the leases on resource keys, the rows of attempts, the bindings to tool
 * calls, and the opening and closing of the store. Time is passed in as numbers relative to
 * `createdAt`, so no test has to wait.
 */
import { describe, expect, it, onTestFinished } from 'vitest';
import { createDatabase, createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { DurableTaskResourceBusyError } from './durable-task-errors.js';
import { insertAgentRun, insertToolCall, testBinding, testTask } from './durable-task-fixture.js';
import { aggregateRun, type DurableTaskRecord, endStep, requireDurableTaskStep } from './durable-task-record.js';
import { DurableTaskBindingConflictError, DurableTaskSQLitePort } from './durable-task-sqlite-port.js';

/**
 * The port shares the connection with the test, which can therefore look at or change rows behind
 * its back. `path` is there for a test that wants a second store on the same file.
 */
function setUp() {
  const { connection: database, path, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  const revision = (id: string) =>
    database.prepare('SELECT revision FROM durable_tasks WHERE task_id = ?').pluck().get(id);
  return { database, path, port: new DurableTaskSQLitePort(database), revision };
}

/** What a claim does to the only step of a task. */
function claim(record: DurableTaskRecord, { at, until, keys }: { at: number; until: number; keys: string[] }): void {
  const step = record.steps['item-0']!;
  // Raised before the lease is made, because the token carries the number: the first claim gives
  // `token-1`.
  step.attempt += 1;
  step.status = 'running';
  step.lease = { token: `token-${step.attempt}`, owner: 'worker', expiresAt: until, resourceKeys: keys };
  // The time of the change; the tests on expiry and on attempt rows count from it.
  record.updatedAt = at;
}

describe('a stored task', () => {
  it('comes back as it was written', async () => {
    const { port, revision } = setUp();
    // `constructor` is also a name that plain objects inherit, so a lookup of steps by id must not
    // mistake the inherited member for a step.
    const task = testTask('task', { retry: { maxAttempts: 2, backoffMs: 0 }, weight: 0.5 }, { id: 'constructor' });
    await port.create(task);
    expect(await port.read('task')).toEqual(task);
    const written = await port.transact('task', (record) => {
      const step = requireDurableTaskStep(record, 'constructor');
      // The step is ended and then claimed again, so that the traces of an ended step and a live
      // lease are stored together.
      endStep(step, 'failed', 'detail');
      Object.assign(step, { error: 'error', output: { a: [null] } });
      record.fatalItemId = 'constructor';
      record.cancelRequested = true;
      claim(record, { at: task.createdAt, until: task.createdAt + 9, keys: ['key'] });
      // What the mutator returns comes out of `transact`. The copy keeps the expected value
      // independent of the record that the port works on.
      return structuredClone(record);
    });
    expect(await port.read('task')).toEqual(written);
    expect(revision('task')).toBe(1);
    // A change that alters nothing still counts as a write: the record stays equal while the
    // revision goes from 1 to 2.
    await port.transact('task', () => {});
    expect(await port.read('task')).toEqual(written);
    expect(revision('task')).toBe(2);
    expect(await port.read('other')).toBeUndefined();
  });

  // Each row is a message and the change that provokes it. Removing a step and altering its
  // `maxAttempts` both count as a change of identity. For the item used here an attempt of 2 is
  // already one too many.
  it.each<[string, (record: DurableTaskRecord) => unknown]>([
    ['Durable Task Run ID is immutable', (record) => (record.id = 'other')],
    ['Durable Task spec is immutable after creation', (record) => (record.spec.summary = 'Other')],
    ['Durable Task Run createdAt is immutable after creation', (record) => (record.createdAt -= 1)],
    ['Step item-0 identity is immutable after creation', (record) => delete record.steps['item-0']],
    ['Step item-0 identity is immutable after creation', (record) => (record.steps['item-0']!.maxAttempts = 2)],
    ['Durable Task Run updatedAt must not precede createdAt', (record) => (record.updatedAt = record.createdAt - 1)],
    ['Durable Task Run progress must be 0–100', (record) => (record.progress = 101)],
    ['Step item-0 attempt exceeds maxAttempts', (record) => (record.steps['item-0']!.attempt = 2)],
    ['Running Step item-0 is missing a lease', (record) => (record.steps['item-0']!.status = 'running')],
    ['Durable Task Port transaction mutator must be synchronous', async () => {}],
  ])('refuses a change that breaks its rules: %s', async (message, change) => {
    const { port, revision } = setUp();
    const task = testTask('task', {});
    await port.create(task);
    await expect(
      port.transact('task', (record) => {
        // A permitted change made ahead of the forbidden one, so that the comparison below shows
        // that nothing of a refused change is kept.
        record.cancelRequested = true;
        const result = change(record);
        // Most rows are assignments that yield a value. Only a promise is handed on, since that is
        // what the rule about synchronous mutators looks at.
        return result instanceof Promise ? result : undefined;
      }),
    ).rejects.toThrow(expect.objectContaining({ message, name: 'DurableTaskSQLitePortError' }));
    expect(await port.read('task')).toEqual(task);
    expect(revision('task')).toBe(0);
  });

  it('is made only once', async () => {
    const { port } = setUp();
    await port.create(testTask('task', {}));
    // The rival has two items, so the single item read back afterwards proves that the first task
    // was not replaced.
    await expect(port.create(testTask('task', {}, {}))).rejects.toThrow('Durable Task Run task already exists');
    expect((await port.read('task'))!.spec.items).toHaveLength(1);
  });
});

describe('a resource key', () => {
  it('has one holder, until that lease has expired and another task takes it', async () => {
    const { port, database } = setUp();
    const [first, second] = [testTask('first', {}), testTask('second', {})];
    // `updatedAt` must not precede `createdAt`, and the two tasks may have been made at different
    // milliseconds, so the later one is the start for both.
    const start = Math.max(first.createdAt, second.createdAt);
    await port.create(first);
    await port.create(second);
    await port.transact('first', (record) => claim(record, { at: start, until: start + 100, keys: ['canvas', 'a'] }));
    const take = (at: number) => () =>
      port.transact('second', (record) => claim(record, { at, until: at + 100, keys: ['b', 'canvas'] }));
    // The lease runs until start + 100. At start + 99 the key is still held, and at start + 100 it
    // is free: a lease has ended at the very moment of `expiresAt`.
    await expect(take(start + 99)()).rejects.toEqual(new DurableTaskResourceBusyError('canvas'));
    // `b` was free, but the claim fails as a whole, and the task stays as it was.
    expect(await port.read('second')).toEqual(second);
    await take(start + 100)();
    const holders = () =>
      database.prepare('SELECT resource_key, task_id FROM durable_resource_leases ORDER BY 1').raw().all();
    // `first` still holds `a` although its lease has expired: taking `canvas` moves that one row
    // and leaves the other keys of the old holder alone.
    expect(holders()).toEqual([
      ['a', 'first'],
      ['b', 'second'],
      ['canvas', 'second'],
    ]);
    // The loser writes again, at its old time, and takes nothing back when it says what time it is.
    await port.transact('first', () => {}, start + 101);
    // Three rows become two: at start + 101 the lease of `first` is over, so its hold on `a` goes
    // too.
    expect(holders()).toHaveLength(2);
  });

  it('is free at once after a start, whatever the clock says', async () => {
    const { port } = setUp();
    const task = testTask('task', {});
    await port.create(task);
    // A billion milliseconds is more than eleven days, so the lease cannot run out by itself
    // during the test.
    const until = task.createdAt + 1e9;
    await port.transact('task', (record) => claim(record, { at: task.createdAt, until, keys: ['canvas'] }));
    port.expireLeases();
    // The lease stays in the record with an end of 0, which is past at any time.
    expect((await port.read('task'))!.steps['item-0']!.lease!.expiresAt).toBe(0);
    const next = testTask('next', {});
    await port.create(next);
    // There is no assertion because none is needed: a key that was still held would reject here
    // and fail the test.
    await port.transact('next', (record) => claim(record, { at: next.createdAt, until, keys: ['canvas'] }));
  });
});

it('closes the row of an attempt that was lost in the change in which the next one began', async () => {
  const { port, database } = setUp();
  const task = testTask('task', { retry: { maxAttempts: 2, backoffMs: 0 } });
  await port.create(task);
  // The second claim comes just as the first lease ends, and nothing has called `endStep` for the
  // first attempt. Its row has to be closed by the write that starts the second.
  for (const at of [task.createdAt, task.createdAt + 10]) {
    await port.transact('task', (record) => claim(record, { at, until: at + 10, keys: [] }));
  }
  await port.transact('task', (record) => {
    endStep(record.steps['item-0']!, 'completed', 'done');
    // Gives the change its time, which becomes the finish of the second attempt.
    aggregateRun(record, task.createdAt + 15);
  });
  const rows = database.prepare(`
    SELECT status, lease_token, started_at_ms - ?, finished_at_ms - ? FROM durable_task_attempts ORDER BY attempt`);
  // Times are offsets from `createdAt`. The first attempt runs from 0 to 10, where the second
  // begins, and the second from 10 to 15. The lost attempt keeps its own token and ends as
  // `retry_wait`.
  expect(rows.raw().all(task.createdAt, task.createdAt)).toEqual([
    ['retry_wait', 'token-1', 0, 10],
    ['completed', 'token-2', 10, 15],
  ]);
});

describe('a task that works for a tool call', () => {
  // `createBound` works synchronously, unlike `create`, so it is not awaited, and its refusals are
  // caught with `toThrow` instead of `rejects`.
  function setUpBound() {
    const { port, database } = setUp();
    insertAgentRun(database, 'run');
    const task = testTask('task', {});
    const binding = testBinding(task, 'run');
    port.createBound(task, [binding]);
    return { port, database, task, binding };
  }

  it('is found through it, and belongs to one call', async () => {
    const { port, binding } = setUpBound();
    expect(port.findBinding('run', binding.toolCallId)).toEqual(binding);
    expect(port.listSingleToolBindingsForAgentRun('run')).toEqual([binding]);
    const rival = testTask('rival', {});
    const rivalBinding = testBinding(rival, 'run', { toolCallId: binding.toolCallId });
    expect(() => port.createBound(rival, [rivalBinding])).toThrow('UNIQUE');
    // The task and its bindings are stored together or not at all: the clash on the tool call
    // leaves no `rival` behind.
    expect(await port.read('rival')).toBeUndefined();
  });

  it('is refused with a binding that does not fit', () => {
    const { port } = setUpBound();
    // Has two items, the second with another capability, so that number, capability and owner of
    // the bindings can each be wrong on their own.
    const task = testTask('next', {}, { capability: 'test.other' });
    const [first, second] = [testBinding(task, 'run'), testBinding(task, 'run', { itemId: 'item-1', toolCallId: 'b' })];
    const creation =
      (...bindings: (typeof first)[]) =>
      () =>
        port.createBound(task, bindings);
    expect(creation(first)).toThrow('Bound Durable Task must provide one binding for every spec item');
    expect(creation(first, second)).toThrow('Binding item-1 capability does not match the spec');
    // Two bindings for two items pass the count, so the repeated item has to be noticed
    // separately.
    expect(creation(first, first)).toThrow('Binding item item-0 is duplicated');
    expect(creation({ ...first, toolCallId: ' a' }, second)).toThrow('bindings[0].toolCallId is invalid');
    // The capability is put right here, or its check would answer before the one on the session.
    expect(creation(first, { ...second, capability: 'test.other', sessionId: 'other' })).toThrow(
      'Bindings for one Durable Task must belong to the same Agent Run and Session',
    );
  });

  it('keeps its first projection', () => {
    const { port, database, task, binding } = setUpBound();
    const other = testTask('other', {});
    const otherBinding = testBinding(other, 'run');
    port.createBound(other, [otherBinding]);
    insertToolCall(database, 'step', binding);
    insertToolCall(database, 'other step', otherBinding);
    const project = (step: string, id = task.id) => port.setProjectedStepId(id, 'item-0', step);
    expect(project('step')).toEqual({ ...binding, projectedAgentToolCallId: 'step' });
    // The same step again is accepted and changes nothing, so the call may be repeated; a
    // different step is a conflict.
    expect(project('step').projectedAgentToolCallId).toBe('step');
    expect(() => project('other step')).toThrow(DurableTaskBindingConflictError);
    // `step` stands for the call of the first task and cannot be given to another.
    expect(() => project('step', 'other')).toThrow(DurableTaskBindingConflictError);
    expect(() => project('step', 'unknown')).toThrow('Durable Task binding does not exist');
  });

  it('is left alone by recovery once everything about it has ended', async () => {
    const { port, database, binding } = setUpBound();
    // Has no `WHERE`, which is enough because these tables hold a single row in this test. A table
    // name cannot be a bound parameter, so it is put into the text.
    const set = (table: string, status: string) => database.prepare(`UPDATE ${table} SET status = ?`).run(status);
    const unsettled = () => port.listUnsettledSingleToolTasks();
    const task = { durableTaskId: 'task', agentRunId: 'run' };
    set('agent_runs', 'completed');
    // The parent run has ended but the task is still queued, which is enough to be listed.
    expect(unsettled()).toEqual([{ ...task, status: 'queued', parentStatus: 'completed' }]);
    await port.transact('task', (record) => {
      endStep(record.steps['item-0']!, 'completed', '');
      aggregateRun(record, record.createdAt);
    });
    insertToolCall(database, 'step', binding);
    port.setProjectedStepId('task', 'item-0', 'step');
    // Task and parent have both ended, and what keeps the entry is the projected tool call, which
    // has not.
    expect(unsettled()).toEqual([{ ...task, status: 'completed', parentStatus: 'completed' }]);
    set('agent_tool_calls', 'completed');
    expect(unsettled()).toEqual([]);
    // A parent that waits for approval brings the entry back, although the task and its tool call
    // are completed.
    set('agent_runs', 'waiting_approval');
    expect(unsettled()).toEqual([{ ...task, status: 'completed', parentStatus: 'waiting_approval' }]);
    // Only where there is no agent that could have failed for another reason.
    set('agent_runs', 'failed');
    expect(unsettled()).toEqual([]);
    // With this tool call id the same failed parent is listed, so whether `failed` counts depends
    // on the id of the call.
    database.prepare("UPDATE durable_task_bindings SET tool_call_id = 'direct-image-1'").run();
    expect(unsettled()).toHaveLength(1);
    // A status given twice does not give the run twice.
    expect(port.listSingleToolBoundRunIds(['completed', 'completed'])).toEqual(['task']);
    expect(port.listSingleToolBoundRunIds(['queued'])).toEqual([]);
    // The cast gets a wrong status past the compiler, to show that it is checked at run time as
    // well.
    expect(() => port.listSingleToolBoundRunIds(['done' as 'queued'])).toThrow(
      'Durable Task Run status done is invalid',
    );
  });
});

describe('the store', () => {
  it('closes only a database that it opened itself', async () => {
    const { database, path, port } = setUp();
    const own = new DurableTaskSQLitePort(path);
    await own.create(testTask('task', {}));
    // Each store is closed twice, and the second call must do no harm. Afterwards `read` rejects,
    // while the synchronous `expireLeases` throws.
    for (const store of [own, port]) {
      store.close();
      store.close();
      await expect(store.read('task')).rejects.toThrow('Durable Task SQLite Port is closed');
      expect(() => store.expireLeases()).toThrow('Durable Task SQLite Port is closed');
    }
    // The connection was handed to `port`, so it outlives the port and is left to `dispose`.
    expect(database.open).toBe(true);
  });

  it('refuses a database without its tables', () => {
    const { connection, dispose } = createDatabase();
    onTestFinished(dispose);
    // Two columns of `durable_tasks` and the whole table of attempts are left out. The message
    // names a missing column with its table and a missing table by its name alone, and it lists
    // all of them at once.
    connection.exec(`
      CREATE TABLE durable_task_specs (task_id, schema_name, spec_json); CREATE TABLE durable_tasks (task_id, owner_id);
      CREATE TABLE durable_task_items (task_id, item_id, attempt); CREATE TABLE durable_resource_leases (task_id, item_id, attempt);
      CREATE TABLE durable_task_bindings (task_id, item_id, agent_tool_call_id);`);
    expect(() => new DurableTaskSQLitePort(connection)).toThrow(
      'Durable Task requires a completed Workspace Schema V5: durable_tasks.owner_kind, ' +
        'durable_tasks.idempotency_key, durable_task_attempts',
    );
  });
});
