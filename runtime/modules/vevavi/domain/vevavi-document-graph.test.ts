/*
 * Rebuilds documents with rehydrate and compares their answers to requests about relations, groups
 * and imported subgraphs. Each describe block has one document that its tests share, which works
 * only because a request answers with what would change and leaves the document as it is. A
 * request with an effect is expected to lead from revision 5 to 6, and one without stays at 5.
 * Many of the refused requests have two faults, so the expected message also fixes the order of
 * the checks.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import type { VevaviRelation } from '../../../../shared/contracts/vevavi.js';
import { validateVevaviSubgraph } from './validate-vevavi-subgraph.js';
import { VevaviDocument, type VevaviDocumentNode } from './vevavi-document.js';

const trashedAt = '2026-01-01T00:00:00.000Z';
const change = { vevaviId: 'canvas', fromRevision: 5, toRevision: 6 };
const noChange = { ...change, toRevision: 5 };

const node = (id: string, fields: Partial<VevaviDocumentNode> = {}): VevaviDocumentNode => ({
  id,
  kind: 'instruction',
  x: 0,
  y: 0,
  data: { title: id },
  ...fields,
});
const group = (id: string, fields: Partial<VevaviDocumentNode> = {}) => node(id, { kind: 'group', ...fields });
/** 'a>b' from a to b. */
const relations = (...pairs: string[]): VevaviRelation[] =>
  pairs.map((pair) => {
    // Spaces stay in the ids, so 'a> b' gives the target ' b' and puts trimming to the test. '>a'
    // gives an empty source.
    const [source = '', target = ''] = pair.split('>');
    return { source, target };
  });
/**
 * Ids follow the place in the list, from e0 on; the removal test relies on them.
 */
const edges = (...pairs: string[]) => relations(...pairs).map((relation, at) => ({ id: `e${at}`, ...relation }));
const many = (count: number) => Array.from({ length: count }, (_, at) => `n${at}`);

describe('relations', () => {
  // The stored edges lead from a to b through a node in the trash, and one ends at a node that is
  // not there. The cycle cases below need the way through 'gone'.
  const document = VevaviDocument.rehydrate({
    id: 'canvas',
    revision: 5,
    nodes: [
      node('a'),
      node('b'),
      node('c'),
      node('run', { kind: 'operation' }),
      group('g'),
      node('gone', { trashedAt }),
    ],
    edges: edges('a>gone', 'gone>b', 'b>elsewhere'),
  });

  it('are added once each, and only where they are missing', () => {
    // 'a> b' and 'a>b ' are the same pair, added at the place of the first. That a already reaches
    // b through 'gone' does not make the direct relation superfluous.
    expect(document.connectRelations(relations('a> b', 'a>run', 'a>b '))).toEqual({
      ...change,
      additions: relations('a>b', 'a>run'),
    });
    expect(document.connectRelations([])).toEqual({ ...noChange, additions: [] });
  });

  // Missing nodes are reported before group endpoints, and those before self connections. The
  // first message ends in a comma and a space because the empty source of '>a' is listed too. In
  // the last row b>c is harmless by itself; c>a then closes a, gone, b, c.
  it.each([
    [relations('x>g', 'gone>a', '>a'), 'Vevavi Nodes do not exist or do not belong to the current Session: x, gone, '],
    [
      relations('a>a', 'g>g'),
      'Groups are spatial containers and cannot be provenance relation endpoints; connect their member Nodes instead',
    ],
    [relations('a>b', 'c>c'), 'A Vevavi Node cannot connect to itself'],
    [relations('b>a'), 'Connecting b → a would create a dependency cycle'],
    [relations('b>c', 'c>a'), 'Connecting c → a would create a dependency cycle'],
  ])('refuse %j', (wanted, message) => {
    // A plain string would only have to occur somewhere in the message; this compares all of it.
    expect(() => document.connectRelations(wanted)).toThrow(expect.objectContaining({ message }));
  });

  it('can always be removed', () => {
    // Endpoints in the trash or not there at all are no obstacle. a>b is not stored and the second
    // b>elsewhere is a repeat, so two removals are left, in the order of the request.
    expect(document.disconnectRelations(relations('b>elsewhere', 'a>b', 'b> elsewhere', 'a>gone'))).toEqual({
      ...change,
      removals: [
        { id: 'e2', source: 'b', target: 'elsewhere' },
        { id: 'e0', source: 'a', target: 'gone' },
      ],
    });
    expect(document.disconnectRelations(relations('a>b'))).toEqual({ ...noChange, removals: [] });
  });

  it('never form a cycle, whatever is asked for', async () => {
    const ids = many(7);
    // Both ends are drawn from the same seven ids independently, so self connections, repeats and
    // cycles turn up among the requests.
    const pair = fc.record({ source: fc.constantFrom(...ids), target: fc.constantFrom(...ids) });
    await fc.assert(
      fc.property(fc.array(fc.array(pair, { maxLength: 4 }), { maxLength: 20 }), (requests) => {
        let accepted: VevaviRelation[] = [];
        for (const request of requests) {
          // Each round builds a new document from all that has been accepted, as the one that was
          // asked does not take the additions in.
          const stored = accepted.map((relation, at) => ({ id: `${at}`, ...relation }));
          const current = VevaviDocument.rehydrate({
            id: 'c',
            revision: 0,
            nodes: ids.map((id) => node(id)),
            edges: stored,
          });
          try {
            accepted = [...accepted, ...current.connectRelations(request).additions];
          } catch (error) {
            // A refusal has its reason: with the whole request the graph would not be sound.
            expect(String(error)).toMatch(/itself|cycle/);
            expect(isSound([...accepted, ...request])).toBe(false);
          }
          // Holds after a refusal too, when the accepted relations are those of the round before.
          expect(isSound(accepted)).toBe(true);
        }
      }),
    );
  });

  it('are checked on a long chain without running out of stack', () => {
    const ids = many(20_000);
    // `at` counts from the sliced list, so ids[at] is the node just before the target: n1 gets n0
    // as its source.
    const chain = ids.slice(1).map((target, at) => ({ id: target, source: ids[at]!, target }));
    const long = VevaviDocument.rehydrate({ id: 'c', revision: 0, nodes: ids.map((id) => node(id)), edges: chain });
    // The new relation closes the chain, which shows only after following all of it from n0 to
    // n19999.
    expect(() => long.connectRelations(relations('n19999>n0'))).toThrow('dependency cycle');
  });
});

