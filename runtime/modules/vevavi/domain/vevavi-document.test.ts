/*
 * Pins down what the document answers to a wish: which changes it plans, which revision the plan
 * leads to and which message a refusal carries. Nearly everything goes through documentOf, which
 * reads nodes at revision 5, so a plan ends at 6 when it changes something and at 5 when it does
 * not. Many cases hold two faults at once, or an input just beside a limit, in order to fix the
 * sequence of checks and the exact rounding.
 */
import { describe, expect, it } from 'vitest';
import type { VevaviNodeData } from '../../../../shared/contracts/vevavi.js';
import { OptimisticConcurrencyError } from '../../../kernel/aggregate-revision.js';
import { VevaviDocument, type VevaviDocumentNode } from './vevavi-document.js';

/**
 * The value itself does not matter to these cases; having one puts a node in the trash.
 */
const trashedAt = '2026-01-01T00:00:00.000Z';

/**
 * Fields may override the defaults, but data is merged separately, so the title stays the id
 * unless a case gives another. The cast lets cases build nodes that the type would refuse.
 */
function node(id: string, fields: Partial<Omit<VevaviDocumentNode, 'data'>> & { data?: object } = {}) {
  return { id, kind: 'instruction', x: 0, y: 0, ...fields, data: { title: id, ...fields.data } } as VevaviDocumentNode;
}

/**
 * The padded id shows that reading trims it: the plans below name the document canvas.
 */
const documentOf = (...nodes: VevaviDocumentNode[]) =>
  VevaviDocument.rehydrate({ id: ' canvas ', revision: 5, nodes, edges: [] });

/**
 * Spread into expected plans below, so each expectation also checks whether the revision moved.
 */
const noChange = { vevaviId: 'canvas', fromRevision: 5, toRevision: 5 };
const change = { vevaviId: 'canvas', fromRevision: 5, toRevision: 6 };

describe('reading a document', () => {
  // Both ends name nodes that the edge cases further down do not supply. Reading accepts that and
  // complains about the duplicates alone.
  const edge = { id: 'e', source: 'a', target: 'b' };

  // Most rows carry a later fault as well, which must stay unreported. The blank node id, for
  // example, comes with x as NaN, and the edge given twice also repeats its relation.
  it.each<[string, Partial<Parameters<typeof VevaviDocument.rehydrate>[0]>, string]>([
    ['a blank id', { id: ' ', nodes: [node('')] }, 'Vevavi Document id must not be empty'],
    ['a blank node id', { nodes: [node(' ', { x: Number.NaN })] }, 'Vevavi Document Node id must not be empty'],
    ['no position', { nodes: [node('a', { y: Number.NaN, width: 0 })] }, 'Node a has an invalid existing position'],
    [
      'no size',
      { nodes: [node('a', { height: 0 })], edges: [{ ...edge, id: '' }] },
      'Node a has invalid existing dimensions',
    ],
    [
      'a nameless edge',
      { nodes: [node('a'), node('a')], edges: [{ ...edge, target: ' ' }] },
      'Vevavi Document Edge identity must not be empty',
    ],
    [
      'a node twice',
      { nodes: [node('a'), node('a')], edges: [edge, edge] },
      'Vevavi Document Node identity is duplicated',
    ],
    ['an edge twice', { edges: [edge, edge] }, 'Vevavi Document Edge identity is duplicated'],
    ['a pair twice', { edges: [edge, { ...edge, id: 'f' }] }, 'Vevavi Document Edge relation is duplicated'],
  ])('refuses %s', (_, wrong, message) => {
    // An Error object compares the whole message, where a plain string would accept a part of it.
    expect(() => VevaviDocument.rehydrate({ id: 'canvas', revision: 0, nodes: [], ...wrong })).toThrow(
      new Error(message),
    );
  });

  it('keeps its own copy, and answers with plans that nobody can change', () => {
    const stored = node('a', { data: { badge: 'old' } });
    const document = documentOf(stored);
    // Changing the input after reading must not reach the document. If data were shared, the badge
    // would already be new and the update below would plan nothing.
    stored.data.badge = 'new';
    stored.x = 7;
    const plan = document.updateNodeMetadata([{ nodeId: 'a', badge: 'new' }]);
    expect(plan).toEqual({
      ...change,
      changes: [{ nodeId: 'a', data: { title: 'a', badge: 'new' }, patch: { badge: 'new' } }],
    });
    // Freezing is checked at three depths: the plan, its list and the entry in that list.
    expect([plan, plan.changes, plan.changes[0]].every(Object.isFrozen)).toBe(true);
    // Still no change, since the document kept x at 0 although the input now says 7.
    expect(document.moveNodes([{ nodeId: 'a', x: 0, y: 0 }]).changes).toEqual([]);
  });

  it('refuses a stale revision before anything else', () => {
    // The wish was made at 4 and the document stands at 5. The calls below carry other problems
    // too, such as an unknown node or an empty title, and the stale revision must win over them.
    const stale = new OptimisticConcurrencyError(4, 5);
    expect(() => documentOf().trashNodes(['missing'], 4)).toThrow(stale);
    expect(() => documentOf().moveNodes([], 4)).toThrow(stale);
    expect(() => documentOf().createGroup({ id: '', title: '', nodeIds: [] }, 4)).toThrow(stale);
    // With a matching revision, revise moves on to 6 without any further fields in the plan.
    expect(documentOf().revise(5)).toEqual(change);
  });
});

