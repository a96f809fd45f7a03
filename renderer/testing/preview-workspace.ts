/*
 * Builds the filled workspace that preview scenes show: a canvas with cards and edges, projects, a
 * conversation and the run behind it. The cards, projects and messages are made once when the
 * module loads and shared by all snapshots; `previewSnapshot` passes them to `sampleSnapshot` and
 * then adds more canvases and sessions copied from the first of each. The parts refer to each
 * other by plain string ids, so renaming a node, run or session means changing it wherever it is
 * mentioned.
 */
import type { AgentActivity, AgentRun } from '../../shared/contracts/agent-execution.js';
import type { AppSnapshot } from '../../shared/contracts/application.js';
import type { ArtifactItem } from '../../shared/contracts/assets.js';
import type { VevaviNode, VevaviNodeData } from '../../shared/contracts/vevavi.js';
import type { ProjectSummary, TimelineMessage } from '../../shared/contracts/workspace.js';
import { sampleSnapshot } from './sample-snapshot.js';

/**
 * Vite replaces this call at build time with a map from file path to address. `eager` makes the
 * addresses available at once, which the cards below need because they are built while the module
 * loads.
 */
const pictures = import.meta.glob<string>('./pictures/*.webp', { eager: true, query: '?url', import: 'default' });

/** The address of a picture of this folder, by its file name. */
export function picture(name: string): string {
  // `jar` becomes the key `./pictures/jar.webp`. A wrong name used in a card throws while the
  // module loads, not when the card is drawn.
  const address = pictures[`./pictures/${name}.webp`];
  if (!address) throw new Error(`There is no picture ${name}`);
  return address;
}

/**
 * Fractions work: 13.5 minutes is 810,000 ms. Constants of this module keep the time of loading,
 * while calls inside `previewSnapshot` count from each call.
 */
const ago = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();

export function pictureItem(name: string, width: number, height: number): ArtifactItem {
  return {
    id: `item-${name}`,
    name: `${name}.png`,
    kind: 'image',
    size: width * height,
    width,
    height,
    assetRef: { assetId: `asset-${name}`, versionId: `version-${name}`, shape: 'file' },
    previewUrl: picture(name),
    exportToken: `export-${name}`,
    downloadable: true,
  };
}

function node(
  id: string,
  kind: VevaviNode['kind'],
  [x, y]: [x: number, y: number],
  data: VevaviNodeData,
  groupId?: string,
): VevaviNode {
  // Without a group the key is absent and not merely undefined. Grouped cards are placed by canvas
  // coordinates here: `ferry` at 440, 580 lies inside the frame of `film`, which starts at 420,
  // 520 and is 760 by 300.
  return { id, kind, position: { x, y }, data, ...(groupId && { groupId }) };
}

/** One of each kind of card, laid out as somebody at work would. */
const nodes: VevaviNode[] = [
  node('jar', 'source', [0, 0], {
    title: 'celadon-jar.png',
    contentKind: 'image',
    items: [pictureItem('jar', 1200, 1200)],
  }),
  node('brief', 'instruction', [0, 260], {
    title: 'Brief',
    contentKind: 'text',
    description: 'One jar, three places, one spring. The glaze never changes.',
  }),
  node('morning', 'artifact', [330, 0], {
    title: 'Morning window',
    contentKind: 'image',
    items: [pictureItem('morning', 1440, 960)],
  }),
  node('clay', 'artifact', [760, -60], {
    title: 'Noon, clay court',
    contentKind: 'image',
    items: [pictureItem('clay', 1440, 960)],
  }),
  node('night', 'artifact', [760, 240], {
    title: 'Night, two cups',
    contentKind: 'image',
    items: [pictureItem('night', 1440, 960)],
  }),
  node('mood', 'collection', [0, 480], {
    title: 'Mood',
    items: [
      pictureItem('tea', 1280, 854),
      pictureItem('cloth', 1120, 746),
      pictureItem('persimmon', 1440, 960),
      pictureItem('water', 1280, 854),
    ],
  }),
  node('film', 'group', [420, 520], { title: 'Launch film', groupMemberCount: 3, width: 760, height: 300 }),
  node(
    'ferry',
    'artifact',
    [440, 580],
    {
      title: 'Ferry at dusk, 6 s',
      contentKind: 'video',
      items: [{ ...pictureItem('ferry', 1600, 900), name: 'ferry.mp4', kind: 'video', previewUrl: undefined }],
    },
    'film',
  ),
  node(
    'steam',
    'instruction',
    [720, 580],
    {
      title: 'Let the steam rise',
      draft: { requestedKind: 'video', prompt: 'Steam rises once and crosses the shadow of the window.' },
    },
    'film',
  ),
  node(
    'rain',
    'artifact',
    [920, 580],
    {
      title: 'Rain on bamboo',
      contentKind: 'audio',
      items: [{ id: 'item-rain', name: 'rain.mp3', kind: 'audio', size: 3_400_000 }],
    },
    'film',
  ),
];

