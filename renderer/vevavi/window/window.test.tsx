// @vitest-environment happy-dom
import { act } from 'react';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { AppUpdateSnapshot } from '../../../shared/contracts/desktop.js';
import type { RuntimeCommand } from '../../../shared/contracts/runtime-commands.js';
import { runtimeCommandCompleted } from '../../../shared/contracts/runtime-messages.js';
import { FakeAmbrelDesktop } from '../../testing/fake-ambrel-desktop.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleSnapshot } from '../../testing/sample-snapshot.js';
import { accountProfile } from './account-profile.js';
import { AppUpdateNotice } from './app-update-notice.js';
import { clampAgentPanelWidth, readAgentPanelWidth } from './use-agent-panel-width.js';
import { loadWorkspaceView } from './use-workspace-view.js';
import { WorkspaceWindow } from './workspace-window.js';

// The stored panel width and the width of the window outlive a test. At 1400 px the panel can
// reach its full 640 px.
beforeEach(() => {
  localStorage.clear();
  window.innerWidth = 1400;
});

/**
 * Opens the whole window on a fake host. A test that needs other answers prepares the desktop and
 * passes it in.
 */
async function openWindow(desktop = new FakeAmbrelDesktop()) {
  desktop.answerCommand('vevavi.setActive', () =>
    runtimeCommandCompleted('vevavi.setActive', { sessionId: 'session-1' }),
  );
  // Fills the module's variable beforehand, so that the screen of the canvas is there from the
  // first render and no test waits for the import.
  await loadWorkspaceView();
  const page = renderPage(<WorkspaceWindow />, { bridge: desktop });
  // Lets the first answers of the host and the effects that follow them settle.
  await act(async () => {});
  // Filters the commands when called, so it also counts those sent later.
  const sent = (type: RuntimeCommand['type']) => desktop.commands.filter((command) => command.type === type);
  return { ...page, desktop, user: pageUser(), sent, text: () => page.container.textContent };
}

test('the window opens on the home, goes to a canvas, and comes back when the canvas is gone', async () => {
  const { user, desktop, container, text } = await openWindow();
  expect(text()).toContain('Recent projects');
  await user.press('Spring tea');
  expect(container.querySelector('.sidebar')?.textContent).toContain('Three places');
  await user.press('Back to the project list');
  expect(text()).toContain('Recent projects');
  await user.press('Spring tea');

  // A snapshot without this field stands for a canvas that is gone.
  const { activeVevavi: _, ...withoutCanvas } = sampleSnapshot();
  await act(async () => {
    desktop.push({ type: 'snapshot.changed', snapshot: withoutCanvas });
    // Waits one frame inside act, so that work put off to the next frame is done before the page
    // is read.
    await new Promise(requestAnimationFrame);
  });
  expect(text()).toContain('Recent projects');
});

// The flag arrives while the home is shown, where it must say nothing. Only opening the canvas
// brings the message, which leaves it on the screen where it matters.
test('a canvas whose folder is away says so when it is opened', async () => {
  const snapshot = sampleSnapshot();
  const desktop = new FakeAmbrelDesktop();
  const { user, text } = await openWindow(desktop);
  await act(async () => {
    const activeVevavi = { ...snapshot.activeVevavi!, isFolderAway: true as const };
    desktop.push({ type: 'snapshot.changed', snapshot: { ...snapshot, activeVevavi } });
    await new Promise(requestAnimationFrame);
  });
  expect(text()).not.toContain('cannot be found');
  await user.press('Spring tea');
  expect(text()).toContain('The folder of this Project cannot be found');
});

test('after its last canvas a project is left, unless the canvas could not be deleted', async () => {
  const { user, desktop, text, sent } = await openWindow();
  // Goes the whole way through menu, command and confirmation, so it can be repeated after a
  // failure.
  const deleteVevavi = async () => {
    await user.press('Manage canvas: Three places');
    await user.press('Delete');
    await user.press('Delete Vevavi');
  };
  await user.press('Spring tea');
  // The first attempt is refused by the host, and the project must stay open. The second one
  // succeeds and leads back to the home.
  desktop.answerCommand('vevavi.delete', async () => {
    throw new Error('A task is running');
  });
  await deleteVevavi();
  expect(text()).not.toContain('Recent projects');
  desktop.answerCommand('vevavi.delete', ({ type }) => runtimeCommandCompleted(type, {}));
  await deleteVevavi();
  expect(text()).toContain('Recent projects');
  // Both attempts reached the host, so the first was not stopped in the window.
  expect(sent('vevavi.delete')).toHaveLength(2);
});