describe('creating nodes', () => {
  it('puts them onto whole coordinates within the canvas, and keeps the rest', () => {
    // The spaces go from the id alone: the title in data remains " a " and groupId is passed on,
    // although no such group exists here.
    const wanted = { ...node(' a ', { x: 100_001, y: -2.5, groupId: 'g' }), filePath: 'a.md' };
    // Halves round upwards: -2.5 becomes -2, 2.5 becomes 3 and -0.5 becomes 0. The x of 100001 is
    // cut to 100000.
    const plan = documentOf().createNodes([wanted, node('b', { x: -0.5, y: 2.5 })]);
    expect(plan).toEqual({
      ...change,
      nodes: [
        { ...wanted, id: 'a', x: 100_000, y: -2 },
        { ...node('b'), x: 0, y: 3 },
      ],
    });
    // An empty list is accepted and leaves the revision at 5.
    expect(documentOf().createNodes([])).toEqual({ ...noChange, nodes: [] });
  });

  // The rows also fix the order of checks: a duplicate id is reported before a bad position, and
  // so is a blank kind. Ids are compared after trimming, so "a" and " a" clash.
  it.each([
    [[node(' ')], 'Vevavi Document Node id must not be empty'],
    [[node('old', { x: Number.NaN })], 'Vevavi Document Node identity is duplicated: old'],
    [[node('a'), node(' a')], 'Vevavi Document Node identity is duplicated: a'],
    [[node('a', { kind: ' ' as never, x: Number.NaN })], 'Node a kind must not be empty'],
    [[node('a', { y: Number.POSITIVE_INFINITY })], 'Node a position is invalid'],
  ])('refuses %j', (nodes, message) => {
    // The node called old is in the trash, and its id counts as taken all the same.
    expect(() => documentOf(node('old', { trashedAt })).createNodes(nodes)).toThrow(new Error(message));
  });
});