/** No self loop and no cycle: again and again somebody must be left to whom nothing leads. */
function isSound(graph: readonly VevaviRelation[]): boolean {
  if (graph.length === 0) return true;
  const targets = new Set(graph.map(({ target }) => target));
  // Drops the relations whose source nothing leads to. Of a>b and b>c the first round drops a>b
  // and the next b>c. Of a>a or a>b with b>a none can be dropped, the length stays the same, and
  // the answer is false.
  const rest = graph.filter(({ source }) => targets.has(source));
  return rest.length < graph.length && isSound(rest);
}

describe('groups', () => {
  // The 51 plain nodes n0 to n50 exist so that a request for all of them is refused for its number
  // and not for missing nodes.
  const document = VevaviDocument.rehydrate({
    id: 'canvas',
    revision: 5,
    nodes: [
      node('a', { groupId: 'g', x: 3, y: 4 }),
      node('b'),
      node('c'),
      node('gone', { trashedAt, groupId: 'g' }),
      group('g', { data: { title: 'g', collapsed: true } }),
      group('h'),
      group('old', { trashedAt }),
      ...many(51).map((id) => node(id)),
    ],
  });

  it('take and release members', () => {
    // a is named twice, first with the group it is in and then with none; the last counts, so it
    // is released. c has no group, and an empty groupId leaves it so.
    const assignments = [
      { nodeId: ' a', groupId: 'g' },
      { nodeId: 'b', groupId: ' h ' },
      { nodeId: 'c', groupId: '' },
      { nodeId: 'a' },
    ];
    // A group is affected whether it loses a member, as g does, or gains one, as h does.
    expect(document.assignNodeGroups(assignments)).toEqual({
      ...change,
      changes: [
        { nodeId: 'a', groupId: null, currentGroupId: 'g' },
        { nodeId: 'b', groupId: 'h', currentGroupId: null },
      ],
      affectedGroupIds: ['g', 'h'],
    });
    const current = [{ nodeId: 'a', groupId: 'g' }];
    expect(document.assignNodeGroups(current)).toEqual({ ...noChange, changes: [], affectedGroupIds: [] });
  });

  // In the fourth row the group 'x' does not exist either, but nesting is reported first. A plain
  // node as the target is refused in the same words as a group in the trash.
  it.each([
    [[], 'A single operation can update 1–50 group members'],
    [many(51).map((nodeId) => ({ nodeId })), 'A single operation can update 1–50 group members'],
    [[{ nodeId: 'g' }, { nodeId: 'gone' }], 'Some Vevavi Nodes do not exist or are already in Trash'],
    [[{ nodeId: 'g', groupId: 'x' }], 'A Group container cannot be a member of another Group'],
    [[{ nodeId: 'a', groupId: 'old' }], 'Some target Vevavi Groups do not exist'],
    [[{ nodeId: 'a', groupId: 'b' }], 'Some target Vevavi Groups do not exist'],
  ])('refuse the members of %j', (assignments, message) => {
    expect(() => document.assignNodeGroups(assignments)).toThrow(new Error(message));
  });

  it('take a node that is dropped on them, and lose one that is dropped beside them', () => {
    // Rounds to 3 and 4, where a is already, so this drop does not count as a move.
    const here = { x: 3.2, y: 3.5 };
    const dropped = { nodeId: 'a', moves: [], x: 3, y: 4, positionChanged: false };
    // The node stays in g, which is listed as affected although neither place nor group changes.
    expect(document.dropNodeIntoGroup({ nodeId: ' a ', groupId: 'g', position: here })).toEqual({
      ...noChange,
      ...dropped,
      groupId: 'g',
      groupChanges: [],
      affectedGroupIds: ['g'],
    });
    // Without a groupId the node leaves g. That alone makes a new revision, though the position is
    // the same.
    expect(document.dropNodeIntoGroup({ nodeId: 'a', position: here })).toMatchObject({
      ...change,
      ...dropped,
      groupId: null,
      groupChanges: [{ nodeId: 'a', groupId: null, currentGroupId: 'g' }],
    });
    expect(document.dropNodeIntoGroup({ nodeId: 'a', groupId: 'h', position: { x: 0, y: 0 } })).toMatchObject({
      positionChanged: true,
      affectedGroupIds: ['g', 'h'],
    });
  });

  // A node in the trash is reported before a missing group, a group as the dropped node before a
  // bad position, and a bad position before a missing group.
  it.each<[{ nodeId: string; groupId?: string }, number, string]>([
    [{ nodeId: 'gone', groupId: 'x' }, 0, 'Vevavi Node does not exist or is already in Trash'],
    [{ nodeId: 'g' }, Number.NaN, 'A Group container cannot be a member of another Group'],
    [{ nodeId: 'a', groupId: 'x' }, Number.NaN, 'Node position is invalid'],
    [{ nodeId: 'a', groupId: 'old' }, 0, 'Target Vevavi Group does not exist'],
  ])('refuse the drop %j at %d', (drop, x, message) => {
    expect(() => document.dropNodeIntoGroup({ ...drop, position: { x, y: 0 } })).toThrow(new Error(message));
  });

  it('collapse and expand', () => {
    // g is named twice and the last value counts, while its place after h stays.
    const updates = [
      { groupId: 'h', collapsed: true },
      { groupId: 'g', collapsed: true },
      { groupId: ' g', collapsed: false },
    ];
    const changes = [updates[0], { groupId: 'g', collapsed: false }];
    expect(document.setGroupsCollapsed(updates)).toEqual({ ...change, changes });
    // h has no `collapsed` in its data, which counts as expanded.
    expect(document.setGroupsCollapsed([{ groupId: 'h', collapsed: false }])).toEqual({ ...noChange, changes: [] });
    // None of these ids is a group, yet the number is what gets reported.
    const tooMany = many(21).map((groupId) => ({ groupId, collapsed: true }));
    expect(() => document.setGroupsCollapsed(tooMany)).toThrow('A single operation can update 1–20 Groups');
    expect(() => document.setGroupsCollapsed([{ groupId: 'a', collapsed: true }])).toThrow(
      'Some Vevavi Groups do not exist',
    );
  });

  it('are created around members or empty', () => {
    const data = { eyebrow: 'GROUP', title: 'My group', collapsed: false };
    // 'c ' repeats c, so two members are left in the order given. The line break in the title
    // becomes a single space, and a blank description is replaced by the title.
    expect(
      document.createGroup({ id: ' new ', title: ' My \n group', description: ' ', nodeIds: ['c', 'b', 'c '] }),
    ).toEqual({
      ...change,
      group: {
        id: 'new',
        kind: 'group',
        x: 0,
        y: 0,
        data: { ...data, description: 'My group', width: 300, height: 160, groupMemberCount: 2 },
      },
      memberNodeIds: ['c', 'b'],
    });
    // The position is rounded and held within limits: 2.5 becomes 3, and -200,000 becomes
    // -100,000.
    const empty = {
      id: 'new',
      title: 'My group',
      description: ' why ',
      nodeIds: [],
      position: { x: 2.5, y: -200_000 },
    };
    expect(document.createGroup(empty).group).toEqual({
      id: 'new',
      kind: 'group',
      x: 3,
      y: -100_000,
      data: { ...data, description: 'why', width: 520, height: 300, groupMemberCount: 0 },
    });
  });

  // An id is taken even if its node is in the trash. Identity is checked before the title, the
  // title before the members, and the position last. A blank member id counts as a missing node,
  // and a single existing one is refused for the number.
  it.each([
    [{ id: 'gone', title: '' }, 'Vevavi Group identity is invalid or duplicated'],
    [{ title: 'x'.repeat(161), nodeIds: ['gone'] }, 'Group title must contain 1–160 characters'],
    [{ title: ' ' }, 'Group title must contain 1–160 characters'],
    [{ nodeIds: [' '] }, 'Some Vevavi Nodes do not exist or are already in Trash'],
    [{ nodeIds: ['g'] }, 'A Group must be empty or contain 2–50 Nodes'],
    [{ nodeIds: many(51) }, 'A Group must be empty or contain 2–50 Nodes'],
    [{ nodeIds: ['a', 'g'] }, 'Nested Groups are not supported'],
    [
      { nodeIds: ['a', 'b'], position: { x: Number.NaN, y: 0 } },
      'Some Nodes already belong to another Group; ungroup them first',
    ],
    [{ position: { x: 0, y: Number.NaN } }, 'Group position is invalid'],
  ])('are not created from %j', (wrong, message) => {
    expect(() => document.createGroup({ id: 'new', title: 'New', nodeIds: [], ...wrong })).toThrow(new Error(message));
  });

  it('are dissolved, members in the trash left as they are', () => {
    // The repeated h and the empty id fall away. 'gone' has g as its group too, but is not among
    // the members released.
    expect(document.ungroupGroups(['h', ' g', 'h', ''])).toEqual({
      ...change,
      groupIds: ['h', 'g'],
      memberNodeIds: ['a'],
    });
    // Nothing is left of a blank id, so this is refused like an empty list.
    expect(() => document.ungroupGroups([' '])).toThrow('A single operation can ungroup 1–20 Groups');
    expect(() => document.ungroupGroups(many(21))).toThrow('A single operation can ungroup 1–20 Groups');
    expect(() => document.ungroupGroups(['old'])).toThrow('Some Vevavi Groups do not exist');
  });
});

