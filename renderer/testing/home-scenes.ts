/*
 * Builds fake desktops, each loaded with a snapshot and with prepared answers to the calls a
 * window makes. The scenes start from `home`, which completes the sample snapshot and registers
 * the answers for covers and for opening a canvas; the special states then register further
 * answers on the desktop it returns. What a scene hands to `home` lies over the sample data, so a
 * scene names just what differs. The table at the end holds functions, not desktops, so each call
 * starts from a fresh state.
 */
import type { AppSnapshot } from '../../shared/contracts/application.js';
import type { MaterialLibraryItem } from '../../shared/contracts/assets.js';
import type { AppUpdateSnapshot, ProjectCover } from '../../shared/contracts/desktop.js';
import { runtimeCommandCompleted } from '../../shared/contracts/runtime-messages.js';
import type { FeaturedSkillSummary } from '../../shared/contracts/skills.js';
import { FakeAmbrelDesktop } from './fake-ambrel-desktop.js';
import { picture, previewSnapshot } from './preview-workspace.js';

// The home and the frame of the main window, in the states in which people meet them.

const covers = { 'project-1': 'morning', 'project-2': 'night', 'project-3': 'radio' };

/**
 * Keys the covers by project id, so 'project-1' leads to the picture and version of 'morning'. A
 * project without an entry in `covers` gets no record at all.
 */
function coverRecords(): Record<string, ProjectCover> {
  return Object.fromEntries(
    Object.entries(covers).map(([projectId, name]) => [
      projectId,
      { projectId, versionId: `version-${name}`, updatedAt: new Date().toISOString(), dataUrl: picture(name) },
    ]),
  );
}

function coverCandidates(): MaterialLibraryItem[] {
  const vevavies = [
    { vevaviId: 'vevavi-1', title: 'Three places' },
    { vevaviId: 'vevavi-2', title: 'Shop window' },
  ];
  // The usage differs along the list. Index 0 is used by the first canvas alone and index 1 by
  // both, which repeats up to index 5; the last two, at 6 and 7, are used by 'Shop window' alone.
  return ['morning', 'clay', 'night', 'water', 'tea', 'jar', 'persimmon', 'cloth'].map((name, index) => ({
    assetId: `asset-${name}`,
    versionId: `version-${name}`,
    shape: 'file',
    name: `${name}.png`,
    fileName: `${name}.png`,
    kind: 'image',
    totalBytes: 1_000,
    itemCount: 1,
    integrityStatus: 'verified',
    scopeId: 'project-1',
    deletable: true,
    createdAt: '2030-03-01T08:00:00.000Z',
    updatedAt: '2030-03-01T08:00:00.000Z',
    favorite: false,
    collectionIds: [],
    sourceLabel: '',
    usedByVevavies: index < 6 ? vevavies.slice(0, 1 + (index % 2)) : vevavies.slice(1),
    previewUrl: picture(name),
  }));
}

/** Every project has as many canvases as it says. */
function homeSnapshot(change: Partial<AppSnapshot> = {}): AppSnapshot {
  const snapshot = previewSnapshot();
  // The projects of the change count here too, so that the canvases made below belong to the list
  // that will be shown.
  const projects = change.projects ?? snapshot.projects;
  const [listed] = snapshot.canvases;
  // Copies the first sample canvas as often as each project says: a 'project-2' with a
  // `vevaviCount` of 2 gets 'project-2-0' and 'project-2-1'. 'project-1' gets no copies, and the
  // canvases of the sample stay at the front.
  const others = projects
    .filter(({ id }) => id !== 'project-1')
    .flatMap(({ id: projectId, vevaviCount }) =>
      Array.from({ length: vevaviCount }, (_, index) => ({ ...listed!, id: `${projectId}-${index}`, projectId })),
    );
  // `change` comes last, so a caller that passes its own `canvases` replaces the whole list made
  // here, as the full and the busy scene do.
  return { ...snapshot, canvases: [...snapshot.canvases, ...others], ...change };
}

/** Any project opens the canvas of the sample data: `--press .project__open`. */
export function home(change?: Partial<AppSnapshot>): FakeAmbrelDesktop {
  const desktop = new FakeAmbrelDesktop({ snapshot: homeSnapshot(change) });
  desktop.answer('loadProjectCovers', async () => coverRecords());
  // The same eight items come back whatever is asked; only the session id is taken from the
  // request. There is no `nextCursor`, so the list ends with this page.
  desktop.answer('listProjectCoverCandidates', async ({ sessionId }) => ({
    sessionId,
    scopes: [],
    sort: 'recent',
    cursor: 0,
    limit: 50,
    collections: [],
    items: coverCandidates(),
  }));
  // The answer names 'session-1' for whichever canvas was asked for, and no snapshot is pushed.
  desktop.answerCommand('vevavi.setActive', () =>
    runtimeCommandCompleted('vevavi.setActive', { sessionId: 'session-1' }),
  );
  return desktop;
}

