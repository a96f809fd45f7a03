// @vitest-environment happy-dom
import { act } from 'react';
import { expect, test } from 'vitest';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { run } from '../../testing/conversation-states.js';
import { heldView } from '../../testing/in-window.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleNode, sampleSnapshot } from '../../testing/sample-snapshot.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import type { VevaviViewState } from '../context/vevavi-view.js';
import { toolLine } from '../node-tools/folded-prompt.js';
import { initialViewState } from '../workspace/view-state.js';
import { workAtCards } from './card-work.js';
import { isBarEligible, type NodeBarsScene, nodeBars } from './node-bars.js';
import { barCallbacks } from './node-callbacks.js';
import { closeNodeTool, openNodeTool } from './node-tool-commands.js';
import { type KnownProjections, type NodeProjectionInput, projectNodes } from './project-nodes.js';
import { useCardsInViewFirst } from './use-cards-in-view-first.js';

/**
 * The cast lets this pass as a full context though it holds just an empty agent. Anything else
 * that a tested function reads from it is undefined.
 */
const nothing = { agent: {} } as VevaviContext;
const assetRef = { assetId: 'asset', versionId: 'version', shape: 'file' };
const onResize = () => {};

/**
 * Fields in `input` replace the defaults, since they are spread last. Without `known`,
 * projectNodes starts from an empty record, so two such calls share no objects.
 */
function project(nodes: VevaviNode[], input: Partial<NodeProjectionInput> = {}, known?: KnownProjections) {
  return projectNodes(
    {
      nodes,
      work: {},
      locale: 'en-US',
      view: initialViewState,
      onResize,
      ...input,
    },
    known,
  );
}

/**
 * The position matters to the members: theirs is stored on the canvas and projected as the
 * distance from this point.
 */
const group = (data: Partial<VevaviNode['data']> = {}) =>
  sampleNode({
    id: 'group',
    kind: 'group',
    position: { x: 100, y: 200 },
    data: { title: 'Film', items: undefined, ...data },
  });
const member = sampleNode({ id: 'member', groupId: 'group', position: { x: 140, y: 260 } });

// The member is passed first on purpose, so that the order in the result comes from projectNodes.
// Its place is 140 - 100 = 40 and 260 - 200 = 60. The group is open and has no openLayer, which
// gives it -1.
test('groups come first, and their members are placed relative to them', () => {
  const [first, second] = project([member, group()]);
  expect(first).toMatchObject({ id: 'group', zIndex: -1, width: 420, height: 220 });
  expect(second).toMatchObject({ id: 'member', parentId: 'group', position: { x: 40, y: 60 }, hidden: false });
});

// The levels come back with the group first and then the cards in their given order. A card at
// rest gets 2 plus its layer, so 2 + 3 = 5 and 2 + 1 = 3. A raised one gets 1002 plus its layer,
// here 1003, which keeps the order of layers among dragged cards too.
test('a card lies above those of lower layers, dragged ones above all others, and selecting raises none', () => {
  const nodes = [sampleNode({ id: 'a', data: { title: '', layer: 3 } }), { ...member, data: { title: '', layer: 1 } }];
  const levels = (view: Partial<VevaviViewState>) =>
    project([group(), ...nodes], { view: { ...initialViewState, ...view } }).map(({ zIndex }) => zIndex);
  expect(levels({ selectedNodeIds: ['a', 'group'] })).toEqual([-1, 5, 3]);
  expect(levels({ raisedNodeIds: ['member'] })).toEqual([-1, 5, 1003]);
});

// Folding takes the group off the ground level of -1 and gives it 2 plus its layer, which is 0
// here. The stored 900 by 900 does not count while it is folded.
test('a collapsed group hides its members and shows them as small pictures', () => {
  const [first, second] = project([member, group({ collapsed: true, width: 900, height: 900 })]);
  expect(first).toMatchObject({ zIndex: 2, width: 180, height: 180, data: { groupPreviewNodes: [member] } });
  expect(second?.hidden).toBe(true);
});

