// @vitest-environment happy-dom
import { act } from 'react';
import { beforeEach, expect, test } from 'vitest';
import type { AgentActivity, AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { NodeRevision, VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { VevaviChange } from '../../../shared/contracts/vevavi-document.js';
import type { TimelineMessage } from '../../../shared/contracts/workspace.js';
import { openVevavi } from '../../testing/open-vevavi.js';
import { sampleNode } from '../../testing/sample-snapshot.js';

const showOnCanvas = 'Show on the canvas';
/**
 * Has to lie after performance.timeOrigin, since hasEndedHere compares the updatedAt of a run with
 * it. With an older time no run here would count as ended, and no way would be offered.
 */
const createdAt = '2030-03-01T08:00:00.000Z';

const times = { createdAt, updatedAt: createdAt };
const answer: AgentActivity = { id: 'answer', kind: 'assistant', status: 'completed', content: 'Ready', ...times };
/** What the user knows of a task outlives the page. */
let runId = '';
// leftToSee in way-to-results.ts is one map for the whole module, keyed by run id. A fixed id
// would carry what one test has seen into the next.
beforeEach(() => {
  runId = crypto.randomUUID();
});
const run = {
  sessionId: 'session-1',
  kernel: 'pi',
  title: 'Ideas',
  progress: 0,
  ...times,
} as const;

/**
 * cardsMadeBy recognises a card by a revision whose agentRunId is that of the run. The id is read
 * when this is called, so call it inside a test, after beforeEach has set it.
 */
function madeByAgent(id: string, x: number) {
  const revision: Partial<NodeRevision> = { id: `${id}-1`, nodeId: id, number: 1, origin: 'agent', agentRunId: runId };
  const file = { vevaviRelativePath: `${id}.md`, revisions: [revision as NodeRevision] };
  return sampleNode({ id, position: { x, y: 0 }, file });
}

async function openWithAgent(nodes: VevaviNode[]) {
  const page = await openVevavi({ nodes });
  page.desktop.push({ type: 'agent.activity', sessionId: 'session-1', runId, activity: answer });
  let revision = 0;
  let ofVevavi = 1;
  return {
    ...page,
    view: () => page.container.querySelector<HTMLElement>('.react-flow__viewport')!.style.transform,
    way: () =>
      ['.timeline', '.stage__notice'].filter((part) =>
        page.container.querySelector(part)?.textContent?.includes(showOnCanvas),
      ),
    async tell(change: VevaviChange) {
      // fromRevision is read before the increment: the first call sends 1 to 2, the next 2 to 3.
      // The runs have a count of their own, which begins at 0.
      const value = { vevaviId: 'vevavi-1', fromRevision: ofVevavi, toRevision: ++ofVevavi, changes: [change] };
      page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'vevavi.document', value } });
      await rest(700);
    },
    /** The conversation has the task only if that has a state, and is another one otherwise. */
    async tellRun(status?: AgentRun['status'], vevaviNodeId?: string) {
      const value = { streamId: 'runs', fromRevision: revision, toRevision: ++revision, sessionId: 'session-1' };
      // An empty list leaves no ended run, so useWayToResults withdraws its offer. A 'completed'
      // after that starts the wait anew, while leftToSee still knows what has been seen.
      const runs = status ? [{ ...run, id: runId, status, vevaviNodeId, steps: [] }] : [];
      const replace = { type: 'replace' as const, runs };
      const delta = {
        domain: 'agent.runs.delta' as const,
        value: { ...value, changes: [replace] as [typeof replace] },
      };
      page.desktop.push({ type: 'snapshot.delta', delta });
      // Longer than followedMs, the 600 ms that pass between the end of a run and offerWay. With a
      // shorter wait the tests would look before anything could be offered.
      await rest(700);
    },
  };
}

/**
 * The wait is inside act so that React has applied the updates that timers cause before a test
 * looks at the page.
 */
const rest = (ms: number) => act(() => new Promise((resolve) => setTimeout(resolve, ms)));

