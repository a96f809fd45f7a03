// @vitest-environment happy-dom
import { act, type ComponentProps } from 'react';
import { expect, test, vi } from 'vitest';
import { placeInWindow } from '../../app/ui/vevavi-node-context-menu.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleSnapshot } from '../../testing/sample-snapshot.js';
import { vevaviMenuSize } from './vevavi-menu.js';
import { formatUsageAmount } from './workspace-profile-menu.js';
import { WorkspaceSidebar } from './workspace-sidebar.js';

/**
 * The canvases and conversations of these tests are copies of the first ones in the sample,
 * changed only where a test looks at them.
 */
const sample = sampleSnapshot();
/**
 * Each canvas points to a conversation named after it, so canvas A has session-A as its current
 * task.
 */
const canvases = ['A', 'B', 'C', 'D'].map((title) => ({
  ...sample.canvases[0]!,
  id: title,
  title,
  currentTaskSessionId: `session-${title}`,
}));
/**
 * There is no session-D on purpose: canvas D points to a conversation that the catalog does not
 * list, and has to count as idle even though its id is in the busy and the unread set.
 */
const sessions = ['A', 'B', 'C'].map((title) => ({ ...sample.sessions[0]!, id: `session-${title}` }));

/**
 * Renders the sidebar with spies for its handlers and gives back both, with a simulated user. What
 * a test passes in `change` is spread last and so wins over the defaults and the spies. A handler
 * replaced in this way is not the one that is returned.
 */
function openSidebar(change: Partial<ComponentProps<typeof WorkspaceSidebar>> = {}) {
  const handlers = {
    onBack: vi.fn(),
    onSelectVevavi: vi.fn(),
    onCreateVevavi: vi.fn(async () => canvases[3]),
    onRenameVevavi: vi.fn(async (_vevaviId: string, _title: string) => true),
    onDeleteVevavi: vi.fn(),
    onRefuseDeletion: vi.fn(),
    onFetchPaidResults: vi.fn(),
  };
  // There is no signOut among these actions, which leaves the entry for signing out disabled
  // unless a test brings its own.
  const actions = { openMembership: vi.fn(), openTools: vi.fn(), openCommunity: vi.fn(), openSettings: vi.fn() };
  // Builds the element anew from the defaults and the given changes. With these defaults A is
  // running, C is finished and unread, and B and D are idle.
  const sidebar = (now: typeof change) => (
    <WorkspaceSidebar
      projectName="Spring tea"
      canvases={canvases}
      sessions={sessions}
      busySessionIds={new Set(['session-A', 'session-D'])}
      unreadSessionIds={new Set(['session-A', 'session-C', 'session-D'])}
      activeVevaviId="B"
      libraryOpen={false}
      profile={{ signedIn: true, identity: 'someone.long@example.com', remainingUsage: 12.345 }}
      actions={actions}
      {...handlers}
      {...now}
    />
  );
  const { container, rerender } = renderPage(sidebar(change));
  // `show` renders into the same mounted sidebar, so its state lives on, but it starts from the
  // defaults again: changes given to openSidebar have to be repeated.
  return { ...handlers, actions, container, show: (now: typeof change) => rerender(sidebar(now)), user: pageUser() };
}

test('canvases with news come first, and each says what goes on in it', () => {
  const { container } = openSidebar();
  const rows = [...container.querySelectorAll('.vevavi-row__open')];
  expect(rows.map((row) => row.getAttribute('aria-label'))).toEqual([
    'C, This conversation has new progress. Open the canvas to review it.',
    'A, This conversation is working on a task',
    'B',
    // Its conversation is not in the catalog.
    'D',
  ]);
  // The open canvas B stands third, so being open does not move a canvas to the front.
  expect(rows.map((row) => row.getAttribute('aria-current'))).toEqual([null, null, 'page', null]);
});