test('the focus goes along to the canvas, back to its project, and beside one that was removed', async () => {
  const snapshot = sampleSnapshot();
  const [tea] = snapshot.projects;
  // Copies of the sample project with ids of their own, placed after it. They are the neighbours
  // that the focus can move to.
  const others = ['Rooftop radio', 'Ferry'].map((name) => ({ ...tea!, id: name, name }));
  const { user, desktop } = await openWindow(
    new FakeAmbrelDesktop({ snapshot: { ...snapshot, projects: [...snapshot.projects, ...others] } }),
  );
  const focused = async () => {
    await act(async () => {
      // The focus may move some frames after the change, so four are let pass before it is read.
      for (let frame = 0; frame < 4; frame += 1) await new Promise(requestAnimationFrame);
    });
    return document.activeElement?.textContent;
  };
  await user.press('Spring tea');
  expect(await focused()).toBe(snapshot.activeVevavi?.title);
  // On the way in, the focus lands on the heading of the canvas and not on a button with the same
  // text.
  expect(document.activeElement?.tagName).toBe('H1');
  await user.press('Back to the project list');
  expect(await focused()).toContain('Spring tea');
  // With the focused project removed, the first of those left gets the focus. When none is left it
  // goes to the button for a new project.
  desktop.push({ type: 'snapshot.changed', snapshot: { ...snapshot, projects: others } });
  expect(await focused()).toContain('Rooftop radio');
  desktop.push({ type: 'snapshot.changed', snapshot: { ...snapshot, projects: [] } });
  expect(await focused()).toContain('New Project');
});

test('a featured skill waits in the composer each time that it is chosen, before what was written after it', async () => {
  const { projects } = sampleSnapshot();
  const snapshot = sampleSnapshot({
    projects: [{ ...projects[0]!, name: 'Sample Workflows' }],
    featuredSkills: [{ name: 'cut', title: 'Cut out', description: '' }],
  });
  const { user, container } = await openWindow(new FakeAmbrelDesktop({ snapshot }));
  const editor = () => container.querySelector<HTMLElement>('.composer__editor')!;
  // Sets the text and sends the input event that typing would cause, since a changed text alone
  // tells the editor nothing.
  const write = (text: string) =>
    act(async () => {
      editor().textContent = text;
      editor().dispatchEvent(new Event('input', { bubbles: true }));
    });
  const chooseSkill = async () => {
    await user.press('Cut out');
    await user.press('Use Skill');
    // Takes out a zero-width space, which cannot be seen but would make the comparison fail.
    return editor().textContent?.replace('\u200b', '');
  };
  expect(await chooseSkill()).toBe('/skill:cut ');
  // The draft already begins with the skill, so choosing it again must neither double it nor lose
  // the words after it.
  await write('/skill:cut The jar');
  await user.press('Back to the project list');
  expect(await chooseSkill()).toBe('/skill:cut The jar');
  // Emptying the draft removes the skill too. Opening the project in the usual way must not bring
  // it back, but choosing the skill again does.
  await write('');
  await user.press('Back to the project list');
  await user.press('Sample Workflows');
  expect(editor().textContent).toBe('');
  await user.press('Back to the project list');
  expect(await chooseSkill()).toBe('/skill:cut ');
});

test('until the runtime answers the window says that it opens, and why it cannot', async () => {
  const desktop = new FakeAmbrelDesktop();
  let fail = (_error: Error) => {};
  // The promise stays open until the test calls the function that it hands out, so the waiting
  // state can be looked at first.
  desktop.answer('invoke', () => new Promise((_, reject) => (fail = reject)));
  const { text } = await openWindow(desktop);
  // An exact match: nothing else may be shown while the window waits.
  expect(text()).toBe('Opening your workspace…');
  await act(async () => fail(new Error('no answer')));
  expect(text()).toContain('Reload');
});

test('a failed action at the host is told and can be put away', async () => {
  const { user, desktop, container } = await openWindow();
  desktop.answer('openCommunityPage', async () => {
    throw new Error('no browser');
  });
  await user.press('Join the community');
  // Kept from before it is closed. Afterwards it may still be in the page while it leaves, so the
  // check looks for an inert parent and not for its absence.
  const notice = container.querySelector('.error-toast');
  expect(notice?.textContent).toBe('The community page cannot be opened');
  await user.press('Dismiss the error');
  expect(notice?.closest('[inert]')).toBeTruthy();
});

