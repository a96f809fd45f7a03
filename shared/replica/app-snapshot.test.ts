/*
 * Tests how events of each domain change an application snapshot. The tests share one composed
 * snapshot whose streams stand at revision 3 and whose activity cursor stands at 4; helpers build
 * deltas from there, and replays run against the result of an earlier step. Checks with toBe
 * matter as much as the values: a repeat, or an event for something not open, must give back the
 * very same object. The error cases fix both the texts and the order in which checks run.
 */
import { describe, expect, it } from 'vitest';
import type { AgentActivity, AgentRun } from '../contracts/agent-execution.js';
import type {
  ActiveSession,
  ActiveWorkspaceSnapshot,
  AppSnapshot,
  AppSnapshotDelta,
} from '../contracts/application.js';
import type { ActiveVevavi, VevaviSummary } from '../contracts/vevavi.js';
import type { SessionSummary, TimelineMessage } from '../contracts/workspace.js';
import {
  ActiveWorkspaceDeltaConflictError,
  ActiveWorkspaceDeltaGapError,
  AgentActivityDeltaGapError,
  AgentRunDeltaGapError,
  applyAgentActivityEvent,
  applyAppSnapshotDelta,
  ConversationSessionDeltaGapError,
  ConversationTimelineDeltaGapError,
  composeAppSnapshot,
  WorkspaceCatalogDeltaGapError,
} from './app-snapshot.js';

/**
 * The content equals the id, so two calls with the same id give equal messages, and a conflict has
 * to be made by hand.
 */
const message = (id: string, createdAt = '2026-01-01T00:00:00Z') => ({ id, content: id, createdAt }) as TimelineMessage;
const canvasSummary = { id: 'canvas', projectId: 'project', title: 'Old' } as VevaviSummary;
/**
 * Its ids match those of the canvas above, as a replacement of the active workspace is refused
 * unless session, canvas and project agree.
 */
const sessionSummary = {
  id: 'session',
  vevaviId: 'canvas',
  projectId: 'project',
  title: 'Old',
  agentDefinition: { id: 'agent', version: '1' },
} as SessionSummary;

const catalog = {
  workspaceCatalogStreamId: 'catalog',
  workspaceCatalogRevision: 3,
  projects: [],
  canvases: [canvasSummary],
  archivedVevavies: [],
};
const conversation = {
  conversationSessionStreamId: 'sessions',
  conversationSessionRevision: 3,
  sessions: [sessionSummary],
};
/**
 * With satisfies, the session and canvas keep their exact types, so the tests can read them
 * without checking for undefined. The cursor 4 differs from the revisions 3, so mixing them up
 * would show.
 */
const active = {
  activeWorkspaceStreamId: 'active',
  activeWorkspaceRevision: 3,
  activeSessionId: 'session',
  activeVevaviId: 'canvas',
  activeProjectId: 'project',
  activeAgentNodeIds: ['a'],
  activeVevavi: { ...canvasSummary, documentRevision: 3, nodes: [], trash: [], edges: [] } as unknown as ActiveVevavi,
  activeSession: {
    ...sessionSummary,
    timelineRevision: 3,
    messages: [message('first')],
    agentActivity: [],
    agentActivityCursor: 4,
    agentRunStreamId: 'runs',
    agentRunRevision: 3,
    runs: [],
  } as ActiveSession,
} satisfies ActiveWorkspaceSnapshot;

/**
 * Composing must keep the nested objects themselves, since later tests compare the open canvas and
 * session by identity with those in `active`.
 */
const snapshot = composeAppSnapshot({
  catalog,
  conversation,
  active,
  runtime: { providers: { ambrel: { configured: true, label: 'Ambrel' } } as AppSnapshot['providers'] },
  components: { componentUpdates: { checking: false }, featuredSkills: [] },
}) as unknown as AppSnapshot;

/**
 * The cast lets malformed values through to the checks under test. Replays pass an earlier result
 * as `before`.
 */
const apply = (domain: AppSnapshotDelta['domain'], value: object, before = snapshot) =>
  applyAppSnapshotDelta(before, { domain, value } as AppSnapshotDelta);
/**
 * Always one revision ahead: from 3 it leads to 4. Called without changes it gives an empty list,
 * which is malformed but still enough to test placement.
 */
const step = (streamId: string, fromRevision: number, ...changes: object[]) => ({
  streamId,
  fromRevision,
  toRevision: fromRevision + 1,
  changes,
});
const replace = (value: object) => ({ type: 'replace', value });
const entries = (lists: object) => ({ type: 'entries', ...lists });
/**
 * Puts the entry at index 0. The lists hold one entry with the same id, so it takes that one's
 * place and the list keeps its length.
 */