// The group is read at index 0 because groups are projected first. States are looked for in the
// order waiting, running, offline, queued, whatever the order of the members. A failed member is
// not in that list, so it neither shows nor hides a queued one. An open group takes nothing from
// its members, as they are visible themselves.
test('a collapsed group tells what goes on at its members, first what waits for the user', () => {
  const nodes = [group({ collapsed: true }), member, { ...member, id: 'other' }];
  const workOf = (work: NodeProjectionInput['work'], shown = nodes) => project(shown, { work })[0]?.data.work;
  expect(workOf({ member: 'running', other: 'waiting' })).toBe('waiting');
  expect(workOf({ member: 'failed', other: 'queued' })).toBe('queued');
  expect(workOf({ member: 'failed' })).toBeUndefined();
  expect(workOf({ member: 'running' }, [group(), member])).toBeUndefined();
});

// In the first row the width decides: 300 / (3 / 2) = 200, and the stored 900 is dropped. In the
// last row the height is not a finite number, so the width is given up with it and the content
// sets the size.
test.each<[string, Partial<VevaviNode['data']>, object]>([
  // 3:2, whatever was stored.
  ['a single picture keeps its shape', { width: 300, height: 900 }, { width: 300, height: 200 }],
  ['unless it may take any', { width: 300, height: 900, resizeMode: 'free' }, { width: 300, height: 900 }],
  ['half a size is none', { width: 300 }, { width: undefined, height: undefined }],
])('%s', (_name, data, size) => {
  expect(project([sampleNode({ data: { title: '', ...data } })])[0]).toMatchObject(size);
});

// One `known` goes through all calls, and projectNodes writes its latest input and cards into it.
// The order of the calls therefore matters: each result is compared with the one just before.
// `toBe` checks for the same object, which is what spares a card from being drawn again.
test('only what looks different becomes a new object', () => {
  const known: KnownProjections = {};
  const nodes = [sampleNode({ id: 'a' }), sampleNode({ id: 'b' })];
  const before = project(nodes, {}, known);
  expect(project([...nodes], {}, known)).toEqual(before);
  const selected = project(nodes, { view: { ...initialViewState, selectedNodeIds: ['b'] } }, known);
  expect(selected[0]).toBe(before[0]);
  expect(selected[1]).toMatchObject({ selected: true });
  // A drag: the same content at another place is not drawn again.
  const moved = project([nodes[0]!, { ...nodes[1]!, position: { x: 5, y: 5 } }], {}, known);
  // The moved node is a copy that still holds the same `data` object, so its projected data can be
  // kept while the outer object is new. This call also drops the selection, which leaves the data
  // alone: `mergedSelection` is false for a single selected card as well.
  expect(moved[1]).not.toBe(before[1]);
  expect(moved[1]?.data).toBe(selected[1]?.data);
});

/** Each x is another canvas. */
function Canvas({ x, y = 10, nodes, shown }: { x: number; y?: number; nodes: VevaviNode[]; shown: string[][] }) {
  // Each drawing adds one list, so `shown[0]` is what came first and `shown.at(-1)` is the latest.
  // The id is made from x, so a new x counts as a new canvas to the hook.
  shown.push(useCardsInViewFirst(`at ${x}`, nodes, { x, y, zoom: 1 }).map(({ id }) => id));
  return null;
}

