/*
 * Checks what comes back when the stored state of a canvas is read: its nodes, trash, edges and
 * counts, and the nodes on which an agent is running. Each test opens a fixture of its own, fills
 * it through the document repository or by direct inserts, and compares what the read repository
 * returns. Direct SQL also puts a row into a state that cannot be parsed, to see that one bad node
 * does not spoil the whole read.
 */
import { describe, expect, it, vi } from 'vitest';
import { insertRow } from '../../../infrastructure/sqlite/insert-row.js';
import { openVevavi } from '../../../testing/vevavi-fixture.js';

const time = '2030-01-01T00:00:00.000Z';

describe('the stored state of a canvas', () => {
  it('leaves out structure unless asked for it, and relations to the trash always', () => {
    const { addNodes, documents, stateReads, vevaviId, sessionId } = openVevavi();
    addNodes(
      { id: 'group', kind: 'group' },
      { id: 'a' },
      { id: 'work', kind: 'operation' },
      { id: 'b' },
      { id: 'old' },
      { id: 'newer' },
      { id: 'old group', kind: 'group' },
    );
    documents.markNodesTrashed(vevaviId, [{ id: 'old' }], '2030');
    // The later timestamp must sort first: '2031' comes before '2030' in the trash, and the group
    // among them shows up only in the complete read.
    documents.markNodesTrashed(vevaviId, [{ id: 'newer' }, { id: 'old group' }], '2031');
    // Edges 1 and 2 stay although 'work' is missing from the content nodes, since only trashed
    // ends drop an edge. Edge 3 goes because 'old' is in the trash.
    for (const [id, source, target] of [
      ['1', 'a', 'work'],
      ['2', 'work', 'b'],
      ['3', 'a', 'old'],
    ] as const) {
      documents.insertEdgeIfMissing({ id, vevaviId, source, target });
    }
    const ids = (nodes: readonly { id: string }[]) => nodes.map(({ id }) => id);
    const content = stateReads.getVevavi(vevaviId)!;
    const complete = stateReads.getVevavi(vevaviId, true)!;
    expect([ids(content.nodes), ids(content.trash), ids(content.edges)]).toEqual([
      ['a', 'b'],
      ['newer', 'old'],
      ['1', '2'],
    ]);
    expect(ids(complete.nodes)).toEqual(['group', 'a', 'work', 'b']);
    expect(complete.trash).toHaveLength(3);
    // Compared as sets because the query behind `allNodes` has no ORDER BY here.
    expect(new Set(ids(content.allNodes))).toEqual(new Set(ids(complete.nodes)));
    // The count follows the same filter as the nodes: 2 for a and b, 4 with the group and the
    // operation. Trashed nodes count in neither.
    expect([content.summary, complete.summary]).toMatchObject([
      { nodeCount: 2, sessionCount: 1 },
      { nodeCount: 4, sessionCount: 1 },
    ]);
    expect(content).toMatchObject({ documentRevision: 1, latestSessionId: sessionId });
  });

  it('is nothing for a canvas that does not exist', () => {
    const { stateReads } = openVevavi();
    expect([stateReads.getVevavi('gone'), stateReads.activeAgentNodeIds('gone')]).toEqual([undefined, []]);
  });

  it('tells which cards an agent works on right now', () => {
    const { addNodes, documents, stateReads, database, projectId, vevaviId, sessionId } = openVevavi();
    // Each key serves as both node id and run id. Only kernel 'pi' with status 'running' counts,
    // so waiting, queued and tool runs drop out, and 'trashed' drops out through its node.
    const runs = {
      busy: ['pi', 'running'],
      'also busy': ['pi', 'running'],
      trashed: ['pi', 'running'],
      waiting: ['pi', 'waiting_approval'],
      queued: ['pi', 'queued'],
      tool: ['tool_runtime', 'running'],
    } as const;
    for (const [id, [kernel, status]] of Object.entries(runs)) {
      addNodes({ id });
      insertRow(database, 'agent_runs', {
        id,
        session_id: sessionId,
        kernel,
        status,
        node_id: id,
        title: '',
        progress: 0,
        owner_project_id: projectId,
        owner_vevavi_id: vevaviId,
        created_at: time,
        updated_at: time,
      });
    }
    documents.markNodesTrashed(vevaviId, [{ id: 'trashed' }], time);
    expect(stateReads.activeAgentNodeIds(vevaviId)).toEqual(['also busy', 'busy']);
  });
});

it('shows a canvas of which a card is damaged, and that card empty', () => {
  const { addNodes, database, stateReads, documents, vevaviId } = openVevavi();
  addNodes({ id: 'a', x: 5 }, { id: 'damaged' });
  database.exec(`UPDATE vevavi_nodes SET data_json = '{"title":', x = 'far' WHERE id = 'damaged'`);
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const empty = { id: 'damaged', data: { title: '' } };
  expect(stateReads.getVevavi(vevaviId)!.nodes).toMatchObject([{ id: 'a' }, { ...empty, position: { x: 0, y: 0 } }]);
  expect(documents.listActiveDocumentNodes(vevaviId)).toMatchObject([{ id: 'a' }, { ...empty, x: 0 }]);
  // The damaged row was read twice, by both repositories, but is reported once.
  expect(log).toHaveBeenCalledOnce();
  log.mockRestore();
});