const placed = (entry: object) => ({ removed: [], placed: [{ index: 0, entry }] });
const unchanged = { removed: [], placed: [] };

// Both streams carry changes of entries and obey the same rules, so one set of tests serves them.
// `without` blanks the stream id and revision, as in a snapshot that has not yet received the
// stream.
describe.each([
  {
    domain: 'workspace.catalog.delta' as const,
    streamId: 'catalog',
    name: 'Workspace catalog',
    GapError: WorkspaceCatalogDeltaGapError,
    changes: { projects: unchanged, canvases: placed({ ...canvasSummary, title: 'New' }), archivedVevavies: unchanged },
    next: { workspaceCatalogRevision: 4, canvases: [{ ...canvasSummary, title: 'New' }] },
    without: { workspaceCatalogStreamId: undefined, workspaceCatalogRevision: undefined },
  },
  {
    domain: 'conversation.sessions.delta' as const,
    streamId: 'sessions',
    name: 'Conversation Session',
    GapError: ConversationSessionDeltaGapError,
    changes: { sessions: placed({ ...sessionSummary, title: 'New' }) },
    next: { conversationSessionRevision: 4, sessions: [{ ...sessionSummary, title: 'New' }] },
    without: { conversationSessionStreamId: undefined, conversationSessionRevision: undefined },
  },
])('the stream of the $name', ({ domain, streamId, name, GapError, changes, next, without }) => {
  it('takes one change after the other', () => {
    const after = apply(domain, step(streamId, 3, entries(changes)));
    expect(after).toMatchObject(next);
    // The replay has no changes at all and still passes: a revision already reached is recognised
    // before the content is looked at.
    expect(apply(domain, step(streamId, 3), after)).toBe(after);
  });

  it('names each gap', () => {
    // This delta is empty too, yet it must report the gap from 3 to 5 and not its missing change.
    expect(() => apply(domain, step(streamId, 5))).toThrow(
      expect.objectContaining({
        name: GapError.name,
        message: `${name} delta revision gap: expected 3, received 5`,
        expectedStreamId: streamId,
        receivedStreamId: streamId,
        expectedRevision: 3,
        receivedRevision: 5,
      }),
    );
    const fresh = { ...snapshot, ...without } as unknown as AppSnapshot;
    // Kept as a function because toThrow has to call it itself, once for the class and once for
    // the text.
    const changed = () => apply(domain, step('other', 0), fresh);
    expect(changed).toThrow(GapError);
    expect(changed).toThrow(`${name} delta stream changed: expected none, received other`);
  });

  it('refuses what breaks the contract', () => {
    // An Error as the expectation compares the whole message, where a plain string would accept a
    // part of it.
    const refuse = (delta: object, text: string) => expect(() => apply(domain, delta)).toThrow(new Error(name + text));
    refuse({ ...step(streamId, 3), toRevision: 5 }, ' delta revision must advance by exactly one');
    refuse(step(streamId, 3), ' delta must contain exactly one change of entries');
    refuse(step(streamId, 3, { type: 'append' }), ' delta must contain exactly one change of entries');
  });
});

describe('summaries of what is open', () => {
  it('reach the open canvas, also from the archive', () => {
    const renamed = { ...canvasSummary, title: 'New' };
    // The new title must reach the open canvas from either list, while its nodes, edges and
    // revision stay.
    for (const lists of [{ canvases: [renamed] }, { canvases: [], archivedVevavies: [renamed] }]) {
      const after = apply('workspace.catalog', { ...catalog, ...lists });
      expect(after.activeVevavi).toEqual({ ...active.activeVevavi, title: 'New' });
    }
    // With the canvas in neither list there is no summary to copy, so the open canvas stays the
    // same object.
    expect(apply('workspace.catalog', { ...catalog, canvases: [] }).activeVevavi).toBe(active.activeVevavi);
  });

  it('leave the open conversation the same object unless they change it', () => {
    // The clone is equal to the stored summary but a different object, so the identity check below
    // passes only if contents are compared.
    const deltaWith = (title: string) =>
      step('sessions', 3, entries({ sessions: placed(structuredClone({ ...sessionSummary, title })) }));
    expect(apply('conversation.sessions.delta', deltaWith('Old')).activeSession).toBe(active.activeSession);
    const renamed = apply('conversation.sessions.delta', deltaWith('New')).activeSession!;
    expect(renamed).toEqual({ ...active.activeSession, title: 'New' });
    // Even when the title changes, the equal nested object keeps its identity.
    expect(renamed.agentDefinition).toBe(active.activeSession.agentDefinition);
  });
});

