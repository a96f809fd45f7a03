// @vitest-environment happy-dom
import { act } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import type { MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import type { ProjectCover } from '../../../shared/contracts/desktop.js';
import type { ProjectSummary } from '../../../shared/contracts/workspace.js';
import { FakeAmbrelDesktop } from '../../testing/fake-ambrel-desktop.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleSnapshot } from '../../testing/sample-snapshot.js';
import { listedProjects, shownFolder } from './listed-projects.js';
import { localProjectCoverStore } from './local-project-cover-store.js';
import { candidateVevavies, collectCoverCandidates } from './project-cover-candidates.js';
import { ProjectsHome, type ProjectsHomeActions } from './projects-home.js';

const sample = sampleSnapshot();
/**
 * `day` fills a single digit after a zero, so it must lie between 1 and 9. Without a path the
 * spread adds no folder.
 */
const project = (id: string, name: string, day: number, path?: string): ProjectSummary => ({
  ...sample.projects[0]!,
  id,
  name,
  updatedAt: `2030-03-0${day}T08:00:00.000Z`,
  ...(path && { folder: { id, name, path, addedAt: '' } }),
});
/**
 * The list stands in neither of the two sort orders, so a function that returned it unsorted would
 * fail. The lower-case `ferry` would come last if capitals were sorted first.
 */
const projects = [
  project('tea', 'Spring tea', 1, '/Work/Frühling'),
  project('radio', 'Rooftop radio', 3),
  project('ferry', 'ferry', 2, '/Work/ferry'),
];

// ` FRÜH ` must be trimmed and compared without regard to case, and it occurs only in the folder
// of `tea`. `work` likewise matches folders alone, which drops `radio`.
test.each([
  [{ search: '', order: 'updated' }, ['radio', 'ferry', 'tea']],
  [{ search: '', order: 'name' }, ['ferry', 'radio', 'tea']],
  [{ search: ' FRÜH ', order: 'name' }, ['tea']],
  [{ search: 'work', order: 'updated' }, ['ferry', 'tea']],
  [{ search: 'lantern', order: 'updated' }, []],
] as const)('%o lists %j', (view, expected) => {
  expect(listedProjects(projects, { ...view, locale: 'en-US' }).map(({ id }) => id)).toEqual(expected);
});

test('projects are found and sorted as people read their names', () => {
  // By plain character order `Film 10` would come before `Film 2`; read as numbers, 2 comes first.
  const list = [project('10', 'Film 10', 1), project('2', 'Film 2', 2), project('sample', 'Sample Workflows', 3)];
  const ids = (search: string) => listedProjects(list, { search, order: 'name', locale: 'zh-CN' }).map(({ id }) => id);
  expect(ids('')).toEqual(['sample', '2', '10']);
  // The words of a search may stand in another order than in the name.
  expect(ids('10 film')).toEqual(['10']);
  // The stored name is English, so this match can only come from the name shown in Chinese.
  expect(ids('示例')).toEqual(['sample']);
});

// The home folder shrinks to `~` on both kinds of path. In the third case `/home/lin` stands in
// the middle of the path, not at its start, and must stay.
test.each([
  ['/home/lin/Work/Spring tea', '~/Work/Spring tea'],
  ['C:\\Users\\Lin\\Work', '~\\Work'],
  ['/Volumes/home/lin', '/Volumes/home/lin'],
])('the folder %s is shown as %s', (path, shown) => {
  // Searching for the shortened form proves that the shown text can be searched too. If it could
  // not, `found` would be undefined and the expectation below would fail.
  const [found] = listedProjects([project('film', 'First', 1, path)], {
    search: shown,
    order: 'name',
    locale: 'en-US',
  });
  expect(found && shownFolder(found)).toBe(shown);
});

test('a folder of the application is neither shown nor searched', () => {
  const path = '/home/lin/.local/share/application/projects/First';
  const managed = { ...project('film', 'Film', 1), folder: { id: '', name: '', path, addedAt: '', isManaged: true } };
  // `share` occurs in the path and in no name, so an empty result means that the path was left out
  // of the search.
  const view = { search: 'share', order: 'name', locale: 'en-US' } as const;
  expect(listedProjects([managed as ProjectSummary], view)).toEqual([]);
  expect(shownFolder(managed as ProjectSummary)).toBeUndefined();
});

/**
 * `satisfies` checks the set against the interface and still leaves each entry typed as a mock.
 * `deleteProject` gives undefined unless a test says otherwise, which the home takes as a finished
 * deletion.
 */
const actions = {
  openCommunity: vi.fn(),
  openProject: vi.fn(),
  revealProjectFolder: vi.fn(),
  renameProject: vi.fn(),
  openSampleVevavi: vi.fn(),
  startSampleSkill: vi.fn(),
  createProject: vi.fn(),
  deleteProject: vi.fn<ProjectsHomeActions['deleteProject']>(),
  fetchPaidResults: vi.fn(),
  coverPickerClosed: vi.fn(),
} satisfies ProjectsHomeActions;

async function openHome(
  input: { projects?: ProjectSummary[]; bridge?: FakeAmbrelDesktop; withSession?: boolean; waiting?: boolean } = {},
) {
  // All sessions of the sample data are moved to `tea`, and so are the canvases below. The other
  // projects therefore have neither conversations nor pictures.
  const sessions =
    input.withSession === false
      ? []
      : sample.sessions.map((each) => ({
          ...each,
          projectId: 'tea',
          ...(input.waiting && { status: 'waiting_approval' as const }),
        }));
  const page = renderPage(
    <ProjectsHome
      projects={input.projects ?? projects}
      canvases={sample.canvases.map((vevavi) => ({ ...vevavi, projectId: 'tea' }))}
      sessions={sessions}
      featuredSkills={[]}
      actions={actions}
    />,
    input.bridge && { bridge: input.bridge },
  );
  // Lets effects and promises that are already settled, such as the loading of covers, finish
  // before a test looks at the page.
  await act(async () => {});
  // `text` is a function so that each call reads the page as it is then, not as it was after the
  // first render.
  return { ...page, user: pageUser(), text: () => page.container.textContent };
}

beforeEach(() => {
  // Covers are kept in the local storage and the action mocks are shared by all tests, so either
  // would carry over into the next test and its call counts.
  localStorage.clear();
  vi.clearAllMocks();
});

test('a project in which an agent waits for an answer says so', async () => {
  const { container } = await openHome({ waiting: true });
  const marked = [...container.querySelectorAll('.project__open')].filter((tile) =>
    tile.textContent?.includes('Waiting for confirmation'),
  );
  expect(marked.map((tile) => tile.getAttribute('data-project-id'))).toEqual(['tea']);
});

test('a project is renamed in place, and only to something new', async () => {
  const { user } = await openHome();
  // The mock never changes the project, so the field must start with `Spring tea` each time, even
  // after a rename was reported.
  const rename = async (name: string, end: () => Promise<unknown>) => {
    await user.press('Spring tea menu');
    await user.press('Rename');
    expect((document.activeElement as HTMLInputElement).value).toBe('Spring tea');
    await user.write('Project name', name);
    await end();
  };
  // Outer spaces go, and the line break with its neighbours becomes one space, which leaves
  // `Summer tea`.
  await rename('  Summer \n tea ', user.submit);
  expect(actions.renameProject.mock.calls).toEqual([['tea', 'Summer tea']]);
  await rename('Autumn tea', () => user.key('Escape'));
  await rename('   ', user.submit);
  // With its two spaces reduced to one this is the present name, so leaving the field must report
  // nothing.
  await rename('Spring  tea', () => act(async () => (document.activeElement as HTMLElement).blur()));
  // Of the four attempts only the first counts: the others were cancelled, blank or unchanged.
  expect(actions.renameProject).toHaveBeenCalledOnce();
  expect(user.button('Spring tea')).toBeTruthy();
});

test.each([
  { name: 'Spring tea', button: 'Remove and move to trash', expected: ['tea', true] },
  { name: 'Rooftop radio', button: 'Only remove from Ambrel', expected: ['radio', false] },
])('deleting $name takes a folder along only where there is one', async ({ name, button, expected }) => {
  const { user, container } = await openHome();
  await user.press(`${name} menu`);
  await user.press('Delete Project');
  expect(document.activeElement?.textContent).toBe('Cancel');
  // `Rooftop radio` has no folder and so no checkbox. The optional call then does nothing, and the
  // button keeps its wording for removing the project alone.
  await act(async () => container.querySelector<HTMLInputElement>('[type=checkbox]')?.click());
  await user.press(button);
  expect(actions.deleteProject.mock.calls).toEqual([expected]);
});

test('a project whose folder cannot be completed goes only when the user accepts the loss', async () => {
  // Only the first request gets a reason. The repeat falls back to undefined, so the dialog does
  // not return.
  actions.deleteProject.mockResolvedValueOnce('The disk is full');
  const { user, text } = await openHome();
  await user.press('Spring tea menu');
  await user.press('Delete Project');
  await user.press('Only remove from Ambrel');
  expect(text()).toContain('The disk is full');
  // The harmless button has the focus, so Enter pressed in haste does not accept the loss.
  expect(document.activeElement?.textContent).toBe('Cancel');
  await user.press('Remove anyway');
  // Both requests look the same: the repeat still keeps the folder, and consent does not turn into
  // deleting it.
  expect(actions.deleteProject.mock.calls).toEqual([
    ['tea', false],
    ['tea', false],
  ]);
});

test('a menu closes on a press elsewhere, and another takes its place', async () => {
  const { user, container } = await openHome();
  // `aria-expanded` follows the open state at once, so a menu that is still fading out is not
  // counted.
  const open = () =>
    [...container.querySelectorAll('[aria-expanded=true]')].map((each) => each.getAttribute('aria-label'));
  await user.press('Spring tea menu');
  await user.press('ferry menu');
  expect(open()).toEqual(['ferry menu']);
  // `void` drops the boolean of `dispatchEvent`, so the callback gives `act` nothing back.
  act(() => void document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true })));
  expect(open()).toEqual([]);
});

