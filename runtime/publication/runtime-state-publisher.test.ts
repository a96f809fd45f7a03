/*
 * Runs the state publisher against a real workspace store on a test database and collects what it
 * posts to the host. A test changes the workspace through the store's services, calls a publisher
 * method, and then drains the collected events to see which were posted and in what order.
 * Draining matters: each check sees only what was posted since the one before. Failures are
 * brought about by replacing a dependency or spying on a service.
 */
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { AgentActivity } from '../../shared/contracts/agent-execution.js';
import type { AppSnapshotDelta, ProviderStatus } from '../../shared/contracts/application.js';
import type { RuntimeEvent } from '../../shared/contracts/runtime-messages.js';
import { createRuntimeNotifier } from '../host-link/runtime-notifier.js';
import { createWorkspaceStore } from '../store/store.js';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { createRuntimeStatePublisher, type RuntimeStatePublisherDependencies } from './runtime-state-publisher.js';

/** A workspace with one canvas, of which pages have heard. */
function openPublisher(changes: Partial<RuntimeStatePublisherDependencies> = {}) {
  // The database is disposed of when the test that called this finishes, so the function only
  // works inside a running test.
  const { connection, folder, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  const { services } = createWorkspaceStore(connection, {
    schemaReady: true,
    managedProjectsRoot: join(folder, 'Projects'),
  });
  const events: RuntimeEvent[] = [];
  const publisher = createRuntimeStatePublisher({
    services,
    notifier: createRuntimeNotifier({ postMessage: (event) => void events.push(event as RuntimeEvent), on: () => {} }),
    providers: { tovin: { model: 'a model' } } as ProviderStatus,
    componentUpdates: () => ({ checking: false, musicPackage: { installed: false } }),
    featuredSkills: () => [{ name: 'draw', title: 'Draw', description: '' }],
    liveAgentNodeIds: () => [],
    transcriptActivities: () => [activity('from the transcript')],
    ...changes,
  });
  const project = services.workspaceCreation.createManagedProject('Cats');
  publisher.snapshot();
  // Empties the list as it reads it. Deltas are unwrapped to their domain and value, while other
  // events, such as agent.activity, stay whole.
  const told = () => events.splice(0).map((event) => (event.type === 'snapshot.delta' ? event.delta : event));
  return { ...project, services, publisher, told };
}

const activity = (id: string): AgentActivity => {
  const time = '2030-06-01T12:00:00.000Z';
  return { id, kind: 'system', status: 'completed', createdAt: time, updatedAt: time };
};

/**
 * Meant for lists that hold nothing but deltas; any other event would show up as undefined.
 */
const domains = (deltas: readonly object[]) => (deltas as AppSnapshotDelta[]).map(({ domain }) => domain);

it('tells of the lists and of what is in front, in this order and only when they have changed', () => {
  const { services, publisher, told, projectId, sessionId } = openPublisher();
  services.workspaceCreation.createVevavi('Second', projectId);
  publisher.notifyWorkspaceSnapshot();
  // The second call has nothing new to tell, so the three deltas expected below all stem from the
  // first.
  publisher.notifyWorkspaceSnapshot();
  const lists = ['workspace.catalog.delta', 'conversation.sessions.delta'];
  expect(domains(told())).toEqual([...lists, 'workspace.active.delta']);

  services.agentRunCreation.create({ sessionId, title: 'Draw', kernel: 'pi' });
  // The runs are posted before the lists. What is in front has not changed by this measure, so no
  // active delta follows.
  publisher.publishAgentState(sessionId);
  expect(domains(told())).toEqual(['agent.runs.delta', ...lists]);
});

it('gives a conversation that comes to the front its activity so far', () => {
  const { services, publisher, told, projectId, sessionId } = openPublisher();
  const runId = services.agentRunCreation.create({ sessionId, title: 'Draw', kernel: 'pi' });
  // The first stored activity of the run gets sequence 1 and names 0 as the one before it, which
  // lets a page notice a gap.
  publisher.publishDurableAgentActivity({ sessionId, runId, idempotencyKey: 'a', activity: activity('stored') });
  expect(told()).toMatchObject([{ type: 'agent.activity', sessionId, runId, sequence: 1, previousSequence: 0 }]);

  // The baseline joins what the transcript holds with what the database has stored, in this order.
  // The cursor matches the sequence posted above, so a page knows which later activities are still
  // to be added.
  const activeSession = {
    agentActivity: [{ id: 'from the transcript' }, { id: 'stored' }],
    agentActivityCursor: 1,
  };
  expect(publisher.snapshot().activeSession).toMatchObject(activeSession);
  // Another canvas is made and announced first, so that activating the old session is a real
  // change of what is in front and yields a "replace" that carries the baseline.
  services.workspaceCreation.createVevavi('Second', projectId);
  publisher.notifyWorkspaceSnapshot();
  services.sessionActivation.activateSession(sessionId);
  // Throws away earlier events, so the last one checked below can only come from the next call.
  told();
  publisher.notifyWorkspaceSnapshot();
  expect(told().at(-1)).toMatchObject({ value: { changes: [{ type: 'replace', value: { activeSession } }] } });
});

it('stores nothing and tells of nothing for an activity that cannot be placed', () => {
  const { publisher, told, sessionId } = openPublisher();
  const input = { sessionId, runId: '', idempotencyKey: 'a', activity: activity('lost') };
  // Recording comes before posting, so an error there leaves nothing to tell.
  expect(() => publisher.publishDurableAgentActivity(input)).toThrow('Activity Event is missing a stable identity');
  expect(told()).toEqual([]);
});

it('shows a conversation whose transcript cannot be read', () => {
  // The spy has to be in place before the publisher is opened, because the opening snapshot
  // already reads the transcript and warns.
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const { publisher, told } = openPublisher({
    transcriptActivities: () => {
      throw new Error('Unexpected end of JSON input');
    },
  });
  publisher.notifySnapshot();
  const snapshot = { activeSession: { agentActivity: [] }, featuredSkills: [{ name: 'draw' }] };
  // The snapshot is posted all the same, with an empty activity list in place of the transcript's
  // entries.
  expect(told()).toMatchObject([{ type: 'snapshot.changed', snapshot }]);
  expect(warn).toHaveBeenCalled();
  warn.mockRestore();
});

it('tells of the lists although the canvas that comes to the front cannot be read', () => {
  const { services, publisher, told, projectId } = openPublisher();
  services.workspaceCreation.createVevavi('Second', projectId);
  // Replaced only after the setup, whose own snapshot needs to read the canvas.
  const read = vi.spyOn(services.vevaviStateReads, 'getVevavi').mockImplementation(() => {
    throw new Error('The canvas is damaged');
  });
  // The lists are posted in a finally block, so they go out first and the error still reaches the
  // caller.
  expect(() => publisher.notifyWorkspaceSnapshot()).toThrow('The canvas is damaged');
  expect(domains(told())).toEqual(['workspace.catalog.delta', 'conversation.sessions.delta']);
  read.mockRestore();
  publisher.notifyWorkspaceSnapshot();
  // The lists were told during the failed call and are not repeated; the canvas, which was not,
  // follows now.
  expect(domains(told())).toEqual(['workspace.active.delta']);
});

it('tells of the components, of the models, and of each phase of an approval', () => {
  const { services, publisher, told, sessionId } = openPublisher();
  publisher.notifyComponentSnapshot();
  publisher.notifyProviderSnapshot();
  // The whole list is compared, so neither call may post anything besides its own delta.
  expect(told()).toEqual([
    {
      domain: 'runtime.components',
      value: { componentUpdates: expect.any(Object), featuredSkills: expect.any(Array) },
    },
    { domain: 'runtime.providers', value: { providers: { tovin: { model: 'a model' } } } },
  ]);
  const runId = services.agentRunCreation.create({ sessionId, title: 'Draw', kernel: 'pi' });
  const call = { toolCallId: 'call', toolName: 'write', input: { path: 'a' } };
  // An approval phase travels as a stored activity. Its id comes from the tool call, "tool:call",
  // and not from the approval, so successive phases carry the same id, while the key under which
  // each is stored includes the phase. The input is shown as indented JSON.
  publisher.publishApprovalPhase({ sessionId, runId, approvalId: 'approval', phase: 'waiting_approval', ...call });
  const shown = { id: 'tool:call', phase: 'waiting_approval', toolName: 'write', input: '{\n  "path": "a"\n}' };
  expect(told()).toMatchObject([{ type: 'agent.activity', activity: shown }]);
});