describe('the active workspace', () => {
  const next: ActiveWorkspaceSnapshot = { ...active, activeWorkspaceRevision: 4 };
  // An empty selection: only the stream and its revision, with every id and open item absent.
  const nothing = { activeWorkspaceStreamId: 'active', activeWorkspaceRevision: 4 };
  const agentNodes = (...activeAgentNodeIds: string[]) => ({
    type: 'agent-nodes.replace',
    activeSessionId: 'session',
    activeVevaviId: 'canvas',
    activeAgentNodeIds,
  });
  const applyActive = (delta: object, before = snapshot) => apply('workspace.active.delta', delta, before);

  it('is replaced as a whole: what the new one lacks is gone', () => {
    // The delta and the plain replacement must end alike. Comparing the key names catches members
    // that are left behind as undefined, which a comparison of values could miss.
    for (const after of [applyActive(step('active', 3, replace(nothing))), apply('workspace.active', nothing)]) {
      expect(after).toMatchObject({ ...catalog, ...nothing });
      expect(Object.keys(after).filter((name) => name.startsWith('active'))).toEqual(Object.keys(nothing));
    }
  });

  it('changes the nodes of the agent alone', () => {
    // From 3 to 4 the nodes become "b" and "c". The same delta again changes nothing, while other
    // nodes or an added waiting list at revision 4 conflict. The step to 5 sets the waiting node,
    // and the step to 6, which names none, removes the member.
    const after = applyActive(step('active', 3, agentNodes('b', 'c')));
    expect(after).toEqual({ ...snapshot, activeWorkspaceRevision: 4, activeAgentNodeIds: ['b', 'c'] });
    expect(applyActive(step('active', 3, agentNodes('b', 'c')), after)).toBe(after);
    expect(() => applyActive(step('active', 3, agentNodes('b')), after)).toThrow(ActiveWorkspaceDeltaConflictError);
    const waiting = { ...agentNodes('b', 'c'), waitingNodeIds: ['b'] };
    expect(() => applyActive(step('active', 3, waiting), after)).toThrow(ActiveWorkspaceDeltaConflictError);
    const asking = applyActive(step('active', 4, waiting), after);
    expect(asking).toEqual({ ...after, activeWorkspaceRevision: 5, waitingNodeIds: ['b'] });
    expect(applyActive(step('active', 5, agentNodes('b', 'c')), asking)).not.toHaveProperty('waitingNodeIds');
  });

  it('names gaps and conflicts', () => {
    expect(() => applyActive(step('active', 4, agentNodes()))).toThrow(
      'Active Workspace delta revision gap: expected 3, received 4',
    );
    const after = applyActive(step('active', 3, replace(next)));
    // A cloned replacement counts as the same one, so contents decide and not identity.
    expect(applyActive(step('active', 3, replace(structuredClone(next))), after)).toBe(after);
    // Differs only in the title of the nested session, which is enough for a conflict at revision
    // 4.
    const other = { ...next, activeSession: { ...active.activeSession, title: 'Other' } };
    const conflict = () => applyActive(step('active', 3, replace(other)), after);
    expect(conflict).toThrow(ActiveWorkspaceDeltaGapError);
    expect(conflict).toThrow(
      expect.objectContaining({
        name: 'ActiveWorkspaceDeltaConflictError',
        message: 'Active Workspace delta revision 4 is bound to a different change',
        streamId: 'active',
        revision: 4,
        expectedRevision: 4,
        receivedStreamId: 'active',
      }),
    );
  });

  // Each row pairs a delta with the text of the first check that it should fail. For instance,
  // `active` still carries revision 3 while its delta leads to 4, so it fails on identity before
  // its selection is examined.
  it.each<[string, object]>([
    ['delta identity or revision is invalid', step(' ', 3, agentNodes())],
    ['delta identity or revision is invalid', step('active', -1, agentNodes())],
    ['delta must contain exactly one change', step('active', 3)],
    ['replacement does not match the delta identity', step('active', 3, replace(active))],
    ['Agent Node replacement does not match the current selection', step('active', 3, agentNodes('b', 'b'))],
    [
      'Agent Node replacement does not match the current selection',
      step('active', 3, { ...agentNodes('b'), activeSessionId: 'other' }),
    ],
    ...[{ activeSessionId: '' }, { activeAgentNodeIds: ['a'] }, { activeVevavi: active.activeVevavi }].map(
      (rest): [string, object] => [
        'empty replacement contains residual selection state',
        step('active', 3, replace({ ...nothing, ...rest })),
      ],
    ),
    ...[
      { activeProjectId: ' ' },
      { activeSession: undefined },
      { activeVevaviId: 'other' },
      { activeSession: { ...active.activeSession, projectId: 'other' } },
      { activeAgentNodeIds: ['a', 'a'] },
    ].map((change): [string, object] => [
      'replacement selection identity is invalid',
      step('active', 3, replace({ ...next, ...change })),
    ]),
  ])('refuses: %s (%#)', (text, delta) => {
    expect(() => applyActive(delta)).toThrow(new Error(`Active Workspace ${text}`));
  });
});

