/*
 * Runs the coordinator against a real workspace database and compares what a call returns or
 * throws with the steps and outcomes stored for its run. Each test gets its own database from
 * setUp and starts a run in it. A call without a toolCallId reuses one default id, so repeating it
 * means the same call, and a new one must bring an id of its own. Where timing matters, a held
 * tool signals that it has begun and then stays at work. The last test opens a second runtime on
 * the same database to stand for the next start.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { runtimeStopped } from '../modules/durable-task/runtime-stopped.js';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { heldTool, openToolTasks, type ToolTasksOptions } from './tool-tasks-fixture.js';

function setUp(options?: ToolTasksOptions) {
  const { connection, dispose } = createWorkspaceDatabase();
  // Registered before the tool tasks are opened, so the database is disposed of even if opening
  // them throws.
  onTestFinished(dispose);
  return openToolTasks(connection, options);
}

describe('a tool call', () => {
  it('has its effect once, however often it is made', async () => {
    const { startRun, call, read, notes } = setUp();
    const run = startRun();
    const answer = { noted: 'a text' };
    // Both calls lead to the same task id, made from run and call id, so they share one task and
    // one answer.
    expect(await Promise.all([call(run, 'test.note'), call(run, 'test.note')])).toEqual([answer, answer]);
    expect(await call(run, 'test.note')).toEqual(answer);
    expect(notes()).toEqual(['"a text"']);
    expect(read(run.agentRunId)).toMatchObject({
      status: 'running',
      steps: ['completed'],
      outcomes: [{ type: 'json', value: answer }],
    });
    await expect(call(run, 'test.note', { input: { text: 'another' } })).rejects.toThrow(
      'Tool Call is bound to a different name or input',
    );
    // The input is checked before the task is begun, so this refusal leaves no step and the count
    // below stays at 1.
    await expect(call(run, 'test.note', { toolCallId: 'next', input: {} })).rejects.toThrow(
      'test.note text is invalid',
    );
    expect(read(run.agentRunId).steps).toHaveLength(1);
  });

  it('that fails or is stopped says so to the agent and to the run', async () => {
    const { begun, invoke } = heldTool();
    const { startRun, call, read } = setUp({
      adapters: {
        'test.look': { invoke },
        'test.command': {
          invoke: async () => {
            throw new Error('No such file');
          },
        },
      },
    });
    const run = startRun();
    const failed = { status: 'failed', message: 'No such file' };
    await expect(call(run, 'test.command')).rejects.toMatchObject(failed);

    const controller = new AbortController();
    const stopped = call(run, 'test.look', { toolCallId: 'look', signal: controller.signal });
    // Aborting earlier could stop the call before the tool is at work, which is a different path.
    await begun;
    controller.abort(new Error('Enough'));
    const message = 'This was cancelled before it ended';
    // The agent gets the fixed text, not the reason 'Enough' given to the abort.
    await expect(stopped).rejects.toMatchObject({ status: 'cancelled', message, code: 'operation_aborted' });
    expect(read(run.agentRunId)).toMatchObject({
      steps: ['failed', 'cancelled'],
      outcomes: ['No such file', expect.stringContaining(message)].map((value) => ({ type: 'error-text', value })),
    });
  });

  it('of a tool that is switched off is refused, unless a restart has interrupted it', async () => {
    const { startRun, call, services } = setUp({ tools: { 'test.look': { enabled: false } } });
    const run = startRun();
    await expect(call(run, 'test.look')).rejects.toThrow('canary does not allow new tasks');
    const started = { toolCallId: 'call', toolName: 'test_look', input: { text: 'a text' } };
    // Stores the start of a call as an interrupted process would have left it. The id is the
    // default one, so the next call without an id finds this record and may finish although the
    // tool is off.
    services.agentToolBatchService.checkpointDurableTaskToolCallStart(run.agentRunId, started);
    services.agentRunUpdates.update(run.agentRunId, { status: 'queued' });
    expect(await call(run, 'test.look')).toBe('a text');
    await expect(call(run, 'test.look', { toolCallId: 'new' })).rejects.toThrow('Tool Call is not persisted');
  });

  it('is refused for a run that has ended, and does not begin when the run ends before it', async () => {
    const { startRun, call, read, services, notes } = setUp();
    const run = startRun();
    // Not awaited on purpose: the call runs synchronously until its step is noted, and the
    // cancellation in the next statement ends the run before the tool does anything.
    const refused = call(run, 'test.note');
    services.agentRunCancellationService.cancelAgentRun(run.agentRunId);
    await expect(refused).rejects.toMatchObject({ status: 'cancelled' });
    await expect(call(run, 'test.note', { toolCallId: 'next' })).rejects.toThrow('Agent Run is not executable');
    expect(read(run.agentRunId).steps).toEqual(['cancelled']);
    expect(notes()).toEqual([]);
  });

  it('counts as done when only its end could not be stored', async () => {
    // A short lease lets recovery take over the attempt within the second that waitFor allows by
    // default.
    const { startRun, call, read, database } = setUp({ leaseDurationMs: 100 });
    const run = startRun();
    // Blocks just the update that marks an item as completed. The tool does its work and its
    // output is on record, but the end of the task cannot be stored.
    database.exec(`CREATE TRIGGER full BEFORE UPDATE ON durable_task_items WHEN NEW.status = 'completed'
      BEGIN SELECT RAISE(ABORT, 'disk is full'); END`);
    expect(await call(run, 'test.look')).toBe('a text');
    expect(read(run.agentRunId)).toMatchObject({ steps: ['running'], outcomes: [] });
    database.exec('DROP TRIGGER full');
    const outcomes = [{ type: 'json', value: 'a text' }];
    // No further call is made: the first one has already set recovery going, which writes the end
    // once the lease has expired.
    await vi.waitFor(() => expect(read(run.agentRunId)).toMatchObject({ steps: ['completed'], outcomes }));
  });

  it('shows how far it is, if it takes a moment', async () => {
    const held = heldTool();
    const { startRun, call, services } = setUp({
      adapters: {
        'test.look': {
          invoke: async (invocation, control) => {
            await control.reportProgress(30, 'Begun');
            await control.reportProgress(60, 'Nearly there');
            // Holding the tool here keeps the step running while the test polls for the later of
            // the two reports.
            return held.invoke(invocation, control);
          },
        },
      },
    });
    const run = startRun();
    const done = call(run, 'test.look');
    const step = () => services.agentRunReads.get(run.agentRunId)!.steps[0];
    await vi.waitFor(() => expect(step()).toMatchObject({ status: 'running', progress: 60, detail: 'Nearly there' }));
    held.release();
    expect(await done).toBe('done');
  });
});

it('leaves what runs as it is when the runtime stops, though the caller stops for a reason of its own', async () => {
  const { begun, invoke } = heldTool();
  const { startRun, call, read, scope, database } = setUp({ adapters: { 'test.look': { invoke } } });
  const run = startRun();
  const controller = new AbortController();
  // Added before the call, so the caller aborts with its own reason while the scope already counts
  // as aborted. The call must still reject with the reason of the runtime.
  scope.signal.addEventListener('abort', () => controller.abort(new Error('The session was closed')));
  // The expectation is attached now because the rejection comes during the drain, where it would
  // otherwise be unhandled.
  const stopped = expect(call(run, 'test.look', { signal: controller.signal })).rejects.toThrow(runtimeStopped);
  await begun;
  const state = () => database.prepare('SELECT status, attempt FROM durable_task_items').all();
  const before = [state(), read(run.agentRunId)];
  scope.cancel(new Error(runtimeStopped));
  expect(await scope.drain()).toMatchObject({ timedOut: false, resourceFailures: [] });
  await stopped;
  await expect(call(run, 'test.look')).rejects.toThrow(runtimeStopped);
  // Neither the stopped call nor the one refused afterwards has changed the item, its attempt or
  // the run.
  expect([state(), read(run.agentRunId)]).toEqual(before);

  // Opened without the held adapter, so the tool can end this time and recovery completes the
  // step.
  const next = openToolTasks(database);
  next.bootstrap();
  expect((await next.coordinator.recoverInterruptedAgentRuns()).failures).toEqual([]);
  expect(read(run.agentRunId)).toMatchObject({ status: 'queued', steps: ['completed'] });
});