test.each([
  ['out of sight', 9_000, true],
  ['in sight', 600, false],
])('leads from the conversation to what the agent has made, where that is %s', async (_, x, leads) => {
  const page = await openWithAgent([sampleNode({ id: 'own' }), madeByAgent('idea', x)]);
  await page.tellRun('running');
  expect(page.text()).not.toContain(showOnCanvas);
  // At x = 600 the card is in view, so forgetSeenResults filters the list down to nothing and
  // clears unseenResults. At x = 9,000 its id stays in the list and the way is offered.
  await page.tellRun('completed');
  expect(page.text()?.includes(showOnCanvas)).toBe(leads);
  expect(page.selected()).toEqual([]);
  if (!leads) return;

  const before = page.view();
  await page.user.press(showOnCanvas);
  // leadTo selects at once but moves the focus only when the promise of showCards has resolved, so
  // the focus cannot be checked right after the press.
  await rest(400);
  expect(page.selected()).toEqual(['idea']);
  expect(document.activeElement?.getAttribute('data-id')).toBe('idea');
  const shown = page.view();
  expect(shown).not.toBe(before);
  expect(page.text()).not.toContain(showOnCanvas);
  // Undo must not take back that the view went to the card.
  await page.key('z', { ctrlKey: true });
  await rest(400);
  expect(page.view()).toBe(shown);

  // The card is out of sight once more, but show has stored an empty list for this run. offerWay
  // falls back to all cards only where nothing is stored, so an empty list means that nothing is
  // left to offer.
  await page.tell({ type: 'node.upsert', node: madeByAgent('idea', -9_000) });
  await page.tellRun();
  await page.tellRun('completed');
  expect(page.way()).toEqual([]);
});

test('offers the way to new cards until all of them have been seen, also to drafts', async () => {
  const page = await openWithAgent([
    madeByAgent('first', 600),
    sampleNode({ id: 'draft', position: { x: 1_900, y: 0 } }),
  ]);
  // draftMadeIn wants the quoted word "draft" in the text, the status 'created' and a nodeId that
  // is a string. This output is what ties the card to the run, as the card is given no revision
  // that names it.
  const output = JSON.stringify({ nodeId: 'draft', status: 'created', lifecycle: 'draft' });
  const activity: AgentActivity = { id: 'call', runId, kind: 'tool', status: 'completed', output, ...times };
  page.desktop.push({ type: 'agent.activity', sessionId: 'session-1', runId, activity });
  await page.tellRun('completed');
  expect(page.way()).toEqual(['.timeline']);
  await page.tellRun();
  expect(page.way()).toEqual([]);
  // The first offer left ['draft'] in leftToSee, because 'first' was in view and fell out. Nobody
  // has gone to the draft since, so the same run offers it again.
  await page.tellRun('completed');
  expect(page.way()).toEqual(['.timeline']);
});

test('leads nowhere once undo has taken the results away for which other cards had made room', async () => {
  const page = await openWithAgent([
    sampleNode({ id: 'own' }),
    sampleNode({ id: 'moved', position: { x: 9_000, y: 0 } }),
  ]);
  await page.tellRun('running');
  await page.tell({ type: 'node.upsert', node: madeByAgent('piece', 9_300) });
  // This card changes its place during the run without being a result. As 'piece' counts as made,
  // offerWay names only that one, and the way must not turn to 'moved' when 'piece' is gone.
  await page.tell({ type: 'node.upsert', node: sampleNode({ id: 'moved', position: { x: 9_000, y: 900 } }) });
  await page.tellRun('completed');
  expect(page.text()).toContain(showOnCanvas);
  await page.tell({ type: 'nodes.removed', nodeIds: ['piece'] });
  expect(page.text()).not.toContain(showOnCanvas);
});

