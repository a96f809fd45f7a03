/*
 * Builds canvases for the preview and for tests, from a single picture up to thousands of cards,
 * along with drafts, runs and refused commands. Cards are written as short tuples, laid out in a
 * grid and handed to `vevavi`, which puts them into a preview snapshot. That snapshot feeds both
 * the home desktop and a `LivingVevavi` attached to the same desktop, so later commands work on
 * the canvas that is shown. Scenes are functions, so each call builds its own desktop.
 */
import type { AgentRun } from '../../shared/contracts/agent-execution.js';
import type { ArtifactItem } from '../../shared/contracts/assets.js';
import type { RuntimeFailure } from '../../shared/contracts/runtime-messages.js';
import type {
  ActiveVevavi,
  DraftApiTool,
  DraftImageTransform,
  VevaviEdge,
  VevaviNode,
  VevaviNodeData,
  VevaviNodeDraft,
} from '../../shared/contracts/vevavi.js';
import { approval, run } from './conversation-states.js';
import type { FakeAmbrelDesktop } from './fake-ambrel-desktop.js';
import { home } from './home-scenes.js';
import { LivingVevavi } from './living-vevavi.js';
import { pictureItem, previewSnapshot } from './preview-workspace.js';

// Canvases that live: cards can be moved, connected, grouped, deleted and brought back. Press `.project__open` first.

type Content = Partial<Pick<ActiveVevavi, 'nodes' | 'edges' | 'trash'>>;

/**
 * Given `content` replaces whole lists of the preview canvas, and what is left out stays: without
 * arguments the preview canvas is kept, while `{ nodes: [], edges: [] }` empties it.
 */
export function vevavi(content: Content = {}, activeAgentNodeIds: string[] = [], runs?: AgentRun[]): FakeAmbrelDesktop {
  const snapshot = previewSnapshot();
  // An empty array is truthy, so passing `[]` clears the runs of the preview session; only
  // `undefined` keeps them.
  const activeSession = { ...snapshot.activeSession!, ...(runs && { runs }) };
  const activeVevavi = { ...snapshot.activeVevavi!, directory: 'Vevavies/Three places', ...content };
  const desktop = home({ activeVevavi, activeAgentNodeIds, activeSession });
  // Must receive the same canvas, active nodes and session as `home` above, or the first change
  // would start from a different state than the one on screen.
  new LivingVevavi(desktop, { ...snapshot, activeVevavi, activeAgentNodeIds, activeSession });
  return desktop;
}

/**
 * Only pictures that differ from 1440 × 960 are listed.
 */
const sizes = { jar: [1200, 1200], tea: [1280, 854], ferry: [1600, 900], stairs: [900, 1200] } as const;

export function picture(name: string): ArtifactItem {
  // The cast lets any name be looked up; an unlisted one such as `clay` gives `undefined` and
  // falls back to 1440 × 960.
  const [width, height] = sizes[name as keyof typeof sizes] ?? [1440, 960];
  return pictureItem(name, width, height);
}

/**
 * `item` is spread last, so a caller can turn the plain file into a video, an audio file or an
 * image without a preview.
 */
const file = (id: string, name: string, item: Partial<ArtifactItem> = {}): ArtifactItem => ({
  id: `item-${id}`,
  name,
  kind: 'file',
  size: 48_000,
  ...item,
});

type Card = [id: string, kind: VevaviNode['kind'], data: VevaviNodeData, groupId?: string];

const css = `.hero {
  display: grid;
  place-items: end start;
  min-height: 92vh;
  color: var(--celadon);
}`;

/**
 * One card for each look a card can take, including awkward ones: a preview address that is not
 * meant to load, an image without a preview, a text longer than its card and drafts with nothing
 * filled in. The id `working` is also named by the scene that marks it as active for the agent.
 */
