/*
 * Runs the activity log against an SQLite database from a fixture, where events are recorded for
 * started runs and read back either as a raw list or as the merged view of a page. The first group
 * covers what recording and listing promise: order, repeats, identity and size. The second covers
 * the merged view, including the log that the service keeps in memory between reads. The last case
 * covers what is recorded about runs after a start.
 */
import { describe, expect, it } from 'vitest';
import type { AgentActivity } from '../../../../shared/contracts/agent-execution.js';
import { openAgentExecution } from '../../../testing/agent-execution-fixture.js';

function openActivities() {
  const opened = openAgentExecution();
  const { activityEvents, sessionId, startRun, timestamp } = opened;
  const runId = startRun();
  const activity = (id: string, members: Partial<AgentActivity> = {}): AgentActivity => ({
    id,
    kind: 'system',
    status: 'running',
    createdAt: timestamp,
    updatedAt: timestamp,
    ...members,
  });
  return {
    ...opened,
    runId,
    activity,
    // The key doubles as the activity id and the timestamps are fixed, so recording one key twice
    // with the same members gives the very same JSON. That is what makes the second call count as
    // a repeat.
    record: (idempotencyKey: string, members: Partial<AgentActivity> = {}, run = { runId, sessionId }) =>
      activityEvents.record({ ...run, idempotencyKey, activity: activity(idempotencyKey, members) }),
    shown: () => activityEvents.projectSession(sessionId).activities,
  };
}

describe('an activity event', () => {
  it('follows the last one of its conversation and counts within its run', () => {
    const { record, startRun, sessionId, database, activityEvents, runId } = openActivities();
    // Moves the counter of the table to 40, so that a, b and c get 41, 42 and 43. As b belongs to
    // the other run, c follows 42 in the conversation but is second in its own run.
    database.exec("INSERT INTO sqlite_sequence VALUES ('agent_activity_events', 40)");
    record('a');
    const other = startRun();
    record('b', {}, { runId: other, sessionId });
    const last = record('c');
    expect(last).toMatchObject({ sequence: 43, previousSequence: 42, runSequence: 2, runId, activity: { id: 'c' } });
    // A fraction is rounded down: 41.5 becomes 41, which leaves out a and keeps 42 and 43.
    const links = activityEvents.listSession(sessionId, 41.5).map((event) => [event.previousSequence, event.sequence]);
    expect(links).toEqual([
      [41, 42],
      [42, 43],
    ]);
    // A negative start is raised to 0, so the list begins with the first event.
    expect(activityEvents.listSession(sessionId, -1)).toHaveLength(3);
  });

  it('is recorded once', () => {
    const { record, activityEvents, sessionId } = openActivities();
    const first = record('a');
    record('b');
    // The event id is a hash of run and key, so the repeat finds the stored event and returns it
    // with its old sequence, although b came in between.
    expect(record('a')).toEqual(first);
    expect(activityEvents.listSession(sessionId)).toHaveLength(2);
    expect(() => record('a', { status: 'failed' })).toThrow(
      'Activity Event idempotency key is bound to different content',
    );
  });

  it('needs its run, its conversation and a key', () => {
    const { record, runId } = openActivities();
    expect(() => record('a', {}, { runId, sessionId: 'other' })).toThrow(
      'Activity Event Session or Run identity does not match',
    );
    expect(() => record('')).toThrow('Activity Event is missing a stable identity');
  });

  it('has at most 512 KiB', () => {
    const { record, activity } = openActivities();
    // "é" has two bytes.
    const room = 512 * 1024 - Buffer.byteLength(JSON.stringify(activity('a', { content: 'é' })));
    // One byte over 524,288. Counted in characters it would just fit, because "é" is one
    // character, so this fails if the limit stops measuring bytes.
    expect(() => record('a', { content: `é${'x'.repeat(room + 1)}` })).toThrow(
      'Activity Event exceeds the persistence size limit',
    );
    record('a', { content: `é${'x'.repeat(room)}` });
  });
});