test('what went wrong is told until the user goes on, and long enough to be read', async () => {
  const { user, desktop, container } = await openWindow();
  // Only after the window has opened, as opening it relies on real timers and frames.
  vi.useFakeTimers();
  // Registered at once, so that real timers come back even if an expectation fails.
  onTestFinished(() => void vi.useRealTimers());
  desktop.answer('openCommunityPage', async () => {
    throw new Error('no browser');
  });
  // No notice at all gives undefined, which is not null, so it counts as not told, just as one
  // inside an inert parent does.
  const isTold = () => container.querySelector('.error-toast')?.closest('[inert]') === null;
  const goOn = () => act(async () => void document.body.dispatchEvent(new Event('pointerdown', { bubbles: true })));
  const wait = (ms: number) => act(async () => void vi.advanceTimersByTime(ms));
  await user.press('Join the community');
  // A minute without any input: time alone does not end the notice.
  await wait(60_000);
  expect(isTold()).toBe(true);
  // The time for reading is long over, so this press ends it at once.
  await goOn();
  expect(isTold()).toBe(false);
  await wait(1_000);
  await user.press('Join the community');
  // This press comes before the 4 s are over. It is remembered, and the notice ends when the timer
  // runs out and not before.
  await goOn();
  expect(isTold()).toBe(true);
  await wait(4_000);
  expect(isTold()).toBe(false);
});

test('an update notice that was put away comes back with news', async () => {
  const { user, desktop, container } = await openWindow();
  // Starts from an update that is ready, so each call names only what differs.
  const tell = (change: Partial<AppUpdateSnapshot>) =>
    act(async () => desktop.pushAppUpdate({ state: 'ready', currentVersion: '1.0.0', ...change }));
  // Leaves out a notice that is on its way out, and gives an empty text if there is no other.
  const shown = () => container.querySelector('.update-notice:not([inert])')?.textContent ?? '';
  await tell({ state: 'downloading', availableVersion: '1.2.0' });
  await user.press('Close the update notice for now');
  expect(shown()).toBe('');
  // The same version, but now ready and no longer downloading: the change of state is news enough
  // to show it again.
  await tell({ availableVersion: '1.2.0' });
  expect(shown()).toContain('1.2.0 is ready');
  await user.press('Later');
  // Here the state stays the same and the version is new, which also brings the notice back.
  await tell({ availableVersion: '1.3.0' });
  expect(shown()).toContain('1.3.0 is ready');

  desktop.answer('installAppUpdate', async () => {
    throw new Error('read-only');
  });
  await user.press('Restart');
  expect(container.querySelector('.error-toast')?.textContent).toContain('cannot be installed right now');
  // The failure is reported to the host as well as shown to the user.
  expect(desktop.calls.at(-1)).toMatchObject({ arguments: ['app.update.install', { result: 'failure' }] });
});

// A required update is an alert in both states and has no button to put it away. One that is
// optional is a mere status while it downloads. When idle nothing is drawn, so there is no element
// and the role is undefined.
test.each<{ update: Partial<AppUpdateSnapshot>; role?: string; buttons?: string[]; title?: string }>([
  { update: { state: 'idle' } },
  { update: { state: 'downloading' }, role: 'status', buttons: ['Close the update notice for now'], title: '1.4.0' },
  { update: { state: 'ready' }, role: 'alert', buttons: ['Later', 'Restart'], title: '1.4.0 is ready' },
  { update: { state: 'downloading', required: true }, role: 'alert', buttons: [], title: 'needs an update' },
  { update: { state: 'ready', required: true }, role: 'alert', buttons: ['Restart'], title: 'needs an update' },
  { update: { state: 'ready', availableVersion: undefined }, role: 'alert', buttons: ['Later', 'Restart'] },
])('an update that is $update', ({ update, role, buttons = [], title = '' }) => {
  const { container } = renderPage(
    <AppUpdateNotice
      snapshot={{ state: 'idle', currentVersion: '1.3.0', availableVersion: '1.4.0', ...update }}
      phase="open"
      onInstall={() => {}}
      onDismiss={() => {}}
    />,
  );
  expect(container.firstElementChild?.getAttribute('role')).toBe(role);
  expect(container.textContent).toContain(title);
  // The last case sets the version to undefined over the 1.4.0 given below, and the text has to do
  // without it.
  expect(container.textContent).not.toContain('undefined');
  // Icon buttons are known by their label, the others by their text.
  const names = [...container.querySelectorAll('button')].map(
    (each) => each.getAttribute('aria-label') ?? each.textContent,
  );
  expect(names).toEqual(buttons);
});