/**
 * Each row holds id, name, minutes since the last change and number of canvases. Rows mix strings
 * and numbers, hence the conversions below. Minutes must stay under 60,000, the age of every
 * project, or a project would have changed before it was created. `project-3` is the one without a
 * folder.
 */
const projects: ProjectSummary[] = [
  ['project-1', 'Spring tea', 12, 4],
  ['project-2', 'The lantern keeper', 190, 7],
  ['project-3', 'Rooftop radio', 1_500, 2],
  ['project-4', 'Sample Workflows', 40_000, 3],
].map(([id, name, minutes, vevaviCount]) => ({
  id: String(id),
  name: String(name),
  createdAt: ago(60_000),
  updatedAt: ago(Number(minutes)),
  vevaviCount: Number(vevaviCount),
  sessionCount: Number(vevaviCount),
  ...(id !== 'project-3' && {
    folder: { id: `folder-${id}`, name: String(name), path: `/home/lin/Work/${name}`, addedAt: ago(60_000) },
  }),
}));

/**
 * `minutes` counts back from now, so a larger number is an older message and a list in reading
 * order runs downwards, as 14 then 12.
 */
const message = (id: string, role: TimelineMessage['role'], minutes: number, content: string): TimelineMessage => ({
  id,
  role,
  kind: 'message',
  content,
  createdAt: ago(minutes),
});

const messages: TimelineMessage[] = [
  message(
    'message-1',
    'user',
    14,
    'Put the jar into three places for the spring launch: morning light, a clay court at noon, and night. The glaze must stay exactly as it is.',
  ),
  message(
    'message-2',
    'assistant',
    12,
    'The glaze is a grey-green that pools darker under the shoulder. I kept it. What changes is only the light:\n\n1. **Morning window**: low sun through the lattice\n2. **Noon, clay court**: one clean shadow\n3. **Night, two cups**: a single paper lantern',
  ),
];

/**
 * Falls between the two messages, at 13.5 to 13 minutes ago, and belongs to the run through
 * `runId`.
 */
const activity: AgentActivity[] = [
  {
    id: 'activity-1',
    runId: 'run-1',
    kind: 'assistant',
    status: 'completed',
    thinking: 'The glaze is what people will recognise, so it must not move between the pictures.',
    thinkingStatus: 'completed',
    createdAt: ago(13.5),
    updatedAt: ago(13),
  },
];

/**
 * Spans exactly the time from the user's message to the answer, 14 to 12 minutes ago.
 */
const run: AgentRun = {
  id: 'run-1',
  sessionId: 'session-1',
  kernel: 'pi',
  title: 'Put the jar into three places',
  status: 'completed',
  progress: 1,
  createdAt: ago(14),
  updatedAt: ago(12),
  steps: [],
};

/** A workspace in the middle of a project, for looking at the pages. */
export function previewSnapshot(): AppSnapshot {
  // Each pair names two node ids, and the edge id joins them, as in `jar-morning`; a repeated pair
  // would repeat the id. The defaults satisfy the type, since every pair has both ends.
  const edges = [
    ['jar', 'morning'],
    ['brief', 'morning'],
    ['morning', 'clay'],
    ['morning', 'night'],
    ['ferry', 'steam'],
  ].map(([source = '', target = '']) => ({ id: `${source}-${target}`, source, target }));
  const snapshot = sampleSnapshot({
    nodes,
    edges,
    projects,
    session: { messages, agentActivity: activity, agentActivityCursor: 1, runs: [run], status: 'completed' },
  });
  // These serve as templates for the copies below, so the sample must hold at least one canvas and
  // one session.
  const [open, conversation] = [snapshot.canvases[0]!, snapshot.sessions[0]!];
  // The index starts at 0, which gives `vevavi-2` to `vevavi-4` with 6, 7 and 8 nodes.
  const others = ['Shop window', 'Launch film, 20 s', 'Labels and box'].map((title, index) => ({
    ...open,
    id: `vevavi-${index + 2}`,
    title,
    nodeCount: 6 + index,
  }));
  // `session-2` keeps the canvas of the first conversation, so that canvas has two sessions. Each
  // further canvas gets one, `session-3` to `session-5`, and the one for `Launch film, 20 s` is
  // running so that both states can be seen.
  return {
    ...snapshot,
    canvases: [open, ...others],
    sessions: [
      conversation,
      { ...conversation, id: 'session-2', title: 'First ideas', updatedAt: ago(1_500) },
      ...others.map(({ id, title }, index) => ({
        ...conversation,
        id: `session-${index + 3}`,
        vevaviId: id,
        title,
        status: index === 1 ? ('running' as const) : ('ready' as const),
      })),
    ],
  };
}
