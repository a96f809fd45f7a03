/*
 * Builds canvases on a fake desktop, so that the viewer can be tried by hand on cards whose
 * contents differ in kind. The table of cards pairs an id with node data and, for some, a file
 * with revisions; `viewer` turns each row into a node on a grid and hands them all to `vevavi`.
 * The second scene starts from the same canvas and then makes the saving of texts fail. The
 * exported record holds functions, so a desktop is built when a scene is called.
 */
import type { ArtifactItem } from '../../shared/contracts/assets.js';
import type { NodeRevision, VevaviNode, VevaviNodeData } from '../../shared/contracts/vevavi.js';
import type { FakeAmbrelDesktop } from './fake-ambrel-desktop.js';
import { picture, refusal, vevavi } from './vevavi-scenes.js';

// One card of each sort that the viewer knows. Press `.project__open`, then double-click a card.

/** The media as data, because players want to jump, and the preview's server knows no ranges. */
const media = import.meta.glob<string>('./media/*', { eager: true, query: '?inline', import: 'default' });

/**
 * The script replaces the sentence in the header, so one look tells whether the frame let scripts
 * run.
 */
const page = `<!doctype html><title>Spring tea</title>
<style>body { margin: 0; font: 17px/1.6 Georgia, serif } header { padding: 18vh 12vw; background: #c9dccf }
main { columns: 2; padding: 6vh 12vw } h1 { font-weight: 400; font-size: 48px }</style>
<header><h1>One jar, three places</h1><p id="script">No script has run.</p></header>
<main>${'<p>The glaze is a grey-green that pools darker under the shoulder. It was kept as it is.</p>'.repeat(12)}</main>
<script>document.getElementById('script').textContent = 'A script has run!'</script>`;

const pageCode = `.hero {
  display: grid;
  place-items: end start;
  min-height: 92vh;
  color: var(--celadon);
}`;

const poem = `One jar, three places, one spring.

The glaze never changes. The light does: through panes in the morning, on clay at noon, from a single paper lantern at night.

No people. Only traces of someone who has just left: an empty cup, a leaf.`;

/**
 * `more` is spread last and wins over the defaults. An item without `previewUrl` and `previewText`
 * leaves the viewer only words to show.
 */
const item = (name: string, kind: ArtifactItem['kind'], more: Partial<ArtifactItem> = {}): ArtifactItem => ({
  id: `item-${name}`,
  name,
  kind,
  size: 48_000,
  exportToken: `export-${name}`,
  ...more,
});

function revisions(nodeId: string): VevaviNode['file'] {
  // Revision 3 is one hour old and revision 1 three hours, since the age is `4 - number` hours. An
  // explicit `byteSize: undefined` in `more` also replaces the default, which gives a revision of
  // unknown size.
  const revision = (number: number, more: Partial<NodeRevision> = {}): NodeRevision => ({
    id: `${nodeId}-revision-${number}`,
    nodeId,
    number,
    origin: 'agent',
    availability: 'managed',
    byteSize: 1_843_200,
    sourceRevisionIds: [],
    createdAt: new Date(Date.now() - (4 - number) * 3_600_000).toISOString(),
    ...more,
  });
  // Newest first. `currentRevisionId` has to match the id that `revision(3)` builds from the same
  // pattern.
  return {
    vevaviRelativePath: `${nodeId}.png`,
    currentRevisionId: `${nodeId}-revision-3`,
    revisions: [
      revision(3, {
        contentHash: '9d41e0b7a2c6f83e51c09b7742aa61f0',
        agentRunId: 'run-7f20c1',
        recipe: { prompt: 'Morning light through panes', model: 'studio-4', parameters: { aspectRatio: '3:2' } },
      }),
      revision(2),
      revision(1, { origin: 'user', availability: 'metadata_only', byteSize: undefined }),
    ],
  };
}

type Card = [id: string, data: VevaviNodeData, file?: VevaviNode['file']];

/**
 * The order sets the place on the canvas. `prices` has a name but no content, and `blank` is a
 * draft without items or text.
 */
const cards: Card[] = [
  ['morning', { title: 'Morning window', items: [picture('morning')] }, revisions('morning')],
  [
    'ferry',
    { title: 'Ferry at dusk', items: [item('ferry.webm', 'video', { previewUrl: media['./media/ferry.webm'] })] },
  ],
  ['rain', { title: 'Rain on bamboo', items: [item('rain.ogg', 'audio', { previewUrl: media['./media/rain.ogg'] })] }],
  [
    'page',
    {
      title: 'Launch page',
      items: [item('launch.html', 'html', { previewUrl: `data:text/html,${encodeURIComponent(page)}` })],
    },
  ],
  ['code', { title: 'launch.css', items: [item('launch.css', 'file', { previewText: pageCode })] }],
  ['prices', { title: 'Price list', items: [item('prices-spring-2030-final.pdf', 'file')] }],
  ['brief', { title: 'Brief', contentKind: 'text', description: poem }, revisions('brief')],
  ['story', { title: 'The lantern keeper', contentKind: 'text', description: `${poem}\n\n`.repeat(12).trim() }],
  ['blank', { title: '', draft: { requestedKind: 'text' } }],
];

function viewer(): FakeAmbrelDesktop {
  // Cards with items become artifacts, the others instructions. Three stand in a row: index 4
  // lands at x 300, y 240.
  const nodes = cards.map(([id, data, file], index): VevaviNode => {
    const kind = data.items ? 'artifact' : 'instruction';
    return { id, kind, position: { x: (index % 3) * 300, y: Math.floor(index / 3) * 240 }, data, file };
  });
  return vevavi({ nodes, edges: [] });
}

/**
 * The answer is replaced after the canvas is built, so the cards are the same and only
 * `vevavi.node.fillText` fails.
 */
function refusingTexts(): FakeAmbrelDesktop {
  const desktop = viewer();
  desktop.answerCommand('vevavi.node.fillText', () => {
    throw refusal;
  });
  return desktop;
}

/**
 * `satisfies` checks that each entry builds a desktop, and still keeps the exact scene names in
 * the type.
 */
export const viewerScenes = { viewer, 'viewer-refusing': refusingTexts } satisfies Record<
  string,
  () => FakeAmbrelDesktop
>;
