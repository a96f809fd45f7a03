// @vitest-environment happy-dom
import { act } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import type { AgentToolCall } from '../../../shared/contracts/agent-execution.js';
import type { RuntimeCommandCompleted } from '../../../shared/contracts/runtime-commands.js';
import { runtimeCommandCompleted } from '../../../shared/contracts/runtime-messages.js';
import type { NodeRevision, VevaviHistory, VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { VevaviChange } from '../../../shared/contracts/vevavi-document.js';
import { returnPrefix } from '../../../shared/vevavi/history-entries.js';
import { composerDrafts } from '../../agent/composer/composer-drafts.js';
import { approval, run } from '../../testing/conversation-states.js';
import { openVevavi } from '../../testing/open-vevavi.js';
import { sampleNode, sampleSnapshot } from '../../testing/sample-snapshot.js';

// Local storage and the composer drafts outlive a single test, so words left in a message would
// otherwise stand there in the next one. The session id is declared further below, which works
// because this callback runs after the module has been evaluated.
beforeEach(() => {
  localStorage.clear();
  composerDrafts.forget(sessionId);
});

/**
 * Two free cards side by side, and a group with one member inside its area. Some tests reach for a
 * card by its place here, nodes[1] for b and nodes[3] for the member, so the order matters.
 */
const nodes = [
  sampleNode({ id: 'a' }),
  sampleNode({ id: 'b', position: { x: 300, y: 0 } }),
  sampleNode({ id: 'group', kind: 'group', position: { x: 600, y: 600 }, data: { title: 'Film', items: undefined } }),
  sampleNode({ id: 'member', groupId: 'group', position: { x: 640, y: 660 } }),
];

/**
 * Opens a page with these cards and a connection from a to b. The edge is there even when a test
 * passes other cards. The count of commands is taken once the page has opened, so that news leaves
 * out what the opening itself has sent.
 */
async function open(shown = nodes) {
  const page = await openVevavi({ nodes: shown, edges: [{ id: 'edge', source: 'a', target: 'b' }] });
  const before = page.desktop.commands.length;
  /** What the user has set off; the window reports by itself how large cards are, and what is in sight. */
  const news = () => page.desktop.commands.slice(before).filter(({ type }) => !type.endsWith('.report'));
  // The list is cut anew at each call of news, so a test can ask again after every step. In
  // contrast, page.sent and page.desktop.commands are not cut at that point.
  return { ...page, news };
}

/**
 * Number, origin and the empty time are the same for each revision made here, so the id is what
 * tells two of them apart.
 */
const generated = (nodeId: string, id: string): NodeRevision => ({
  id,
  nodeId,
  number: 1,
  origin: 'agent',
  availability: 'asset',
  contentKind: 'image',
  sourceRevisionIds: [],
  createdAt: '',
});

const ctrl = { ctrlKey: true };
/**
 * Expected commands are compared as a whole, so they have to carry the very id under which the
 * sample page sends its own.
 */
const sessionId = 'session-1';
/** What the bars at the edges of the stage leave. */
const clear = { x: 44, y: 84, width: 1_912, height: 1_844 };

// Redo has two forms here, y and the capital Z that comes with Shift, and the meta key counts like
// Ctrl. The Cyrillic row stands for a keyboard without Latin letters: there the place of the key,
// KeyZ, decides. A paste names the part of the canvas that the bars leave free, so that what is
// pasted can come into sight.
test.each([
  ['z', ctrl, { type: 'vevavi.undo', sessionId }],
  ['Z', { ctrlKey: true, shiftKey: true }, { type: 'vevavi.redo', sessionId }],
  ['y', { metaKey: true }, { type: 'vevavi.redo', sessionId }],
  ['я', { ...ctrl, code: 'KeyZ' }, { type: 'vevavi.undo', sessionId }],
  ['c', ctrl, { type: 'vevavi.clipboard.copy', sessionId, nodeIds: ['a'] }],
  ['v', ctrl, { type: 'vevavi.clipboard.paste', sessionId, placement: { type: 'viewport', visibleBounds: clear } }],
  ['Delete', {}, { type: 'vevavi.node.remove', sessionId, nodeIds: ['a'] }],
  ['Backspace', {}, { type: 'vevavi.node.remove', sessionId, nodeIds: ['a'] }],
])('with a card selected, %s %o sends %o', async (key, modifiers, command) => {
  // The comparison with a list of one also proves that the click which selects the card sends
  // nothing by itself.
  const page = await open();
  await page.click('a');
  await page.key(key, modifiers);
  expect(page.news()).toEqual([command]);
});

// Five steps on one page: a removal in sight, an undo and two redos that change no card, and a
// removal far away. The first needs no words since the user sees it happen, while the others have
// to be told in a notice.
test('undo and redo of which nothing is to be seen say what has become of it', async () => {
  const far = { position: { x: 50_000, y: 0 }, data: { title: 'Lamps' } };
  const page = await open([...nodes, sampleNode({ id: 'far', ...far })]);
  let toRevision = 1;
  const step = async (key: string, removedIds: string[], answer?: { keepsContent: true }, redoAvailable = false) => {
    // The answer pushes the change of the document before it returns, so the page already knows
    // the new state when the command is completed.
    page.desktop.answerCommand(key === 'z' ? 'vevavi.undo' : 'vevavi.redo', () => {
      const vevaviHistory = { undoAvailable: true, redoAvailable, entries: [] };
      // The properties are evaluated from left to right: the first step goes from 1 to 2, the next
      // from 2 to 3. The numbers have to join without a gap, as each change builds on the state
      // before it.
      const value = { vevaviId: 'vevavi-1', fromRevision: toRevision, toRevision: ++toRevision };
      const removed = removedIds.length ? [{ type: 'nodes.removed' as const, nodeIds: removedIds }] : [];
      const changes = [...removed, { type: 'history.replaced' as const, vevaviHistory }];
      page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'vevavi.document', value: { ...value, changes } } });
      return answer;
    });
    await page.key(key, ctrl);
    return page.container.querySelector('.stage__notice')?.textContent;
  };
  expect(await step('z', ['b'])).toBeUndefined();
  const stays = { keepsContent: true } as const;
  expect(await step('z', [], stays)).toContain('What was generated stays');
  // The advice to redo again appears only while the history still has something to redo. The same
  // answer without that gives the shorter text on the next line.
  expect(await step('y', [], stays, true)).toBe('What was generated is still there. Redo again to go on.');
  expect(await step('y', [], stays)).toBe('What was generated is still there.');
  // Card far lies at x 50,000, beyond what the view shows, so its title has to name it.
  expect(await step('z', ['far'])).toBe('“Lamps” was removed, out of sight.');
  // A press on the canvas counts as going on, and the notice goes with it.
  await page.mouse('pointerdown', page.card('a'), { x: 10, y: 10 });
  expect(page.container.querySelector('.stage__notice')).toBeNull();
});

// Both revisions stay on the card throughout, and just the current one changes. After the undo the
// card shows the old picture while the new one is kept among the versions, which the notice says.
// The redo puts the new picture back in plain sight, so there is nothing to tell.
test('an undo that takes a new picture from its card says where that is', async () => {
  const revisions = [generated('cover', 'new'), generated('cover', 'old')];
  const cover = (currentRevisionId: string) =>
    sampleNode({
      id: 'cover',
      data: { title: 'Cover' },
      file: { vevaviRelativePath: '', currentRevisionId, revisions },
    });
  const page = await open([cover('new')]);
  let toRevision = 1;
  const step = async (key: string, shown: string) => {
    // Each step sends the whole card again with another current revision, as an upsert replaces
    // the card of the same id.
    page.desktop.answerCommand(key === 'z' ? 'vevavi.undo' : 'vevavi.redo', () => {
      const changes = [{ type: 'node.upsert' as const, node: cover(shown) }];
      const value = { vevaviId: 'vevavi-1', fromRevision: toRevision, toRevision: ++toRevision, changes };
      page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'vevavi.document', value } });
    });
    await page.key(key, ctrl);
    return page.container.querySelector('.stage__notice')?.textContent;
  };
  expect(await step('z', 'old')).toBe('The new version stays in the version history of “Cover”.');
  expect(await step('y', 'new')).toBeUndefined();
});

