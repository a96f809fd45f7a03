/*
 * Checks what a window is told about its selected canvas and conversation, against real services
 * over a store that is opened anew for each test. Most tests take a snapshot first, which fixes
 * the state and revision that pages have, then change something through the services and call
 * `refresh`, which tells only what differs from that state. The order matters: what changes before
 * the first snapshot is part of it and brings no delta. The second group of tests does the same
 * for the messages and runs of one conversation, where `get` fixes the revision and `refreshRuns`
 * tells the difference.
 */
import { renameSync } from 'node:fs';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { ApprovalRequest } from '../../../shared/contracts/agent-execution.js';
import { openWiredServices } from '../../store/wired-services-fixture.js';
import { activeSessionKey } from '../conversation/session-selection.js';
import type { LiveAgentNodeIds } from './active-workspace-query-service.js';

let store: ReturnType<typeof openWiredServices>;
let vevaviId: string;
let sessionId: string;
beforeEach(() => {
  store = openWiredServices();
  const { workspaceCreation } = store.services;
  // The parentheses are needed: without them the line would start a block, not an assignment to
  // the variables above.
  ({ vevaviId, sessionId } = workspaceCreation.createVevavi('First', workspaceCreation.createProject('Cats')));
});

/**
 * A function and not a value, because `store` is replaced before each test and the list has to
 * reflect what the test did just before.
 */
const sessions = () => store.services.conversationSessionQueries.snapshot().sessions;
const snapshot = () => store.services.activeWorkspaceQueries.snapshot(sessions());
/**
 * Gives the first change alone, or undefined when there is no delta. `live` stands for the cards
 * that running agents report, whichever runs are asked about.
 */
const refresh = (live: readonly string[] = []) =>
  store.services.activeWorkspaceQueries.refresh(sessions(), () => live)?.changes[0];
const addCard = (owner = vevaviId) => store.services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: owner });