describe('the trash', () => {
  // Two groups, one active and one trashed, each with an active member, plus a member that was
  // trashed by itself.
  const document = documentOf(
    node('first', { groupId: 'group' }),
    node('gone', { groupId: 'group', trashedAt }),
    node('group', { kind: 'group' }),
    node('old group', { kind: 'group', trashedAt }),
    node('left behind', { groupId: 'old group' }),
  );

  it('takes a group with its members, and what is in it already only by name', () => {
    // The repeated and blank names drop out. Gone is a target because it was named, but it is
    // already in the trash and so not among the changed ones; first follows its group.
    expect(document.trashNodes([' group ', '', 'group', 'gone'])).toEqual({
      ...change,
      targetNodeIds: ['group', 'gone', 'first'],
      changedNodeIds: ['group', 'first'],
    });
    // Naming a group that is already in the trash does not pull in its member "left behind", so
    // nothing changes.
    expect(document.trashNodes(['old group'])).toEqual({
      ...noChange,
      targetNodeIds: ['old group'],
      changedNodeIds: [],
    });
    // A blank id is dropped rather than refused, which leaves an empty wish.
    expect(document.trashNodes([' '])).toMatchObject(noChange);
    // The refusal lists both unknown ids and leaves out first, which exists.
    expect(() => document.trashNodes(['x', 'first', 'y'])).toThrow(
      new Error('Vevavi Nodes do not exist or do not belong to the current Session: x, y'),
    );
  });

  it('gives back only what is in it', () => {
    // Both spellings trim to one id, so the plan names the node once.
    expect(document.restoreNodes(['gone', 'gone '])).toEqual({ ...change, nodeIds: ['gone'] });
    expect(document.restoreNodes([])).toEqual({ ...noChange, nodeIds: [] });
    // One wrong id refuses the whole wish. An active node counts as wrong here just like an
    // unknown one.
    expect(() => document.restoreNodes(['gone', 'first', 'x'])).toThrow(
      new Error('Some Nodes are not in Trash or do not exist: first, x'),
    );
  });
});

it('selects another revision of an active node', () => {
  const document = documentOf(node('a', { currentRevisionId: 'r1' }), node('gone', { trashedAt }));
  // Both identities are trimmed before they are compared and returned.
  expect(document.selectNodeRevision(' a', 'r2 ')).toEqual({ ...change, nodeId: 'a', revisionId: 'r2', changed: true });
  // Choosing the current revision again is no error, but it must not move the document on.
  expect(document.selectNodeRevision('a', 'r1')).toMatchObject({ ...noChange, changed: false });
  // The node is in the trash as well, so this shows that blank identities are refused first.
  expect(() => document.selectNodeRevision('gone', ' ')).toThrow(
    'Vevavi Node and Revision identities must not be empty',
  );
  expect(() => document.selectNodeRevision('gone', 'r')).toThrow('Active Vevavi Node does not exist: gone');
});

describe('moving nodes', () => {
  const document = documentOf(
    node('member', { x: 10, y: 10, groupId: 'group' }),
    node('placed', { x: 20, y: 20, groupId: 'group' }),
    node('group', { kind: 'group', x: 5, y: 5 }),
    node('other', { x: 1, y: 1 }),
  );

  it('takes members along, unless they have a place of their own', () => {
    // Placed is moved twice and the last position counts, though it keeps its first place in the
    // list. The group goes from (5, 5) to (45, -5), a shift of 40 and -10, which takes member from
    // (10, 10) to (50, 0). Other rounds from (1.4, 0.5) to (1, 1), where it already is, and drops
    // out.
    const moves = [
      { nodeId: 'placed', x: 0, y: 0 },
      { nodeId: 'group', x: 45, y: -5 },
      { nodeId: 'other', x: 1.4, y: 0.5 },
      { nodeId: 'placed', x: 7, y: 7 },
    ];
    expect(document.moveNodes(moves)).toEqual({
      ...change,
      changes: [
        { nodeId: 'placed', x: 7, y: 7 },
        { nodeId: 'group', x: 45, y: -5 },
        { nodeId: 'member', x: 50, y: 0 },
      ],
    });
  });

  // Moves look ids up exactly as given: the trailing space makes "other " an unknown node and
  // stays in the message.
  it.each([
    [{ nodeId: 'other ', x: 0, y: 0 }, 'Vevavi Nodes do not exist or do not belong to the current Session: other '],
    [{ nodeId: 'group', x: Number.NaN, y: 0 }, 'Node group position is invalid'],
  ])('refuses %j', (move, message) => {
    expect(() => document.moveNodes([move])).toThrow(new Error(message));
  });
});

