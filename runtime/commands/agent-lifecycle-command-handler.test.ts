/*
 * Drives the resume and cancel commands through the real handler, stored run records and a real
 * run coordinator, with mocks for the three steps of a resume. The fixture prepares a queued run
 * and returns `send` to issue a command and `stored` to read the record back. The tests judge the
 * handler by the order of the mocked steps, the errors that reach the caller and the status left
 * in the record.
 */
import { expect, it, vi } from 'vitest';
import { TaskScope } from '../kernel/task-scope.js';
import { AgentRunCoordinator } from '../modules/agent-execution/application/agent-run-coordinator.js';
import { openWiredServices } from '../store/wired-services-fixture.js';
import { createAgentLifecycleCommandHandler } from './agent-lifecycle-command-handler.js';

/** A run that waits to go on. */
function openQueuedRun() {
  const { services } = openWiredServices();
  const { sessionId } = services.workspaceCreation.createManagedProject('Project');
  const runId = services.agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' });
  // The handler refuses to resume a run in another status, so without this line the tests would
  // stop at that check and never reach the steps.
  services.agentRunUpdates.update(runId, { status: 'queued' });
  const runs = new AgentRunCoordinator({ scope: new TaskScope({ owner: 'test' }), abort: () => false });
  const steps = {
    settleAgentRunTasks: vi.fn(async () => {}),
    reconcileInterrupted: vi.fn(),
    resumeQueued: vi.fn(async (..._: unknown[]) => 'completed' as const),
  };
  const tasks = { settleAgentRunTasks: steps.settleAgentRunTasks, cancelAgentRunTasks: async () => {} };
  const handle = createAgentLifecycleCommandHandler({
    services,
    runs,
    tasks,
    ...steps,
    publishState: () => {},
    approvals: { cancelRun: () => {} },
    cancelProviderRecovery: () => undefined,
    takeUnheardTexts: () => [],
    settlementTimeoutMs: 50,
  });
  const send = (type: 'agent.resume' | 'agent.cancel') => handle({ type, sessionId, runId });
  return { ...steps, services, runs, runId, send, stored: () => services.agentRunReads.get(runId)! };
}

it('lets a run go on once all of its tool calls have their outcome', async () => {
  const { send, settleAgentRunTasks, reconcileInterrupted, resumeQueued } = openQueuedRun();
  await send('agent.resume');
  // Vitest numbers the calls of all mocks with one shared counter, so the numbers of different
  // mocks can be compared, for example [[4], [5], [6]].
  const order = [settleAgentRunTasks, reconcileInterrupted, resumeQueued].map((step) => step.mock.invocationCallOrder);
  expect(order.flat()).toEqual(order.flat().sort((one, other) => one - other));
  // A step that was not called adds no number and would pass the order check unnoticed. The length
  // catches that, and a step called twice as well.
  expect(order.flat()).toHaveLength(3);
});

it('keeps a run that could not go on, unless its tool calls are unclear', async () => {
  const { send, resumeQueued, reconcileInterrupted, stored } = openQueuedRun();
  resumeQueued.mockRejectedValue(new Error('The gateway cannot be reached'));
  await expect(send('agent.resume')).rejects.toThrow('The gateway cannot be reached');
  // Reconciliation had succeeded before the error, so the run goes back to queued. That also lets
  // the second resume below past the status check.
  expect(stored()).toMatchObject({ status: 'queued', detail: expect.stringContaining('cannot be reached') });
  // This throws before the handler marks the run as reconciled, so the run ends as failed with the
  // bare message, and `resumeQueued` is not reached again.
  reconcileInterrupted.mockImplementation(() => {
    throw new Error('The transcript is damaged');
  });
  await expect(send('agent.resume')).rejects.toThrow('The transcript is damaged');
  expect(stored()).toMatchObject({ status: 'failed', detail: 'The transcript is damaged' });
});

it('leaves the record of a live run alone', async () => {
  const { send, runs, runId, stored } = openQueuedRun();
  const before = stored();
  // The promise never settles, which keeps the run active. Awaiting it would hang the test.
  void runs.run(runId, () => new Promise(() => {}));
  await expect(send('agent.resume')).rejects.toThrow('Agent Run is already active');
  expect(stored()).toEqual(before);
});

it('stops a run for good, also one that does not listen', async () => {
  const { send, runs, runId, stored, services, resumeQueued } = openQueuedRun();
  // This work ignores its abort signal, so the cancel cannot count on it to finish.
  void runs.run(runId, () => new Promise(() => {}));
  await send('agent.cancel');
  expect(stored()).toMatchObject({ status: 'cancelled' });
  // Stands for a late write by work that is still going. After the next cancel the record must
  // read cancelled all the same.
  services.agentRunUpdates.update(runId, { status: 'completed' });
  await send('agent.cancel');
  expect(stored()).toMatchObject({ status: 'cancelled' });
  await expect(send('agent.resume')).rejects.toThrow();
  expect(resumeQueued).not.toHaveBeenCalled();
});
