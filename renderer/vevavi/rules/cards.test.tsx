// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { NodeRevision, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { type Translate, translate } from '../../app/locale/translate.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleNode } from '../../testing/sample-snapshot.js';
import { directGenerationRunForNode, isDirectGenerationRun, runAheadOf } from './direct-generation-runs.js';
import { isAudioGenerationNode, isDirectGenerationTargetNode, isTextGenerationNode } from './generation-nodes.js';
import { nodeOpenMode } from './node-content.js';
import { nodeKindLabel } from './node-kind-label.js';
import { nodeTitle } from './node-title.js';
import { referenceDisplayTitle } from './reference-nodes.js';
import { recipeArgument, revisionRecipe } from './revision-recipe.js';
import { VevaviNodeThumbnail } from './vevavi-node-thumbnail.js';

/**
 * The defaults describe a revision that the agent made, which is what the picture and audio bars
 * ask for. The change is spread last, so each test names only the fields that it is about.
 */
const revision = (change: Partial<NodeRevision>): NodeRevision => ({
  id: 'r1',
  nodeId: 'node-1',
  number: 1,
  origin: 'agent',
  availability: 'workspace',
  sourceRevisionIds: [],
  createdAt: '2030-01-01T00:00:00.000Z',
  ...change,
});
/**
 * The file is set after the node's own fields, so these cannot replace it. Its current revision is
 * r1, the default id above: a change that brings another id would no longer match.
 */
const withRevision = (change: Partial<NodeRevision>, node: Partial<VevaviNode> = {}) =>
  sampleNode({ ...node, file: { vevaviRelativePath: 'a', currentRevisionId: 'r1', revisions: [revision(change)] } });
/**
 * The content kind is cleared because isDirectGenerationTargetNode falls back on it when a draft
 * requests no kind. The blank draft would otherwise get the picture bar from a kind left on the
 * card.
 */
const draft = (fields: object, kind: VevaviNode['kind'] = 'instruction') =>
  sampleNode({ kind, data: { title: '', items: undefined, contentKind: undefined, draft: fields } });
/**
 * This provider is what tells a changeable track from other sounds in isAudioGenerationNode. The
 * row with another sound has the same kind and origin but no recipe, and gets no bar.
 */
const track = { contentKind: 'audio', recipe: { provider: 'local.music-package' } };
/**
 * With no kind on the card itself, "audio" has to come from its revision.
 */
const noKind = { data: { title: '', contentKind: undefined } };

/** Which bar each card gets, and whether a double click opens it. */
const cards: [
  name: string,
  node: VevaviNode,
  bar: 'direct' | 'text' | 'audio' | undefined,
  opens: 'preview' | 'none',
][] = [
  ['a generated picture', withRevision({}), 'direct', 'preview'],
  ['an imported picture', withRevision({ origin: 'import' }), undefined, 'preview'],
  ['a source', withRevision({}, { kind: 'source' }), undefined, 'preview'],
  ['a picture draft', draft({ requestedKind: 'image' }), 'direct', 'none'],
  ['a blank draft', draft({}), undefined, 'none'],
  ['an image tool draft', draft({ requestedKind: 'image', imageTransform: { mode: 'crop' } }), undefined, 'none'],
  ['a text draft', draft({ requestedKind: 'text' }), 'text', 'preview'],
  ['a text', sampleNode({ kind: 'instruction', data: { title: '', contentKind: 'text' } }), 'text', 'preview'],
  ['an audio draft', draft({ requestedKind: 'audio' }), 'audio', 'none'],
  ['a track of the music package', withRevision(track, noKind), 'audio', 'preview'],
  ['another sound', withRevision({ contentKind: 'audio' }, noKind), undefined, 'preview'],
  ['a group', sampleNode({ kind: 'group' }), undefined, 'none'],
];

test.each(cards)('%s', (_name, node, bar, opens) => {
  // All three rules are asked for each card, not just the expected one, so a card that two bars
  // claim fails as well.
  const bars = {
    direct: isDirectGenerationTargetNode(node),
    text: isTextGenerationNode(node),
    audio: isAudioGenerationNode(node),
  };
  // A rule that says no adds an empty list, which flatMap drops. A text draft thus leaves
  // ['text'], and a group leaves [].
  expect(Object.entries(bars).flatMap(([name, shown]) => (shown ? name : []))).toEqual(bar ? [bar] : []);
  expect(nodeOpenMode(node)).toBe(opens);
});

// Neither value decides alone: NODE FILE is a collection on a source but an asset on an artifact,
// and OUTPUT SLOT 2 must not be taken for a plain OUTPUT.
test.each([
  ['group', 'DRAFT', 'Group'],
  ['instruction', 'DRAFT NODE', 'Draft'],
  ['artifact', 'OUTPUT SLOT 2', 'Output slot'],
  ['artifact', 'OUTPUT', 'Result'],
  ['instruction', 'NOTE', 'Text'],
  ['source', 'NODE FILE', 'Collection'],
  ['artifact', 'NODE FILE', 'Asset'],
  ['operation', undefined, 'Task'],
] as const)('a card of kind %s marked %s is called %s', (kind, eyebrow, label) => {
  expect(nodeKindLabel(kind, eyebrow, 'en-US')).toBe(label);
});