// Two cards come back at x 90,000 and 50,000. Marking or showing them would move the view away
// from where the user works, so both the transform of the view and the empty selection have to
// stay.
test('undo marks no card out of sight, and a deletion tells of those that lie there', async () => {
  const page = await open();
  page.desktop.answerCommand('vevavi.undo', () => {
    const data = { title: 'The old key lies under the third flowerpot' };
    const back = [90_000, 50_000].map((x) => sampleNode({ id: `at ${x}`, position: { x, y: 0 }, data }));
    const changes = back.map((node) => ({ type: 'node.upsert' as const, node }));
    const value = { vevaviId: 'vevavi-1', fromRevision: 1, toRevision: 2, changes };
    page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'vevavi.document', value } });
  });
  const view = () => page.container.querySelector<HTMLElement>('.react-flow__viewport')!.style.transform;
  const notice = () => page.container.querySelector('.stage__notice')?.textContent;
  // Taken before the undo, because the view is compared as the plain text of its transform.
  const before = view();
  await page.key('z', ctrl);
  expect([view(), page.selected()]).toEqual([before, []]);
  // The title is cut after 24 characters, here in the middle of "the", and ends with an ellipsis.
  expect(notice()).toContain('“The old key lies under t…” is back, out of sight.');
  // Select all also takes the two far cards. The notice counts these two, not the four that are
  // deleted in sight.
  await page.key('a', ctrl);
  await page.key('Delete');
  expect(notice()).toContain('Cards deleted out of sight: 2.');
});

// Plays the rules of the deleted canvas through the list of canvases: an undo after the loss is
// held back and told, a press on the stage lifts that, and so does a later change of the list that
// is no loss.
test('an undo right after a canvas was deleted leaves the one that shows now alone, until the user goes on there', async () => {
  const page = await open();
  const snapshot = sampleSnapshot();
  let revision = snapshot.workspaceCatalogRevision;
  // Sends the list with the canvas that shows and others made after its pattern. The revision
  // counts up from that of the sample, so each list is newer than the last. Calling it without
  // names leaves the shown canvas alone, which deletes the others.
  const list = async (...others: string[]) => {
    const [shown] = snapshot.canvases;
    const canvases = [shown!, ...others.map((id) => ({ ...shown!, id, title: id }))];
    revision += 1;
    const value = { ...snapshot, workspaceCatalogRevision: revision, canvases };
    await act(async () => page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'workspace.catalog', value } }));
  };
  const notice = () => page.container.querySelector('.stage__notice')?.textContent;
  await list('Draft');
  await list();
  // The second press is held back as well: being told once does not end the state, only going on
  // does. No command has gone out by then.
  for (const _time of [1, 2]) await page.key('z', ctrl);
  expect([notice(), page.news()]).toEqual(['Deleting a canvas can’t be undone.', []]);
  // The press bubbles up from the card through the stage, where the listener waits that the first
  // held undo has set up.
  await page.tell(page.card('a'), new PointerEvent('pointerdown', { bubbles: true }));
  await page.key('z', ctrl);
  expect(page.news()).toEqual([{ type: 'vevavi.undo', sessionId }]);
  // Draft comes and goes, which notes a new deletion. Then Other comes: nothing is lost but the
  // names differ, so the note is dropped and the undo goes out as the second command.
  await list('Draft');
  await list();
  await list('Other');
  await page.key('z', ctrl);
  expect(page.news()).toHaveLength(2);
});

// Undoing a group removes the group and sends its member back as a free card. What had been
// grouped is then marked, as if the user had just selected it for grouping.
test('the cards of a group that undo takes away are selected again', async () => {
  const page = await open();
  page.desktop.answerCommand('vevavi.undo', () => {
    // The destructuring copies the member without its group. The shared sample card itself is not
    // touched, which matters to the tests after this one.
    const { groupId: _group, ...node } = nodes[3]!;
    const changes = [
      { type: 'node.upsert' as const, node },
      { type: 'nodes.removed' as const, nodeIds: ['group'] },
    ];
    const value = { vevaviId: 'vevavi-1', fromRevision: 1, toRevision: 2, changes };
    page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'vevavi.document', value } });
  });
  await page.key('z', ctrl);
  expect(page.selected()).toEqual(['member']);
});

// A card that was selected when it was deleted comes back selected and as a reference of the
// message. Once words stand in the message, an undo must not add a reference behind the user's
// back, so the selection stays as it is.
test('undo marks cards again that were marked when they went, also for the message, and leaves one alone that is half written', async () => {
  const page = await open();
  let revision = 1;
  const tell = (change: VevaviChange) => {
    const value = { vevaviId: 'vevavi-1', fromRevision: revision, toRevision: ++revision, changes: [change] };
    page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'vevavi.document', value } });
  };
  page.desktop.answerCommand('vevavi.node.remove', () => {
    tell({ type: 'nodes.removed', nodeIds: ['b'] });
    return { type: 'completed' };
  });
  page.desktop.answerCommand('vevavi.undo', () => tell({ type: 'node.upsert', node: nodes[1]! }));
  // Selection and reference chips are read together, since both have to change in step.
  const seen = () => [page.selected(), page.container.querySelectorAll('.composer__references li').length];
  await page.click('b');
  await page.key('Delete');
  expect(seen()).toEqual([[], 0]);
  await page.key('z', ctrl);
  expect(seen()).toEqual([['b'], 1]);
  // The second round differs in two things: a is selected after the deletion, and the message
  // holds words. The one reference at the end is that of a, although b is back on the canvas.
  await page.key('Delete');
  await page.click('a');
  act(() => composerDrafts.writeText(sessionId, 'Make it blue'));
  await page.key('z', ctrl);
  expect(seen()).toEqual([['a'], 1]);
});

// The changed words belong to a finished card, where the prompt is folded and the change could be
// overlooked. The undo therefore selects the card and names it in the notice.
test('undo of the words at a finished card says so where these are folded away', async () => {
  const node = sampleNode({ id: 'boat', data: { title: 'Boat', prompt: 'A green boat' } });
  const page = await open([node]);
  page.desktop.answerCommand('vevavi.undo', () => {
    const changes = [{ type: 'node.upsert' as const, node: { ...node, data: { ...node.data, prompt: 'A red boat' } } }];
    const value = { vevaviId: 'vevavi-1', fromRevision: 1, toRevision: 2, changes };
    page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'vevavi.document', value } });
  });
  await page.key('z', ctrl);
  await page.settle();
  expect(page.selected()).toEqual(['boat']);
  expect(page.container.querySelector('.stage__notice')?.textContent).toBe('The prompt of “Boat” has changed.');
});

// Only the aspect ratio differs between the two states, 3:4 against 1:1. That is enough for the
// undo to select the draft and to speak of settings instead of the prompt.
test('undo of the settings of a draft shows them', async () => {
  const draft = { requestedKind: 'image', generation: { kind: 'image', aspectRatio: '1:1' } } as const;
  const node = sampleNode({ id: 'draft', kind: 'instruction', data: { title: 'Boat', items: undefined, draft } });
  const page = await open([...nodes, node]);
  page.desktop.answerCommand('vevavi.undo', () => {
    // The spread keeps title and kind as they are, so the page sees no other difference than the
    // ratio.
    const data = { ...node.data, draft: { ...draft, generation: { kind: 'image', aspectRatio: '3:4' } } } as const;
    const changes = [{ type: 'node.upsert' as const, node: { ...node, data } }];
    const value = { vevaviId: 'vevavi-1', fromRevision: 1, toRevision: 2, changes };
    page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'vevavi.document', value } });
  });
  await page.key('z', ctrl);
  expect(page.selected()).toEqual(['draft']);
  expect(page.container.querySelector('.stage__notice')?.textContent).toBe('The settings of “Boat” have changed.');
});

// In all three rows card b vanishes while it is selected. The id of the entry tells how the card
// had come, and one with the return prefix stands for a return from the trash. In none of them may
// a neighbour be selected in its stead.
test.each([
  ['undo of what was made from a card selects no other card', 'vevavi.undo', ctrl, 'made', []],
  ['undo of a return from the trash selects no other card', 'vevavi.undo', ctrl, `${returnPrefix}b`, []],
  ['redo that deletes a card selects no other one', 'vevavi.redo', { ctrlKey: true, shiftKey: true }, 'made', []],
] as const)('%s, and leaves the keys where the user writes', async (_, command, keys, entryId, selected) => {
  const page = await open();
  const entry = { id: entryId, direction: 'undo' as const, reason: '', nodeCount: 1, edgeCount: 0, createdAt: '2027' };
  // Writes the list of history entries and takes cards away in a single push. It is called first
  // with the entry and no cards, then as the answer to the key with b removed and the list empty.
  const tell = (toRevision: number, entries: (typeof entry)[], nodeIds: string[]) => {
    const vevaviHistory = { undoAvailable: true, redoAvailable: true, entries };
    const removed = nodeIds.map((nodeId) => ({ type: 'nodes.removed' as const, nodeIds: [nodeId] }));
    const changes = [...removed, { type: 'history.replaced' as const, vevaviHistory }];
    const value = { vevaviId: 'vevavi-1', fromRevision: toRevision - 1, toRevision, changes };
    page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'vevavi.document', value } });
  };
  await act(async () => tell(2, [entry], []));
  page.desktop.answerCommand(command, () => tell(3, [], ['b']));
  await page.click('b');
  const message = page.container.querySelector<HTMLElement>('.agent-column [role=textbox]')!;
  // The focus moves to the message after the click on b, so the keys come from a place where the
  // user writes. It has to be there still when b is gone.
  message.focus();
  await page.key('z', keys);
  expect(page.selected()).toEqual(selected);
  expect(document.activeElement).toBe(message);
});

