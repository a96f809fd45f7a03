import { expect, it } from 'vitest';
import { openWiredServices } from './wired-services-fixture.js';

/** A canvas with two notes, and work of an agent that began with one of them. */
function openWork() {
  const { services, database } = openWiredServices();
  const { sessionId, vevaviId } = services.workspaceCreation.createManagedProject('Film');
  const addNote = (title: string, x: number, y: number) =>
    services.vevaviNodeCreations.addNode({
      sessionOrVevaviId: vevaviId,
      kind: 'instruction',
      position: { x, y },
      data: { title },
    });
  const note = addNote('Mood', 0, 0);
  const other = addNote('Light', 100, 101);
  const { vevaviOperations: operations, agentRunCreation, agentRunUpdates, vevaviDocuments: documents } = services;
  const cardId = operations.addRunCard(sessionId, { title: 'Turn', sourceNodeIds: [note, other] });
  const runId = agentRunCreation.create({ sessionId, title: 'Turn', kernel: 'pi', vevaviNodeId: cardId });
  operations.showRun(runId);
  return {
    services,
    database,
    operations,
    vevaviId,
    runId,
    cardId,
    card: () => documents.findDocumentNode(vevaviId, cardId)!,
    runNode: () => database.prepare('SELECT node_id FROM agent_runs WHERE id = ?').pluck().get(runId),
    trash: (trashedAt: string | null) =>
      database.prepare('UPDATE vevavi_nodes SET trashed_at = ? WHERE id = ?').run(trashedAt, cardId),
    finish: () => agentRunUpdates.update(runId, { status: 'completed', progress: 100, detail: 'Done' }),
  };
}

it('keeps where work began on a card that nobody sees, and that no undo finds', () => {
  const { services, vevaviId, card, runId } = openWork();
  expect(card()).toMatchObject({
    kind: 'operation',
    x: 520,
    y: 51,
    data: { eyebrow: 'AGENT OPERATION · LIVE', title: 'Turn', status: 'running', agentRunId: runId },
  });
  const { nodes, edges, vevaviHistory } = services.vevaviStateReads.getVevavi(vevaviId);
  expect([nodes.length, edges.length]).toEqual([2, 0]);
  expect(vevaviHistory.entries.map(({ reason }) => reason)).not.toContain('Created a creative Operation');
});

it('lets go of its card in the trash, and takes it back with the state that the work has by then', () => {
  const { operations, vevaviId, card, runId, cardId, runNode, trash, finish } = openWork();
  trash('2030-01-01T00:00:00.000Z');
  operations.reconcile(vevaviId);
  expect(runNode()).toBeNull();
  finish();
  trash(null);
  operations.reconcile(vevaviId);
  expect(runNode()).toBe(cardId);
  expect(card().data).toMatchObject({
    eyebrow: 'AGENT OPERATION · COMPLETED',
    progress: 100,
    description: 'Done',
    agentRunId: runId,
  });
});

it('follows the tool call that it stands for', () => {
  const { services, database, card, cardId, runId } = openWork();
  const definition = { toolCallId: 'call', toolName: 'vevavi_inspect', kind: 'read', input: {} } as const;
  const { step } = services.agentToolCallLifecycle.beginAgentToolCall(runId, definition);
  database.prepare('UPDATE agent_tool_calls SET vevavi_node_id = ? WHERE id = ?').run(cardId, step.id);
  services.agentToolCallLifecycle.failAgentToolCall(step.id, 'No light');
  expect(card().data).toMatchObject({ eyebrow: 'AGENT OPERATION · FAILED', description: 'No light' });
});