// The cards stand 300 apart and the zoom is 1. With x at -29990, card 100 lands at 30000 - 29990 =
// 10 and is surely in view, while card 101 lands at 310 and comes in by the wider bounds of the
// window plus 200. The group and its member lie far to the left, but are kept because they are
// drawn with regard to each other.
test('a large canvas shows the cards in view first, with all of its groups, and then the others', async () => {
  const row = Array.from({ length: 600 }, (_, index) =>
    sampleNode({ id: `${index}`, position: { x: index * 300, y: 0 } }),
  );
  const nodes = [...row, group(), member];
  const shown: string[][] = [];
  const { rerender } = renderPage(<Canvas x={-29_990} nodes={nodes} shown={shown} />);
  expect(shown[0]).toEqual(expect.arrayContaining(['100', '101', 'group', 'member']));
  expect(shown[0]!.length).toBeLessThan(20);
  // The hook waits 150 ms before it asks for all cards, so 250 ms leaves time for that. Waiting
  // inside `act` lets React finish the update before the check: 600 cards in the row, the group
  // and its member make 602.
  await act(() => new Promise((resolve) => setTimeout(resolve, 250)));
  expect(shown.at(-1)).toHaveLength(602);
  // With another canvas it begins anew.
  rerender(<Canvas x={-59_990} nodes={nodes} shown={shown} />);
  // The hook remembers the id of the canvas that was completed, not a mere yes, so the new id
  // starts with few cards again. Card 200 is now at 60000 - 59990 = 10.
  expect(shown.at(-1)).toContain('200');
  expect(shown.at(-1)!.length).toBeLessThan(20);
  // Nothing is in view, only nearly: the canvas will open as a whole.
  rerender(<Canvas x={-89_990} y={-150} nodes={nodes} shown={shown} />);
  // Card 300 is at 10 from the left but at -150 from the top. The margin of 200 would take it, yet
  // the stricter check that comes first finds no card, so the whole list is returned at once,
  // without waiting for the timer.
  expect(shown.at(-1)).toHaveLength(602);
});

// A card has bars when it is the sole one selected. The last row differs from the first in the
// third argument alone, and that is enough to take them away.
test.each([
  [['a'], undefined, true],
  [['a', 'b'], undefined, false],
  [['b'], undefined, false],
  // A rubber band selects to move or to group.
  [['a'], 'a', false],
])('with %j selected, by the rubber band %s, the card has bars: %s', (selectedNodeIds, band, eligible) => {
  expect(isBarEligible('a', selectedNodeIds, band)).toBe(eligible);
});

/**
 * The scene is put together much as SelectedCardBars does it. The session is spread after the
 * canvas, so its fields win where both have the same name. The edge into `draft` is there even
 * when a test passes no node called `source`.
 */
function barsScene(nodes: VevaviNode[], view: Partial<VevaviViewState> = {}): NodeBarsScene {
  const { activeVevavi, activeSession, providers } = sampleSnapshot({
    nodes,
    edges: [{ id: 'edge', source: 'source', target: 'draft' }],
  });
  const state = { ...initialViewState, selectedNodeIds: ['draft'], ...view };
  return { ...activeVevavi!, ...activeSession!, sessionId: activeSession!.id, providers, view: state };
}

// The keys are compared exactly, so a bar that does not apply has to be left out and not be
// present as undefined. The edge from `source` to `draft` is what makes the source a reference of
// the generation.
test.each<[string, Partial<VevaviViewState>, string[]]>([
  ['alone', {}, ['directGeneration']],
  ['with another card', { selectedNodeIds: ['draft', 'source'] }, []],
  ['and its bar was closed', { dismissedBarNodeId: 'draft' }, []],
])('a picture draft that is selected %s has the bars %j', (_name, view, bars) => {
  const node = sampleNode({ id: 'draft', kind: 'instruction', data: { title: '', draft: { requestedKind: 'image' } } });
  const shown = nodeBars({
    context: nothing,
    scene: barsScene([sampleNode({ id: 'source' }), node], view),
    node,
  });
  expect(Object.keys(shown)).toEqual(bars);
  if (shown.directGeneration) expect(shown.directGeneration.referenceNodes.map(({ id }) => id)).toEqual(['source']);
});

// The same callback is called twice and does something else each time, so it has to go by the
// state at the moment of the call. The first call clears `promptCalledAt` and must not mark the
// card as dismissed; the second one does.
test('a prompt that was called for closes into its line, and what has come by itself goes away', () => {
  const view = heldView({ selectedNodeIds: ['a'], promptCalledAt: 'line' });
  const { onDismiss } = barCallbacks({ view, agent: {} } as VevaviContext, 'a');
  onDismiss();
  expect(view.getState()).toMatchObject({ promptCalledAt: undefined, dismissedBarNodeId: undefined });
  onDismiss();
  expect(view.getState().dismissedBarNodeId).toBe('a');
});

