/*
 * Checks the operation cards that stand for agent runs and tool calls, which ordinary reads of the
 * canvas leave out. openWork() builds the shared start: two notes, a run card that begins at both,
 * and a run tied to that card. State flows from the run or tool call to its card, either at once
 * or when a reconcile catches up. Tests look at hidden cards through vevaviDocuments, and at what
 * a user would see through vevaviStateReads.
 */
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
  const {
    vevaviOperationProjections: operations,
    agentRunCreation,
    agentRunUpdates,
    vevaviDocuments: documents,
  } = services;
  // The card is made before the run, because the run is created with the id of its card.
  const cardId = operations.addRunCard(sessionId, { title: 'Turn', sourceNodeIds: [note, other] });
  const runId = agentRunCreation.create({ sessionId, title: 'Turn', kernel: 'pi', vevaviNodeId: cardId });
  operations.projectRunStateToVevaviNode(runId);
  return {
    services,
    database,
    operations,
    sessionId,
    vevaviId,
    note,
    runId,
    cardId,
    card: () => documents.findDocumentNode(vevaviId, cardId)!,
    runNode: () => database.prepare('SELECT node_id FROM agent_runs WHERE id = ?').pluck().get(runId),
    // Writes the row directly, past the services, so nothing but a later reconcile can react to
    // the change.
    trash: (trashedAt: string | null) =>
      database.prepare('UPDATE vevavi_nodes SET trashed_at = ? WHERE id = ?').run(trashedAt, cardId),
    finish: () => agentRunUpdates.update(runId, { status: 'completed', progress: 100, detail: 'Done' }),
  };
}

it('keeps where work began on a card that nobody sees, and that no undo finds', () => {
  const { services, vevaviId, card, runId } = openWork();
  // The x of 520 is 420 to the right of the rightmost note, at 100. The y of 51 fits the middle of
  // the notes, (0 + 101) / 2 = 50.5, rounded up.
  expect(card()).toMatchObject({
    kind: 'operation',
    x: 520,
    y: 51,
    data: { eyebrow: 'AGENT OPERATION · LIVE', title: 'Turn', status: 'running', agentRunId: runId },
  });
  // This read gives just the two notes: the run card, its links and its creation appear neither on
  // the canvas nor in the history, so undo has no entry for them.
  const { nodes, edges, vevaviHistory } = services.vevaviStateReads.getVevavi(vevaviId);
  expect([nodes.length, edges.length]).toEqual([2, 0]);
  expect(vevaviHistory.entries.map(({ reason }) => reason)).toEqual(['Added a text', 'Added a text']);
});

it('lets go of its card in the trash, and takes it back with the state that the work has by then', () => {
  const { services, vevaviId, card, runId, cardId, runNode, trash, finish } = openWork();
  trash('2030-01-01T00:00:00.000Z');
  services.vevaviOperationRecovery.reconcile(vevaviId);
  expect(runNode()).toBeNull();
  // The run ends while its node_id is null, so the card can't follow at this point. The second
  // reconcile has to restore the link and also bring the missed state.
  finish();
  trash(null);
  services.vevaviOperationRecovery.reconcile(vevaviId);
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
  // Ties the tool call to the card of the run, so the failure of the call shows there although the
  // run itself was not ended.
  database.prepare('UPDATE agent_tool_calls SET vevavi_node_id = ? WHERE id = ?').run(cardId, step.id);
  services.agentToolCallLifecycle.failAgentToolCall(step.id, 'No light');
  expect(card().data).toMatchObject({ eyebrow: 'AGENT OPERATION · FAILED', description: 'No light' });
});

it('keeps what a tool call has made below one another, as changes that can be undone', () => {
  const { services, operations, vevaviId, runId, cardId, card } = openWork();
  const definition = { toolCallId: 'call', toolName: 'image_transform', kind: 'creative', input: {} } as const;
  const { step } = services.agentToolCallLifecycle.beginAgentToolCall(runId, definition);
  const operationId = operations.ensureAgentToolCallVevaviNode(step.id, [cardId]);
  // The second call names no sources and still gets the first card back, so asking again is
  // harmless.
  expect(operations.ensureAgentToolCallVevaviNode(step.id)).toBe(operationId);
  const operation = services.vevaviDocuments.findDocumentNode(vevaviId, operationId)!;
  // There is a single source here, the run card, so the new card is 420 to its right and at the
  // same height.
  expect(operation).toMatchObject({
    x: card().x + 420,
    y: card().y,
    data: { tool: 'image_transform', agentToolCallId: step.id, agentRunId: runId },
  });
  // No position is given; the places checked below come from connecting the notes to the tool
  // call.
  const add = (title: string) =>
    services.vevaviNodeCreations.addNode({ sessionOrVevaviId: vevaviId, kind: 'instruction', data: { title } });
  const made = [add('First'), add('Second')];
  for (const nodeId of made) operations.connectAgentToolCallToNode(step.id, nodeId);
  const canvas = () => services.vevaviStateReads.getVevavi(vevaviId);
  const placeOf = (nodeId: string) => canvas().nodes.find(({ id }) => id === nodeId)!.position;
  // Results stand 400 to the right of the operation, in a column with steps of 400: the first at
  // its height, the second 400 lower.
  expect(made.map(placeOf)).toEqual([0, 400].map((below) => ({ x: operation.x + 400, y: operation.y + below })));
  // Both notes that the work began with lead to both cards.
  expect(canvas().edges).toHaveLength(4);
  // Entry 0 is the latest change. Each connection is an entry of its own, so one undo takes back
  // the two edges of the second note and leaves those of the first.
  expect(canvas().vevaviHistory.entries[0]!.reason).toBe('Connected a generated result');
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  expect(canvas().edges).toHaveLength(2);
  expect(() => operations.connectAgentToolCallToNode('gone', made[0]!)).toThrow('has not created a Vevavi Operation');
});

it('gives a run its card where it has none, and joins what it began with', () => {
  const { services, operations, vevaviId, sessionId, note } = openWork();
  const runId = services.agentRunCreation.create({ sessionId, title: 'Talk', kernel: 'pi' });
  // The run has no card yet. The link is made first, and the card that follows must still end up
  // joined to the note.
  operations.connectRunNode(runId, note, 'input');
  const cardId = operations.ensureRunVevaviNode(runId, [note]);
  expect(services.vevaviDocuments.findDocumentNode(vevaviId, cardId)).toMatchObject({
    x: 940,
    y: 0,
    data: { title: 'Talk', agentRunId: runId },
  });
  // The note was added at x 0 and now stands at 540, which is 400 to the left of the card at 940.
  expect(services.vevaviDocuments.findDocumentNode(vevaviId, note)).toMatchObject({ x: 540, y: 0 });
  // The note was named twice, as input and as source, and yet there is one relation.
  expect(services.vevaviDocuments.listNodeRelations(vevaviId, cardId)).toEqual([{ source: note, target: cardId }]);
  expect(() => operations.ensureRunVevaviNode('gone')).toThrow('Operation Run does not exist');
});