test('the home says what there is when there is nothing', async () => {
  const { text, unmount } = await openHome({ projects: [] });
  expect(text()).toContain('Create your first Project');
  // An empty home and a search without a match are different states, and only the second may speak
  // of matching.
  expect(text()).not.toContain('No matching Project');
  // Workflows are tried in the sample project.
  expect(text()).not.toContain('Sample workflows');
  // Takes the first home down, so that the search below meets a single one.
  unmount();
  const searched = await openHome();
  await searched.user.write('Search Projects', 'zzz');
  expect(searched.text()).toContain('No matching Project');
});

test('a workflow opens its canvas in the sample project', async () => {
  // The spaces around the name must not keep the project from being recognised as the sample.
  const { user } = await openHome({ projects: [...projects, project('sample', ' Sample Workflows ', 1)] });
  await user.press('Draw Product ad video');
  await user.press('Open canvas');
  expect(actions.openSampleVevavi.mock.calls).toEqual([['sample', 'Product Ad Video']]);
});

/**
 * The version id doubles as the picture data, so a test can read from an image's address which
 * cover is on screen.
 */
const cover = (projectId: string, versionId: string, change: object = {}): ProjectCover => ({
  projectId,
  versionId,
  updatedAt: '2030-03-01T08:00:00.000Z',
  dataUrl: `data:image/webp;base64,${versionId}`,
  ...change,
});
const storageKey = 'ambrel.project-covers.v1';

