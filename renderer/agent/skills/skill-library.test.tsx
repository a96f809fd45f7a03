// @vitest-environment happy-dom
import { act } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import type { PiSkillSummary, SkillPackageStatus } from '../../../shared/contracts/skills.js';
import { FakeAmbrelDesktop } from '../../testing/fake-ambrel-desktop.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleCapabilities } from '../../testing/sample-capabilities.js';
import { skillCategory } from './skill-categories.js';
import { skillFavorites } from './skill-favorites.js';
import { SkillLibraryDialog } from './skill-library-dialog.js';

/**
 * Renders the dialog against a fake desktop and returns the means to act on it and look at it.
 * Pass a bridge or a package status to start from something other than the defaults.
 */
async function openLibrary(bridge = new FakeAmbrelDesktop(), skillPackage: SkillPackageStatus = { updating: false }) {
  // A mutable holder: the answer below looks into it at each call, so a test can change the status
  // and the next reading brings it, with no new answer to set.
  const status = { current: skillPackage };
  bridge.answer('getWorkspaceCapabilities', async (sessionId) => ({
    ...sampleCapabilities,
    sessionId,
    skillPackage: status.current,
  }));
  const [onChoose, onClose] = [vi.fn(), vi.fn()];
  const page = renderPage(
    <SkillLibraryDialog sessionId="session-1" phase="open" onClose={onClose} onChoose={onChoose} />,
    { bridge },
  );
  // Lets the promise of the first reading settle and React draw its result, so tests start with a
  // filled grid and not with placeholders.
  await act(async () => {});
  const { container } = page;
  // The titles on the cards, in the order they are drawn. It is a function because the grid
  // changes between the steps of a test.
  const shown = () => [...container.querySelectorAll('.skill-card strong')].map(({ textContent }) => textContent);
  const text = () => container.textContent;
  return { ...pageUser(container), bridge, container, onChoose, onClose, shown, status, text };
}
// Favourites are kept in localStorage and one test fakes the timers. Either would leak into the
// tests that follow.
afterEach(() => {
  localStorage.clear();
  vi.useRealTimers();
});

test('skills are found by view, category and words, and those that take in others are not listed', async () => {
  // The number and the blank string are thrown out when read. 'long-gone' is a valid name and
  // stays, though no skill bears it.
  localStorage.setItem('ambrel.skill-favorites.v1', '["still-life", 7, " ", "long-gone"]');
  const library = await openLibrary();
  expect(library.shown()).toHaveLength(7);
  expect(library.text()).not.toContain('Create a skill');
  await library.press('Featured');
  expect(library.shown()).toEqual(['Night from day']);
  await library.press('My Skills');
  expect(library.shown()).toEqual(['House voice']);
  // The button's text is its label followed by the badge. Of the two valid names one belongs to a
  // listed skill, hence the 1.
  await library.press('Favorites1');
  expect(library.shown()).toEqual(['Still life from a list']);
  await library.press('Remove Still life from a list from favorites');
  expect(library.text()).toContain('No favorite Skills yet.');
  // Toggling takes out the pressed name alone, so the favourite without a skill is still stored.
  expect([...skillFavorites.read()]).toEqual(['long-gone']);

  await library.press('Skills');
  // The category chosen earlier was kept through the other views. Without this press the search
  // would still run within Featured.
  await library.press('All');
  // Blanks around the word and its capitals must not matter, and the skill is found by a word that
  // its title does not contain.
  await library.write('Search Skills', ' CAMERA ');
  expect(library.shown()).toEqual(['Seen from above']);
  await library.write('Search Skills', 'nothing of this kind');
  expect(library.text()).toContain('No matching Skill.');
});

// In order: a known name beats the category, a category is translated, an English tag helps where
// the category is in another language, an unknown category falls to the last group, and a skill
// from outside the package has none.
test.each([
  [{ name: 'storyboard', category: 'Fashion' }, 'Film & Short Drama'],
  [{ name: 'new', category: 'Social Media' }, 'Social Content'],
  [{ name: 'new', category: '时尚', categoryTags: ['Fashion'] }, 'Portrait & Fashion'],
  [{ name: 'new', category: 'Other' }, 'Editing & Utilities'],
  [{ name: 'new', source: 'app', category: 'Fashion' }, undefined],
] as const)('%j is listed under %s', (skill, category) => {
  // The row is spread after the default source, so the last row can replace 'package' with 'app'.
  // The cast is needed because rows carry just the fields that skillCategory reads.
  expect(skillCategory({ source: 'package', ...skill } as unknown as PiSkillSummary)).toBe(category);
});