// The stubbed answer clears `promptCalledAt` itself. The callback passes only if it remembers the
// value from before the answer and puts it back afterwards. The row with undefined makes sure that
// no prompt is opened where there was none.
test.each(['card', undefined] as const)(
  'no to a payment brings back what was open before the question: %s',
  async (at) => {
    const view = heldView({ selectedNodeIds: ['a'], promptCalledAt: at });
    const respondApproval = async () => view.update({ promptCalledAt: undefined });
    const { onApprovalRespond } = barCallbacks({ view, agent: { respondApproval } } as unknown as VevaviContext, 'a');
    await onApprovalRespond({ runId: 'run', approvalId: 'question', expectedRevision: 1, decision: 'deny' });
    expect(view.getState().promptCalledAt).toBe(at);
  },
);

// Unlike a denied payment, a closed tool restores nothing: the prompt was open at `line` before
// the crop, and is still closed after it.
test('a picture tool takes the place of the prompt, which does not come back after it', () => {
  const view = heldView({ selectedNodeIds: ['a'], promptCalledAt: 'line' });
  const picture = { id: 'item', name: 'jar.png', kind: 'image', assetRef } as const;
  const conversation = { nodes: [sampleNode({ id: 'a', data: { title: '', items: [picture] } })] };
  const context = { view, conversation, stage: {} } as VevaviContext;
  openNodeTool(context, 'a', 'crop');
  expect(view.getState().openTool?.tool).toBe('crop');
  closeNodeTool(context, 'a');
  expect(view.getState()).toMatchObject({ openTool: undefined, promptCalledAt: undefined });
});

// The div plays the card in the graph view, and its `tabIndex` of -1 lets a script focus it. The
// input is focused first, so the last check proves that the focus has moved to the card and was
// not lost with the prompt.
test('a prompt folds when what was paid for is fetched, also while the focus is in it', async () => {
  const view = heldView({ selectedNodeIds: ['a'], promptCalledAt: 'line' });
  const { container } = renderPage(
    <>
      <div className="react-flow__node" data-id="a" tabIndex={-1} />
      <input />
    </>,
  );
  const [card, prompt] = [container.querySelector('div'), container.querySelector('input')];
  prompt?.focus();
  await barCallbacks({ view, agent: {} } as VevaviContext, 'a').onFetchPaid();
  expect(view.getState().promptCalledAt).toBeUndefined();
  expect(document.activeElement).toBe(card);
});

// `change` is spread over the scene, so each case replaces just the runs or the open orders. The
// failed run is matched to the card by `vevaviNodeId`, the order by `targetNodeId`; both name
// `draft`.
test('the folded bar of a tool knows how its work has ended, and of a result that was paid for and has not arrived', () => {
  const picture = { id: 'item', name: 'jar.png', kind: 'image', assetRef } as const;
  const source = sampleNode({ id: 'source', data: { title: '', items: [picture] } });
  const line = (draft: VevaviNode['data']['draft'], change: Partial<NodeBarsScene>) => {
    const node = sampleNode({ id: 'draft', kind: 'instruction', data: { title: '', items: undefined, draft } });
    return toolLine(node, nodeBars({ context: nothing, scene: { ...barsScene([source, node]), ...change }, node }));
  };
  const { versionId: sourceVersionId } = assetRef;
  const failed = run('failed', 1, { title: 'Resize', vevaviNodeId: 'draft' });
  const resize = { requestedKind: 'image', imageTransform: { mode: 'resize', sourceVersionId } } as const;
  expect(line(resize, { runs: [failed] })).toMatchObject({ run: failed, order: undefined });
  const expand = { requestedKind: 'image', apiTool: { kind: 'expand-image', sourceVersionId } } as const;
  const order = { id: 'order', state: 'fetchable', stepId: 'step', targetNodeId: 'draft' } as const;
  expect(line(expand, { openOrders: [order] })?.order).toBeTruthy();
});