test('a notice tells once of results of an order at a card that came out of sight, and leads there', async () => {
  const page = await openWithAgent([madeByAgent('first', 600), madeByAgent('second', 9_000)]);
  await page.tellRun('running', 'first');
  await page.tellRun('completed', 'first');
  const before = page.view();
  expect(page.way()).toEqual(['.stage__notice']);
  // Only 'second' is out of sight, but show hands leadTo everything that the run has made, so both
  // cards end up selected.
  await page.user.press(showOnCanvas);
  await rest(400);
  expect(page.selected()).toEqual(['first', 'second']);
  expect(page.view()).not.toBe(before);
  await page.tell({ type: 'node.upsert', node: madeByAgent('second', -9_000) });
  await page.tellRun();
  await page.tellRun('completed', 'first');
  expect(page.way()).toEqual([]);
});

test('a line that tells of new cards leads to those that are still there', async () => {
  // Date.UTC counts months from zero, so 2 is March and at(0) equals createdAt.
  const at = (second: number) => new Date(Date.UTC(2030, 2, 1, 8) + second * 1_000).toISOString();
  const message = (second: number, change: Partial<TimelineMessage>): TimelineMessage => {
    const told = { role: 'system', kind: 'event', content: 'Put 1 new card on the canvas.' } as const;
    return { id: `message-${second}`, ...told, createdAt: at(second), ...change };
  };
  // Each step begins before the message that tells of it and ends after it: 1 to 11 encloses the
  // message at 10, while 13 to 23 and 13 to 22 enclose those at 20 and 21.
  const step = (begin: number, end: number, nodeId: string): AgentActivity => ({
    id: `tool:${nodeId}`,
    kind: 'tool',
    status: 'completed',
    output: JSON.stringify({ status: 'delivered', nodeIds: [nodeId] }),
    createdAt: at(begin),
    updatedAt: at(end),
  });
  const wish = message(12, { role: 'user', kind: 'message', content: 'Two more' });
  const session = {
    runs: [],
    messages: [message(10, {}), wish, message(20, {}), message(21, {})],
    agentActivity: [step(1, 11, 'deleted'), step(13, 23, 'second'), step(13, 22, 'first')],
  };
  const nodes = [sampleNode({ id: 'own' }), madeByAgent('first', 9_000), madeByAgent('second', 9_300)];
  // With no runs in the session there is no ended task to offer, so the line itself has to lead to
  // the cards.
  const page = await openVevavi({ nodes, session });
  const lines = [...page.container.querySelectorAll('.event__words')];
  // 'deleted' is not among the nodes, so the first line stays plain text. The messages at 20 and
  // 21 become one line that counts 2, and the user's message at 12 keeps the first apart from
  // them.
  expect(lines.map(({ tagName, textContent }) => [tagName, textContent])).toEqual([
    ['P', 'Put 1 new card on the canvas.'],
    ['BUTTON', 'Put 2 new cards on the canvas.'],
  ]);
  const view = () => page.container.querySelector<HTMLElement>('.react-flow__viewport')!.style.transform;
  const before = view();
  await page.user.press('Put 2 new cards on the canvas.');
  await rest(400);
  expect(page.selected()).toEqual(['first', 'second']);
  expect(view()).not.toBe(before);
});

test('the view goes after selected cards that the agent puts in order elsewhere', async () => {
  const ids = ['a', 'b'];
  const page = await openWithAgent([
    sampleNode({ id: 'own', position: { x: 0, y: 900 } }),
    ...ids.map((id) => sampleNode({ id })),
  ]);
  await page.click('a');
  await page.click('b', { shiftKey: true });
  expect(page.selected()).toEqual(ids);
  await page.tellRun('running');
  const before = page.view();
  const changes = ids.map((nodeId, index) => ({ nodeId, x: index * 300, y: -2_000 }));
  // No document change has been sent before in this test, so the revisions go from 1 to 2, as the
  // first call of tell would have it.
  const value = { vevaviId: 'vevavi-1', fromRevision: 1, toRevision: 2, changes };
  page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'vevavi.document', value } });
  await rest(700);
  expect(page.view()).not.toBe(before);
});