// The answer names the card that the paste has made. Enter at a selects that card by keyboard, so
// both the selection and the focus have to pass on to b.
test('a pasted card takes over from the card that was selected, also the focus', async () => {
  const page = await open();
  page.desktop.answerCommand('vevavi.clipboard.paste', () => ({ type: 'completed', nodeIds: ['b'] }));
  await page.key('Enter', {}, page.card('a'));
  await page.key('v', ctrl);
  expect(page.selected()).toEqual(['b']);
  // Once the view has moved to it.
  await expect.poll(() => document.activeElement).toBe(page.card('b'));
});

// Both cards are pasted one after the other with the canvas in use. The second replaces the first
// in the selection, and the message keeps one reference, not two, as it follows what is selected.
test('a message takes along the files that came last, as they are seen selected', async () => {
  const page = await open();
  for (const id of ['a', 'b']) {
    page.desktop.answerCommand('vevavi.clipboard.paste', () => ({ type: 'completed', nodeIds: [id] }));
    await page.key('v', ctrl);
  }
  expect(page.selected()).toEqual(['b']);
  expect(page.container.querySelectorAll('.composer__references li')).toHaveLength(1);
});

// In contrast to a paste on the canvas, files that are pasted while the message has the focus add
// up. The member that was selected before stays in as well, which makes three references.
test('a message refers to all files that are brought into it, beside what was selected', async () => {
  const page = await open();
  await page.click('member');
  page.container.querySelector<HTMLElement>('.agent-column [role=textbox]')!.focus();
  // Holds the two open answers, so that both pastes are under way before the first one is
  // completed. That is the case in which the later arrival could push out the earlier one.
  const arrivals: ((answer: unknown) => void)[] = [];
  page.desktop.answerCommand('vevavi.clipboard.paste', () => new Promise((resolve) => arrivals.push(resolve)));
  // Files without words: an empty text leaves nothing to go into the message itself.
  const clipboardData = { types: ['Files'], getData: () => '' };
  for (const _ of ['a', 'b']) {
    const event = Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData });
    await act(async () => void document.activeElement!.dispatchEvent(event));
  }
  for (const [index, id] of ['a', 'b'].entries()) {
    await act(async () => arrivals[index]!({ type: 'completed', nodeIds: [id] }));
  }
  expect(page.selected().sort()).toEqual(['a', 'b', 'member']);
  expect(page.container.querySelectorAll('.composer__references li')).toHaveLength(3);
});

// The message has the focus and a step of its own to undo, the pasted words. The drop on the card
// comes later and makes the canvas the place that the next undo means.
test('an undo after a drop on the canvas takes that back, whoever has written a message before', async () => {
  const page = await open();
  const message = page.container.querySelector<HTMLElement>('.agent-column [role=textbox]')!;
  message.focus();
  const paste = { clipboardData: { types: ['text/plain'], getData: () => 'Draw a cat' } };
  await act(async () => void message.dispatchEvent(Object.assign(new Event('paste', { bubbles: true }), paste)));
  // The drop carries the type but no file, so it sends no command. The undo is thus the one
  // command that the last line finds.
  const dataTransfer = { types: ['Files'], files: [], getData: () => '' };
  await act(async () => {
    page.card('a').dispatchEvent(Object.assign(new Event('drop', { bubbles: true }), { dataTransfer }));
  });
  await page.key('z', ctrl);
  expect(message.textContent).toContain('Draw a cat');
  expect(page.news()).toEqual([{ type: 'vevavi.undo', sessionId }]);
});

// The paste stays open while the user selects another card. When the answer names b at last, the
// selection belongs to the user and is left alone.
test('cards that arrive late leave the selection to whoever has gone on with another card', async () => {
  const page = await open();
  // An empty function stands here until the paste is sent, and the promise then puts its own
  // resolve in its place.
  let arrive = (_answer: unknown) => {};
  page.desktop.answerCommand('vevavi.clipboard.paste', () => new Promise((resolve) => (arrive = resolve)));
  await page.key('Enter', {}, page.card('a'));
  await page.key('v', ctrl);
  await page.click('member');
  await act(async () => arrive({ type: 'completed', nodeIds: ['b'] }));
  expect(page.selected()).toEqual(['member']);
});

// A clipboard may hold both words and a picture of them, as when a table is copied. With plain
// text in it the words win and nothing reaches the canvas. With markup and files but no plain text
// it is taken as a picture.
test('a picture pasted into the message comes onto the canvas, and words stay in the message', async () => {
  const page = await open();
  const message = page.container.querySelector('.agent-column [role=textbox]')!;
  const paste = async (types: string[], text: string) => {
    // Text is given out for the plain type alone, so the second paste has markup by name and no
    // words to read.
    const clipboardData = { types, getData: (type: string) => (type === 'text/plain' ? text : '') };
    const event = Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData });
    await act(async () => void message.dispatchEvent(event));
  };
  await paste(['text/plain', 'Files'], 'A table');
  expect(page.news()).toEqual([]);
  expect(message.textContent).toContain('A table');
  await paste(['text/html', 'Files'], '');
  expect(page.news()).toMatchObject([{ type: 'vevavi.clipboard.paste' }]);
});

// The same key opens and closes the view of the selected card.
test('the space bar shows the selected card, and puts it back', async () => {
  const page = await open();
  // A viewer inside an inert part is on its way out and counts as closed, so the check need not
  // wait until it has left the page.
  const shown = () => [...page.container.querySelectorAll('.viewer')].filter((viewer) => !viewer.closest('[inert]'));
  await page.click('a');
  await page.key(' ', { code: 'Space' });
  expect(shown()).toHaveLength(1);
  await page.key(' ', { code: 'Space' });
  expect(shown()).toHaveLength(0);
});

// The first Enter at b moves the selection there from a, the second opens the card. Were both done
// at once, a user who walks through the cards by keyboard could not select without opening.
test('Enter on a card that only has the focus selects it, and opens none', async () => {
  const page = await open();
  await page.click('a');
  await page.key('Enter', {}, page.card('b'));
  expect(page.selected()).toEqual(['b']);
  expect(page.container.querySelector('.viewer')).toBeNull();
  await page.key('Enter', {}, page.card('b'));
  expect(page.container.querySelector('.viewer')?.getAttribute('aria-label')).toBe('Card details Morning window');
});

// The arrow key belongs to the menu and leaves it open. Ctrl+Z and Delete do not: they close it
// and are used up by that, so a stays on the canvas and the second round can open its menu again.
test('a key that is not for the open menu closes it and does nothing else', async () => {
  const page = await open();
  await page.click('a');
  for (const key of ['z', 'Delete']) {
    await page.mouse('contextmenu', page.card('a'), { x: 10, y: 10 }, { button: 2 });
    await page.key('ArrowDown');
    expect(document.querySelector('[role="menu"]:not([inert])')).not.toBeNull();
    await page.key(key, key === 'z' ? ctrl : {});
    expect([document.querySelector('[role="menu"]:not([inert])'), page.news()]).toEqual([null, []]);
  }
});

// Card a is selected, so a Delete that reached the canvas would remove it. From the button it does
// nothing, while Ctrl+Z and the bare letter v pass through. The pane that can be dragged shows
// that v has switched the tool.
test('after a press on a button letters and shortcuts still mean the canvas, and other bare keys the button', async () => {
  const page = await open();
  await page.click('a');
  page.user.button('Zoom in').focus();
  await page.key('Delete');
  await page.key('z', ctrl);
  expect(page.news()).toEqual([{ type: 'vevavi.undo', sessionId }]);
  await page.key('v');
  expect(page.container.querySelector('.react-flow__pane')?.classList.contains('draggable')).toBe(true);
});