test('covers of the host win, and it gets those that only the page has, one by one', async () => {
  // `tea` exists on both sides, `radio` lacks a time, and the host refuses `ferry`. `moved` sits
  // under a key that is not its project, and `other` has a web address instead of picture data;
  // neither may reach the host.
  const stored = {
    tea: cover('tea', 'local'),
    radio: cover('radio', 'early', { updatedAt: undefined }),
    ferry: cover('ferry', 'refused'),
    moved: cover('elsewhere', 'x'),
    other: cover('other', 'x', { dataUrl: 'https://example.com/cover.png' }),
  };
  localStorage.setItem(storageKey, JSON.stringify(stored));
  const bridge = new FakeAmbrelDesktop();
  const saved: ProjectCover[] = [];
  bridge.answer('loadProjectCovers', async () => ({ tea: cover('tea', 'host') }));
  bridge.answer('saveProjectCover', async (record) => {
    // One refusal must not stop the covers that come after it or lose the refused one.
    if (record.versionId === 'refused') throw new Error('Project cover is invalid');
    saved.push(record);
  });
  const { container } = await openHome({ bridge });
  // Cuts everything up to the comma, which leaves the version id.
  const shown = [...container.querySelectorAll<HTMLImageElement>('.project__cover img')].map(({ src }) =>
    src.replace(/^.*,/, ''),
  );
  // The tiles stand by last update: `radio`, `ferry`, `tea`. A refused cover is still shown from
  // the local store.
  expect(shown).toEqual(['early', 'refused', 'host']);
  // A missing time is filled in before the cover is handed over.
  expect(saved).toMatchObject([{ projectId: 'radio', updatedAt: expect.stringContaining('T') }]);
  // What the host has accepted or already holds leaves the local store, and invalid entries go
  // too. Only the refused cover stays.
  expect(Object.keys(localProjectCoverStore.read())).toEqual(['ferry']);
});