function fullHome(): FakeAmbrelDesktop {
  const [first, ...others] = previewSnapshot().projects;
  const names = [
    'A very long name that a client once gave to a campaign and nobody has shortened since',
    '茶',
    'Ferry',
  ];
  // The three names take turns and the number keeps them apart: index 3 has the long name again,
  // followed by 4. Each project is 9,000,000 ms, or two and a half hours, older than the one
  // before, so the ages run from 2.5 to 400 hours.
  const many = Array.from({ length: 160 }, (_, index) => ({
    ...first!,
    id: `full-${index}`,
    name: `${names[index % names.length]} ${index + 1}`,
    updatedAt: new Date(Date.now() - (index + 1) * 9_000_000).toISOString(),
  }));
  const [vevavi] = previewSnapshot().canvases;
  // The ids count down while the list goes on: the first canvas is 'vevavi-60' and the sixtieth
  // 'vevavi-1'. All are copies of one sample canvas, with the names of the first sixty projects as
  // titles.
  const canvases = many
    .slice(0, 60)
    .map(({ name }, index) => ({ ...vevavi!, id: `vevavi-${60 - index}`, title: name }));
  return home({ projects: [first!, ...others, ...many], canvases });
}

/**
 * Each row holds name, title, description, cover and, if there is one, a source picture. A row of
 * four, such as 'three-views', yields no `sourceCovers` key at all, rather than an empty list.
 */
const featuredSkills: FeaturedSkillSummary[] = [
  ['new-places', 'Product in new places', 'One packshot, any set', 'clay', 'jar'],
  ['three-views', 'Character three views', 'Front, side and back that agree', 'keeper-front'],
  ['night-from-day', 'Night from day', 'Relight a picture after sunset', 'night', 'morning'],
  ['pattern-on-cloth', 'Pattern on cloth', 'Repeats that follow every fold', 'cloth'],
  ['still-life', 'Still life from a list', 'Name the things, get the table', 'persimmon'],
  ['seen-from-above', 'Seen from above', 'Lift the camera, keep the place', 'tea'],
].map(([name = '', title = '', description = '', cover = '', source]) => ({
  name,
  title,
  description,
  category: 'Commercial Ads',
  cover: picture(cover),
  ...(source && { sourceCovers: [picture(source)] }),
  howToUse: 'Select the picture on the canvas, then say where it should go.',
}));

/** One conversation works on while another canvas is open, and a second one has just finished. */
function busyProject(): FakeAmbrelDesktop {
  const quiet = homeSnapshot();
  // Ties the canvases to the conversations by position: the third canvas gets 'session-3', the one
  // that keeps working.
  const canvases = quiet.canvases.map((vevavi, index) => ({ ...vevavi, currentTaskSessionId: `session-${index + 1}` }));
  // Gives every session a status: running if its id is in the list, completed if not. Calling it
  // twice with different lists makes the states before and after the change.
  const listed = (running: string[]) =>
    quiet.sessions.map((session) => ({
      ...session,
      status: running.includes(session.id) ? ('running' as const) : ('completed' as const),
    }));
  const [run] = quiet.activeSession?.runs ?? [];
  const working = quiet.sessions.find(({ id }) => id === 'session-3')!;
  // At first 'session-3' is the open conversation. Its own fields lie over those of the sample's
  // active session, and its one run is the sample's first run, set to running.
  const desktop = home({
    canvases,
    sessions: listed(['session-3', 'session-4']),
    activeSessionId: working.id,
    activeSession: { ...quiet.activeSession!, ...working, runs: [{ ...run!, status: 'running' }] },
  });
  // 200 ms after subscribing, the listener hears that 'session-4' has completed while 'session-3'
  // still runs. This snapshot is built on `quiet`, so the sample's own active session is the open
  // one again.
  desktop.answer('subscribe', (listener) => {
    const timer = setTimeout(
      () =>
        listener({
          type: 'snapshot.changed',
          snapshot: { ...quiet, canvases, sessions: listed(['session-3']) },
        }),
      200,
    );
    // Unsubscribing before the 200 ms are over stops the timer, so a listener that has gone is not
    // called.
    return () => clearTimeout(timer);
  });
  return desktop;
}

/**
 * Returns a function, as the table of scenes needs one. `change` overrides the ready state: `{
 * state: 'downloading' }` keeps both version numbers and replaces the state alone.
 */
function withUpdate(change: Partial<AppUpdateSnapshot>): () => FakeAmbrelDesktop {
  return () => {
    const desktop = home();
    desktop.answer('getAppUpdateSnapshot', async () => ({
      state: 'ready',
      currentVersion: '1.3.0',
      availableVersion: '1.4.0',
      ...change,
    }));
    return desktop;
  };
}

function unanswered(): FakeAmbrelDesktop {
  const desktop = home();
  // The promise does not settle, so whoever waits for the first snapshot goes on waiting, and the
  // opening state stays in view.
  desktop.answerCommand('bootstrap', () => new Promise(() => {}));
  return desktop;
}

function unreachable(): FakeAmbrelDesktop {
  const desktop = home();
  // An async function that throws gives a rejected promise, so callers meet the failure where they
  // await the call.
  desktop.answer('invoke', async () => {
    throw new Error('The runtime does not answer');
  });
  return desktop;
}

/** Deleting a project fails. */
function failing(): FakeAmbrelDesktop {
  const desktop = home();
  desktop.answer('deleteProject', async () => {
    throw new Error('refused');
  });
  return desktop;
}

/**
 * `satisfies` checks that each entry makes a desktop and still keeps the exact scene names in the
 * type.
 */
export const homeScenes = {
  workspace: () => home(),
  'home-featured': () => home({ featuredSkills }),
  'home-full': fullHome,
  'home-failing': failing,
  'busy-project': busyProject,
  'update-ready': withUpdate({}),
  'update-downloading': withUpdate({ state: 'downloading' }),
  'update-required': withUpdate({ required: true }),
  opening: unanswered,
  unreachable,
} satisfies Record<string, () => FakeAmbrelDesktop>;