test.each([{ status: 'waiting_approval' as const }, { asksAtCard: true as const }])(
  'a canvas that waits for an answer is marked, and comes first unless it is open: %o',
  (asks) => {
    // The waiting conversation is not the current task of any canvas. Canvas D is found through
    // the vevaviId of the conversation, which shows that any conversation can mark its canvas.
    const other = { ...sessions[1]!, id: 'other', vevaviId: 'D', ...asks };
    // Renders a fresh sidebar for each open canvas, because a mounted one would hold the order
    // that it has shown first.
    const names = (activeVevaviId: string) => {
      const { container } = openSidebar({
        sessions: [...sessions, other],
        activeVevaviId,
        unreadSessionIds: new Set(),
      });
      return [...container.querySelectorAll('.vevavi-row__open')].map((row) => row.getAttribute('aria-label'));
    };
    const running = 'A, This conversation is working on a task';
    // With B open, D waits elsewhere and moves to the front. With D open, it keeps its mark but
    // stays in its place in the catalog, which is the last.
    expect(names('B')).toEqual(['D, Waiting for confirmation', running, 'B', 'C']);
    expect(names('D')).toEqual([running, 'B', 'C', 'D, Waiting for confirmation']);
  },
);

test('a question of the library is marked at the library, and not at the canvas that is open', () => {
  // The id has to equal libraryAgentId, or the conversation would count as an ordinary one of its
  // canvas.
  const agentDefinition = { id: 'material-library-agent', version: '1.1.0' };
  const asking = { ...sessions[1]!, id: 'other', vevaviId: 'D', status: 'waiting_approval' as const, agentDefinition };
  const marked = (activeVevaviId: string) => {
    // The library button is only rendered when onOpenLibrary is given, so the default sidebar
    // would have no place for this mark.
    const { container } = openSidebar({ sessions: [asking], activeVevaviId, onOpenLibrary: vi.fn() });
    return [...container.querySelectorAll('.icon--waiting')].map((icon) =>
      icon.closest('button')?.getAttribute('aria-label'),
    );
  };
  // On the open canvas D the question belongs to the library, and the row of D stays unmarked.
  // With A open, the same conversation marks the row of D and the library has nothing to say.
  expect(marked('D')).toEqual(['Materials, Waiting for confirmation']);
  expect(marked('A')).toEqual(['D, Waiting for confirmation']);
});

test('canvases keep their places while the user works, and new ones come first', () => {
  const { container, show } = openSidebar();
  const names = () => [...container.querySelectorAll('.vevavi-row__open .cut')].map((row) => row.textContent);
  const before = names();
  const added = { ...canvases[0]!, id: 'E', title: 'E' };
  // By state and catalog alone the order would now be B, D, C, A, E. The held order C, A, B, D
  // wins instead, and only E, which was not there before, is put in front of it.
  show({ canvases: [...canvases.toReversed(), added], unreadSessionIds: new Set(['session-B']) });
  expect(names()).toEqual(['E', ...before]);
});

test('a paused task is marked, and one that waits in another project at the way there', () => {
  // The paused conversation is the only one in the catalog, so no canvas has a known current task
  // and no other row can carry a mark.
  const paused = (vevaviId: string) => ({ ...sessions[1]!, id: 'other', vevaviId, status: 'paused' as const });
  const marked = (vevaviId: string) => {
    const { container } = openSidebar({ sessions: [paused(vevaviId)], unreadSessionIds: new Set() });
    return [...container.querySelectorAll('.icon--waiting')].map((icon) =>
      icon.closest('button')?.getAttribute('aria-label'),
    );
  };
  expect(marked('D')).toEqual(['D, Paused']);
  // No canvas has the id "elsewhere", so the mark falls to the button that leads back to the
  // projects. Its name goes on with the way back after a line break, hence the partial match.
  expect(marked('elsewhere')).toEqual([expect.stringContaining('A task in another project is waiting for you')]);
});