describe('resizing a node', () => {
  // The width is set on the node while data may hold another one, so that the cases can tell which
  // of the two a group is measured by.
  const group = (width: number, data: object) => node('n', { kind: 'group', width, height: 300, data });

  // Cards are held to a width of at most 1600 and a height of at least 44; groups to a width of at
  // least 300 and a height of at most 10000. Sizes are rounded before comparing, so 200.4 by 99.5
  // equals 200 by 100. The last row asks for the node's own 400, yet a change is due because data
  // says 900.
  it.each<[string, VevaviDocumentNode, number, number, object[]]>([
    ['keeps within the bounds of a card', node('n'), 5_000, 30, [{ nodeId: 'n', width: 1_600, height: 44 }]],
    [
      'keeps within those of a group',
      node('n', { kind: 'group' }),
      200.5,
      20_000,
      [{ nodeId: 'n', width: 300, height: 10_000 }],
    ],
    ['does nothing when it has the size', node('n', { width: 200, height: 100 }), 200.4, 99.5, []],
    ['leaves a collapsed group alone', group(400, { collapsed: true }), 600, 600, []],
    ['does nothing when the group has the size', group(400, { width: 400, height: 300 }), 400, 300, []],
    [
      'shrinks a group that grew with its members',
      group(400, { width: 900, height: 300 }),
      400,
      300,
      [{ nodeId: 'n', width: 400, height: 300 }],
    ],
  ])('%s', (_, stored, width, height, changes) => {
    // The revision must follow the changes: an empty list has to stay at 5.
    expect(documentOf(stored).resizeNode({ nodeId: 'n', width, height })).toEqual({
      ...(changes.length > 0 ? change : noChange),
      changes,
    });
  });

  it('refuses what is no size, and a node that is not there', () => {
    // Used for both refusals, so the second one shows that a missing node is reported before a bad
    // size.
    const size = { width: Number.NaN, height: 100 };
    expect(() => documentOf(node('n')).resizeNode({ nodeId: 'n', ...size })).toThrow('Node n dimensions are invalid');
    expect(() => documentOf().resizeNode({ nodeId: 'n', ...size })).toThrow(
      new Error('Vevavi Node does not exist or does not belong to the current Session: n'),
    );
  });
});

describe('title, description and badge', () => {
  it('stand on one line, except for the description', () => {
    // The badge holds a no-break space and an ideographic space, which together become one plain
    // space. The description loses its outer whitespace but keeps the blank line and the indent
    // inside.
    const update = { nodeId: 'n', title: ' a\t\n b ', description: ' c\n\n d ', badge: 'e\u00a0\u3000f' };
    const patch = { title: 'a b', description: 'c\n\n d', badge: 'e f' };
    const document = documentOf(node('n', { trashedAt, data: { eyebrow: 'kept' } }));
    // Two updates name the same node and the later title wins. The node is in the trash, which
    // does not prevent the edit, and data that was not mentioned stays.
    expect(document.updateNodeMetadata([{ nodeId: 'n', title: 'first' }, update])).toEqual({
      ...change,
      changes: [{ nodeId: 'n', data: { eyebrow: 'kept', ...patch }, patch }],
    });
    // The comparison follows the trimming, so " n " equals the present title and plans nothing.
    expect(document.updateNodeMetadata([{ nodeId: 'n', title: ' n ' }])).toEqual({ ...noChange, changes: [] });
    expect(() => document.updateNodeMetadata([{ nodeId: 'x' }, { nodeId: 'n' }])).toThrow(
      new Error('Vevavi Nodes do not exist or do not belong to the current Session: x'),
    );
  });

  // The emoji takes two UTF-16 units, so the text is 121 units long. The expected title ends
  // before it instead of keeping half of the pair.
  const long = `${'x'.repeat(119)}😀`;
  // The title comes from the first line that is not blank. A heading mark and then one list mark
  // are removed, so "2) * second" keeps its star, while the 1. in "1.5 km" is no list mark because
  // no space follows.
  it.each([
    ['\n  \r\n ## 1. Launch   plan\nmore', 'Launch plan'],
    ['- [ ] buy milk', '[ ] buy milk'],
    ['#tag line', 'tag line'],
    ['1.5 km walk', '1.5 km walk'],
    ['2) * second', '* second'],
    [long, 'x'.repeat(119)],
    ['', ''],
  ])('an agent that leaves the title out gets it from %j', (description, title) => {
    const untitled = documentOf(node('n', { data: { title: 'old' } }));
    const update = [{ nodeId: 'n', title: '', description }];
    expect(untitled.updateNodeMetadata(update, 'agent').changes[0]?.data.title).toBe(title);
    // A user may clear the title, so the same update leaves it empty.
    expect(untitled.updateNodeMetadata(update, 'user').changes[0]?.data.title).toBe('');
  });
});

