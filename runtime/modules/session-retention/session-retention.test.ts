/*
 * Runs the coordinator with its four real participants against a workspace database, to show when
 * a conversation may be deleted, what goes with it and which registrations are refused. Each test
 * calls `setUp` for a database of its own, in which nothing is under way, and then changes just
 * the rows or the policy that its case is about. The coordinator only prepares a deletion; the
 * test deletes the session row itself, as a caller would.
 */
import { describe, expect, it, onTestFinished } from 'vitest';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import {
  type WorkspaceSessionRetentionParticipant,
  type WorkspaceSessionRetentionPolicy,
  workspaceSessionRetentionOwners,
} from './session-retention.js';
import { SQLiteAgentSessionRetentionParticipant } from './sqlite-agent-session-retention-participant.js';
import { SQLiteArtifactSessionRetentionParticipant } from './sqlite-artifact-session-retention-participant.js';
import { SQLiteCapabilitySessionRetentionParticipant } from './sqlite-capability-session-retention-participant.js';
import { SQLiteDurableTaskSessionRetentionParticipant } from './sqlite-durable-task-session-retention-participant.js';
import { WorkspaceSessionRetentionCoordinator } from './workspace-session-retention-coordinator.js';

/**
 * Must be called inside a running test, because `onTestFinished` ties the disposal of the database
 * to that test.
 */
