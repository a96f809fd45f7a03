/*
 * Exercises the undo history against a real SQLite schema from the fixture: what watching a change
 * records, how a stored state is written back, and how the stacks are listed and read. The changes
 * go partly through the document repository and partly through plain SQL, because the history has
 * to notice both. The results are compared as whole differences, so a row too many fails a test as
 * surely as one too few.
 */
import { expect, it } from 'vitest';
import { insertRow } from '../../../infrastructure/sqlite/insert-row.js';
import { openVevavi } from '../../../testing/vevavi-fixture.js';

const time = '2030-01-01T00:00:00.000Z';

it('tells what a change has touched as it was before, whoever wrote it', () => {
  const { addNodes, documents, history, database, vevaviId } = openVevavi();
  addNodes({ id: 'a', x: 1.5, y: 2, groupId: 'group', text: 'A' }, { id: 'b' }, { id: 'same' });
  addNodes({ id: 'group', kind: 'group' });
  documents.insertEdgeIfMissing({ id: 'edge', vevaviId, source: 'a', target: 'group' });
  const { currentRevisionId } = documents.findDocumentNode(vevaviId, 'a')!;
  const { difference } = history.watch(vevaviId, () => {
    // Plain SQL goes past the repository, so this is noticed only if the rows themselves are
    // watched. The node is written again below, and the difference must still hold its first x of
    // 1.5, not the 6.5 in between.
    database.exec("UPDATE vevavi_nodes SET x = x + 5, trashed_at = 'now' WHERE id = 'a'");
    documents.updateNodePositions(vevaviId, [{ nodeId: 'a', x: 0, y: 0 }]);
    // This node already stands at 0, 0. The row is written but ends up equal, so it must not show
    // in the difference.
    documents.updateNodePositions(vevaviId, [{ nodeId: 'same', x: 0, y: 0 }]);
    documents.deleteNodeRelations(vevaviId, 'group');
    documents.deleteNodes(vevaviId, ['group']);
    documents.insertEdgeIfMissing({ id: 'new edge', vevaviId, source: 'a', target: 'b' });
    documents.insertNode({ id: 'new', vevaviId, kind: 'artifact', x: 0, y: 0, data: { title: '' } });
  });
  // The row numbers follow the order of adding: a, b, same, group give 1 to 4. New rows appear by
  // id alone, as there is no earlier state to keep.
  expect(difference).toEqual({
    nodes: [
      {
        id: 'a',
        kind: 'artifact',
        groupId: 'group',
        x: 1.5,
        y: 2,
        filePath: 'a.md',
        currentRevisionId,
        dataJson: '{"title":"a"}',
        rowNumber: 1,
      },
      { id: 'group', kind: 'group', x: 0, y: 0, dataJson: '{"title":"group"}', rowNumber: 4 },
    ],
    addedNodeIds: ['new'],
    edges: [{ id: 'edge', source: 'a', target: 'group', rowNumber: 1 }],
    addedEdgeIds: ['new edge'],
    rewrittenTexts: {},
  });
  expect(() => history.watch(vevaviId, () => history.watch(vevaviId, () => {}))).toThrow('cannot contain another');
});

it('keeps what binds the card of agent work, which its run and tool call let go of in the trash', () => {
  const { addNodes, history, documents, database, projectId, vevaviId, sessionId } = openVevavi();
  const run = { session_id: sessionId, title: '', status: 'completed', progress: 0 };
  const times = { created_at: time, updated_at: time };
  const owner = { owner_project_id: projectId, owner_vevavi_id: vevaviId };
  insertRow(database, 'agent_runs', { id: 'run', ...run, ...owner, node_id: 'by run', ...times });
  insertRow(database, 'agent_tool_calls', {
    id: 'call',
    run_id: 'run',
    session_id: sessionId,
    vevavi_node_id: 'by call',
    tool_call_id: 'call',
    tool_name: 'draw',
    kind: 'tool',
    status: 'completed',
    attempt: 1,
    max_attempts: 1,
    ...times,
  });
  // The first id is bound by a tool call, and through it by a run; the second by a run alone; the
  // third by nothing.
  const ids = ['by call', 'by run', 'unknown'];
  addNodes(...ids.map((id) => ({ id, kind: 'operation' as const })));
  // Its data already names a call and a run, which must win over anything looked up.
  addNodes({ id: 'known', kind: 'operation', data: { agentToolCallId: 'own', agentRunId: 'own' } });
  const { difference } = history.watch(vevaviId, () => {
    // Lets go of the cards before they are trashed, so the bindings can be found only if they were
    // read before the change.
    database.exec('UPDATE agent_runs SET node_id = NULL; UPDATE agent_tool_calls SET vevavi_node_id = NULL');
    documents.markNodesTrashed(
      vevaviId,
      [...ids, 'known'].map((id) => ({ id })),
      time,
    );
  });
  expect(difference.nodes.map(({ dataJson }) => JSON.parse(dataJson))).toEqual([
    { title: 'by call', agentToolCallId: 'call', agentRunId: 'run' },
    { title: 'by run', agentRunId: 'run' },
    { title: 'unknown' },
    { title: 'known', agentToolCallId: 'own', agentRunId: 'own' },
  ]);
});