// Card a stays selected all along. Text that is marked after that takes the copy, and no command
// is sent. The press on the card makes the selection the latest thing again.
test('a copy takes what was marked or selected last, text or cards', async () => {
  const page = await open();
  const press = () => page.card('a').dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  const copy = { type: 'vevavi.clipboard.copy', sessionId, nodeIds: ['a'] };
  await page.click('a');
  getSelection()?.selectAllChildren(page.user.button('Start creating'));
  await page.key('c', ctrl);
  expect(page.news()).toEqual([]);
  press();
  await page.key('c', ctrl);
  // Since the first Ctrl+C has sent nothing, the list holds the copy of the card once.
  expect(page.news()).toEqual([copy]);
});

// A press decides which part of the window Ctrl+A and Delete are for. After the one on the
// conversation its text is marked and a stays both selected and undeleted. Undo is the exception
// and goes to the canvas from there too.
test('after a press on the conversation keys mark and copy its text, and an undo still means the canvas', async () => {
  const page = await open();
  const [talk] = page.container.getElementsByClassName('agent-panel__timeline');
  const press = (on: Element) => on.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  await page.click('a');
  // Takes the focus off the card first, so that the press alone decides where the keys go.
  (document.activeElement as HTMLElement).blur();
  press(talk!);
  await page.key('a', ctrl);
  await page.key('Delete');
  expect([page.selected(), page.news()]).toEqual([['a'], []]);
  expect(getSelection()?.containsNode(talk!.firstChild!)).toBe(true);
  await page.key('z', ctrl);
  expect(page.news()).toEqual([{ type: 'vevavi.undo', sessionId }]);
  press(page.card('b'));
  await page.key('a', ctrl);
  // After the press on b the same keys mean the cards again, and all four of the sample are
  // selected.
  expect(page.selected()).toHaveLength(nodes.length);
});

// Opening the card list puts the keyboard into a field. Delete, Ctrl+Z and v would each have an
// effect on the canvas with a selected. Here none of them sends a command, and the button of the
// select tool is still there.
test('keys that are typed into a field leave the canvas alone', async () => {
  const page = await open();
  await page.click('a');
  await page.user.press('Open the card list');
  await page.key('Delete');
  await page.key('z', ctrl);
  await page.key('v');
  expect(page.news()).toEqual([]);
  expect(page.user.button('Select nodes')).toBeTruthy();
});

// The prompt is empty, so Backspace has nothing to take there, and it must not fall through to the
// canvas and delete the card. An undo without words to take back does go on to the canvas.
test('keys write in the prompt of a card, but an undo with nothing written there means the canvas', async () => {
  const draft = { title: 'Boat', items: undefined, draft: { requestedKind: 'image' } } as const;
  const page = await open([sampleNode({ id: 'a', kind: 'instruction', data: draft })]);
  await page.click('a');
  await page.settle();
  page.container.querySelector<HTMLElement>('.generation-bar [contenteditable]')!.focus();
  await page.key('Backspace');
  expect(page.news()).toEqual([]);
  await page.key('z', ctrl);
  expect(page.news()).toEqual([{ type: 'vevavi.undo', sessionId }]);
});

// Words and settings that are changed at finished cards are steps held by the page, while moves
// are steps of the runtime. Undo has to take both in one order of time. The steps here are: boat
// to dawn, kite to another model, the move, boat to dusk.
test('words and settings at finished cards are undone among the steps of the canvas, also when their prompts are closed', async () => {
  // A card is finished when it has a current revision. Its prompt is then folded, and openPrompt
  // has to unfold it before anything can be written.
  const made = (id: string, x: number) => {
    const file = { vevaviRelativePath: '', currentRevisionId: id, revisions: [generated(id, id)] };
    return sampleNode({ id, position: { x, y: 0 }, data: { title: id, prompt: 'A boat' }, file });
  };
  const page = await open([made('boat', 0), made('kite', 600)]);
  const prompt = () => page.container.querySelector<HTMLElement>('.generation-bar [contenteditable]');
  const openPrompt = async (id: string) => {
    await page.click(id);
    await page.settle();
    await act(async () => page.container.querySelector<HTMLElement>('.folded-prompt')!.click());
    await page.settle();
  };
  // Setting the text alone would go unnoticed; the input event is what tells the editor of it.
  // Escape then closes the prompt, as the title asks for.
  const write = async (id: string, text: string) => {
    await openPrompt(id);
    prompt()!.focus();
    prompt()!.textContent = text;
    await act(async () => void prompt()!.dispatchEvent(new InputEvent('input', { bubbles: true })));
    await page.key('Escape');
    await page.settle();
  };
  // Gives back what the user sees after the key: the selected card, the folded line of its prompt
  // and the notice. Without a notice the last value is undefined.
  const step = async (key: 'z' | 'y') => {
    await page.key(key, ctrl);
    await page.settle();
    const line = page.container.querySelector('.folded-prompt')?.textContent;
    return [...page.selected(), line, page.container.querySelector('.stage__notice')?.textContent];
  };
  await write('boat', 'A boat at dawn');
  await openPrompt('kite');
  await page.user.press('GPT Image 2');
  await page.user.press('Nano Banana Pro');
  await page.key('Escape');
  await page.settle();
  const change = { id: 'move', direction: 'undo' as const, reason: 'Move a card', nodeCount: 1, edgeCount: 0 };
  // The time of the move is taken now, after the first two changes and before the last one. That
  // places it between them when undo compares the times.
  const entries = [{ ...change, createdAt: new Date().toISOString() }];
  const tellHistory = (toRevision: number, all: typeof entries) => {
    const vevaviHistory: VevaviHistory = { undoAvailable: all.length > 0, redoAvailable: false, entries: all };
    const changes = [{ type: 'history.replaced' as const, vevaviHistory }];
    const value = { vevaviId: 'vevavi-1', fromRevision: toRevision - 1, toRevision, changes };
    page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'vevavi.document', value } });
  };
  await act(async () => tellHistory(2, entries));
  // Once the runtime has undone the move its history is empty, so the undos that follow find only
  // steps of the page.
  page.desktop.answerCommand('vevavi.undo', () => tellHistory(3, []));
  await write('boat', 'A boat at dusk');

  // Without a layout, the lines of prompts are folded.
  const told = 'The prompt of “boat” has changed.';
  // The latest step is the change to dusk. It is undone within the page, which the next line
  // proves, as no command has gone out yet.
  expect(await step('z')).toEqual(['boat', 'A boat at dawn', told]);
  expect(page.sent('vevavi.undo')).toHaveLength(0);
  await step('z');
  expect(page.sent('vevavi.undo')).toHaveLength(1);
  // With the move gone, the settings of kite come next and then the first words of boat. The redos
  // go the same way forward from there: dawn, kite, dusk.
  expect(await step('z')).toEqual(['kite', 'A boat', 'The settings of “kite” have changed.']);
  expect(await step('z')).toEqual(['boat', 'A boat', told]);
  expect(await step('y')).toEqual(['boat', 'A boat at dawn', told]);
  expect((await step('y'))[0]).toBe('kite');
  expect(await step('y')).toEqual(['boat', 'A boat at dusk', told]);

  // The list of changes leads back over all that lies on the way.
  await act(async () => tellHistory(4, [{ ...change, createdAt: '2026' }]));
  // The context menu of the undo button lists the earlier steps. The move is in the history again
  // and can be chosen there.
  const button = page.user.button('Undo (Ctrl+Z)');
  await act(async () => void button.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true })));
  await page.user.press('Move a card');
  await page.settle();
  // One restore covers the part of the runtime, however many steps lie between. The words held by
  // the page are taken back along with it, from dusk to the first "A boat".
  expect(page.sent('vevavi.history.restore')).toHaveLength(1);
  expect(page.container.querySelector('.folded-prompt')?.textContent).toBe('A boat');
});