describe('the activities of a conversation', () => {
  it('are those of the transcript with the log laid over them', () => {
    const { record, activityEvents, sessionId, activity, runId } = openActivities();
    expect(activityEvents.projectSession(sessionId)).toEqual({ cursor: 0, activities: [] });
    record('tool:1', { kind: 'tool', phase: 'waiting' });
    const done = activity('tool:1', { kind: 'tool', status: 'completed', output: 'Done' });
    // The log still says waiting, yet the finished call of the transcript keeps its status and
    // output. What the log adds is the run id.
    expect(activityEvents.projectSession(sessionId, [done])).toEqual({ cursor: 1, activities: [{ ...done, runId }] });
  });

  it('show all that happens to one request as one entry, and no notice of a limit that is gone', () => {
    const { record, shown, runId, activityEvents, sessionId } = openActivities();
    record('retry 1', { lifecycle: { kind: 'gateway.retry', attempt: 1 } });
    record('refresh', { lifecycle: { kind: 'gateway.credentialRefresh' } });
    record('retry 2', { lifecycle: { kind: 'autoRetry.started', attempt: 2 } });
    // The notice is left out by its id together with its wording, in whatever letter case. It
    // copies the shown entry, so it also carries the lifecycle of the last retry.
    activityEvents.record({
      sessionId,
      runId,
      idempotencyKey: 'run-budget:retries',
      activity: { ...shown()[0]!, id: `system:run-budget:${runId}`, content: 'Stopped at the Automatic-Retry limit' },
    });
    expect(shown()).toMatchObject([{ id: `system:model-request:${runId}`, lifecycle: { attempt: 2 } }]);
  });

  it('never contain what was rolled back', () => {
    const { record, shown, unitOfWork } = openActivities();
    record('a');
    const change = () =>
      unitOfWork.run(() => {
        record('taken back');
        // This read matters: it puts the event into the log kept in memory, which is then ahead of
        // the database once the transaction is undone.
        expect(shown()).toHaveLength(2);
        throw new Error('Disk full');
      });
    expect(change).toThrow('Disk full');
    // Reading resumes one event before the cursor and expects to meet the last known id there. It
    // is gone, so the log is built again from the start.
    expect(shown().map(({ id }) => id)).toEqual(['a']);
    record('b');
    record('c');
    expect(shown().map(({ id }) => id)).toEqual(['a', 'b', 'c']);
  });
});

it('tells once of each run that a start has left waiting or failed', () => {
  const { activityEvents, startRun, runUpdates, copy, timestamp } = openActivities();
  const [waiting, failed] = [startRun(), startRun()];
  runUpdates.update(waiting!, { status: 'queued', detail: copy('recovery.piWaitingAfterRestart') });
  runUpdates.update(failed!, { status: 'failed', detail: copy('recovery.toolInterruptedNoCheckpoint') });
  const events = activityEvents.recordStartupRecoveryActivities();
  // The waiting run is queued, yet its notice is completed, since only a failed run gives a failed
  // one. The run that the helper started has no recovery detail and gets no event.
  expect(new Map(events.map(({ runId, activity }) => [runId, activity]))).toEqual(
    new Map([
      [waiting, recovery(waiting!, 'completed', copy('recovery.piWaitingAfterRestart'))],
      [failed, recovery(failed!, 'failed', copy('recovery.toolInterruptedNoCheckpoint'))],
    ]),
  );
  // The key is made of the status and update time of the run. Neither has changed, so the second
  // pass returns the stored events.
  expect(activityEvents.recordStartupRecoveryActivities()).toEqual(events);

  function recovery(runId: string, status: AgentActivity['status'], content: string): AgentActivity {
    const id = `system:runtime-recovery:${runId}`;
    return { id, kind: 'system', status, content, createdAt: timestamp, updatedAt: timestamp };
  }
});