function setUp() {
  const { connection: database, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  // Registered in exactly the reverse of `workspaceSessionRetentionOwners`, so that the test of
  // their order cannot pass by chance. `changePolicy` relies on the artifact participant being the
  // third.
  const participants = [
    new SQLiteDurableTaskSessionRetentionParticipant(database),
    new SQLiteCapabilitySessionRetentionParticipant(database),
    new SQLiteArtifactSessionRetentionParticipant(),
    new SQLiteAgentSessionRetentionParticipant(database),
  ];
  // A conversation "session" in which everything has been done and nothing is under way.
  database.exec(`
    INSERT INTO projects (id, name, created_at, updated_at) VALUES ('project', '', '', '');
    INSERT INTO canvases (id, project_id, title, created_at, updated_at) VALUES ('canvas', 'project', '', '', '');
    INSERT INTO sessions (id, project_id, vevavi_id, title, goal, status, created_at, updated_at)
      VALUES ('session', 'project', 'canvas', '', '', 'ready', '', ''), ('other', 'project', 'canvas', '', '', 'ready', '', '');
    INSERT INTO agent_runs (id, session_id, owner_project_id, owner_vevavi_id, title, status, progress, created_at, updated_at)
      VALUES ('run', 'session', 'project', 'canvas', '', 'failed', 100, '', '');
    INSERT INTO agent_inputs (id, run_id, session_id, content, status, created_at)
      VALUES ('input', 'run', 'session', '', 'queued', ''), ('kept', 'run', 'other', '', 'queued', '');
    INSERT INTO shell_runs (id, session_id, project_id, command, cwd_id, cwd_label, access, status, output, started_at)
      VALUES ('shell', 'session', 'project', '', '', '', 'read', 'completed', '', '');
    INSERT INTO durable_task_specs VALUES ('task', 'ambrel.durable-task.v1', '', '{}', 0);
    INSERT INTO durable_tasks (task_id, status, progress, cancel_requested, created_at_ms, updated_at_ms)
      VALUES ('task', 'needs_attention', 0, 0, 0, 0);
    INSERT INTO durable_task_items (task_id, item_id, status, attempt, max_attempts, progress, created_at_ms, updated_at_ms)
      VALUES ('task', 'item', 'pending', 0, 1, 0, 0, 0);
    INSERT INTO durable_task_bindings (task_id, item_id, agent_run_id, session_id, tool_call_id, capability, spec_version,
      model_tool_name, step_kind, created_at_ms) VALUES ('task', 'item', 'run', 'session', 'call', '', 1, '', 'read', 0);`);
  return { database, participants, coordinator: new WorkspaceSessionRetentionCoordinator(participants) };
}

describe('the deletion of a conversation', () => {
  // Both inputs belong to the same run, but only "input" names the deleted session. That "kept"
  // stays shows that inputs are chosen by their own session and not by that of their run.
  it('takes away what hangs on it and keeps what was done', () => {
    const { database, coordinator } = setUp();
    const ids = (table: string) => database.prepare(`SELECT id FROM ${table}`).pluck().all();
    expect(coordinator.hasActiveWork(['session'])).toBe(false);
    // An empty list must delete nothing, hence still two inputs afterwards.
    coordinator.prepareForDeletion([]);
    expect(ids('agent_inputs')).toHaveLength(2);
    coordinator.prepareForDeletion(['session']);
    // The participants leave the session row alone. Deleting it here also shows that the run and
    // the shell command do not vanish along with it.
    database.exec("DELETE FROM sessions WHERE id = 'session'");
    expect(ids('agent_inputs')).toEqual(['kept']);
    expect([...ids('agent_runs'), ...ids('shell_runs')]).toEqual(['run', 'shell']);
  });

  // The changes need no WHERE, since `setUp` makes one run, one command and one task, all of
  // "session". The run has no card yet, so a queued one counts as work whatever `canBeContinued`
  // says about the trash.
  it.each([
    ['an agent waits its turn', "UPDATE agent_runs SET status = 'queued'"],
    ['an agent waits for the user', "UPDATE agent_runs SET status = 'waiting_approval'"],
    ['a command runs', "UPDATE shell_runs SET status = 'running'"],
    ['a task is under way', "UPDATE durable_tasks SET status = 'running'"],
  ])('is refused while %s', (_case, change) => {
    const { database, coordinator } = setUp();
    database.exec(change);
    // One busy session is enough to hold up the whole list, while "other" alone is free.
    expect(coordinator.hasActiveWork(['other', 'session'])).toBe(true);
    expect(coordinator.hasActiveWork(['other'])).toBe(false);
    expect(coordinator.hasActiveWork([])).toBe(false);
    expect(() => coordinator.prepareForDeletion(['session'])).toThrow('Session retention check found active work');
    // The refusal comes before any participant has deleted anything, so both inputs are still
    // there.
    expect(database.prepare('SELECT count(*) FROM agent_inputs').pluck().get()).toBe(2);
  });
});

// The last value tells whether the run still counts once its card is in the trash. A queued run
// stops counting, and so does a waiting one whose approval contains `"completion":"in_process"`,
// written exactly so, without spaces, because the condition searches the raw text. With `{}` the
// search finds nothing and the run goes on counting.
it.each([
  ['an interrupted run', "status = 'queued'", false],
  [
    'the question before a generation',
    `status = 'waiting_approval', approval_json = '{"completion":"in_process"}'`,
    false,
  ],
  [
    'the question of an agent, which stands in the conversation',
    "status = 'waiting_approval', approval_json = '{}'",
    true,
  ],
  ['an agent at work', "status = 'running'", true],
])('%s counts as work on a card in the trash only while somebody can end it', (_case, state, isKept) => {
  const { database, coordinator } = setUp();
  // The state is spliced into the SET list, after the run has been bound to the card.
  database.exec(`
    INSERT INTO vevavi_nodes (id, vevavi_id, kind, x, y, data_json) VALUES ('card', 'canvas', 'instruction', 0, 0, '{}');
    UPDATE agent_runs SET node_id = 'card', ${state}`);
  // With the card still on its canvas all four states count, so a later false can only come from
  // the trash.
  expect(coordinator.hasActiveWork(['session'])).toBe(true);
  database.exec("UPDATE vevavi_nodes SET trashed_at = '2030-01-01T00:00:00.000Z'");
  expect(coordinator.hasActiveWork(['session'])).toBe(isKept);
});

describe('the owners of records', () => {
  it('are asked in one order, whatever the order of their registration', () => {
    const policies = setUp().coordinator.describePolicies();
    expect(policies.map(({ owner }) => owner)).toEqual(workspaceSessionRetentionOwners);
    // The lists inside a policy must be frozen as well, since `Object.freeze` is shallow. The
    // check before it matters: `Object.isFrozen(undefined)` is true, so an empty result would pass
    // here.
    expect(Object.isFrozen(policies[0]?.targetRetainedAuditFacts)).toBe(true);
  });

  // Puts a changed copy of the artifact participant at the end. The spread copies only its own
  // fields, `owner` and `policy`, and not the methods of its class; that suffices because the
  // constructor reads nothing else before it throws.
  const changePolicy =
    (change: Partial<WorkspaceSessionRetentionPolicy>) =>
    ([first, second, artifact, ...others]: WorkspaceSessionRetentionParticipant[]) => [
      ...[first!, second!, ...others],
      { ...artifact!, policy: { ...artifact!.policy, ...change } },
    ];

  // Every case gets past the checks that come before its own. `agent-execution.run` fails on its
  // prefix before duplicates are looked for, while a second `artifact.version` has the right
  // prefix and is caught only when the facts of all owners are counted.
  it.each<[string, (all: WorkspaceSessionRetentionParticipant[]) => WorkspaceSessionRetentionParticipant[]]>([
    ['Duplicate Session retention owner registration', (all) => [...all, all[0]!]],
    ['Session retention owner is not registered: artifact, durable-task', (all) => [all[1]!, all[3]!]],
    ['Session retention policy version is incompatible: artifact', changePolicy({ contractVersion: 1 })],
    ['Session retention policy owner mismatch: artifact', changePolicy({ owner: 'agent-execution' })],
    [
      'Session retention fact owner mismatch: artifact',
      changePolicy({ targetRetainedAuditFacts: ['agent-execution.run'] }),
    ],
    ['Duplicate Session retention fact owner', changePolicy({ ownerDeletedDerivedFacts: ['artifact.version'] })],
  ])('are refused: %s', (message, change) => {
    // `setUp` has already built a coordinator from the unchanged participants, so the refusal is
    // due to the change.
    const { participants } = setUp();
    expect(() => new WorkspaceSessionRetentionCoordinator(change(participants))).toThrow(message);
  });
});