// The title of the run is compared with the prompt of the card: a run called "Make it shorter"
// says nothing about a card that now asks for something longer or for nothing. The second half
// holds workAtCards to the same rule, so that the bar and the mark on the card agree.
test.each([
  ['Make it shorter', true],
  ['', false],
  ['Make it longer', false],
])('a text that asks for "%s" tells how the order to make it shorter has ended: %s', (prompt, isTold) => {
  const data = { title: 'Boat', contentKind: 'text', description: 'A boat', prompt } as const;
  const node = sampleNode({ id: 'draft', kind: 'instruction', data });
  const answered = run('completed', 1, { title: 'Make it shorter', vevaviNodeId: 'draft' });
  const scene = { ...barsScene([node]), runs: [answered] };
  expect(nodeBars({ context: nothing, scene, node }).textGeneration?.run).toBe(isTold ? answered : undefined);
  const failed = { ...answered, status: 'failed' as const };
  const { activeVevavi, activeSession } = sampleSnapshot({ nodes: [node], session: { runs: [failed] } });
  expect(workAtCards({ activeVevavi, activeSession })).toEqual(isTold ? { draft: 'failed' } : {});
});

// The agent's run stays `running` throughout, so a failed status has to come from one of its
// steps. The minute sets the time of a step or run, and the cases differ in which is the latest
// for `draft`.
test('a card says why the latest order of the agent for it has failed, while the agent goes on', () => {
  const node = sampleNode({ id: 'draft', kind: 'instruction', data: { title: '', draft: { requestedKind: 'image' } } });
  const end = { error: 'Ambrel execution remote-1 failed', order: { is: 'refused', reasons: ['No boats today'] } };
  const order = (minute: number, status: AgentRun['status'], targetNodeId = 'draft') =>
    ({
      id: `order-${minute}`,
      toolCallId: `call-${minute}`,
      toolName: 'ambrel.cli.execute',
      input: { targetNodeId },
      status,
      createdAt: `2026-01-01T00:0${minute}:00.000Z`,
      updatedAt: `2026-01-01T00:0${minute}:30.000Z`,
      ...(status === 'failed' && end),
    }) as AgentRun['steps'][number];
  const run = (id: string, minute: number, steps: AgentRun['steps']) =>
    ({ id, title: 'Draw', status: 'running', steps, createdAt: `2026-01-01T00:0${minute}:00.000Z` }) as AgentRun;
  const shown = (steps: AgentRun['steps'], ...others: AgentRun[]) =>
    nodeBars({
      context: nothing,
      scene: { ...barsScene([node]), runs: [...others, run('agent', 0, steps)] },
      node,
    }).directGeneration?.generationRun;
  const refused = { status: 'failed', order: { is: 'refused', reasons: ['No boats today'] } };
  // The step of minute 3 is newer but aims at `other`, so the failure of minute 2 still counts. In
  // the next case a newer order for the same card is running, which makes the old failure
  // obsolete.
  expect(shown([order(1, 'completed'), order(2, 'failed'), order(3, 'completed', 'other')])).toMatchObject(refused);
  expect(shown([order(1, 'failed'), order(2, 'running')])).toBeUndefined();
  expect(shown([order(1, 'failed', 'other')])).toBeUndefined();
  const atCard = (minute: number) => ({
    ...run('atCard', minute, []),
    title: 'Direct image generation',
    vevaviNodeId: 'draft',
    status: 'cancelled' as const,
  });
  // A run started at the card itself competes by time with the agent's step of minute 2: from
  // minute 1 it loses, from minute 3 it wins, even though it was cancelled.
  expect(shown([order(2, 'failed')], atCard(1))).toMatchObject(refused);
  expect(shown([order(2, 'failed')], atCard(3))).toMatchObject({ id: 'atCard' });
  // Something else has filled it since.
  const revision = { id: 'revision', origin: 'agent', createdAt: '2026-01-01T00:03:00.000Z' };
  // The node is changed in place, and `shown` reads it at every call, so the checks above have to
  // come before this. The revision dates from minute 3: it outdates the failure of minute 2, but
  // not that of minute 4.
  node.data = { title: '', contentKind: 'image' };
  node.file = { currentRevisionId: revision.id, revisions: [revision] } as VevaviNode['file'];
  expect(shown([order(2, 'failed')])).toBeUndefined();
  expect(shown([order(4, 'failed')])).toMatchObject(refused);
});