const everyKind: Card[] = [
  ['picture', 'artifact', { title: 'Noon, clay court', contentKind: 'image', items: [picture('clay')] }],
  ['tall', 'artifact', { title: 'Stairs', contentKind: 'image', items: [picture('stairs')] }],
  ['working', 'artifact', { title: 'Night, two cups', contentKind: 'image', items: [picture('night')] }],
  ['waiting', 'artifact', { title: 'Preview on its way', items: [{ ...picture('water'), previewUrl: '/never.webp' }] }],
  ['bare', 'artifact', { title: 'No preview', items: [file('bare', 'harbour-evening.png', { kind: 'image' })] }],
  ['film', 'artifact', { title: 'Ferry at dusk, 6 s', items: [file('film', 'ferry.mp4', { kind: 'video' })] }],
  ['rain', 'artifact', { title: 'Rain on bamboo', items: [file('rain', 'rain.mp3', { kind: 'audio' })] }],
  ['code', 'source', { title: 'launch.css', items: [file('code', 'launch.css', { previewText: css })] }],
  ['prices', 'source', { title: 'Price list', items: [file('prices', 'prices-spring-2030-final.pdf')] }],
  [
    'views',
    'collection',
    { title: 'Three views', items: [picture('keeper-front'), picture('jar'), picture('stairs')] },
  ],
  [
    'mood',
    'collection',
    {
      title: 'Mood',
      items: ['clay', 'water', 'cloth', 'persimmon', 'stairs', 'tea', 'jar', 'night', 'radio'].map(picture),
    },
  ],
  [
    'brief',
    'instruction',
    {
      title: 'Brief',
      contentKind: 'text',
      prompt: 'What it is about',
      description: 'One jar, three places, one spring.\nThe glaze never changes.',
    },
  ],
  [
    'story',
    'instruction',
    {
      title: 'A text that goes on for longer than its card has room for, with a title to match',
      contentKind: 'text',
      description:
        'The keeper climbs the stairs every evening and counts them, although their number has not changed. '.repeat(6),
    },
  ],
  [
    'setup',
    'instruction',
    {
      title: 'Generation setup',
      description: 'Paper lantern light, no moon.',
      generation: { kind: 'image', aspectRatio: '3:2', branchCount: 2 },
    },
  ],
  ['draft-image', 'instruction', { title: '', draft: { requestedKind: 'image' } }],
  ['draft-video', 'instruction', { title: '', draft: { requestedKind: 'video' } }],
  [
    'draft-prompt',
    'instruction',
    {
      title: 'Steam',
      draft: { requestedKind: 'video', prompt: 'Steam rises once and crosses the shadow of the window.' },
    },
  ],
  ['draft-text', 'instruction', { title: '', draft: { requestedKind: 'text' } }],
  ['draft-audio', 'instruction', { title: '', draft: { requestedKind: 'audio' } }],
  ['draft-blank', 'instruction', { title: '', draft: {} }],
];

const columns = 6;
const cell = { width: 270, height: 250 };

/**
 * Places cards from left to right, then down. With 6 columns, index 8 lands in column 2 of row 1,
 * at x 540 and y 250.
 */
function inRows(cards: Card[]): VevaviNode[] {
  return cards.map(([id, kind, data], index) => ({
    id,
    kind,
    position: { x: (index % columns) * cell.width, y: Math.floor(index / columns) * cell.height },
    data,
  }));
}

function groupsBelow(): VevaviNode[] {
  // First free row under the grid: 20 cards in 6 columns take 4 rows, so the groups start at y
  // 1000. Adding cards to `everyKind` moves them down by itself.
  const y = Math.ceil(everyKind.length / columns) * cell.height;
  // The id doubles as the title, and members refer to it as their `groupId`, so renaming a group
  // means renaming it in its members too.
  const group = (id: string, x: number, data: Partial<VevaviNodeData>): VevaviNode => ({
    id,
    kind: 'group',
    position: { x, y },
    data: { title: id, width: 420, height: 240, ...data },
  });
  // Members are positioned on the canvas and not relative to their group: those of `Places` start
  // at x 940 because the group stands at 920. The 60 added to y sets them below its top edge.
  const member = (id: string, name: string, groupId: string, x: number): VevaviNode => ({
    id,
    kind: 'artifact',
    groupId,
    position: { x, y: y + 60 },
    data: { title: id, contentKind: 'image', items: [picture(name)] },
  });
  // `groupMemberCount` is written by hand and has to match the members listed: 2, 0 and 4. The
  // collapsed group still lists its members as nodes.
  return [
    group('Launch film', 0, { groupMemberCount: 2 }),
    member('Lanterns', 'radio', 'Launch film', 38),
    member('Steam', 'tea', 'Launch film', 220),
    group('Untitled group', 460, { groupMemberCount: 0 }),
    group('Places', 920, { groupMemberCount: 4, collapsed: true }),
    ...['water', 'cloth', 'stairs', 'persimmon'].map((name, index) => member(name, name, 'Places', 940 + index * 170)),
  ];
}

