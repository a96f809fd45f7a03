// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { RuntimeCommand } from '../../../shared/contracts/runtime-commands.js';
import type { NodeRevision, VevaviHistoryEntry, VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { InvokeCommand } from '../../app/replica/workspace-state.js';
import { sampleNode, sampleSnapshot } from '../../testing/sample-snapshot.js';
import { artifactLightboxTarget } from './artifact-preview.js';
import { GeometryEditing } from './geometry-editing.js';
import { OwnMoves } from './own-moves.js';
import { shownConversation, vevaviSessionsByMembership } from './shown-conversation.js';

test('the shown conversation carries what lies on its canvas', () => {
  const snapshot = sampleSnapshot();
  const shown = shownConversation(snapshot);
  expect(shown).toMatchObject({ id: 'session-1', vevaviId: 'vevavi-1', nodes: [{ id: 'node-1' }], trash: [] });
  // An emptied canvas still has its conversation, with an empty list; only without a canvas is
  // there none.
  expect(shownConversation({ ...snapshot, activeVevavi: { ...snapshot.activeVevavi!, nodes: [] } })?.nodes).toEqual([]);
  expect(shownConversation({ ...snapshot, activeVevavi: undefined })).toBeUndefined();
});

test('the panel lists the conversations of the canvas or of the library, never those of a card', () => {
  const [session] = sampleSnapshot().sessions;
  // All four are copies of one session, so the library's differs from the canvas's by id alone,
  // and librarySessionIds has to tell them apart. The card's has the right canvas, too, and drops
  // out by its boundNodeId.
  const sessions = [
    { ...session!, id: 'canvas' },
    { ...session!, id: 'library' },
    { ...session!, id: 'card', boundNodeId: 'node-1' },
    { ...session!, id: 'elsewhere', vevaviId: 'vevavi-2' },
  ];
  const listed = (libraryOpen: boolean) =>
    vevaviSessionsByMembership({
      sessions,
      vevaviId: 'vevavi-1',
      libraryOpen,
      librarySessionIds: new Set(['library']),
    });
  expect(listed(false).map(({ id }) => id)).toEqual(['canvas']);
  expect(listed(true).map(({ id }) => id)).toEqual(['library']);
});

test('the viewer follows its card and closes when that leaves the canvas', () => {
  const [jar, morning] = [sampleNode({ id: 'jar' }), sampleNode({ id: 'morning' })];
  const preview = { item: morning.data.items?.[0], node: morning };
  const renewed = sampleNode({
    id: 'morning',
    data: { title: 'Renamed', items: [{ id: 'new', name: 'n', kind: 'image' }] },
  });
  // The renewed card has no file and so no current revision: nothing can be outdated, and the
  // preview takes the new item at once.
  expect(artifactLightboxTarget(preview, [renewed])).toMatchObject({ item: { id: 'new' }, node: renewed });
  expect(artifactLightboxTarget(preview, [jar])).toBeUndefined();

  const version = (number: number) => ({ id: `v${number}` }) as NodeRevision;
  const withVersions = (id: string, count: number, current: number) => ({
    ...sampleNode({ id: 'morning', data: { title: 'Morning', items: [{ id, name: 'n', kind: 'image' }] } }),
    file: { revisions: [1, 2, 3].slice(0, count).map(version), currentRevisionId: `v${current}` } as VevaviNode['file'],
  });
  // The viewer was opened on version 2 of 2, so the revisions it knows are v1 and v2.
  const second = { item: { id: 'second', name: 'n', kind: 'image' } as const, node: withVersions('second', 2, 2) };
  const shown = (node: VevaviNode) => artifactLightboxTarget(second, [node]);
  // v3 is not among the known revisions: item and node stay as they were, and only the flag is
  // added.
  expect(shown(withVersions('third', 3, 3))).toEqual({ ...second, isOutdated: true });
  // v1 was known when the viewer opened, so the preview follows the card there, although v3 exists
  // by now.
  expect(shown(withVersions('first', 3, 1))).toMatchObject({ item: { id: 'first' } });
  const material = { item: preview.item };
  // Without a node there is nothing to follow, and the very same object comes back, not a copy.
  expect(artifactLightboxTarget(material, [])).toBe(material);
});

test('geometry commands keep the order of the gestures, whatever becomes of them', async () => {
  const sent: string[] = [];
  const answers: (() => void)[] = [];
  // Every command stays unanswered until the test calls its resolver, so the queue can be looked
  // at between two steps.
  const invoke = ((command: RuntimeCommand) => {
    sent.push(command.type);
    return new Promise((resolve) => answers.push(() => resolve(undefined)));
  }) as InvokeCommand;
  const geometry = new GeometryEditing({ invoke });
  // A timer fires only after the pending promise callbacks, so one turn lets the queue go as far
  // as it can without another answer.
  const turn = () => new Promise((resolve) => setTimeout(resolve));
  void geometry.send(
    [
      { type: 'vevavi.group.dropNode', sessionId: 's', nodeId: 'a', position: { x: 0, y: 0 }, groupId: null },
      { type: 'vevavi.nodes.move', sessionId: 's', positions: [] },
    ],
    new Map([['a', { position: { x: 0, y: 0 } }]]),
  );
  const size = { width: 1, height: 1 };
  void geometry.send(
    [{ type: 'vevavi.node.resize', sessionId: 's', nodeId: 'a', ...size }],
    new Map([['a', { size }]]),
  );
  let settled = false;
  void geometry.settled().then(() => {
    settled = true;
  });
  // No command has been answered yet, but both gestures already show, merged under the card's id:
  // the position from the first, the size from the second.
  expect(geometry.getState()).toEqual(new Map([['a', { position: { x: 0, y: 0 }, size }]]));
  // Each answer lets exactly one more command out: 1, then 2, then 3. Commands sent side by side
  // would give a greater length in the first round, and a resize that did not wait for both
  // commands of the first gesture would spoil the order checked below.
  for (const expected of [1, 2, 3]) {
    await turn();
    expect(sent).toHaveLength(expected);
    expect(settled).toBe(false);
    answers.shift()?.();
  }
  await turn();
  expect(sent).toEqual(['vevavi.group.dropNode', 'vevavi.nodes.move', 'vevavi.node.resize']);
  expect(settled).toBe(true);
  // With all answers in, nothing is held over the stored geometry any more.
  expect(geometry.getState()).toEqual(new Map());
});

test('undo and redo of a move of this window are known until somebody else has changed the canvas', async () => {
  let history: VevaviHistoryEntry[] = [];
  const entry = (id: string, direction: 'undo' | 'redo') => ({ id, direction }) as VevaviHistoryEntry;
  // Stands for a command that succeeds: while it runs, the history that OwnMoves reads through its
  // callback is replaced.
  const answer =
    (...entries: VevaviHistoryEntry[]) =>
    async () => {
      history = entries;
    };
  const [left, right] = [0, 100].map((x) => new Map([['card', { position: { x, y: 0 } }]]));
  // The same card between x 0 and x 100; the second move is the first with its ends exchanged,
  // which is what an undo has to give.
  const [there, back] = [
    { from: left!, to: right! },
    { from: right!, to: left! },
  ];
  const moves = new OwnMoves(() => history);

  await moves.make(there, answer(entry('move', 'undo')));
  expect(moves.next('undo')).toEqual(back);
  await moves.make(back, answer(entry('undone move', 'redo')));
  // The history now holds a redo entry alone, so the earlier move must not be offered for undo any
  // longer.
  expect(moves.next('undo')).toBeUndefined();
  expect(moves.next('redo')).toEqual(there);
  await moves.make(there, answer(entry('move again', 'undo')));
  // This one leaves the history untouched, so it must not displace what is known of the entry
  // before it: undo still leads from 100 to 0.
  await moves.make(there, async () => {}); // refused
  expect(moves.next('undo')).toEqual(back);
  // The foreign entry goes in front, with the window's own move still behind it. The answer has to
  // be nothing, as the next undo would not take back that move.
  history = [entry("the agent's", 'undo'), ...history];
  expect(moves.next('undo')).toBeUndefined();
});