// Ctrl+Enter sends the draft, and the undo right after it cancels the order but keeps the words. A
// second undo, now at the card, goes to the step before the order.
test('an undo right after an order takes back the order, also in the prompt that was sent, and then what came before', async () => {
  const draft = { title: 'Boat', items: undefined, draft: { requestedKind: 'video', prompt: 'A boat' } } as const;
  const page = await open([sampleNode({ id: 'a', kind: 'instruction', data: draft })]);
  let revision = 0;
  // Replaces the list of runs with the one order in its present state. The stream has a count of
  // its own, from 0 to 1 when the order runs and from 1 to 2 when it is cancelled.
  const tellRun = (status: 'running' | 'cancelled') => {
    const order = run(status, 0, { title: 'Direct video generation', vevaviNodeId: 'a' });
    const replace = { type: 'replace' as const, runs: [order] };
    const value = { streamId: 'runs', fromRevision: revision, toRevision: ++revision, sessionId };
    const changes: [typeof replace] = [replace];
    page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'agent.runs.delta', value: { ...value, changes } } });
  };
  let end = (_error: Error) => {};
  // The command speaks of an image, although this draft asks for a video. Its answer stays open as
  // long as the order runs, so that the undo meets an order under way.
  page.desktop.answerCommand('vevavi.directGenerateImage', () => {
    tellRun('running');
    return new Promise((_resolve, reject) => (end = reject));
  });
  // Cancelling ends both sides: the run is reported as cancelled, and the open command fails with
  // the word that the notice then shows.
  page.desktop.answerCommand('agent.cancel', () => {
    tellRun('cancelled');
    end(new Error('Stopped'));
  });
  await page.click('a');
  await page.settle();
  const prompt = page.container.querySelector<HTMLElement>('.generation-bar [contenteditable]')!;
  prompt.focus();
  prompt.textContent = 'A boat at dawn';
  await act(async () => void prompt.dispatchEvent(new InputEvent('input', { bubbles: true })));
  await page.key('Enter', ctrl);
  await page.key('z', ctrl);
  // The words go to the card before the order does, as the order would otherwise run with the old
  // prompt. The undo adds a cancel and no step of the history.
  expect(page.news().map(({ type }) => type)).toEqual([
    'vevavi.node.update',
    'vevavi.directGenerateImage',
    'agent.cancel',
  ]);
  expect(page.container.querySelector('.stage__notice')?.textContent).toContain('Stopped');
  expect(prompt.textContent).toBe('A boat at dawn');
  await page.key('z', ctrl, page.card('a'));
  expect(page.news().at(-1)).toEqual({ type: 'vevavi.undo', sessionId });
});

// Both drafts have a run under way. The first makes a text, and undo cancels that run. The second
// crops a picture, which costs nothing, and undo goes to the history. The pattern looks for
// removals too, so a card that was deleted by the way would show.
test.each([
  ['undo stops a text that is being written for points', 'z', { requestedKind: 'text' }, ['agent.cancel']],
  ['undo leaves what costs nothing to the history', 'z', { imageTransform: { kind: 'crop' } }, ['vevavi.undo']],
])('%s', async (_, key, draft, expected) => {
  const data = { title: 'Boat', items: undefined, draft } as VevaviNode['data'];
  const session = { runs: [run('running', 0, { vevaviNodeId: 'a' })] };
  const page = await openVevavi({ nodes: [sampleNode({ id: 'a', kind: 'instruction', data })], session });
  await page.click('a');
  await page.key(key, key === 'z' ? ctrl : {}, page.card('a'));
  const steps = page.desktop.commands.map(({ type }) => type);
  expect(steps.filter((type) => /cancel|undo|remove/.test(type))).toEqual(expected);
});

// With no earlier run, the card and its order come from one press, and a single undo takes both.
// With a cancelled run before, the card was there already, so the undo stops the order and leaves
// the card.
test.each([
  ['goes with the card that the same press has made', [], ['vevavi.undo']],
  ['leaves the card when that was ordered before', [run('cancelled', 60, { vevaviNodeId: 'a' })], ['agent.cancel']],
])('undo of the order of a tool %s', async (_, earlier, expected) => {
  const draft = { requestedKind: 'image', apiTool: { kind: 'expand-image', sourceVersionId: 'v' } } as const;
  const data = { title: 'Expand', items: undefined, draft };
  const order = run('running', 0, { vevaviNodeId: 'a', title: 'Direct image expansion' });
  const session = { runs: [order, ...earlier] };
  const page = await openVevavi({ nodes: [sampleNode({ id: 'a', kind: 'instruction', data })], session });
  await page.key('z', ctrl, page.card('a'));
  // Keeps the commands that end in cancel or undo. One that does not fit gives an empty list,
  // which flatMap drops.
  expect(page.desktop.commands.flatMap(({ type }) => type.match(/.*(cancel|undo)$/)?.[0] ?? [])).toEqual(expected);
});

// The question was asked before the move in the history, so the first undo takes back the move and
// leaves the question open. The yes makes the order the latest step, and the second undo stops it.
test('undo stops an order right after the yes to it, also when something else was done since the question', async () => {
  const draft = { title: 'Boat', items: undefined, draft: { requestedKind: 'image', prompt: 'A boat' } } as const;
  const asked = run('waiting_approval', 60, {
    vevaviNodeId: 'a',
    title: 'Direct image generation',
    approval: approval({}),
  });
  const page = await openVevavi({
    nodes: [
      sampleNode({ id: 'a', kind: 'instruction', data: draft }),
      sampleNode({ id: 'b', position: { x: 600, y: 0 } }),
    ],
    session: { runs: [asked] },
  });
  const change = { id: 'move', direction: 'undo' as const, reason: 'Move a card', nodeCount: 1, edgeCount: 0 };
  // The move is 30 seconds old and thus later than the question, which is given 60.
  const entries = [{ ...change, createdAt: new Date(Date.now() - 30_000).toISOString() }];
  const vevaviHistory = { undoAvailable: true, redoAvailable: false, entries };
  const value = { vevaviId: 'vevavi-1', fromRevision: 1, toRevision: 2 };
  const changes = [{ type: 'history.replaced' as const, vevaviHistory }];
  await act(async () =>
    page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'vevavi.document', value: { ...value, changes } } }),
  );
  const steps = () => page.desktop.commands.map(({ type }) => type).filter((type) => /cancel|undo/.test(type));
  await page.click('a');
  await page.key('z', ctrl);
  expect(steps()).toEqual(['vevavi.undo']);
  // The answer counts from the moment of the press, not from when the run began. Otherwise the run
  // would still look older than the move.
  await page.user.press('Just this once');
  await page.key('z', ctrl);
  expect(steps()).toEqual(['vevavi.undo', 'agent.cancel']);
});

// A new order closes the way forward, as any new step does after an undo. When that order is
// cancelled, it no longer stands between, and the deletion of b can be redone.
test('what was undone before an order is redone no more, unless the order is taken back', async () => {
  const page = await open();
  let revision = 0;
  const tellRun = (status: 'running' | 'cancelled') => {
    // The time is that of the call, so the order is later than the undo above it.
    const runs = [run(status, 0, { createdAt: new Date().toISOString() })];
    const value = { streamId: 'runs', fromRevision: revision, toRevision: ++revision, sessionId };
    const changes: [{ type: 'replace'; runs: typeof runs }] = [{ type: 'replace', runs }];
    const delta = { domain: 'agent.runs.delta' as const, value: { ...value, changes } };
    return act(async () => page.desktop.push({ type: 'snapshot.delta', delta }));
  };
  await page.click('b');
  await page.key('Delete');
  await page.key('z', ctrl);
  await page.settle();
  await tellRun('running');
  await page.key('y', ctrl);
  expect(page.sent('vevavi.redo')).toHaveLength(0);
  await tellRun('cancelled');
  await page.key('y', ctrl);
  expect(page.sent('vevavi.redo')).toHaveLength(1);
});

// The deletion of b lies in the history before the paste. An undo while the paste is open must not
// reach back to it, so no undo is sent and the notice says that the copying is cancelled.
test('undo while files are copied calls those off, and touches no step before them', async () => {
  const page = await open();
  await page.click('b');
  await page.key('Delete');
  let arrive = (_answer: RuntimeCommandCompleted) => {};
  // The answer is held back until after the undo, as with large files that take their time.
  page.desktop.answerCommand('vevavi.clipboard.paste', () => new Promise((resolve) => (arrive = resolve)));
  await page.key('v', ctrl);
  await page.key('z', ctrl);
  expect(page.sent('vevavi.undo')).toHaveLength(0);
  expect(page.container.querySelector('.stage__notice')?.textContent).toBe('Copying cancelled');
  // What comes all the same goes at once.
  await act(async () => arrive(runtimeCommandCompleted('vevavi.clipboard.paste', { sessionId, nodeIds: ['film'] })));
  await page.settle();
  // The card has come in spite of that and is taken back by one undo. It is not selected in
  // between, so the selection stays empty.
  expect(page.sent('vevavi.undo')).toHaveLength(1);
  expect(page.selected()).toEqual([]);
});