describe('an imported subgraph', () => {
  const document = VevaviDocument.rehydrate({ id: 'canvas', revision: 5, nodes: [node('old')] });

  it('comes with its groups and relations', () => {
    // a names g before g appears in the list. Its id is trimmed, and its x of 0.5 is rounded to 1.
    const nodes = [node(' a', { x: 0.5, groupId: 'g' }), node('b'), group('g')];
    expect(document.importSubgraph(nodes, relations('a >b'))).toEqual({
      ...change,
      nodes: [{ ...nodes[0], id: 'a', x: 1 }, nodes[1], nodes[2]],
      relations: relations('a>b'),
    });
  });

  // The blank ids and the repeated relation are faults as well, but the sizes are checked before
  // any node is made or relation looked at.
  it.each([
    [[], relations(), 'Vevavi subgraph must contain 1–2000 nodes'],
    [many(2_001).map(() => node('')), [], 'Vevavi subgraph must contain 1–2000 nodes'],
    [[node('')], Array(5_001).fill(relations('a>b')[0]), 'Vevavi subgraph must contain at most 5000 relations'],
    [[node('old')], [], 'Vevavi Document Node identity is duplicated: old'],
  ])('is refused as a whole', (nodes, wanted, message) => {
    expect(() => document.importSubgraph(nodes, wanted)).toThrow(new Error(message));
  });

  // These go straight to the validation, which knows only the given nodes; 'old' is therefore
  // dangling. The row with a repeat also holds a cycle, but repeats are found while the relations
  // are read, before hasCycle runs.
  it.each([
    [[node('a', { kind: 'operation' })], [], 'Vevavi subgraph cannot contain execution-history Nodes'],
    [[group('g', { groupId: 'x' })], [], 'Vevavi subgraph does not support nested Groups'],
    [[node('a', { groupId: 'b' }), node('b')], [], 'Vevavi subgraph Node a has an invalid Group reference'],
    [[node('a', { groupId: 'x' })], [], 'Vevavi subgraph Node a has an invalid Group reference'],
    [[node('a')], relations('a>old'), 'Vevavi subgraph contains a dangling relation'],
    [[group('g')], relations('g>g'), 'Vevavi subgraph Node cannot connect to itself'],
    [[node('a'), group('g')], relations('a>g'), 'Vevavi Group cannot be a subgraph relation endpoint'],
    [[node('a'), node('b')], relations('a>b', 'b>a', 'a> b'), 'Vevavi subgraph contains a duplicated relation'],
    [
      [node('a'), node('b'), node('c'), node('d')],
      relations('d>a', 'a>b', 'b>c', 'c>a'),
      'Vevavi subgraph relations cannot form a dependency cycle',
    ],
  ])('may not hold %j with %j', (nodes, wanted, message) => {
    expect(() => validateVevaviSubgraph(nodes, wanted)).toThrow(new Error(message));
  });

  it('may be as deep as it is large', () => {
    // Ten times what importSubgraph lets through, so the validation is called directly. hasCycle
    // works along a growing list and does not call itself, so depth costs no stack.
    const ids = many(20_000);
    const chain = ids.slice(1).map((target, at) => ({ source: ids[at]!, target }));
    const nodes = ids.map((id) => node(id));
    expect(validateVevaviSubgraph(nodes, chain)).toHaveLength(chain.length);
  });
});