describe('the active workspace', () => {
  it('is empty without conversations, and leaves the stored selection alone', () => {
    const { activeWorkspaceQueries, workspaceCatalog } = store.services;
    // The stream id differs from store to store, so it is only checked to be non-empty. The rest
    // must match exactly, which proves that no canvas or conversation is named.
    const { activeWorkspaceStreamId, ...rest } = activeWorkspaceQueries.snapshot([]);
    expect(activeWorkspaceStreamId).toMatch(/./);
    expect(rest).toEqual({ activeWorkspaceRevision: 0 });
    expect(workspaceCatalog.getMetadata(activeSessionKey)).toBe(sessionId);
  });

  it('selects the conversation changed last when the selected one cannot be opened', () => {
    const second = store.services.workspaceCreation.createVevavi('Second');
    // The new canvas is the selected one at this point, and the statement goes past the services,
    // so nothing has moved the selection when the snapshot is taken.
    store.database.prepare("UPDATE canvases SET archived_at = '' WHERE id = ?").run(second.vevaviId);
    expect(snapshot()).toMatchObject({ activeSessionId: sessionId, activeVevavi: { id: vevaviId } });
    // The replacement is stored too, not just shown: the selection now names the first
    // conversation.
    expect(store.services.workspaceCatalog.getMetadata(activeSessionKey)).toBe(sessionId);
  });

  it('shows groups below their members and no cards of agent work', () => {
    const [source, target] = [addCard(), addCard()];
    const { vevaviGrouping, vevaviDocumentIdentity } = store.services;
    const { groupId } = vevaviGrouping.createGroup(vevaviId, { title: 'Group', nodeIds: [source, target] });
    // An operation stands between the two cards: source to work, work to target. The snapshot
    // drops it and joins its two edges into the single edge from source to target.
    vevaviDocumentIdentity.insertNode({ vevaviId, id: 'work', kind: 'operation', x: 0, y: 0, data: { title: 'Work' } });
    vevaviDocumentIdentity.insertEdge(vevaviId, source, 'work');
    vevaviDocumentIdentity.insertEdge(vevaviId, 'work', target);
    const { activeVevavi } = snapshot();
    expect(activeVevavi!.nodes.map(({ id }) => id)).toEqual([groupId, source, target]);
    // The group is listed among the nodes but not counted: three nodes, a `nodeCount` of 2.
    expect(activeVevavi).toMatchObject({ nodeCount: 2, edges: [{ source, target }] });
  });

  it('says that the folder of the project is away', () => {
    const { workspaceCreation, workspaceCatalog } = store.services;
    const { projectId } = workspaceCreation.createManagedProject('Film');
    const root = workspaceCatalog.getProjectRoot(projectId)!;
    // This snapshot is also the state that the first refresh below compares with. The property is
    // absent, not false, while the folder is there.
    expect(snapshot().activeVevavi).not.toHaveProperty('isFolderAway');
    renameSync(root, `${root} away`);
    expect(refresh()).toMatchObject({ type: 'replace', value: { activeVevavi: { projectId, isFolderAway: true } } });
    // Nothing moved since the last refresh, so a folder that stays away is told of once.
    expect(refresh()).toBeUndefined();
    renameSync(`${root} away`, root);
    expect(refresh()).toMatchObject({ type: 'replace' });
    expect(snapshot().activeVevavi).not.toHaveProperty('isFolderAway');
  });

  it('tells on which cards agents work without reading the canvas again', () => {
    const [stored, live] = [addCard(), addCard()];
    const { vevaviDocumentIdentity, agentRunCreation, vevaviStateReads } = store.services;
    vevaviDocumentIdentity.insertNode({ vevaviId, id: 'work', kind: 'operation', x: 0, y: 0, data: { title: 'Work' } });
    // Taken before the spy is set, so that the one reading of the canvas is over and any later one
    // would be noticed.
    const { activeWorkspaceRevision: fromRevision } = snapshot();
    const getVevavi = vi.spyOn(vevaviStateReads, 'getVevavi');
    agentRunCreation.create({ sessionId, title: 'Draw', kernel: 'pi', vevaviNodeId: stored });
    // `stored` is known twice, from its run and from the live list, and must appear once. The
    // operation `work` and the unknown id `gone` are no cards of the canvas and must not appear.
    const liveIds = [live, stored, 'work', 'gone'];
    const delta = store.services.activeWorkspaceQueries.refresh(sessions(), () => liveIds);
    expect(delta).toMatchObject({ fromRevision, toRevision: fromRevision + 1 });
    expect(delta!.changes).toEqual([
      {
        type: 'agent-nodes.replace',
        activeSessionId: sessionId,
        activeVevaviId: vevaviId,
        activeAgentNodeIds: [stored, live].sort(),
      },
    ]);
    expect(refresh(liveIds)).toBeUndefined();
    // Covers both refreshes above, the one with a change and the one without.
    expect(getVevavi).not.toHaveBeenCalled();
  });

  it('tells which cards wait for an answer, in whatever conversation it is asked for', () => {
    // Each card is known in another way: `asked` from the approval, `inLine` from the live list
    // alone, `made` from a tool call that has begun, `direct` from the run itself, and `elsewhere`
    // from a run of the selected conversation.
    const [asked, inLine, made, direct, elsewhere] = [addCard(), addCard(), addCard(), addCard(), addCard()];
    const { agentRunCreation, agentRunUpdates, agentToolCallLifecycle, sessionActivation, sessionCreation } =
      store.services;
    const begin = (owner: string, vevaviNodeId?: string) =>
      agentRunCreation.create({ sessionId: owner, title: 'Draw', kernel: 'pi', ...(vevaviNodeId && { vevaviNodeId }) });
    const other = sessionCreation.create({ vevaviId });
    // Keeps the first conversation selected, so that the runs of `other` ask from one that the
    // window does not show.
    sessionActivation.activateSession(sessionId);
    const runId = begin(other);
    const call = { toolName: 'ambrel.cli.execute', kind: 'creative', executionOwner: 'tool_loop' } as const;
    agentToolCallLifecycle.beginAgentToolCall(runId, { ...call, toolCallId: 'made', input: { targetNodeId: made } });
    // The cast lets the test give only the target card and leave out the other fields of an
    // approval.
    const approval = { input: { targetNodeId: asked } } as unknown as ApprovalRequest;
    agentRunUpdates.update(runId, { status: 'waiting_approval', approval });
    const order = begin(other, direct);
    agentRunUpdates.update(order, { status: 'waiting_approval' });
    begin(sessionId, elsewhere);
    // Called without run ids it gives all three cards. Called with a set it gives them only if
    // `runId` is in it, so the service can ask for the cards of waiting runs alone.
    const live: LiveAgentNodeIds = (_, runIds) => (runIds?.has(runId) === false ? [] : [asked, inLine, made]);
    const { activeWorkspaceQueries } = store.services;
    // `direct` waits but is not among the active cards, since its run belongs to the other
    // conversation and the live list does not name it. `made` is the reverse: its run waits, but
    // its own call has begun already, so the card is active and not waiting.
    expect(activeWorkspaceQueries.snapshot(sessions(), live)).toMatchObject({
      activeSessionId: sessionId,
      activeAgentNodeIds: [asked, inLine, made, elsewhere].sort(),
      waitingNodeIds: [asked, inLine, direct].sort(),
    });
    // The first run goes on, which takes `asked` and `inLine` off the waiting cards. The order at
    // `direct` still waits.
    agentRunUpdates.update(runId, { status: 'running', approval: null });
    const change = activeWorkspaceQueries.refresh(sessions(), live)!.changes[0];
    expect(change).toMatchObject({ type: 'agent-nodes.replace', waitingNodeIds: [direct] });
    // The list of canvases marks them by it.
    const asking = () => sessions().flatMap(({ id, status, asksAtCard }) => (asksAtCard ? [{ id, status }] : []));
    // The conversation counts as running because of its first run, yet still asks at a card
    // because of the order. The mark can therefore not be derived from the status.
    expect(asking()).toEqual([{ id: other, status: 'running' }]);
    agentRunUpdates.update(order, { status: 'running', approval: null });
    expect(asking()).toEqual([]);
  });

  it('does not move with what is said or drawn', () => {
    // Without this snapshot there would be no earlier state, and the missing delta below would
    // prove nothing.
    snapshot();
    addCard();
    store.services.conversationTimeline.addSystemEvent(sessionId, 'Hello');
    expect(refresh()).toBeUndefined();
  });

  it('gets a window open although its canvas cannot be read, and lets the user choose another', () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const { workspaceCreation, sessionActivation, vevaviStateReads } = store.services;
    const damaged = workspaceCreation.createVevavi('Damaged');
    // Taken and bound before the spy replaces the method. Looked up later, it would be the mock,
    // which would then call itself without end.
    const read = vevaviStateReads.getVevavi.bind(vevaviStateReads);
    vi.spyOn(vevaviStateReads, 'getVevavi').mockImplementation((id, options) => {
      if (id === damaged.vevaviId) throw new SyntaxError('Unexpected end of JSON input');
      return read(id, options);
    });
    // Creating the damaged canvas selected it, so this first snapshot meets the error. It is
    // logged, and the window gets the stream id and the revision with no canvas.
    const shown = snapshot();
    expect(shown).toEqual({
      activeWorkspaceStreamId: shown.activeWorkspaceStreamId,
      activeWorkspaceRevision: shown.activeWorkspaceRevision,
    });
    expect(log).toHaveBeenCalledWith(`Vevavi ${damaged.vevaviId} cannot be shown`, expect.any(SyntaxError));
    // Whatever else the user does there.
    expect(refresh()).toBeUndefined();

    sessionActivation.activateSession(sessionId);
    expect(refresh()).toMatchObject({ type: 'replace', value: { activeVevaviId: vevaviId } });
    sessionActivation.activateSession(damaged.sessionId);
    // Unlike the first snapshot, a refresh passes the error on, but once: the next one stays
    // silent although the damaged canvas is still selected.
    expect(() => refresh()).toThrow(SyntaxError);
    expect(refresh()).toBeUndefined();
    sessionActivation.activateSession(sessionId);
    // The failed refresh sent nothing, so pages still show the first canvas, and going back to it
    // is no change for them.
    expect(refresh()).toBeUndefined();
  });
});

