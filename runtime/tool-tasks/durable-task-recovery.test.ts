/*
 * These tests check what becomes of tool calls when the process that made them dies. A death is
 * imitated by serializing the database while work is under way and opening the copy in a second
 * set of services, with or without the tool's output file. Recovery then runs on the copy, and the
 * tests read back the run's status, its steps and the outcomes its agent gets to see. Tools that
 * are held open let a test stop at a known point between start and end. Later tests also change
 * the tools between the two starts, or end the run before its task.
 */
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { createDatabase, createWorkspaceDatabase } from '../testing/workspace-database.js';
import type { TestCapability } from '../tool-runtime/tool-runtime-fixture.js';
import { heldTool, openToolTasks, type ToolTasksOptions } from './tool-tasks-fixture.js';

/**
 * Without a buffer this makes a new workspace, with one it opens the copy as the next process
 * would find it. The options are spread after the file, so a test may replace that too.
 */
function setUp(options?: ToolTasksOptions, database?: Buffer) {
  const { connection, folder, dispose } = database ? createDatabase(database) : createWorkspaceDatabase();
  onTestFinished(dispose);
  const file = join(folder, 'lines');
  return {
    ...openToolTasks(connection, { file, ...options }),
    file,
    // The file exists only once something has been written to it, so a missing one counts as no
    // lines.
    lines: () => (existsSync(file) ? readFileSync(file, 'utf8') : ''),
  };
}

/** What a process that is killed leaves behind: after each commit, and around what a tool does outside the database. */
async function keepEveryMoment(capability: TestCapability) {
  // Both halves of a moment are taken together, because recovery has to cope with a file that is
  // ahead of what the database knows.
  const moments: { database: Buffer; lines: string }[] = [];
  const keep = () => {
    // Inside a transaction nothing is kept: a process killed there would leave the state of the
    // last commit, which is a moment of its own.
    if (!opened.database.inTransaction) moments.push({ database: opened.database.serialize(), lines: opened.lines() });
  };
  // The hook reads the very constant that is being assigned here, so it must not be called before
  // setUp has returned.
  const opened = setUp({ at: keep });
  const run = opened.startRun();
  // Bound before the spy takes its place, or the mock below would call itself without end.
  const exec = opened.database.exec.bind(opened.database);
  vi.spyOn(opened.database, 'exec').mockImplementation((sql) => {
    // The statement has to run first. Only then is the transaction over and the commit part of the
    // copy.
    exec(sql);
    if (sql.startsWith('COMMIT')) keep();
    return opened.database;
  });
  await opened.call(run, capability);
  return { run, moments };
}

/** The next start, up to where the user can go on. */
async function startAgain({ database, lines }: { database: Buffer; lines: string }) {
  // The copy opens in a folder of its own, so the old lines must be put back before bootstrap, or
  // a tool that is carried on would not find what it had already written.
  const next = setUp({}, database);
  appendFileSync(next.file, lines);
  next.bootstrap();
  expect((await next.coordinator.recoverInterruptedAgentRuns()).failures).toEqual([]);
  return next;
}

describe('a tool call that is killed at any moment', () => {
  it.each<[TestCapability, object]>([
    ['test.look', { type: 'json', value: 'a text' }],
    ['test.note', { type: 'json', value: { noted: 'a text' } }],
  ])('%s is finished by the next start, once', async (capability, outcome) => {
    const { run, moments } = await keepEveryMoment(capability);
    // Guards the loop: if the hook or the spy kept nothing, there would be no moment to try and
    // the test would pass without checking anything.
    expect(moments.length).toBeGreaterThan(8);
    for (const moment of moments) {
      const { read, notes, call, coordinator } = await startAgain(moment);
      const finished = { status: 'queued', steps: ['completed'], outcomes: [outcome] };
      expect(read(run.agentRunId)).toMatchObject(finished);
      // A second pass finds the outcome already noted and the run already queued, so it must not
      // claim another change.
      expect(await coordinator.recoverInterruptedAgentRuns()).toMatchObject({ changedRunIds: [], failures: [] });
      // The agent asks for the same call again. It must get the stored outcome: a second execution
      // would add a step or a note.
      await call(run, capability);
      expect(read(run.agentRunId)).toMatchObject(finished);
      expect(notes()).toHaveLength(capability === 'test.note' ? 1 : 0);
    }
  });

  it('that cannot be repeated either did its work, or says that it may have', async () => {
    const { run, moments } = await keepEveryMoment('test.command');
    const said = new Set<string>();
    for (const moment of moments) {
      const { read, lines } = await startAgain(moment);
      const { outcomes, steps } = read(run.agentRunId);
      expect(outcomes).toHaveLength(1);
      // Splitting gives one piece more than there are matches: 'a text\n' becomes two pieces, so
      // one line, and an empty file one piece, so none. Two lines would mean that the command ran
      // twice.
      expect(lines().split('a text').length - 1).toBeLessThanOrEqual(1);
      // Only a completed step vouches for the line. After a failed one the file may hold it or
      // not, which is why the message speaks of a possible effect.
      if (steps[0] === 'completed') expect(lines()).toBe('a text\n');
      said.add(`${steps}: ${(outcomes[0] as { value: string }).value}`);
    }
    // Equality asks for both endings, so the moments must include some before and some after the
    // outcome was stored, and no third wording may turn up.
    expect(said).toEqual(
      new Set([
        'completed: wrote a text',
        'failed: The application ended while this ran. ' +
          'It may have taken effect; check that before running it again',
      ]),
    );
  });
});