const names = ['morning', 'clay', 'night', 'water', 'tea', 'jar', 'persimmon', 'cloth', 'stairs', 'ferry', 'radio'];

/** Rows of cards, every fifth of them written, each connected to the next one of its row. */
export function manyCards(count: number): { nodes: VevaviNode[]; edges: VevaviEdge[] } {
  // The factor makes the grid wider than it is tall in cards: 40 cards give 8 per row, 300 give 21
  // and 5,000 give 84.
  const perRow = Math.ceil(Math.sqrt(count * 1.4));
  const nodes = Array.from({ length: count }, (_, index): VevaviNode => {
    const name = names[index % names.length]!;
    const id = `card-${index}`;
    const position = { x: (index % perRow) * 260, y: Math.floor(index / perRow) * 210 };
    // Holds for index 4, 9, 14 and so on, so the first written card is the fifth.
    if (index % 5 === 4) {
      const data = {
        title: `Note ${index}`,
        contentKind: 'text' as const,
        description: 'Keep the glaze, change the light.',
      };
      return { id, kind: 'instruction', position, data };
    }
    // The 11 names repeat from index 11 on, so the item gets an id from the index to stay unique.
    const item = { ...picture(name), id: `item-${index}` };
    return { id, kind: 'artifact', position, data: { title: `${name} ${index}`, contentKind: 'image', items: [item] } };
  });
  // `slice(1)` shifts the positions: `index` is the card an edge starts from and `id` belongs to
  // the card after it.
  const edges = nodes.slice(1).flatMap(({ id }, index) => {
    const isNextRow = (index + 1) % perRow === 0;
    // No edge runs from the end of one row to the start of the next, and only every third card
    // starts one. With 8 per row, 0, 3 and 6 are connected to their neighbours, while 15 is not,
    // because 16 opens a new row.
    return isNextRow || index % 3 ? [] : { id: `edge-${index}`, source: `card-${index}`, target: id };
  });
  return { nodes, edges };
}

/** A film that is to come from two pictures; press its card. With a run, the bar shows how far that is. */
function generating(...runs: AgentRun[]): FakeAmbrelDesktop {
  const cards: Card[] = [
    ['clay', 'artifact', { title: 'Noon, clay court', contentKind: 'image', items: [picture('clay')] }],
    ['ferry', 'artifact', { title: 'Ferry', contentKind: 'image', items: [picture('ferry')] }],
    ['film', 'instruction', { title: '', draft: { requestedKind: 'video', prompt: 'The ferry comes in.' } }],
    ['jar', 'artifact', { title: 'Jar', contentKind: 'image', items: [picture('jar')] }],
  ];
  // Both edges end at `film`, so the source id is enough to tell them apart.
  const edges = ['clay', 'ferry'].map((source) => ({ id: source, source, target: 'film' }));
  // Without arguments `runs` is an empty array, which removes the preview's runs, so the draft
  // stands there before anything has started.
  return vevavi({ nodes: inRows(cards), edges }, [], runs);
}