it('a title that was taken from the prompt of a draft follows it', () => {
  // Gives the title after a new prompt, for a draft whose old prompt is fixed here. What varies is
  // whether the title still looks taken from that prompt.
  const titleAfter = (title: string, prompt: string) => {
    const draft = { prompt: 'A blue poster with the year 2025' };
    const { changes } = documentOf(node('n', { data: { title, draft } })).updateNodeMetadata([{ nodeId: 'n', prompt }]);
    return changes[0]?.data.title;
  };
  // The title equals the old prompt and is replaced. The reference between the invisible
  // separators does not enter the new title, nor does the space before it.
  expect(titleAfter('A blue poster with the year 2025', 'A red poster of \u2063reference:a\u2063')).toBe(
    'A red poster of',
  );
  // An empty prompt yields no title, so the old one stays.
  expect(titleAfter('A blue poster with the year 2025', '')).toBe('A blue poster with the year 2025');
  // A shortened title ending in an ellipsis and differing in case still counts as taken from the
  // prompt.
  expect(titleAfter('a blue poster with the …', 'A red poster')).toBe('A red poster');
  // A title of the user's own stays, and in the next line so does an empty one.
  expect(titleAfter('Poster', 'A red poster')).toBe('Poster');
  expect(titleAfter('', 'A red poster')).toBe('');
});

describe('the intent of a draft', () => {
  const draft = {
    prompt: 'a cat',
    requestedKind: 'image',
    generation: { kind: 'image', model: 'm' },
    apiTool: { kind: 'expand-image' },
  };
  // An empty object already makes a node a draft, whereas a list in the same place does not. The
  // trashed node has a valid draft, so its refusal below rests on the trash alone.
  const document = documentOf(
    node('draft', { x: 3, y: 4, kind: 'artifact', data: { draft } }),
    node('empty', { data: { draft: {} } }),
    node('list', { data: { draft: [] } }),
    node('gone', { trashedAt, data: { draft } }),
  );

  it('is replaced by what is given, and keeps the rest', () => {
    // The seed is given but missing from the expected draft, while apiTool, which the wish does
    // not mention, remains. A blank prompt is stored as an empty string.
    const generation = { kind: 'video', model: 'v', durationSeconds: 8, seed: 1 } as const;
    expect(document.updateDraftIntent('draft', { prompt: ' ', requestedKind: 'video', generation })).toEqual({
      ...change,
      change: {
        nodeId: 'draft',
        kind: 'artifact',
        x: 3,
        y: 4,
        data: {
          title: 'draft',
          draft: {
            ...draft,
            prompt: '',
            requestedKind: 'video',
            generation: { kind: 'video', model: 'v', durationSeconds: 8 },
          },
        },
      },
    });
    expect(document.updateDraftIntent('empty', { prompt: 'x' }).change?.data.draft).toEqual({ prompt: 'x' });
  });

  it('changes nothing when it says the same', () => {
    // The prompt differs in outer spaces and the generation in key order; neither is a change. The
    // strict comparison also refuses a change key that is present but undefined.
    const same = { prompt: ' a cat ', generation: { model: 'm', kind: 'image' } } as const;
    expect(document.updateDraftIntent('draft', same)).toStrictEqual(noChange);
  });

  it('belongs to drafts alone', () => {
    expect(() => document.updateDraftIntent('gone', { prompt: '' })).toThrow('Target Node does not exist');
    expect(() => document.updateDraftIntent('list', { prompt: '' })).toThrow('Target Node is not a Draft Node');
  });
});