/**
 * An empty set differs from no argument: recover then skips its wait of up to 250 ms, as in a
 * later pass, and still treats no run as live.
 */
const nobodyElse = new Set<string>();
/** The process of this call counts as killed, so nobody hears how it ends. */
const leave = (call: Promise<unknown>) => void call.catch(() => {});
/**
 * With this id the call has to pass isPageCommandCall, without which recovery would not turn a
 * failed run into a completed one.
 */
const pageCommand = { toolCallId: 'direct-image-1' };

describe('recovery', () => {
  it('leaves work alone that somebody in this process looks after', async () => {
    const held = heldTool();
    const { startRun, call, read, coordinator, services } = setUp({ adapters: { 'test.look': held } });
    const run = startRun();
    const answer = call(run, 'test.look', pageCommand);
    await held.begun;
    // The set names no live run, so it is only the waiting caller, seen through isCalled, that
    // protects the task here.
    const recover = () => coordinator.recoverInterruptedAgentRuns(nobodyElse);
    const untouched = { changedRunIds: [], failures: [] };
    expect(await recover()).toMatchObject(untouched);
    held.release();
    expect(await answer).toBe('done');
    // The command still has to end its run.
    expect(await recover()).toMatchObject(untouched);
    expect(read(run.agentRunId).status).toBe('running');

    // And has failed to, although the picture is there.
    services.agentRunUpdates.update(run.agentRunId, { status: 'failed', detail: 'No such approval' });
    // A settled task is left out of later passes unless its run has failed. That status brings it
    // back, and its completed step then completes the run.
    expect((await recover()).changedRunIds).toHaveLength(1);
    const detail = 'The image recovered after the app restart and was placed on the Vevavi';
    expect(read(run.agentRunId)).toMatchObject({ status: 'completed', detail });
    expect(await recover()).toMatchObject({ reconciledRunIds: [] });
  });

  // The first two rows differ only in the title, which decides between the video and the image
  // wording. The last differs in the tool: a command cannot be repeated, so its run fails.
  it.each([
    [
      '直接生成视频',
      'test.look',
      'completed',
      'The video recovered after the app restart and was placed on the Vevavi',
    ],
    ['Direct image generation', 'test.look', 'completed', 'The image recovered after the app restart and was'],
    ['Direct image generation', 'test.command', 'failed', 'The app could not recover this generation after restart.'],
  ] as const)('ends a run without an agent: %s with %s', async (title, capability, status, detail) => {
    const held = heldTool();
    const { startRun, call, database } = setUp({ adapters: { [capability]: held } });
    const run = startRun(title);
    leave(call(run, capability, pageCommand));
    await held.begun;
    // The copy is taken while the tool is held. The next start gets no held adapter, so a
    // repeatable tool can finish within the wait.
    const { read } = await startAgain({ database: database.serialize(), lines: '' });
    expect(read(run.agentRunId)).toMatchObject({ status, progress: 100, detail: expect.stringContaining(detail) });
    // No agent goes on with such a run, so no outcome is put into its context.
    expect(read(run.agentRunId).outcomes).toEqual([]);
  });

  it('queues an agent whose tool has finished without it, and tells how that went', async () => {
    const { startRun, call, read, database, services } = setUp();
    const [finished, failed, answered] = [startRun(), startRun(), startRun()];
    await call(finished, 'test.look');
    for (const run of [failed, answered]) await call(run, 'test.look').catch(() => {});
    // Removes the second message from the first two runs, as if the process had died before the
    // answer was noted, and rewrites one task as failed. The third keeps its answer.
    database.exec(`
      UPDATE agent_runs SET context_json = json_remove(context_json, '$.messages[1]') WHERE id <> '${answered.agentRunId}';
      UPDATE durable_tasks SET status = 'failed' WHERE owner_id = '${failed.agentRunId}';
      UPDATE durable_task_items SET status = 'failed', output_json = NULL, error = 'No such card'
        WHERE task_id IN (SELECT task_id FROM durable_tasks WHERE owner_id = '${failed.agentRunId}');`);
    // The process that called the tools has died.
    const next = openToolTasks(database);
    // The answered run is passed as live, so recovery works without a settlement for it and leaves
    // its status alone. The other two make up the count.
    expect(
      (await next.coordinator.recoverInterruptedAgentRuns(new Set([answered.agentRunId]))).changedRunIds,
    ).toHaveLength(2);
    const queued = { status: 'queued', progress: 92 };
    expect(read(finished.agentRunId)).toMatchObject({
      ...queued,
      detail: services.conversationCopy('durable.recovery.assetMutation'),
      outcomes: [{ type: 'json', value: 'a text' }],
    });
    expect(read(failed.agentRunId)).toMatchObject({
      ...queued,
      detail: services.conversationCopy('recovery.piWaitingAfterRestart'),
      outcomes: [{ type: 'error-text', value: 'No such card' }],
    });
    expect(read(answered.agentRunId)).toMatchObject({ status: 'running' });
  });

  it('does not hold up the start for long work, which the user can wait for or stop', async () => {
    const held = heldTool();
    const first = setUp({ adapters: { 'test.look': held } });
    const runs = [first.startRun(), first.startRun()] as const;
    for (const run of runs) void first.call(run, 'test.look');
    await held.begun;
    const again = heldTool();
    const { bootstrap, coordinator, read, services } = setUp(
      { adapters: { 'test.look': again } },
      first.database.serialize(),
    );
    bootstrap();
    // Both tasks are still carried on when the 250 ms are over, so the pass skips them and all
    // lists stay empty. Only nextEnd tells that there is more to come.
    const report = { reconciledRunIds: [], changedRunIds: [], failures: [], nextEnd: expect.any(Promise) };
    expect(await coordinator.recoverInterruptedAgentRuns()).toEqual(report);
    const [stopped, awaited] = runs.map(({ agentRunId }) => agentRunId) as [string, string];
    services.agentRunCancellationService.cancelAgentRun(stopped);
    await coordinator.cancelAgentRunTasks(stopped);
    // Started but not awaited yet: the tool is held until the release below, so waiting here would
    // never end.
    const settled = coordinator.settleAgentRunTasks(awaited);
    again.release();
    await settled;
    expect(read(awaited)).toMatchObject({ steps: ['completed'], outcomes: [{ type: 'json', value: 'done' }] });
    expect(read(stopped)).toMatchObject({ status: 'cancelled', steps: ['cancelled'] });
  });

  it('lets a run go on and end although an update has changed the tools that it had used', async () => {
    const held = heldTool();
    const first = setUp({ adapters: { 'test.command': held } });
    const run = first.startRun();
    await first.call(run, 'test.look');
    void first.call(run, 'test.command', { toolCallId: 'interrupted' });
    await held.begun;
    const changed = { specVersion: 2 };
    const { bootstrap, coordinator, read, services } = setUp(
      { tools: { 'test.look': changed, 'test.command': changed } },
      first.database.serialize(),
    );
    bootstrap();
    const warn = vi.spyOn(console, 'warn').mockReturnValue();
    onTestFinished(() => warn.mockRestore());
    await coordinator.settleAgentRunTasks(run.agentRunId);
    // Only the interrupted call is given up, with one warning. The finished one has its answer
    // already, so its changed tool does not matter.
    expect(warn).toHaveBeenCalledOnce();
    const advice = 'It may have taken effect; check that before running it again';
    expect(read(run.agentRunId)).toMatchObject({
      steps: ['completed', 'cancelled'],
      outcomes: [
        { type: 'json', value: 'a text' },
        { type: 'error-text', value: `The call was interrupted and cannot go on. ${advice}` },
      ],
    });
    const answer = { runId: run.agentRunId, message: 'Done', detail: 'Completed' };
    // A task left open would keep the run open, so this shows that giving up has really ended it.
    expect(services.agentRunCompletionService.completeAgentRun(answer)).toBe(true);
  });

  // The second column is what follows the common message: nothing for a tool that only looks, a
  // warning for one that may have left a note.
  it.each<[TestCapability, string]>([
    ['test.look', ''],
    ['test.note', '. Tool test.note was interrupted and may have taken effect; check that before running it again'],
  ])('tells the agent what an update has left in doubt: %s', async (capability, doubt) => {
    const held = heldTool();
    const first = setUp({ adapters: { [capability]: held } });
    const run = first.startRun();
    void first.call(run, capability);
    await held.begun;
    // The digest need only differ from the one stored with the call. The adapter keeps its name
    // and version, as the expected message shows.
    const { bootstrap, coordinator, read } = setUp(
      { adapters: { [capability]: { digest: 'f'.repeat(64) } } },
      first.database.serialize(),
    );
    bootstrap();
    await coordinator.recoverInterruptedAgentRuns();
    const value = `Tool Adapter adapter.of.${capability}@1 digest changed${doubt}`;
    expect(read(run.agentRunId).outcomes).toEqual([{ type: 'error-text', value }]);
  });

  it.each(['running', 'completed'] as const)(
    'ends a task of a tool that is no more, in a run that is %s',
    async (status) => {
      const held = heldTool();
      const { startRun, call, database, services } = setUp({ adapters: { 'test.note': held } });
      const run = startRun();
      leave(call(run, 'test.note'));
      await held.begun;
      // Set before the copy is taken, so the next start finds an open task under a run that is
      // either active or already over.
      services.agentRunUpdates.update(run.agentRunId, { status });
      const { coordinator, read } = setUp({ tools: { 'test.note': { itemId: 'other' } } }, database.serialize());
      const warn = vi.spyOn(console, 'warn').mockReturnValue();
      onTestFinished(() => warn.mockRestore());
      expect(await coordinator.recoverInterruptedAgentRuns()).toMatchObject({ failures: [] });
      // The first pass abandons the task and marks it as settled. Without that, each pass would
      // give it up and warn again.
      expect(await coordinator.recoverInterruptedAgentRuns()).toMatchObject({ reconciledRunIds: [], failures: [] });
      expect(warn).toHaveBeenCalledOnce();
      const isOpen = status === 'running';
      // A run that is still open goes back to the queue with an error its agent can read. A
      // completed one keeps its status, and its outcomes do not matter here.
      expect(read(run.agentRunId)).toMatchObject({
        status: isOpen ? 'queued' : status,
        steps: ['failed'],
        outcomes: isOpen ? [{ value: expect.stringContaining('cannot go on') }] : expect.anything(),
      });
    },
  );

  it('ends a task whose run has ended without it, and reports that once', async () => {
    const held = heldTool();
    const { startRun, call, database, services } = setUp({ adapters: { 'test.look': held } });
    const run = startRun();
    leave(call(run, 'test.look'));
    await held.begun;
    services.agentRunUpdates.update(run.agentRunId, { status: 'failed' });
    const { coordinator, read } = setUp({}, database.serialize());
    const { failures } = await coordinator.recoverInterruptedAgentRuns();
    // The task is cancelled first and the failure thrown afterwards, so the report tells of a
    // mismatch that is already cleared up. The second pass below therefore finds nothing.
    expect(failures).toMatchObject([{ error: expect.stringContaining('was not terminal when its parent ended') }]);
    expect(read(run.agentRunId)).toMatchObject({ status: 'failed', steps: ['failed'] });
    expect(await coordinator.recoverInterruptedAgentRuns()).toMatchObject({ reconciledRunIds: [], failures: [] });
  });

  it('does not read again what is settled, however long the run goes on', async () => {
    const { startRun, call, database } = setUp();
    const run = startRun();
    for (const toolCallId of ['a', 'b', 'c']) await call(run, 'test.look', { toolCallId });
    const { coordinator, port } = await startAgain({ database: database.serialize(), lines: '' });
    // The spy comes after the first pass, which had to read the three tasks to settle them. From
    // then on they are filtered out by id, although their run is still open.
    const read = vi.spyOn(port, 'read');
    expect((await coordinator.recoverInterruptedAgentRuns(nobodyElse)).reconciledRunIds).toEqual([]);
    expect(read).not.toHaveBeenCalled();
  });
});