/** A picture, and a draft for each tool that makes another one of it; press a draft for its bar. */
function toolDrafts(): FakeAmbrelDesktop {
  // The index becomes part of the asset reference, so `clay` is `version-0` and `ferry` is
  // `version-1`. Spreading the item first lets the size given here replace the one from `picture`.
  const [clay, ferry] = [picture('clay'), picture('ferry')].map((item, index) => ({
    ...item,
    assetRef: { assetId: `asset-${index}`, versionId: `version-${index}`, shape: 'file' as const },
    width: 1_200,
    height: 1_600,
  }));
  const draft = (title: string, settings: VevaviNodeDraft): VevaviNodeData => ({
    title,
    draft: { requestedKind: 'image', ...settings },
  });
  // Both helpers name `version-0`, the version of `clay`. It has to agree with the reference built
  // above and with the edges below, which also start at `clay`.
  const tool = (mode: DraftImageTransform['mode']) => ({ imageTransform: { mode, sourceVersionId: 'version-0' } });
  const order = (kind: DraftApiTool['kind']) => ({ apiTool: { kind, sourceVersionId: 'version-0' } });
  // Five image transforms, two API tools and one text draft. The text draft is written out because
  // it has no source version.
  const drafts: Card[] = [
    ['resize', 'instruction', draft('Resize', tool('resize'))],
    ['crop', 'instruction', draft('Crop', tool('crop'))],
    ['split', 'instruction', draft('Split', tool('split'))],
    ['upscale', 'instruction', draft('Upscale', tool('upscale'))],
    ['orient', 'instruction', draft('Rotate or flip', tool('orient'))],
    ['remove-background', 'instruction', draft('Remove bg', order('remove-background'))],
    ['expand-image', 'instruction', draft('Expand', order('expand-image'))],
    ['text', 'instruction', { title: 'Notes', draft: { requestedKind: 'text', prompt: 'A note for the press.' } }],
  ];
  const cards: Card[] = [
    ['clay', 'artifact', { title: 'Noon, clay court', contentKind: 'image', items: [clay!] }],
    ['ferry', 'artifact', { title: 'Ferry', contentKind: 'image', items: [ferry!] }],
    ...drafts,
  ];
  // Each draft has exactly one incoming edge, so its own id can serve as the edge id. `ferry`
  // stays unconnected.
  return vevavi({ nodes: inRows(cards), edges: drafts.map(([id]) => ({ id, source: 'clay', target: id })) });
}

/**
 * The run is tied to its card by `vevaviNodeId`, which must stay equal to the id `film` used in
 * `generating`. `change` comes last and can add an approval or a failure detail.
 */
const paidRun = (status: AgentRun['status'], change: Partial<AgentRun> = {}) =>
  run(status, 1, { vevaviNodeId: 'film', title: 'Direct video generation', ...change });

/**
 * A plain object and not an `Error`, so code that catches it finds `diagnostic` and `error` but no
 * stack or message.
 */
export const refusal: RuntimeFailure = {
  diagnostic: 'The canvas has changed since',
  error: { category: 'runtime_conflict', source: 'system' },
};

/** Moves, connections and sizes are refused. */
function refusing(): FakeAmbrelDesktop {
  const desktop = vevavi();
  // Only these three commands are replaced; the others keep the answers that the living canvas
  // gave them.
  for (const type of ['vevavi.nodes.move', 'vevavi.edge.connect', 'vevavi.node.resize'] as const) {
    desktop.answerCommand(type, async () => {
      // The refusal arrives after 300 ms, which leaves time to see the canvas between the gesture
      // and its failure.
      await new Promise((resolve) => setTimeout(resolve, 300));
      throw refusal;
    });
  }
  return desktop;
}

/**
 * `satisfies` checks every scene while keeping the exact keys in the type, so a misspelt scene
 * name is a type error for code that uses it.
 */
export const vevaviScenes = {
  // Wrapped because `vevavi` takes parameters, whereas a scene is called without any.
  vevavi: () => vevavi(),
  'vevavi-cards': () => vevavi({ nodes: [...inRows(everyKind), ...groupsBelow()], edges: [] }, ['working']),
  'vevavi-empty': () => vevavi({ nodes: [], edges: [] }),
  'vevavi-tens': () => vevavi(manyCards(40)),
  'vevavi-hundreds': () => vevavi(manyCards(300)),
  'vevavi-thousands': () => vevavi(manyCards(5_000)),
  'vevavi-large-picture': () => {
    // Only the recorded size is raised to 4,096 × 4,096; the rest of the item stays that of the
    // ordinary jar.
    const item = { ...picture('jar'), width: 4_096, height: 4_096 };
    return vevavi({ nodes: inRows([['jar', 'artifact', { title: 'Jar', items: [item] }]]), edges: [] });
  },
  'vevavi-refusing': refusing,
  'vevavi-tools': toolDrafts,
  'vevavi-generating': () => generating(),
  'vevavi-generating-asks': () =>
    generating(
      paidRun('waiting_approval', {
        approval: approval({
          allowedDecisions: ['deny', 'allow_once', 'allow_session'],
          notice: { kind: 'vevaviDirect.generate', mediaType: 'video', modelLabel: 'Kling 3.0', batch: 1 },
        }),
      }),
    ),
  'vevavi-generating-runs': () => generating(paidRun('running')),
  'vevavi-generating-failed': () => generating(paidRun('failed', { detail: 'ambrel_balance_insufficient' })),
} satisfies Record<string, () => FakeAmbrelDesktop>;