// Four drafts in different states are deleted on one page. The runs of the open conversation hold
// no order for any of them, so the state comes from the lists of active and waiting cards.
test('says that the order of a deleted card is stopped, in whatever conversation, and only then', async () => {
  const card = (id: string, requestedKind: 'text' | 'video') =>
    sampleNode({ id, kind: 'instruction', data: { title: id, items: undefined, draft: { requestedKind } } });
  const page = await openVevavi({
    nodes: [card('idle', 'video'), card('asks', 'video'), card('written', 'text'), card('made', 'video')],
    session: { runs: [run('running', 0, { kernel: 'pi' })] },
    activeAgentNodeIds: ['asks', 'written', 'made'],
    waitingNodeIds: ['asks'],
  });
  expect(page.card('asks').textContent).toContain('Waiting for confirmation');
  expect(page.card('made').textContent).toContain('Running');
  // Deletes a card and reads whether the notice speaks of something stopped. With no notice the
  // answer is false.
  const isTold = async (id: string) => {
    await page.click(id);
    await page.key('Delete', {}, page.card(id));
    return page.container.querySelector('.stage__notice')?.textContent?.includes('Stopped') ?? false;
  };
  // The awaits run one after the other in this order. The card that does get the notice is last,
  // so its words cannot be taken for those of another. The others have no order, one that still
  // waits, and a text.
  const told = [await isTold('idle'), await isTold('asks'), await isTold('written'), await isTold('made')];
  expect(told).toEqual([false, false, false, true]);
  // The runtime stops it, and knows better than a page what is made for which card.
  expect(page.sent('agent.cancel')).toEqual([]);
});

const [stop, undo] = ['agent.cancel', 'vevavi.undo'];
/**
 * The number tells how long ago a run began. This one lies between the history entry of the test
 * below, which is 90 seconds old, and the runs that are given 30.
 */
const earlier = run('failed', 60, { id: 'earlier' });
const working = run('running', 30);
/**
 * A run that waits for an answer, with the steps it has taken so far. Without steps nothing has
 * been allowed yet.
 */
const asking = (ago: number, steps: Partial<AgentToolCall>[] = []) =>
  run('waiting_approval', ago, { approval: approval({}), steps: steps as AgentToolCall[] });
/**
 * A step that runs already, which means that part of the work was allowed before the next question
 * came.
 */
const allowed = { status: 'running', toolCallId: 'call' } as const;
// The entry is 90 seconds old. A run from 30 is later, and a mask belongs to it unless another run
// lies between, as the one from 60 does in the third row. A bare question is no work, so undo
// passes it by and takes the move. Where the entry belongs to the question, as a mask or as cards
// that came after one from 120, both are taken back.
test.each([
  ['stops its work', 'move', [working], [stop], 'Stopped'],
  ['that was sent with a painted mask also takes that away', 'mask:1', [working], [stop, undo], 'Stopped'],
  ['leaves the mask of an earlier one', 'mask:1', [working, earlier], [stop], 'Stopped'],
  ['leaves its question, and takes back the last change', 'move', [asking(30)], [undo], undefined],
  ['takes back its question with the mask', 'mask:1', [asking(30)], [stop, undo], 'Operation'],
  ['takes back its question with the cards that are there for it', 'agent:1', [asking(120)], [stop, undo], 'Operation'],
  ['stops what was allowed before it asked again', 'move', [asking(30, [allowed])], [stop], 'Stopped'],
])('undo right after a message to the agent %s', async (_, id, runs, expected, told) => {
  const page = await openVevavi({ nodes: [sampleNode({ id: 'a' })], session: { runs } });
  const createdAt = new Date(Date.now() - 90_000).toISOString();
  const entry = { id, direction: 'undo' as const, reason: '', createdAt, nodeCount: 1, edgeCount: 0 };
  const vevaviHistory = { undoAvailable: true, redoAvailable: false, entries: [entry] };
  const changes = [{ type: 'history.replaced' as const, vevaviHistory }];
  const value = { vevaviId: 'vevavi-1', fromRevision: 1, toRevision: 2, changes };
  await act(async () => page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'vevavi.document', value } }));
  await page.click('a');
  await page.key('z', ctrl, page.card('a'));
  const steps = page.desktop.commands.map(({ type }) => type);
  expect(steps.filter((type) => /cancel|undo/.test(type))).toEqual(expected);
  // The first word is enough to tell the kinds of notice apart. Where there is no notice the
  // result is undefined, as in the fourth row.
  expect(page.container.querySelector('.stage__notice')?.textContent?.match(/^\w+/)?.[0]).toBe(told);
});

// The key goes to the card and not to the prompt field. The order is sent all the same, and the
// card stays selected.
test('the keys that send a prompt do so at its card, too', async () => {
  const draft = { title: 'Boat', items: undefined, draft: { requestedKind: 'image', prompt: 'A boat' } } as const;
  const page = await open([sampleNode({ id: 'a', kind: 'instruction', data: draft })]);
  await page.click('a');
  await page.settle();
  await page.key('Enter', ctrl, page.card('a'));
  expect(page.news().map(({ type }) => type)).toContain('vevavi.directGenerateImage');
  expect(page.selected()).toEqual(['a']);
});

// The letter v is a good probe, as it would switch the tool on the canvas. An image prompt is an
// editable element and a text prompt a textarea, so the selector accepts both.
test.each(['image', 'text'] as const)(
  'a letter that is typed at a draft of kind %s goes to its open prompt',
  async (requestedKind) => {
    const draft = { title: 'Boat', items: undefined, draft: { requestedKind, prompt: 'A boat' } } as const;
    const page = await open([sampleNode({ id: 'a', kind: 'instruction', data: draft })]);
    await page.click('a');
    await page.settle();
    await page.key('v', {}, page.card('a'));
    expect(document.activeElement?.matches('.generation-bar :is([contenteditable], textarea)')).toBe(true);
    expect(page.user.button('Select nodes')).toBeTruthy();
  },
);

// The first Escape closes the prompt and no more, from either place. The second one clears the
// selection. Neither sends a command, although the card is a draft.
test.each(['the card', 'the prompt'])(
  'Escape at %s closes the prompt first, and the card stays selected',
  async (where) => {
    const draft = { title: 'Boat', items: undefined, draft: { requestedKind: 'image', prompt: 'A boat' } } as const;
    const page = await open([sampleNode({ id: 'a', kind: 'instruction', data: draft })]);
    await page.click('a');
    await page.settle();
    const prompt = () => page.container.querySelector<HTMLElement>('.generation-bar [contenteditable]');
    if (where === 'the prompt') prompt()!.focus();
    await page.key('Escape');
    await page.settle();
    expect([prompt(), page.selected()]).toEqual([null, ['a']]);
    await page.key('Escape');
    expect([page.selected(), page.news()]).toEqual([[], []]);
  },
);

// The words stay in the page while the user writes, as the empty list after the input shows. Going
// to b sends them first and then tells that a was left. In the other order, a would be left as an
// empty card.
test('tells when the user goes on from an empty card, after what they have entered there', async () => {
  const draft = { title: '', items: undefined, draft: { requestedKind: 'image' } } as const;
  const page = await open([sampleNode({ id: 'a', kind: 'instruction', data: draft }), sampleNode({ id: 'b' })]);
  await page.click('a');
  await page.settle();
  const prompt = page.container.querySelector<HTMLElement>('.generation-bar [contenteditable]')!;
  prompt.focus();
  prompt.textContent = 'A boat';
  await act(async () => void prompt.dispatchEvent(new InputEvent('input', { bubbles: true })));
  expect(page.news()).toEqual([]);
  await page.click('b');
  await page.settle();
  expect(page.news()).toMatchObject([
    { type: 'vevavi.node.update', nodeId: 'a', prompt: 'A boat' },
    { type: 'vevavi.node.leave', nodeId: 'a' },
  ]);
});