// The width stays between 320 and 640, and a narrower window lowers the upper end: at 1300 px, 600
// becomes 580. At 1000 px the lower end wins and 500 becomes 320. A width that is not a number
// falls back to 390, while an unknown window width sets no limit of its own to the 500.
test.each([
  [500, 1000, 320],
  [390, 1400, 390],
  [700, 1400, 640],
  [10, 1400, 320],
  [Number.NaN, 1400, 390],
  [600, 1300, 580],
  [500, Number.NaN, 500],
])('a panel of %s px in a window of %s px is %s px wide', (width, windowWidth, expected) => {
  expect(clampAgentPanelWidth(width, windowWidth)).toBe(expected);
});

/**
 * Has to match the key that the panel uses, or the value stored beforehand would not be read.
 */
const widthKey = 'ambrel-agent-panel-width';

test('the panel is dragged and moved by keys, and remembers its width', async () => {
  // A stored text that is no number gives the default width.
  localStorage.setItem(widthKey, 'abc');
  expect(readAgentPanelWidth()).toBe(390);
  const { user, container } = await openWindow();
  await user.press('Spring tea');
  const handle = container.querySelector<HTMLElement>('[role=separator]')!;
  const width = () => Number(handle.getAttribute('aria-valuenow'));
  // Replaces the browser's pointer capture. Releasing it sends the event that a browser would
  // send, so that the end of a drag can be heard.
  handle.setPointerCapture = () => {};
  handle.releasePointerCapture = () => handle.dispatchEvent(new Event('lostpointercapture', { bubbles: true }));
  const point = (type: string, clientX: number) =>
    act(async () => void handle.dispatchEvent(new PointerEvent(type, { clientX, bubbles: true })));

  // A move without a press before it must not change the width.
  await point('pointermove', 800);
  expect(width()).toBe(390);
  await point('pointerdown', 1000);
  await point('pointermove', 900);
  // The width is the distance from the pointer to the right edge, 1400 − 900 = 500, and not the
  // 390 from before plus the 100 moved.
  expect(width()).toBe(500);
  // Nothing is stored during the drag, so the old text is still there. The release writes the
  // width once.
  expect(localStorage.getItem(widthKey)).toBe('abc');
  await point('pointerup', 900);
  expect(localStorage.getItem(widthKey)).toBe('500');

  // The panel lies to the right of its handle, so the left arrow widens it and the right one
  // narrows it by 16: 640 stays 640 at the limit, then becomes 624. Unlike a drag, each key stores
  // its width at once.
  for (const [key, expected] of [
    ['End', 640],
    ['ArrowLeft', 640],
    ['ArrowRight', 624],
    ['Home', 320],
  ] as const) {
    await user.key(key, handle);
    expect([key, width(), localStorage.getItem(widthKey)]).toEqual([key, expected, String(expected)]);
  }
  await user.key('End', handle);
  // Kept from before the loop changes it, so that the second round can restore it.
  const { innerWidth } = window;
  for (const [windowWidth, expected] of [
    [1000, 320],
    [innerWidth, 640],
  ] as const) {
    window.innerWidth = windowWidth;
    await act(async () => void window.dispatchEvent(new Event('resize')));
    // A narrow window limits only what is shown. The stored 640 is the user's choice, and it
    // returns when there is room again.
    expect([width(), localStorage.getItem(widthKey)]).toEqual([expected, '640']);
  }
});

// In the cn market the phone number goes first and the email takes its place if there is none.
// Elsewhere only the email counts, even if a number is known. With neither, the identity is
// undefined, yet the account is still signed in.
test.each([
  [{ market: 'cn', email: 'lin@example.com', phoneNumber: '138' }, '138'],
  [{ market: 'cn', email: 'lin@example.com' }, 'lin@example.com'],
  [{ market: 'global', email: 'lin@example.com', phoneNumber: '138' }, 'lin@example.com'],
  [{ market: 'global' }, undefined],
] as const)('the account %o is known as %s', (account, identity) => {
  // The balance of 3 becomes the remaining usage, and a total of null does not stand in its way.
  const known = { id: 'a', powerBalanceAmount: 3, powerTotalAmount: null, ...account };
  expect(accountProfile({ status: 'signed_in', account: known })).toEqual({
    identity,
    signedIn: true,
    remainingUsage: 3,
  });
});
