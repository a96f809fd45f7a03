/*
 * Tests `buildVevaviInspection` through one helper, `inspect`, which lays the given members over
 * an empty session and checks that the answer is plain tool JSON. The groups of tests go from
 * paging and search to the shape of the whole canvas, and then to the fields of a single card.
 * Small builders make cards, edges, items and revisions with predictable ids, so expected values
 * can be read straight from the input.
 */
import { describe, expect, it } from 'vitest';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { NodeRevision, VevaviEdge, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { assertToolJson } from '../../kernel/tool-json.js';
import { buildVevaviInspection, type InspectedSession, type VevaviInspectOptions } from './vevavi-inspection.js';

/**
 * `data` is merged after the spread of `node`; otherwise a test that sets one data member would
 * lose the default title.
 */
const card = (id: string, node: Partial<VevaviNode> = {}): VevaviNode => ({
  id,
  kind: 'artifact',
  position: { x: 0, y: 0 },
  ...node,
  data: { title: id, ...node.data },
});
const cards = (count: number) => Array.from({ length: count }, (_, index) => card(`card-${index}`));
/**
 * The id shows both ends, which tells an edge given by a test from a `projected:` one.
 */
const edge = (source: string, target: string): VevaviEdge => ({ id: `${source}>${target}`, source, target });
const item = (id: string, more: Partial<ArtifactItem> = {}): ArtifactItem => ({ id, name: id, kind: 'image', ...more });

function inspect(session: Partial<InspectedSession>, options?: VevaviInspectOptions) {
  const inspection = buildVevaviInspection(
    {
      id: 'session',
      vevaviId: 'canvas',
      title: 'Talk',
      goal: '',
      status: 'idle',
      nodes: [],
      edges: [],
      vevaviHistory: { undoAvailable: false },
      ...session,
    },
    options,
  );
  // Receipts take nothing else, not even a member that is undefined.
  assertToolJson(inspection as unknown);
  return inspection;
}

describe('a page', () => {
  // A cursor of 2.7 is floored to 2, so one card leads on to 3. Limit 0 counts as not given and
  // yields 40, -3 is raised to 1, and 250 is lowered to 100, which holds all 41. A cursor past the
  // end gives an empty page, and an empty id list or blank query filters nothing.
  it.each<[VevaviInspectOptions, number, number | undefined]>([
    [{}, 40, 40],
    [{ cursor: 40 }, 1, undefined],
    [{ cursor: 2.7, limit: 1 }, 1, 3],
    [{ cursor: 99 }, 0, undefined],
    [{ limit: 0 }, 40, 40],
    [{ limit: -3 }, 1, 1],
    [{ limit: 250 }, 41, undefined],
    [{ query: '  ' }, 40, 40],
    [{ query: 'CARD-12' }, 1, undefined],
    [{ nodeIds: [] }, 40, 40],
    [{ nodeIds: ['card-1', 'group', 'work'] }, 1, undefined],
  ])('for %o has %i of 41 cards and goes on at %s', (options, count, nextCursor) => {
    // The group and the operation card are there to be left out: even asking for their ids does
    // not list them as cards.
    const nodes = [...cards(41), card('group', { kind: 'group' }), card('work', { kind: 'operation' })];
    const { page, nodes: listed } = inspect({ nodes }, options);
    expect([listed.length, page.returnedNodeCount, page.nextCursor]).toEqual([count, count, nextCursor]);
  });

  // The first two titles are empty, so a match can come just from the draft's prompt or an item's
  // name, and upper and lower case must not matter.
  it('is found by prompts and by the names of items', () => {
    const nodes = [
      card('drafted', { data: { title: '', draft: { prompt: 'A red FOX' } } }),
      card('held', { data: { title: '', items: [item('fox.png')] } }),
      card('other'),
    ];
    expect(inspect({ nodes }, { query: 'Fox' }).nodes.map(({ id }) => id)).toEqual(['drafted', 'held']);
  });
});

describe('the shape of the canvas', () => {
  it('counts what belongs together, and connects sources with results', () => {
    const nodes = [
      card('a'),
      card('work', { kind: 'operation' }),
      card('b'),
      card('c', { groupId: 'group' }),
      card('d', { groupId: 'group' }),
      card('group', { kind: 'group', data: { title: 'Group', collapsed: true } }),
      card('e'),
    ];
    // The way a, work, b becomes one edge from a to b. The way from a through work back to a must
    // not become an edge, and b to c stays as it is.
    const edges = [edge('a', 'work'), edge('work', 'b'), edge('work', 'a'), edge('b', 'c')];
    const { structure, edges: listed, groups } = inspect({ nodes, edges });
    // Roots and terminals follow the two remaining edges. There are two components: a, b and c
    // hang together by edges and d joins c through their group, while e stands alone.
    expect(structure).toEqual({
      totalNodes: 5,
      totalGroups: 1,
      totalEdges: 2,
      rootNodeIds: ['a', 'd', 'e'],
      terminalNodeIds: ['c', 'd', 'e'],
      connectedComponentCount: 2,
      undoAvailable: false,
    });
    expect(listed.map(({ id, relation }) => [id, relation])).toEqual([
      ['projected:a:b', 'dependency'],
      ['b>c', 'dependency'],
    ]);
    expect(groups).toMatchObject([{ id: 'group', collapsed: true, memberNodeIds: ['c', 'd'] }]);
  });

  it('is listed in part when it is large', () => {
    // Two groups more than are listed, and 120 ordinary cards against a limit of 100 ids, hence 20
    // omitted roots and terminals.
    const groups = Array.from({ length: 102 }, (_, index) => card(`group-${index}`, { kind: 'group' }));
    const nodes = [...groups, card('first', { groupId: 'group-101' }), ...cards(119)];
    const { structure, ...inspection } = inspect({ nodes }, { limit: 1 });
    expect(structure).toMatchObject({ omittedRootNodeCount: 20, omittedTerminalNodeCount: 20 });
    // An empty group counts as a component too: 101 of those, one for `first` with its group, and
    // 119 single cards.
    expect(structure).toMatchObject({ connectedComponentCount: 102 + 119 });
    // The page holds just `first`, so its group moves ahead of the others although it was added
    // last.
    expect(inspection.groups.map(({ id }) => id).slice(0, 2)).toEqual(['group-101', 'group-0']);
    expect(inspection.omittedGroupCount).toBe(2);
  });
});

describe('a card', () => {
  // Each revision has a local path in `locator`, so the exact comparison below fails if the path
  // gets through.
  const revision = (id: string, more: Partial<NodeRevision> = {}): NodeRevision => ({
    id,
    nodeId: 'made',
    number: 1,
    origin: 'agent',
    availability: 'workspace',
    sourceRevisionIds: [],
    createdAt: 'now',
    locator: '/home/somebody/canvas/made.md',
    ...more,
  });

  it('tells where its content is from, without places on this machine', () => {
    // Takes the first revision as the current one and so needs at least one.
    const file = (name: string, ...revisions: NodeRevision[]) => ({
      file: { vevaviRelativePath: name, currentRevisionId: revisions[0]!.id, revisions },
    });
    // `gone` belongs to no card and must vanish from the source cards, though it stays in the
    // revision's own list.
    const current = revision('new', { sourceRevisionIds: ['gone', 'old', 'draft'], recipe: { prompt: 'Write  it' } });
    // Position 0.5 rounds to 1 and -0.6 to -1. Height 99.5 becomes 100, and a width of 0 gives way
    // to 300.
    const nodes = [
      card('source', file('source.png', revision('old'))),
      card('idea', file('idea.md', revision('draft'))),
      card('made', { ...file('made.MD', current), position: { x: 0.5, y: -0.6 }, size: { width: 0, height: 99.5 } }),
    ];
    // The page has one card, yet its incoming edge is still counted, as relations are taken from
    // the whole canvas. `idea` is a source twice, by edge and by revision, and must appear once.
    const { nodes: listed } = inspect({ nodes, edges: [edge('idea', 'made')] }, { nodeIds: ['made'] });
    expect(listed).toEqual([
      {
        id: 'made',
        object: 'node',
        kind: 'artifact',
        role: 'artifact',
        modality: 'text',
        title: 'made',
        frame: { x: 1, y: -1, width: 300, height: 100 },
        prompt: 'Write  it',
        currentRevision: { id: 'new', origin: 'agent', sourceNodeIds: ['idea', 'source'], createdAt: 'now' },
        file: {
          vevaviRelativePath: 'made.MD',
          currentRevisionId: 'new',
          revisions: [
            {
              id: 'new',
              number: 1,
              origin: 'agent',
              availability: 'workspace',
              createdAt: 'now',
              sourceRevisionIds: ['gone', 'old', 'draft'],
              recipe: { prompt: 'Write  it' },
            },
          ],
        },
        relationCounts: { incoming: 1, outgoing: 0 },
        itemCount: 0,
      },
    ]);
  });

  it('tells what a generated picture was made from, not what the user has said last', () => {
    // The recipe's own prompt and the one among the arguments differ on purpose; the value after
    // `--prompt` must win.
    const recipe = {
      provider: 'ambrel.cli',
      prompt: 'Go on',
      parameters: { args: ['gpt-image', '--prompt', 'A boat comes home', '--batch', '1'] },
    };
    const file = { vevaviRelativePath: 'boat.png', currentRevisionId: 'new', revisions: [revision('new', { recipe })] };
    expect(inspect({ nodes: [card('boat', { file })] }).nodes[0]?.prompt).toBe('A boat comes home');
  });

  it('names its items only on request', () => {
    const assetRef = { assetId: 'asset', versionId: 'version', shape: 'file' };
    // 73 items in all, 72 of them with the same id, which must not be merged. The first has a
    // local path that may not show up, and a height of 0 that must survive.
    const items = [
      item('a', { localPath: '/secret/a.png', assetRef, width: 8, height: 0 }),
      ...Array.from({ length: 72 }, () => item('b')),
    ];
    const nodes = [card('many', { data: { title: ' ', eyebrow: 'OUTPUT SET', items } })];
    const [brief] = inspect({ nodes }).nodes;
    expect(brief).toMatchObject({ title: '', role: 'output_collection', modality: 'image', itemCount: 73 });
    // `toMatchObject` tolerates further members, so the absence of `items` needs its own check.
    expect(Object.keys(brief!)).not.toContain('items');

    const [full] = inspect({ nodes }, { includeItems: true }).nodes;
    // 73 items less the 50 listed.
    expect(full).toMatchObject({ omittedItemCount: 23 });
    expect(full!.items).toHaveLength(50);
    expect(full!.items![0]).toEqual({
      id: 'a',
      name: 'a',
      kind: 'image',
      assetRef,
      availableLocally: false,
      previewable: false,
      dimensions: { width: 8, height: 0 },
    });
  });

  // The ellipsis comes on top of the 160 characters. In the second case the emoji takes two UTF-16
  // units, the 160th and 161st, so the cut moves back to 159 and does not split it. In the third,
  // line breaks and runs of spaces become one space.
  it.each([
    ['x'.repeat(170), `${'x'.repeat(160)}…`],
    [`${'x'.repeat(159)}😀 and more`, `${'x'.repeat(159)}…`],
    [' two \n lines ', 'two lines'],
  ])('has a title of one line: %j', (title, shown) => {
    expect(inspect({ nodes: [card('a', { data: { title } })] }).nodes[0]!.title).toBe(shown);
  });
});