// Goes from a sent message, which no undo brings back, to a written one, where words and canvas
// steps share the same keys. The list of commands is compared from the point where the message was
// sent.
test('undo brings no sent message back, but takes back the last step on the canvas', async () => {
  const page = await open();
  const message = page.container.querySelector<HTMLElement>('.agent-column [role=textbox]')!;
  const write = async (text: string) => {
    message.focus();
    message.textContent = text;
    await act(async () => void message.dispatchEvent(new InputEvent('input', { bubbles: true })));
  };
  await write('Hello');
  await page.key('Enter');
  const sent = page.news().length;
  // The message is empty after sending, so both keys mean the canvas.
  await page.key('z', ctrl);
  await page.key('y', ctrl);
  expect(message.textContent).toBe('');
  const steps = [
    { type: 'vevavi.undo', sessionId },
    { type: 'vevavi.redo', sessionId },
  ];
  expect(page.news().slice(sent)).toEqual(steps);
  await write('Tea');
  // With words just written there is nothing to redo, and the key does not fall through to the
  // canvas. The first undo after it empties the message.
  await page.key('y', ctrl);
  await page.key('z', ctrl);
  // One step more than there are words.
  await page.key('z', ctrl);
  // The extra undo was pressed in one go with the last and is swallowed: still the same two steps.
  // Without that, a press too many would undo something on the canvas unseen.
  expect([message.textContent, page.news().slice(sent)]).toEqual(['', steps]);

  // After a pause the message is as empty as any. What was undone last then comes back first.
  const isLater = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 1_000);
  // The entry takes its time from the set clock, one second after the words were undone. That
  // makes the canvas step the last one undone, and therefore the first to come back.
  const tellUndone = (toRevision: number, isUndone: boolean) => {
    const entry = { id: 'move', direction: 'redo' as const, reason: '', nodeCount: 1, edgeCount: 0 };
    const entries = isUndone ? [{ ...entry, createdAt: new Date(Date.now()).toISOString() }] : [];
    const vevaviHistory = { undoAvailable: true, redoAvailable: isUndone, entries };
    const changes = [{ type: 'history.replaced' as const, vevaviHistory }];
    const value = { vevaviId: 'vevavi-1', fromRevision: toRevision - 1, toRevision, changes };
    page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'vevavi.document', value } });
  };
  page.desktop.answerCommand('vevavi.undo', () => tellUndone(2, true));
  page.desktop.answerCommand('vevavi.redo', () => tellUndone(3, false));
  await page.key('z', ctrl);
  await page.key('y', ctrl);
  // The undo and the redo of the canvas have been sent once more, and the message is still empty.
  expect([message.textContent, page.news().slice(sent)]).toEqual(['', [...steps, ...steps]]);
  await page.key('y', ctrl);
  // Now the words are the next to come back, and no further command goes out for them.
  expect([message.textContent, page.news().slice(sent)]).toEqual(['Tea', [...steps, ...steps]]);
  // The clock stands still while it is replaced, so it has to be given back for the tests that
  // follow.
  isLater.mockRestore();
});

// The bar belongs to the card in the tree, so events in it could pass for events on the card. A
// click with Shift would then take the card out of the selection. The right button is passed on by
// intent and opens the menu of the card.
test('what is clicked in a bar is not the card, but has its menu: shift keeps the selection, and a closed bar stays closed', async () => {
  const draft = { title: 'Boat', items: undefined, draft: { requestedKind: 'image' } } as const;
  const page = await open([sampleNode({ id: 'a', kind: 'instruction', data: draft })]);
  await page.click('a');
  await page.settle();
  const prompt = () => page.container.querySelector('.generation-bar [contenteditable]');
  await page.mouse('click', prompt()!, { x: 0, y: 0 }, { shiftKey: true, ctrlKey: true });
  expect(page.selected()).toEqual(['a']);
  const close = page.user.button('Close direct generation');
  await page.mouse('contextmenu', close, { x: 0, y: 0 }, { button: 2 });
  expect(document.querySelector('[role="menu"][aria-label$="card menu"]')).not.toBeNull();
  // This Escape is for the menu. The bar is still open after it and is closed by its own button.
  await page.key('Escape');
  await page.user.press('Close direct generation');
  await page.settle();
  expect(prompt()).toBeNull();
  // The card was selected all the time, so a click on it has to open the bar again without a
  // change of the selection.
  await page.click('a');
  await page.settle();
  expect(prompt()).not.toBeNull();
});

// Card b is a crop whose source version is the picture at a. Closing the tool removes b alone and
// leads back to the picture it came from.
test('a picture tool that is cancelled takes its card along, and the picture is selected again', async () => {
  const assetRef = { assetId: 'asset', versionId: 'boat', shape: 'file' } as const;
  const items = [{ id: 'item', name: 'boat.png', kind: 'image', width: 300, height: 200, assetRef } as const];
  const transform = { mode: 'crop', sourceVersionId: 'boat' } as const;
  const draft = { requestedKind: 'image', imageTransform: transform } as const;
  const page = await open([
    sampleNode({ id: 'a', data: { title: 'Boat', items: [...items] } }),
    sampleNode({ id: 'b', kind: 'instruction', data: { title: 'Crop', items: undefined, draft } }),
  ]);
  await page.click('b');
  await page.user.press('Close');
  await page.settle();
  expect(page.news()).toEqual([{ type: 'vevavi.node.remove', sessionId, nodeIds: ['b'] }]);
  expect(page.selected()).toEqual(['a']);
});

// Opening the tool makes no card yet, and neither closing it nor going to another card sends
// anything. The chosen format is remembered in the page and used when the version is made.
test('a picture tool that was only looked at leaves nothing behind but what was entered there', async () => {
  const assetRef = { assetId: 'asset', versionId: 'boat', shape: 'file' } as const;
  const items = [{ id: 'item', name: 'boat.png', kind: 'image', width: 300, height: 200, assetRef } as const];
  const page = await open([sampleNode({ id: 'a', data: { title: 'Boat', items: [...items] } }), nodes[1]!]);
  const openTool = async () => {
    await page.click('a');
    await page.user.press('Upscale');
    await page.settle();
  };
  await openTool();
  await page.user.press('Close');
  await openTool();
  // Left without closing, in contrast to the first time. The format has to survive this, as the
  // last line of the test finds it in the order.
  await page.user.choose('Format', 'WebP');
  await page.click('b');
  await page.click('a');
  await page.settle();
  expect(page.user.button('Upscale')).toBeTruthy();
  expect(page.news()).toEqual([]);

  await openTool();
  await page.user.press('Create version');
  await page.settle();
  expect(page.sent('vevavi.node.create')).toMatchObject([{ sourceNodeIds: ['a'], draft: true }]);
  // The id of the new card is made at run time, so it is read from the selection, which has moved
  // to that card.
  const [made] = page.selected();
  expect(page.sent('image.transform.run')).toMatchObject([{ targetNodeId: made, sourceNodeId: 'a', format: 'webp' }]);
});

// The undo comes while the picture is still being made. If it went out at once, it would take the
// card away before the picture was on it, and a redo would bring back an empty one.
test('undo waits for a picture that a tool makes at once, so that redo brings that back', async () => {
  const assetRef = { assetId: 'asset', versionId: 'boat', shape: 'file' } as const;
  const items = [{ id: 'item', name: 'boat.png', kind: 'image', width: 300, height: 200, assetRef } as const];
  const page = await open([sampleNode({ id: 'a', data: { title: 'Boat', items: [...items] } })]);
  let answer = (_completed: unknown) => {};
  page.desktop.answerCommand('image.transform.run', () => new Promise((resolve) => (answer = resolve)));
  await page.click('a');
  await page.user.press('Upscale');
  await page.settle();
  await page.user.press('Create version');
  await page.key('z', ctrl);
  // Nothing goes out yet. The undo is not lost but waits, and it follows once the answer is there.
  expect(page.sent('vevavi.undo')).toEqual([]);
  await act(async () => answer({ type: 'completed' }));
  await page.settle();
  expect(page.sent('vevavi.undo')).toHaveLength(1);
});

// The draft was made from version boat-1, and its source shows boat-2 by now. The order carries
// the later version, so the crop fits what the user sees.
test('a picture tool goes on with what its source shows, when that has changed since', async () => {
  const assetRef = { assetId: 'asset', versionId: 'boat-2', shape: 'file' } as const;
  const items = [{ id: 'item', name: 'boat.png', kind: 'image', width: 300, height: 200, assetRef } as const];
  const draft = { requestedKind: 'image', imageTransform: { mode: 'crop', sourceVersionId: 'boat-1' } } as const;
  const page = await open([
    sampleNode({ id: 'a', data: { title: 'Boat', items: [...items] } }),
    sampleNode({ id: 'b', kind: 'instruction', data: { title: 'Crop', items: undefined, draft } }),
  ]);
  await page.click('b');
  await page.user.press('Create version');
  expect(page.sent('image.transform.run')).toMatchObject([{ sourceNodeId: 'a', versionId: 'boat-2' }]);
});

// All four cards are selected, but the command names three: the member goes with its group and is
// not listed by itself.
test('a group goes to the trash together with its members', async () => {
  const page = await open();
  await page.key('a', ctrl);
  expect(page.selected()).toHaveLength(4);
  await page.key('Delete');
  expect(page.news()).toEqual([{ type: 'vevavi.node.remove', sessionId, nodeIds: ['a', 'b', 'group'] }]);
  expect(page.selected()).toEqual([]);
});