test('the detail says how a skill is used, and Escape closes it before the library', async () => {
  const library = await openLibrary();
  await library.press('Night from day');
  expect(library.text()).toContain('E-Commerce · Light');
  expect([...library.container.querySelectorAll('ol.skill-how li')].map(({ innerHTML }) => innerHTML)).toContain(
    'Name the <strong>one lamp</strong> that lights it.',
  );
  // Replaced after the page is drawn and put back right after the press, since afterEach does not
  // undo stubbed globals. The rejection leads the copy into its catch branch.
  vi.stubGlobal('navigator', { clipboard: { writeText: () => Promise.reject(new Error('refused')) } });
  await library.press('Copy example');
  expect(library.text()).toContain('Copying the example failed');
  vi.unstubAllGlobals();
  await library.key('Escape', window);
  // The library's own Escape handler is off while a detail is open, so the first press must not
  // reach onClose.
  expect(library.onClose).not.toHaveBeenCalled();
  await library.key('Escape', window);
  expect(library.onClose).toHaveBeenCalledOnce();
});

test('an update is found, fetched and told, and a failure says what to do', async () => {
  const library = await openLibrary();
  // The command itself returns no news: it changes the status, and the component learns of it from
  // the reading that follows.
  library.bridge.answerCommand('skill.package.check', () => {
    library.status.current = { updating: false, updateAvailable: true, latestVersion: 'v1.4.0' };
  });
  library.bridge.answerCommand('skill.package.update', () => {
    library.status.current = { updating: false, updateAvailable: false };
  });
  await library.press('Check for updates');
  // A check that finds something gives no note. The new label of the button tells it.
  expect(library.text()).not.toContain('Already up to date');
  await library.press('Download update · v1.4.0');
  expect(library.text()).toContain('Already up to date');
  expect(library.bridge.commands).toEqual([
    { type: 'skill.package.check', sessionId: 'session-1' },
    { type: 'skill.package.update', sessionId: 'session-1' },
  ]);
  // The last update left no newer version, so the button checks again. The bare '?' must give way
  // to the words meant for a failed check.
  library.bridge.answer('invoke', () => Promise.reject(new Error('?')));
  await library.press('Check for updates');
  expect(library.text()).toContain('The update check failed. Check your network.');
});

test('an update that the runtime has begun by itself is followed to its end', async () => {
  // Must come before rendering: the interval is set up when the component mounts, and a real one
  // would not follow the advanced clock.
  vi.useFakeTimers();
  const library = await openLibrary(undefined, { updating: true });
  expect((library.button('Checking…') as HTMLButtonElement).disabled).toBe(true);
  library.status.current = { updating: false };
  // One second is exactly one turn of the interval. That turn reads the changed status and frees
  // the button.
  await act(() => vi.advanceTimersByTimeAsync(1_000));
  expect((library.button('Check for updates') as HTMLButtonElement).disabled).toBe(false);
});

test('an own skill begins with an idea or with files, whose faults are named', async () => {
  const library = await openLibrary();
  await library.press('+ Custom Skill');
  await library.press('Create with the Agent');
  expect(library.onChoose.mock.lastCall?.[0]).toMatch(/^\/skill:create-custom-skill I want to create/);

  await library.press('Choose SKILL.md');
  // No import has been answered yet, so the one call is still that of the idea above: an import
  // without a result sends no message.
  expect(library.onChoose).toHaveBeenCalledOnce();
  library.bridge.answer('importSkillForIntake', async () => ({ name: 'poster', intakePath: '/data/intake/1/poster' }));
  await library.press('Choose a Skill folder');
  // The kind of source reaches the host together with the session, and the path it returns must
  // stand in the prompt word for word.
  expect(library.bridge.calls.at(-1)).toEqual({ method: 'importSkillForIntake', arguments: ['session-1', 'folder'] });
  expect(library.onChoose.mock.lastCall?.[0]).toContain(
    'custom_skill_intake({ action: "check", intakePath: "/data/intake/1/poster", name: "poster" })',
  );
  library.bridge.answer('importSkillForIntake', () => Promise.reject(new Error('Select a file named SKILL.md')));
  await library.press('Choose SKILL.md');
  expect(library.text()).toContain('Preparing the Skill intake failed (Select a file named SKILL.md)');
});

test('a failed reading is told, and repeated when the user asks', async () => {
  const library = await openLibrary();
  // The first reading has already succeeded. Swapping the answer inside the command makes the
  // reading after the check the one that fails.
  library.bridge.answerCommand('skill.package.check', () => {
    library.bridge.answer('getWorkspaceCapabilities', () => Promise.reject(new Error('?')));
  });
  await library.press('Check for updates');
  expect(library.text()).toContain('Loading Skills failed');
  // The fake works again before the press, so the alert can go away only through the new reading.
  library.bridge.answer('getWorkspaceCapabilities', async () => sampleCapabilities);
  await library.press('Try again');
  expect(library.text()).not.toContain('Loading Skills failed');
});
