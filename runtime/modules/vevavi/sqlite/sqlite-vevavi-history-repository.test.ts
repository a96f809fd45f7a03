import { describe, expect, it } from 'vitest';
import { openVevavi } from '../../../testing/vevavi-fixture.js';
import { insertRow } from '../../asset-fabric/insert-row.js';

const time = '2030-01-01T00:00:00.000Z';

describe('a snapshot', () => {
  it('holds every row of the canvas, in the form in which it travels with the project', () => {
    const { addNodes, documents, history, vevaviId } = openVevavi();
    addNodes({ id: 'a', x: 1.5, y: 2, groupId: 'group', text: 'A' }, { id: 'group', kind: 'group' });
    documents.updateStoredNodeGeometry({ vevaviId, nodeId: 'a', width: 3, height: 4 });
    documents.markNodesTrashed(vevaviId, [{ id: 'a', trashPath: '.ambrel/trash/a/a.md' }], time);
    documents.insertEdgeIfMissing({ id: 'edge', vevaviId, source: 'a', target: 'group' });
    const { currentRevisionId } = documents.findDocumentNode(vevaviId, 'a')!;
    expect(JSON.stringify(history.captureSnapshot(vevaviId))).toBe(
      JSON.stringify({
        nodes: [
          {
            id: 'a',
            kind: 'artifact',
            groupId: 'group',
            x: 1.5,
            y: 2,
            width: 3,
            height: 4,
            filePath: 'a.md',
            currentRevisionId,
            trashedAt: time,
            trashPath: '.ambrel/trash/a/a.md',
            dataJson: '{"title":"a"}',
          },
          { id: 'group', kind: 'group', x: 0, y: 0, dataJson: '{"title":"group"}' },
        ],
        edges: [{ id: 'edge', source: 'a', target: 'group' }],
      }),
    );
  });

  it('names the run and the tool call of agent work', () => {
    const { addNodes, history, database, projectId, vevaviId, sessionId } = openVevavi();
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
    addNodes(
      { id: 'by call', kind: 'operation' },
      { id: 'by run', kind: 'operation' },
      { id: 'known', kind: 'operation', data: { agentToolCallId: 'own', agentRunId: 'own' } },
      { id: 'unknown', kind: 'operation' },
    );
    expect(history.captureSnapshot(vevaviId).nodes.map(({ dataJson }) => JSON.parse(dataJson))).toEqual([
      { title: 'by call', agentToolCallId: 'call', agentRunId: 'run' },
      { title: 'by run', agentRunId: 'run' },
      { title: 'known', agentToolCallId: 'own', agentRunId: 'own' },
      { title: 'unknown' },
    ]);
  });
});

it('writes only the rows that an earlier state has otherwise', () => {
  const { addNodes, documents, history, database, vevaviId } = openVevavi();
  addNodes({ id: 'a' }, { id: 'b' }, { id: 'group', kind: 'group' });
  documents.insertEdgeIfMissing({ id: 'edge', vevaviId, source: 'a', target: 'b' });
  const snapshot = history.captureSnapshot(vevaviId);
  documents.updateNodePositions(vevaviId, [{ nodeId: 'b', x: 5, y: 5 }]);
  documents.deleteNodes(vevaviId, ['group']);
  const changes = () => database.prepare<[], number>('SELECT total_changes()').pluck().get()!;
  const before = changes();
  history.restoreDocument(vevaviId, snapshot);
  // Each of the two also marks the package of the project.
  expect(changes() - before).toBe(4);
  expect(history.captureSnapshot(vevaviId)).toEqual(snapshot);
});

it('lists both stacks together, the newest first, within its limits', () => {
  const { revisions, historyStacks, historyReads, vevaviId } = openVevavi();
  for (const reason of ['1', '2', '3']) historyStacks.record(vevaviId, reason);
  revisions.restoreLatest(vevaviId, 'undo');
  const list = (limit?: number) =>
    historyReads.list(vevaviId, limit).map(({ reason, direction }) => direction + reason);
  expect(list()).toEqual(['redo3', 'undo2', 'undo1']);
  expect([list(0), list(2.9)]).toEqual([['redo3'], ['redo3', 'undo2']]);
});