test('who signs out while an agent is at work is asked before', async () => {
  const signOut = vi.fn();
  const rest = { openMembership() {}, openTools() {}, openCommunity() {}, openSettings() {} };
  // With signOut present the entry is enabled, and isAgentAtWork decides that the question comes
  // before the call.
  const { user } = openSidebar({ actions: { ...rest, signOut, isAgentAtWork: () => true } });
  await user.press('Account: someone.long@example.com');
  await user.press('Sign out');
  expect(signOut).not.toHaveBeenCalled();
  expect(document.activeElement?.textContent).toBe('Cancel');
  await user.press('Pause and sign out');
  expect(signOut).toHaveBeenCalledOnce();
});

test('what was paid for and has not arrived is named before its canvas is deleted, and can be fetched instead', async () => {
  const paidResults = ['A red fox', 'A paper boat'];
  // Canvas B is idle, so deleting it leads to the question and is not refused.
  const { user, container, onFetchPaidResults, onDeleteVevavi } = openSidebar({
    canvases: canvases.map((vevavi) => (vevavi.id === 'B' ? { ...vevavi, paidResults } : vevavi)),
  });
  await user.press('Manage canvas: B');
  await user.press('Delete');
  expect(container.textContent).toContain('not here yet: “A red fox”; “A paper boat”');
  await user.press('Fetch it for nothing');
  // The way out of the dialog is told apart by its handler: fetching passes on the id of the
  // canvas and leaves the deletion uncalled.
  expect(onFetchPaidResults.mock.calls).toEqual([['B']]);
  expect(onDeleteVevavi).not.toHaveBeenCalled();
});

test('a new canvas can be named at once, and Enter makes no other', async () => {
  const { user, container, onCreateVevavi, onRenameVevavi } = openSidebar();
  const plus = container.querySelector<HTMLElement>('.sidebar__head button')!;
  // The button has the focus as it would after a real press. Were it given back after naming, the
  // next Enter would press it again and make a second canvas.
  plus.focus();
  await act(async () => plus.click());
  await user.write('Vevavi name', 'Summer');
  await user.submit();
  // The created canvas is D, the answer of the spy, which is already in the list, so its row can
  // turn into the field at once.
  expect(onRenameVevavi.mock.calls).toEqual([['D', 'Summer']]);
  expect(document.activeElement).toBe(document.body);
  expect(onCreateVevavi).toHaveBeenCalledOnce();
});

test('nobody is asked whether to delete a canvas in which a task goes on', async () => {
  const { user, container, onRefuseDeletion } = openSidebar();
  // A is running in the default sidebar, and that state is refused before any dialog opens.
  await user.press('Manage canvas: A');
  await user.press('Delete');
  expect(onRefuseDeletion).toHaveBeenCalledOnce();
  expect(container.ownerDocument.querySelector('[role="dialog"], [role="alertdialog"]')).toBeNull();
});