describe('the timeline of the open conversation', () => {
  // The stream of a timeline is named by its session, so passing another stream id means another
  // conversation.
  const append = (fromRevision: number, added: TimelineMessage, streamId = 'session') =>
    apply('conversation.timeline.delta', step(streamId, fromRevision, { type: 'append', message: added }));

  it('takes messages in the order of their time, each once', () => {
    // A year older than the stored message, so it must go in front although it arrives later.
    const earlier = message('earlier', '2025-01-01T00:00:00Z');
    expect(append(3, earlier).activeSession).toEqual({
      ...active.activeSession,
      timelineRevision: 4,
      messages: [earlier, message('first')],
    });
    // The message is already stored: the revision goes to 4 and the list does not grow.
    expect(append(3, message('first')).activeSession).toEqual({ ...active.activeSession, timelineRevision: 4 });
    // An old delta, from 1 to 2, whose message is known is ignored; the next line ignores even
    // revision 9, as that conversation is not open.
    expect(append(1, message('first'))).toBe(snapshot);
    expect(append(9, message('second'), 'other')).toBe(snapshot);
  });

  it('names each gap, also for a message that it should have', () => {
    // At revision 3 the snapshot should already hold what 1 and 2 brought. An unknown message
    // there shows that something was lost, so it is a gap like the one ahead at 4.
    for (const revision of [1, 2, 4]) {
      expect(() => append(revision, message('second'))).toThrow(
        new ConversationTimelineDeltaGapError('session', 3, revision),
      );
    }
    expect(new ConversationTimelineDeltaGapError('session', 3, 4).message).toBe(
      'Conversation Timeline delta revision gap: Session session expected 3, received 4',
    );
  });

  it('refuses what breaks the contract', () => {
    expect(() => append(3, { ...message('first'), content: 'other' })).toThrow(
      new Error('Conversation Timeline Message identity conflicts with the current snapshot'),
    );
    // From -1 to 0 is one step, but a negative revision is refused all the same.
    expect(() => append(-1, message('second'))).toThrow(
      new Error('Conversation Timeline delta revision must advance by exactly one'),
    );
    // The conversation "other" is not open, yet the delta throws: its form is checked before its
    // address.
    expect(() => apply('conversation.timeline.delta', step('other', 3, replace({})))).toThrow(
      new Error('Conversation Timeline delta must contain exactly one append change'),
    );
  });
});

describe('the runs of the open conversation', () => {
  const run = (id: string, sessionId = 'session') => ({ id, sessionId }) as AgentRun;
  // Returns a function, so that a case can go straight into toThrow, or be called with the
  // snapshot to start from.
  const applyRuns =
    (fromRevision: number, runs: AgentRun[], { streamId = 'runs', sessionId = 'session' } = {}) =>
    (before = snapshot) =>
      apply('agent.runs.delta', { ...step(streamId, fromRevision, { type: 'replace', runs }), sessionId }, before);

  it('are replaced as a whole', () => {
    const after = applyRuns(3, [run('a')])();
    expect(after.activeSession).toEqual({ ...active.activeSession, agentRunRevision: 4, runs: [run('a')] });
    expect(applyRuns(3, [run('a')])(after)).toBe(after);
    expect(applyRuns(9, [], { sessionId: 'other' })()).toBe(snapshot);
    // The revision 4 already stands for a list with one run, so an empty list under the same
    // number is refused.
    expect(() => applyRuns(3, [])(after)).toThrow(
      new Error('Agent Run delta revision is bound to a different replacement'),
    );
  });

  it('name each gap', () => {
    // A stream with a new id that starts at 0 is reported as a changed stream, not as a gap
    // between revisions.
    expect(applyRuns(0, [], { streamId: 'new' })).toThrow(AgentRunDeltaGapError);
    expect(applyRuns(0, [], { streamId: 'new' })).toThrow(
      'Agent Run delta stream changed: Session session expected runs, received new',
    );
    expect(applyRuns(4, [])).toThrow('Agent Run delta revision gap: Session session expected 3, received 4');
  });

  it('refuse what breaks the contract', () => {
    expect(applyRuns(3, [], { sessionId: ' ' })).toThrow(new Error('Agent Run delta identity or revision is invalid'));
    expect(applyRuns(3, [run('a', 'other')])).toThrow(
      new Error('Agent Run replacement contains a Run from another Session'),
    );
  });
});