// A quick undo after a drag must not overtake the move, or it would take back the step before it.
// It is held until the answer comes.
test('what follows a move waits until the move is answered', async () => {
  const page = await open();
  let answer = (_completed: unknown) => {};
  page.desktop.answerCommand('vevavi.nodes.move', () => new Promise((resolve) => (answer = resolve)));
  await page.drag('a', { x: 40, y: 0 });
  await page.key('z', ctrl);
  expect(page.news().map(({ type }) => type)).toEqual(['vevavi.nodes.move']);
  await act(async () => answer({ type: 'completed' }));
  await page.settle();
  expect(page.news().map(({ type }) => type)).toEqual(['vevavi.nodes.move', 'vevavi.undo']);
});

// Three drags of the same card: one ended by Escape, one by Ctrl+Z and one without a release. The
// first two put the card back and send nothing, not even an undo.
test('Escape calls off a drag, and a drag whose release got lost ends where the button was last held', async () => {
  const page = await open();
  const before = page.placeOf('a');
  const held = { buttons: 1 };
  // Pressed at 497 and last held at 540, the card has gone 43 to the right. The small first move
  // gets the drag under way.
  const begin = async () => {
    await page.mouse('mousedown', page.card('a'), { x: 497, y: 500 }, held);
    await page.mouse('mousemove', window, { x: 500, y: 500 }, held);
    await page.mouse('mousemove', window, { x: 540, y: 500 }, held);
    await page.settle();
  };
  await page.click('a');
  await begin();
  expect(page.placeOf('a')).not.toBe(before);
  await page.key('Escape');
  expect([page.placeOf('a'), page.selected(), page.news()]).toEqual([before, ['a'], []]);
  await begin();
  await page.key('z', { ctrlKey: true });
  expect([page.placeOf('a'), page.news()]).toEqual([before, []]);

  await begin();
  // No button is held in this move, so the release must have happened unseen. The drag ends at 540
  // and not at 900, which gives x 43 in the command.
  await page.mouse('mousemove', window, { x: 900, y: 900 });
  await page.settle();
  expect(page.sent('vevavi.nodes.move').map(({ positions }) => positions)).toEqual([
    [{ nodeId: 'a', x: expect.closeTo(43, 1), y: 0 }],
  ]);
});

// The pointer stays where it is while the wheel moves the canvas. To remain under the pointer, the
// card has to change its place on the canvas.
test('a card stays in the hand when the canvas moves on under it', async () => {
  const page = await open();
  await page.mouse('mousedown', page.card('a'), { x: 500, y: 500 }, { buttons: 1 });
  await page.mouse('mousemove', window, { x: 540, y: 500 }, { buttons: 1 });
  await page.settle();
  const before = page.placeOf('a');
  document.querySelector('.react-flow__pane')!.dispatchEvent(new WheelEvent('wheel', { deltaY: 60, bubbles: true }));
  await page.settle();
  expect(page.placeOf('a')).not.toBe(before);
  // Ends the drag, so that no listener on the window is left with a card in the hand.
  await page.mouse('mouseup', window, { x: 540, y: 500 });
});

// The buttons value is a sum: 3 means that left and right are both held, 1 that the left is still
// down after the right was let go. As long as the left is held the drag goes on.
test('another button neither ends a drag nor opens a menu over it', async () => {
  const page = await open();
  const isMenuOpen = () => document.querySelector('[role="menu"][aria-label$="card menu"]') !== null;
  const card = page.card('a');
  const at = { x: 540, y: 500 };
  await page.mouse('mousedown', card, { x: 500, y: 500 }, { buttons: 1 });
  await page.mouse('mousemove', window, at, { buttons: 1 });
  await page.mouse('contextmenu', card, at, { button: 2, buttons: 3 });
  await page.mouse('mouseup', card, at, { button: 2, buttons: 1 });
  await page.settle();
  expect([isMenuOpen(), page.news()]).toEqual([false, []]);
  await page.mouse('mouseup', card, at);
  await page.settle();
  // The release of the left button ends the drag with a single move. After that the right button
  // opens the menu as usual.
  expect(page.sent('vevavi.nodes.move')).toHaveLength(1);
  await page.mouse('contextmenu', card, at, { button: 2, buttons: 2 });
  expect(isMenuOpen()).toBe(true);
});

// Both gestures start from a small grip on the selected card and are broken off by Escape before
// the release.
test.each([
  ['a resize', '.react-flow__resize-control.bottom.right'],
  ['a connection', '.react-flow__handle.source'],
])('Escape calls off %s', async (_gesture, grip) => {
  const page = await open();
  await page.click('a');
  // A card that is being resized and a line that is being drawn each leave a mark in the page, and
  // either one counts.
  const isUnderWay = () => document.querySelector('.is-user-sized, .react-flow__connection') !== null;
  await page.mouse('mousedown', document.querySelector(grip)!, { x: 500, y: 500 }, { buttons: 1 });
  await page.mouse('mousemove', document.body, { x: 600, y: 600 }, { buttons: 1 });
  await page.settle();
  expect(isUnderWay()).toBe(true);
  await page.key('Escape');
  // The button is let go after the gesture has ended. This late release must not finish it, so no
  // command is sent and a stays selected.
  await page.mouse('mouseup', document.body, { x: 600, y: 600 });
  await page.settle();
  expect([isUnderWay(), page.selected(), page.news()]).toEqual([false, ['a'], []]);
});

// A press without a move is no resize, so no size is sent. The focus is taken away beforehand,
// which proves that the press itself brings it to the card.
test('a corner that is only pressed leaves the card as it is, and with the keyboard', async () => {
  const page = await open([
    sampleNode({ id: 'note', kind: 'instruction', data: { title: 'Brief', items: undefined } }),
  ]);
  await page.click('note');
  (document.activeElement as HTMLElement).blur();
  const corner = document.querySelector('.react-flow__resize-control.bottom.right')!;
  await page.mouse('mousedown', corner, { x: 500, y: 500 }, { buttons: 1 });
  await page.mouse('mouseup', corner, { x: 500, y: 500 });
  await page.settle();
  expect([page.news(), document.activeElement]).toEqual([[], page.card('note')]);
});

// Dragging b takes a along by the same 50, and both places go out in one command, so a single undo
// can cover them.
test('several selected cards move together, and a click on one of them selects it alone', async () => {
  const page = await open();
  await page.click('a');
  await page.click('b', { shiftKey: true });
  expect(page.selected()).toEqual(['a', 'b']);
  await page.drag('b', { x: 0, y: 50 });
  expect(page.sent('vevavi.nodes.move').map(({ positions }) => positions)).toEqual([
    [
      { nodeId: 'a', x: 0, y: 50 },
      { nodeId: 'b', x: 300, y: 50 },
    ],
  ]);
  // The click without Shift narrows the selection. This has to wait for the click, as the press
  // before a drag must leave the others selected.
  await page.click('a');
  expect(page.selected()).toEqual(['a']);
});

// The focus is on b when b leaves the selection. Keys pressed there would no longer mean what is
// selected, so the focus passes to a, which may take a moment.
test('a card that is taken out of the selection leaves the keyboard to the others', async () => {
  const page = await open();
  await page.click('a');
  await page.click('b', { shiftKey: true });
  page.card('b').focus();
  await page.click('b', { shiftKey: true });
  expect(page.selected()).toEqual(['a']);
  await expect.poll(() => document.activeElement).toBe(page.card('a'));
});

// The first report names four of the five cards: the group is not among them. A changed title can
// change the height of a card, so note is measured again, and the others are not sent a second
// time.
test('the sizes of cards are reported once, and again for a card that has changed', async () => {
  const note = sampleNode({ id: 'note', kind: 'instruction', data: { title: 'Brief', items: undefined } });
  const page = await open([...nodes, note]);
  const reports = () =>
    page.sent('vevavi.nodeGeometry.report').map(({ measurements }) => measurements.map(({ nodeId }) => nodeId));
  await page.settle();
  // The second wait gives a repeated report the time to show up, if there were one.
  await page.settle();
  expect(reports()).toEqual([['a', 'b', 'member', 'note']]);
  await page.changeElsewhere({ type: 'vevavi.node.update', sessionId, nodeId: 'note', title: 'Longer' });
  await page.settle();
  await page.settle();
  expect(reports().slice(1)).toEqual([['note']]);
});