const t: Translate = (key, values) => translate('en-US', key, values);

test.each([
  [sampleNode({ data: { title: ' Jar ' } }), 'Jar'],
  [draft({ requestedKind: 'text' }), 'Text draft'],
  [draft({}), 'Blank node'],
  [sampleNode({ data: { title: '' } }), 'Untitled node'],
])('a card without a title is called by what it is to become: %#', (node, title) => {
  expect(nodeTitle(node, t)).toBe(title);
});

test('a reference is named by its title, else by its file', () => {
  const titled = (title: string, name?: string) =>
    referenceDisplayTitle(sampleNode({ data: { title, items: name ? [{ id: 'i', name, kind: 'image' }] : [] } }), t);
  expect(titled(' Jar ', 'jar.png')).toBe('Jar');
  expect(titled('本地文件', ' jar.png ')).toBe('jar.png');
  expect(titled('Local file')).toBe('Local file');
  expect(titled('')).toBe('Untitled node');
});

test('a recipe is read as far as it makes sense', () => {
  const recipe = revisionRecipe(
    revision({ recipe: { prompt: 7, parameters: { args: ['gpt-image', '--prompt', 'a cat', 3, '--batch'] } } }),
  );
  expect(recipe).toMatchObject({ prompt: undefined });
  expect(recipeArgument(recipe, '--prompt')).toBe('a cat');
  // The flag stands last in the list, so no value follows it. It reads the same as a flag that is
  // absent.
  expect(recipeArgument(recipe, '--batch')).toBeUndefined();
  expect(recipeArgument(recipe, '--model')).toBeUndefined();
  // Even a recipe of the wrong shape yields a list of arguments, so callers can search it without
  // a check.
  expect(revisionRecipe(revision({ recipe: ['not', 'a', 'recipe'] })).args).toEqual([]);
});

test('runs of a card’s own bar are told from those of the agent', () => {
  const run = (change: Partial<AgentRun>) =>
    ({ id: 'run', title: 'A cat', status: 'running', steps: [], ...change }) as AgentRun;
  const step = { toolCallId: 'direct-image-1', input: { targetNodeId: 'node-2' } };
  // A user can type these very words to the agent. The run is bound to no card and has no step
  // with the prefix of direct calls, so the title alone must not count.
  const typedTitle = run({ title: '直接生成图片' });
  const titled = run({ id: 'titled', title: 'Direct video generation', vevaviNodeId: 'node-1', status: 'completed' });
  const stepped = run({ id: 'stepped', steps: [step] as AgentRun['steps'] });
  expect([typedTitle, titled, stepped].map(isDirectGenerationRun)).toEqual([false, true, true]);

  // The last run is bound to node-1 while its step names node-2. The binding wins, so it must not
  // turn up for node-2.
  const runs = [typedTitle, titled, stepped, run({ id: 'later', vevaviNodeId: 'node-1', steps: [step] as never })];
  // The completed run stands earlier in the list, but one that is under way goes before it.
  expect(directGenerationRunForNode('node-1', runs)?.id).toBe('later');
  expect(directGenerationRunForNode('node-2', runs)?.id).toBe('stepped');
});

test('of several orders all but one wait, also before their steps are known', () => {
  // The status given is that of the paid step; the run itself is always running. Without one the
  // run has no steps, as when a page has not heard of them yet.
  const paid = (id: string, status?: string): AgentRun =>
    ({
      id,
      title: 'Direct image generation',
      status: 'running',
      vevaviNodeId: id,
      steps: status ? [{ toolName: 'ambrel.cli.execute', toolCallId: 'direct-image-1', status }] : [],
    }) as unknown as AgentRun;
  const aheadOf = (...runs: AgentRun[]) => runs.map((run) => runAheadOf(run, runs)?.id);
  // The run with a running step leads although another stands behind it in the list. The one
  // without steps still waits, since its title and card mark it as a direct run.
  expect(aheadOf(paid('last'), paid('first', 'running'), paid('early', 'queued'))).toEqual([
    'first',
    undefined,
    'first',
  ]);
  // No step is known for either, so the list decides: the newest run stands first, and the last
  // one, the oldest, has its turn.
  expect(aheadOf(paid('new'), paid('old'))).toEqual(['old', undefined]);
  expect(aheadOf(paid('alone', 'queued'))).toEqual([undefined]);
});

test('a thumbnail shows the picture, and the icon of its kind when that is lost', () => {
  const items = [{ id: 'i', name: 'jar.png', kind: 'image' as const, previewUrl: 'ambrel-asset://preview/token' }];
  const page = renderPage(<VevaviNodeThumbnail node={sampleNode({ data: { title: 'Jar', items } })} />);
  expect(page.container.querySelector('img')?.src).toBe('https://ambrel-asset.invalid/preview/token?copy=250');
  expect(page.container.querySelector('.icon')).toBeNull();
  // The same mounted thumbnail gets a card without items, so it has to give up the picture it was
  // showing.
  page.rerender(
    <VevaviNodeThumbnail
      node={sampleNode({ kind: 'collection', data: { title: '', items: [], contentKind: undefined } })}
    />,
  );
  expect(page.container.querySelector('img')).toBeNull();
  expect(page.container.querySelector('.icon')).not.toBeNull();
});