// The first text is not valid JSON. The others parse, but not to a record of covers.
test.each(['{', 'null', '[]', '"text"'])('an unreadable cover store (%s) reads as empty', (text) => {
  localStorage.setItem(storageKey, text);
  expect(localProjectCoverStore.read()).toEqual({});
});

const candidate = (versionId: string, vevaviIds: string[], change: Partial<MaterialLibraryItem> = {}) =>
  ({
    versionId,
    name: `${versionId}.png`,
    previewUrl: `preview-${versionId}`,
    usedByVevavies: vevaviIds.map((vevaviId) => ({ vevaviId, title: vevaviId.toUpperCase() })),
    ...change,
  }) as MaterialLibraryItem;
const page = (items: MaterialLibraryItem[], nextCursor?: number) => ({
  sessionId: 'session-1',
  scopes: [],
  sort: 'recent' as const,
  cursor: 0,
  limit: 50,
  collections: [],
  items,
  nextCursor,
});

test('cover candidates are pictures on open canvases, each version once, page after page', async () => {
  // `b` is used on a canvas outside the given set and `c` has no preview, so both fall out. `a`
  // comes on both pages with different names and uses.
  const pages = [
    page(
      [candidate('a', ['one']), candidate('b', ['archived']), candidate('c', ['one'], { previewUrl: undefined })],
      50,
    ),
    page([candidate('a', ['two', 'one'], { name: 'newer.png' }), candidate('d', ['two'])]),
  ];
  const cursors: (number | undefined)[] = [];
  const found = await collectCoverCandidates({
    sessionId: 'session-1',
    vevaviIds: new Set(['one', 'two']),
    signal: new AbortController().signal,
    list: async (query) => {
      // Recording the cursor first makes the length of the list the number of the call, which
      // picks the page: call one gives `pages[0]`.
      cursors.push(query.cursor);
      return pages[cursors.length - 1]!;
    },
  });
  // The second request takes its cursor from `nextCursor`, and a page without one ends the loop.
  expect(cursors).toEqual([0, 50]);
  // The later record of `a` replaces the earlier one but keeps its place ahead of `d`.
  expect(found.map(({ versionId, name }) => [versionId, name])).toEqual([
    ['a', 'newer.png'],
    ['d', 'd.png'],
  ]);
  // Follows the uses of the newer `a`, `two` before `one`. The use of `two` by `d` adds no second
  // entry.
  expect(candidateVevavies(found).map(({ id }) => id)).toEqual(['two', 'one']);
});

test('a cover is chosen from the canvases of the project, and a failure leaves the choice open', async () => {
  const bridge = new FakeAmbrelDesktop();
  const items = [candidate('jar', ['vevavi-1']), candidate('tea', ['vevavi-1'])];
  bridge.answer('listProjectCoverCandidates', async () => page(items));
  bridge.answer('createProjectCoverDataUrl', async (address) => {
    // Only the first picture fails, so the same open picker can show the error and then accept the
    // other picture.
    if (address === 'preview-jar') throw new Error('Not a picture');
    return 'data:image/webp;base64,tea';
  });
  const { user, container, text } = await openHome({ bridge });
  await user.press('Spring tea menu');
  await user.press('Set a project cover');
  await user.press('jar.png');
  expect(text()).toContain('Please try another image');
  await user.press('tea.png');
  expect(container.querySelector<HTMLImageElement>('.project__cover img')?.src).toBe('data:image/webp;base64,tea');
  // One call over both attempts shows that the failure did not close the picker.
  expect(actions.coverPickerClosed).toHaveBeenCalledOnce();

  await user.press('Spring tea menu');
  await user.press('Remove cover');
  expect(container.querySelector('.project__cover img')).toBeNull();
  // The removal must reach the host as well as the page, or the host's cover would be back at the
  // next load.
  expect(bridge.calls.at(-1)).toEqual({ method: 'removeProjectCover', arguments: ['tea'] });
});

test('a project without a conversation has no pictures to offer', async () => {
  const { user, text, bridge } = await openHome({ withSession: false });
  await user.press('Spring tea menu');
  await user.press('Set a project cover');
  expect(text()).toContain('no readable canvas asset yet');
  // Candidates are listed per conversation, so without one the host must not even be asked.
  expect(bridge.calls.some(({ method }) => method === 'listProjectCoverCandidates')).toBe(false);
});