test('a canvas is renamed from its menu, and deleted only after a question', async () => {
  const { user, container, onRenameVevavi, onDeleteVevavi } = openSidebar();
  await user.press('Manage canvas: B');
  await user.press('Rename');
  await user.write('Vevavi name', ' Three   places ');
  await user.submit();
  // Spaces at the ends are dropped and those inside are drawn together. B is idle, so there is one
  // call only, without a trial under its old name first.
  expect(onRenameVevavi.mock.calls).toEqual([['B', 'Three places']]);

  // Opens the field for A, checks that its whole text is selected, so that typing replaces it, and
  // submits. Without an argument it submits what already stands in the field.
  const rename = async (written?: string) => {
    await user.press('Manage canvas: A');
    await user.press('Rename');
    const field = container.querySelector<HTMLInputElement>('form input')!;
    expect([field.selectionStart, field.selectionEnd]).toEqual([0, field.value.length]);
    if (written) await user.write('Vevavi name', written);
    await user.submit();
  };
  // An agent is at work there, which is said before anybody types.
  onRenameVevavi.mockResolvedValueOnce(false);
  await user.press('Manage canvas: A');
  await user.press('Rename');
  expect(container.querySelector('.vevavi-row--rename')).toBeNull();
  // It is done, but begins anew while the user types.
  onRenameVevavi.mockResolvedValueOnce(true).mockResolvedValueOnce(false);
  await rename('Summer');
  await rename();
  // The first call, the one for B, is left out. The first A is the refused trial; the next A and
  // Summer are a trial that succeeds and a name that is refused; the last pair is a new trial and
  // Summer again, which was proposed without being typed.
  const names = onRenameVevavi.mock.calls.slice(1).map(([, name]) => name);
  expect(names).toEqual(['A', 'A', 'Summer', 'A', 'Summer']);

  const row = container.querySelector('.vevavi-row__open[aria-label="B"]')!;
  // The double click is dispatched by hand and has to bubble, because React listens at the root of
  // the page and not at the button.
  await act(async () => void row.dispatchEvent(new MouseEvent('dblclick', { bubbles: true })));
  expect(container.querySelector<HTMLInputElement>('.vevavi-row--rename input')?.value).toBe('B');
  await user.submit();

  await user.press('Manage canvas: D');
  await user.press('Delete');
  expect(container.querySelector('[role=dialog]')?.textContent).toContain('The folder of this Vevavi');
  // The tick adds the folder to the deletion: it changes the text of the confirming button and
  // arrives as `true` in the handler.
  await act(async () => container.querySelector<HTMLInputElement>('[type=checkbox]')?.click());
  await user.press('Delete Vevavi and files');
  expect(onDeleteVevavi.mock.calls).toEqual([['D', true]]);
});

test('only one of the two menus is open, and Escape gives the focus back', async () => {
  const { user, container, actions } = openSidebar();
  // Reads the open menus from aria-expanded of their buttons, because the account menu stays in
  // the document while it is closed.
  const openMenus = () =>
    [...container.querySelectorAll('[aria-haspopup=menu][aria-expanded=true]')].map((button) =>
      button.getAttribute('aria-label'),
    );
  const account = 'Account: someone.long@example.com';
  await user.press(account);
  await user.press('Manage canvas: A');
  expect(openMenus()).toEqual(['Manage canvas: A']);
  // The same button closes the menu that it has opened.
  await user.press('Manage canvas: A');
  expect(openMenus()).toEqual([]);
  await user.press('Manage canvas: A');
  await user.press(account);
  expect(openMenus()).toEqual([account]);
  expect(container.querySelector('.account-menu')?.textContent).toContain('12.35');
  expect((user.button('Sign out') as HTMLButtonElement).disabled).toBe(true);

  await user.key('Escape', window);
  // The focus may come back after the key has been handled, so the test waits for it.
  await vi.waitFor(() => expect(document.activeElement).toBe(user.button(account)));
  expect(openMenus()).toEqual([]);
  await user.press(account);
  await user.press('Settings');
  expect(actions.openSettings).toHaveBeenCalledOnce();
  expect(openMenus()).toEqual([]);
});

// The expected places fit a window of 1024 by 768 and a margin of 8. At the far corner x becomes
// 1024 - 148 - 8 = 868 and y becomes 768 - 80 - 8 = 680; near the origin both are raised to 8; a
// place with enough room stays as it is.
test.each([
  [
    { x: 1020, y: 760 },
    { x: 868, y: 680 },
  ],
  [
    { x: 2, y: 2 },
    { x: 8, y: 8 },
  ],
  [
    { x: 50, y: 60 },
    { x: 50, y: 60 },
  ],
])('a menu wanted at %o stands at %o', (wanted, expected) => {
  expect(placeInWindow(wanted, vevaviMenuSize)).toEqual(expected);
});

// A missing amount and NaN read as a dash, whole numbers get no decimals, and others get two at
// most.
test.each([
  [undefined, '—'],
  [Number.NaN, '—'],
  [12, '12'],
  [12.345, '12.35'],
  [4218.5, '4,218.5'],
])('a usage of %s reads %s', (amount, text) => {
  expect(formatUsageAmount(amount)).toBe(text);
});