describe('the activity of the open conversation', () => {
  // Without a sequence the event is live only; with a sequence and the one before it, it is
  // durable and can move the cursor.
  const applyActivity =
    (sequence?: number, previousSequence?: number, sessionId = 'session') =>
    (before = snapshot) =>
      applyAgentActivityEvent(before, {
        type: 'agent.activity',
        sessionId,
        runId: 'run',
        activity: { id: 'a', status: 'completed', createdAt: '2026-01-01', updatedAt: '2026-01-01' } as AgentActivity,
        sequence,
        previousSequence,
      });

  it('moves the cursor with durable records only', () => {
    // The cursor stays at 4, and the stored activity takes its run id from the event around it.
    const live = applyActivity()();
    expect(live.activeSession).toMatchObject({ agentActivityCursor: 4, agentActivity: [{ id: 'a', runId: 'run' }] });
    expect(applyActivity()(live)).toBe(live);
    // Sequences may jump: 9 follows 4 because the event names 4 as its predecessor, which is where
    // the cursor stands.
    const durable = applyActivity(9, 4)(live);
    expect(durable.activeSession).toMatchObject({ agentActivityCursor: 9, agentActivity: [{ id: 'a' }] });
    // The replay still names 4 although the cursor is at 9, and is accepted without a change.
    expect(applyActivity(9, 4)(durable)).toBe(durable);
  });

  it('names each gap', () => {
    // The cursor is 4, so predecessors 5 and 3 do not fit. The last pair ends exactly at the
    // cursor, but the snapshot does not hold its activity, so it is a gap as well.
    for (const [sequence, previous] of [
      [9, 5],
      [9, 3],
      [4, 2],
    ] as const) {
      expect(applyActivity(sequence, previous)).toThrow(new AgentActivityDeltaGapError('session', 4, previous));
    }
    expect(new AgentActivityDeltaGapError('session', 4, 5).message).toBe(
      'Agent Activity cursor gap: Session session expected 4, received 5',
    );
  });

  it('ignores other conversations, but no invalid cursor', () => {
    expect(applyActivity(undefined, undefined, 'other')()).toBe(snapshot);
    expect(applyActivity(9, 8, 'other')()).toBe(snapshot);
    // In turn: no advance, no predecessor, no advance from zero, and a fraction. All are sent to a
    // conversation that is not open, so the cursor must be checked before the session.
    for (const [sequence, previous] of [[4, 4], [4], [0, 0], [1.5, 1]]) {
      expect(applyActivity(sequence, previous, 'other')).toThrow(new Error('Agent Activity durable cursor is invalid'));
    }
  });
});

describe('other parts of the snapshot', () => {
  it('change only where they differ', () => {
    const same = structuredClone({ componentUpdates: snapshot.componentUpdates, featuredSkills: [] });
    expect(apply('runtime.components', same)).toBe(snapshot);
    const after = apply('runtime.components', { ...same, featuredSkills: [{ name: 'skill' }] });
    expect(after.featuredSkills).toEqual([{ name: 'skill' }]);
    // Only the member that differs is exchanged; the equal clone next to it must not displace the
    // stored object.
    expect(after.componentUpdates).toBe(snapshot.componentUpdates);
    expect(apply('runtime.providers', { providers: {} }).providers).toEqual({});
  });

  it('hand canvas deltas to the open canvas', () => {
    // Even without changes the delta moves the document from revision 3 to 4, which shows that it
    // reached the open canvas.
    const delta = { vevaviId: 'canvas', fromRevision: 3, toRevision: 4, changes: [] };
    expect(apply('vevavi.document', delta).activeVevavi!.documentRevision).toBe(4);
    expect(apply('vevavi.document', { ...delta, vevaviId: 'other' })).toBe(snapshot);
  });

  it('stay as they are under a delta of an unknown kind', () => {
    // The cast passes a domain that the types do not know; such an event must leave the snapshot
    // alone and not throw.
    expect(apply('later' as never, {})).toBe(snapshot);
  });
});