it('writes only the rows that another state has otherwise, and relations in their order', () => {
  const { addNodes, documents, history, database, vevaviId } = openVevavi();
  addNodes({ id: 'a' }, { id: 'b' }, { id: 'group', kind: 'group' });
  documents.insertEdgeIfMissing({ id: 'first', vevaviId, source: 'a', target: 'b' });
  documents.insertEdgeIfMissing({ id: 'second', vevaviId, source: 'b', target: 'a' });
  const before = history.readRows(vevaviId);
  documents.updateNodePositions(vevaviId, [{ nodeId: 'b', x: 5, y: 5 }]);
  documents.deleteNodes(vevaviId, ['group']);
  documents.deleteEdges(vevaviId, [{ source: 'a', target: 'b' }]);
  // The triggers below note each inserted or updated id here. Deletions are not noted.
  database.exec('CREATE TEMP TABLE written (id TEXT)');
  for (const table of ['vevavi_nodes', 'vevavi_edges']) {
    for (const change of ['INSERT', 'UPDATE']) {
      database.exec(`
        CREATE TEMP TRIGGER ${table}_${change} AFTER ${change} ON ${table} BEGIN INSERT INTO written VALUES (NEW.id); END
      `);
    }
  }
  // The present state is read anew, after the changes, and the earlier one is the target.
  history.writeRows(vevaviId, history.readRows(vevaviId), before);
  // Node b is moved back, while the group and the first edge are inserted again. Node a and the
  // second edge are unchanged and must not be written.
  expect(database.prepare('SELECT id FROM written ORDER BY id').pluck().all()).toEqual(['b', 'first', 'group']);
  expect(history.readRows(vevaviId)).toEqual(before);
  // The first edge was inserted last, yet it comes first again because it got its old row number
  // back.
  expect(documents.listDocumentEdges(vevaviId).map(({ id }) => id)).toEqual(['first', 'second']);
});

it('lists both stacks together, the newest first, within its limits', () => {
  const { revisions, documents, historyStacks, historyReads, vevaviId, addNodes } = openVevavi();
  addNodes({ id: 'a' });
  for (const x of [1, 2, 3]) {
    historyStacks.record(vevaviId, { reason: `${x}` }, () =>
      documents.updateNodePositions(vevaviId, [{ nodeId: 'a', x, y: 0 }]),
    );
  }
  // Undoing the third move turns its entry into one to redo, which leaves one entry in that stack
  // and two in the other.
  revisions.restoreLatest(vevaviId, 'undo');
  const list = (limit?: number) =>
    historyReads.list(vevaviId, limit).map(({ reason, direction }) => direction + reason);
  expect(list()).toEqual(['redo3', 'undo2', 'undo1']);
  // A limit of 0 is raised to 1, and 2.9 is rounded down to 2.
  expect([list(0), list(2.9)]).toEqual([['redo3'], ['redo3', 'undo2']]);
});

// Three kinds of damage: text cut off so that it does not parse, valid JSON that is no object, and
// a list with a row that has no id.
it.each(['{"nodes":[{', 'null', '{"nodes":[null],"edges":[]}'])('passes over the damaged step %s', (damaged) => {
  const { revisions, documents, historyStacks, vevaviId, addNodes, database } = openVevavi();
  addNodes({ id: 'a' });
  for (const x of [1, 2, 3]) {
    historyStacks.record(vevaviId, { reason: `${x}` }, () =>
      documents.updateNodePositions(vevaviId, [{ nodeId: 'a', x, y: 0 }]),
    );
  }
  database.prepare("UPDATE vevavi_revisions SET snapshot_json = ? WHERE reason = '3'").run(damaged);
  // Step 3 is the newest but cannot be read, so the undo falls to step 2.
  expect(revisions.restoreLatest(vevaviId, 'undo')).toMatchObject({ restored: true, reason: '2' });
});