describe('text put into a node', () => {
  // All but the width belongs to the earlier content and has to disappear when text takes its
  // place.
  const used: object = {
    badge: 'v1',
    draft: {},
    items: [{}],
    previewUrl: 'p',
    localPath: 'l',
    agentRunId: 'r',
    agentToolCallId: 't',
    width: 300,
  };
  const document = documentOf(
    node('n', { kind: 'artifact', x: 3, y: 4, data: used }),
    node('untitled', { data: { title: '' } }),
    node('named-by-text', { data: { title: 'Hello', description: '# Hello\nthere' } }),
  );

  it('makes it a text card', () => {
    // Compared strictly, so the old fields must be gone and not merely undefined. The title n
    // survives because it was not derived from earlier text, and the position is repeated in the
    // change.
    expect(document.materializeText('n', { text: ' # Hi\nthere ' })).toStrictEqual({
      ...change,
      change: {
        nodeId: 'n',
        kind: 'instruction',
        x: 3,
        y: 4,
        data: {
          title: 'n',
          width: 300,
          eyebrow: 'NODE FILE',
          description: '# Hi\nthere',
          contentKind: 'text',
        },
      },
    });
  });

  // A given title is put on one line, but a prompt is kept to the letter. A blank title falls back
  // to the text. The third node was named after its old description, so its title follows the new
  // text.
  it.each<[string, object, Partial<VevaviNodeData>]>([
    ['n', { title: ' A\n B ', prompt: ' as given ' }, { title: 'A B', prompt: ' as given ' }],
    ['untitled', { title: ' ' }, { title: 'Hi' }],
    ['named-by-text', {}, { title: 'Hi' }],
  ])('takes for %s what is given with it: %j', (nodeId, given, data) => {
    expect(document.materializeText(nodeId, { text: '# Hi', ...given }).change.data).toMatchObject(data);
  });

  it('must be there, as must the node', () => {
    expect(() => document.materializeText('n', { text: ' \n' })).toThrow('Text output must not be empty');
    // The text is empty too, yet the missing node is reported first.
    expect(() => document.materializeText('x', { text: '' })).toThrow('Target Node does not exist');
  });
});

describe('the resize mode', () => {
  // Builds a one-node document; the number of items in data decides whether the mode may be set.
  const media = (data: object, kind: VevaviDocumentNode['kind'] = 'source') => documentOf(node('n', { kind, data }));

  it('is kept in the data of a card with a single medium', () => {
    expect(media({ items: [1] }).setNodeResizeMode('n', 'free')).toEqual({
      ...change,
      changes: [{ nodeId: 'n', data: { title: 'n', items: [1], resizeMode: 'free' }, patch: { resizeMode: 'free' } }],
    });
    // Without a stored mode the node counts as preserve, so asking for that plans nothing.
    expect(media({ items: [1] }).setNodeResizeMode('n', 'preserve')).toEqual({ ...noChange, changes: [] });
  });

  // The group has a single item and is still refused, by its kind. Two items and none at all share
  // the other message.
  it.each([
    [documentOf(), 'Vevavi Node does not exist or does not belong to the current Session: n'],
    [media({ items: [1] }, 'group'), 'Only media Nodes support changing the resize mode'],
    [media({ items: [1, 2] }), 'Only single-media Nodes support changing the resize mode'],
    [media({}), 'Only single-media Nodes support changing the resize mode'],
  ])('is refused elsewhere', (document, message) => {
    expect(() => document.setNodeResizeMode('n', 'free')).toThrow(new Error(message));
  });
});