describe('a conversation', () => {
  it('lists its latest 20 runs, and its messages as they came', () => {
    const { activeSessionQueries, conversationTimeline, agentRunCreation } = store.services;
    // The first two are the same instant written in two ways. The third is 04:00 UTC on the first
    // of January, later than both although its text sorts before them, and the last is a year
    // earlier. Sorting by text or by time would break the order 0, 1, 2, 3 in which they came.
    const times = ['2030-01-01T00:00:00Z', '2030-01-01T00:00:00.000Z', '2029-12-31T23:00:00-05:00', '2029-01-01'];
    for (const [index, createdAt] of times.entries()) {
      const message = { role: 'assistant', kind: 'message', content: createdAt } as const;
      conversationTimeline.appendKnownMessage(sessionId, { id: `${index}`, createdAt, ...message });
    }
    const runIds = Array.from({ length: 25 }, () => agentRunCreation.create({ sessionId, title: 'Draw' }));
    const { messages, runs, timelineRevision } = activeSessionQueries.read(sessionId);
    expect(messages.map(({ id }) => id)).toEqual(['0', '1', '2', '3']);
    expect(timelineRevision).toBe(4);
    // Of 25 runs the first five fall away, and the other 20 come newest first, hence the
    // `reverse`.
    expect(runs.map(({ id }) => id)).toEqual(runIds.slice(-20).reverse());
    expect(runs[0]!.steps).toEqual([]);
  });

  it('tells of changed runs once, to pages that have it', () => {
    const { activeSessionQueries, agentRunCreation } = store.services;
    const runId = agentRunCreation.create({ sessionId, title: 'Draw' });
    // No page has got the conversation through `get` yet, so there is nobody to tell.
    expect(activeSessionQueries.refreshRuns(sessionId)).toBeUndefined();
    const { agentRunStreamId: streamId, agentRunRevision } = activeSessionQueries.get(sessionId);
    expect(agentRunRevision).toBe(0);

    store.services.agentRunUpdates.update(runId, { progress: 50 });
    // `read` leaves the revision alone. If it took the change up as `get` does, the refresh below
    // would have nothing to tell.
    activeSessionQueries.read(sessionId);
    expect(activeSessionQueries.refreshRuns(sessionId)).toEqual({
      streamId,
      sessionId,
      fromRevision: 0,
      toRevision: 1,
      changes: [{ type: 'replace', runs: [expect.objectContaining({ id: runId, progress: 50 })] }],
    });
    expect(activeSessionQueries.refreshRuns(sessionId)).toBeUndefined();

    store.services.agentRunUpdates.update(runId, { progress: 60 });
    // `get` hands out the new progress itself and moves the revision from 1 to 2, so the refresh
    // after it must not tell the same change again.
    expect(activeSessionQueries.get(sessionId).agentRunRevision).toBe(2);
    expect(activeSessionQueries.refreshRuns(sessionId)).toBeUndefined();
    expect(() => activeSessionQueries.get('gone')).toThrow('Session does not exist');
  });
});
