/*
 * Checks that a written canvas survives the way through JSON and back, and that the reader refuses
 * unsound documents with the fitting message. The small helpers build cards with the fewest
 * members, write them under a fixed title and date, and read them back after a real JSON round
 * trip. The refusals all start from one sound document in which a case replaces some members.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import type { VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import { sanitizedVevaviTransferData } from './transfer-node-data.js';
import { readTransferDocument, writeTransferDocument } from './vevavi-transfer-document.js';

const node = (id: string, more: Partial<VevaviDocumentNode> = {}): VevaviDocumentNode => ({
  id,
  kind: 'instruction',
  x: 0,
  y: 0,
  data: { title: id },
  ...more,
});

const write = (nodes: VevaviDocumentNode[], edges: { id: string; source: string; target: string }[] = []) =>
  writeTransferDocument({ title: 'Tea', exportedAt: '2026-01-01T00:00:00.000Z', nodes, edges });
/** Reads a document as the file holds it. */
const reread = (document: unknown) => readTransferDocument(JSON.parse(JSON.stringify(document)));

describe('what is written', () => {
  // Data that has been read must already be clean: passing it through the sanitizer once more may
  // change nothing. A reader that throws on what the writer made fails the property as well.
  it('can be read back, whatever a canvas holds', async () => {
    // A short list of keys makes random values land under fields that matter, often with the wrong
    // type; free strings would hardly ever hit them.
    const field = fc.constantFrom(
      ...['title', 'description', 'width', 'height', 'resizeMode', 'contentKind', 'draft', 'items', 'generation'],
      ...['outputSlot', 'badge', 'prompt', 'requestedKind', 'id', 'name', 'kind', 'state', 'targetKind', '__proto__'],
    );
    // The definition refers to itself. Beyond maxDepth, oneof falls back to its first choice, the
    // plain string, and so the nesting ends.
    const { data } = fc.letrec<{ data: unknown }>((tie) => ({
      data: fc.oneof(
        { maxDepth: 4 },
        fc.string(),
        fc.constantFrom('image', 'text', 'empty', 'filled', '4K', 50, 12_000, 0.5, null, true),
        fc.array(tie('data'), { maxLength: 3 }),
        fc.dictionary(field, tie('data')),
      ),
    }));
    await fc.assert(
      fc.property(fc.dictionary(field, data), (data) => {
        const [read] = reread(write([node('a', { data: data as VevaviNodeData })])).nodes;
        expect(sanitizedVevaviTransferData(read!.data)).toEqual(read!.data);
      }),
    );
  });

  it('keeps cards without a title, long texts, wide groups and relations', () => {
    // Each of these characters takes three bytes in UTF-8, so the text is 100,000 characters long
    // but 300,000 bytes.
    const description = '茶'.repeat(100_000);
    const nodes = [
      node('group', { kind: 'group', data: { title: 'Act', width: 10_000, height: 400 } }),
      node('text', { groupId: 'group', x: 5, data: { title: '', description } }),
      node('draft', { groupId: 'gone', data: { title: 'Draft', draft: { prompt: 'A jar', requestedKind: 'image' } } }),
    ];
    const read = reread(write(nodes, [{ id: 'e', source: 'text', target: 'draft' }]));
    expect(read.nodes.map(({ data }) => data)).toEqual(nodes.map(({ data }) => data));
    // The group 'gone' is not among the written cards, so the third card comes back without a
    // group, while the second keeps its own.
    expect(read.nodes.map(({ groupSourceNodeId }) => groupSourceNodeId)).toEqual([undefined, 'group', undefined]);
    expect(read.edges).toEqual([{ sourceNodeId: 'text', targetNodeId: 'draft' }]);
  });

  it('holds neither paths nor anything that leads to files', () => {
    const assetRef = { assetId: 'a', versionId: 'v', shape: 'file' };
    const item = {
      id: 'i',
      name: 'a.png',
      kind: 'image' as const,
      localPath: '/home/me/a.png',
      assetRef,
      exportToken: 't',
    };
    const draft = { imageTransform: { mode: 'crop', sourceVersionId: 'v' } };
    const data = { title: 'A', items: [item], draft, agentRunId: 'run', localPath: '/home/me' } as VevaviNodeData;
    // The item keeps its id, name and kind, but loses its path, reference and token. The draft
    // loses the transform that holds a sourceVersionId and stays as an empty object.
    expect(write([node('a', { data })]).nodes[0]!.data).toEqual({
      title: 'A',
      items: [{ id: 'i', name: 'a.png', kind: 'image' }],
      draft: {},
    });
  });
});

describe('what is read', () => {
  // Several cases below drop b or g but leave the edge from a to b in place. They still expect the
  // message about the node, because nodes are read before edges.
  const sound = write([node('a'), node('b'), node('g', { kind: 'group' })], [{ id: 'e', source: 'a', target: 'b' }]);
  const [a, b, g] = sound.nodes;
  const [edge] = sound.edges;

  // The 2,001 nodes are all the same card, so the expected reason also shows that the count is
  // tested before duplicates. Messages count from 1: in [a, a] the second card fails as node 2.
  // The id 'toString' is a name that plain objects inherit, and it must not pass for a known node.
  it.each([
    ['format or version', { version: '1' }],
    ['format or version', { format: 'another' }],
    ['too many nodes or edges', { nodes: Array.from({ length: 2_001 }, () => a) }],
    ['too many nodes or edges', { edges: Array.from({ length: 5_001 }, () => edge) }],
    ['node 2 is invalid', { nodes: [a, a] }],
    ['node 1 is invalid', { nodes: [{ ...a, kind: 'operation' }] }],
    ['node 1 is invalid', { nodes: [{ ...a, position: { x: 1e8, y: 0 } }] }],
    ['node a has an invalid group', { nodes: [{ ...a, groupId: 'b' }, b], edges: [] }],
    ['node g has an invalid group', { nodes: [{ ...g, groupId: 'g' }], edges: [] }],
    ['edge 1 is invalid', { edges: [{ source: 'a', target: 'a' }] }],
    ['edge 1 is invalid', { edges: [{ source: 'a', target: 'toString' }] }],
    ['edge 2 is duplicated', { edges: [edge, edge] }],
    ['title is invalid', { nodes: [{ ...a, data: { title: 'x'.repeat(301) } }] }],
    ['dimensions are invalid', { nodes: [{ ...a, data: { title: '', width: 23 } }] }],
    ['asset is invalid', { nodes: [{ ...a, data: { title: '', items: [{ id: 'i', name: 'a', kind: 'program' }] } }] }],
    ['Node data is invalid', { nodes: [{ ...a, data: { title: '', eyebrow: { toString: 1 } } }] }],
    [
      'generation configuration',
      { nodes: [{ ...a, data: { title: '', generation: { kind: 'image', branchCount: 2 } } }] },
    ],
    ['Draft configuration', { nodes: [{ ...a, data: { title: '', draft: null } }] }],
  ])('is refused for its reason: %s', (reason, change) => {
    // With a string, toThrow looks for a part of the message, so a reason may be just a few words
    // of it.
    expect(() => reread({ ...sound, ...change })).toThrow(reason);
  });

  it('gives up what an early release wrote in another form', () => {
    const read = (outputSlot: object) =>
      sanitizedVevaviTransferData({ title: 'A', draft: { prompt: 'x' }, outputSlot });
    // An empty slot hands its target kind to the draft as requestedKind, and the prompt 'x' is
    // gone; a filled slot gives contentKind instead.
    expect(read({ state: 'empty', targetKind: 'image' })).toEqual({ title: 'A', draft: { requestedKind: 'image' } });
    expect(read({ state: 'filled', targetKind: 'video' })).toMatchObject({ contentKind: 'video' });
  });

  it('is refused when it is nested without end', () => {
    let data: object = { title: 'A' };
    for (let depth = 0; depth < 100_000; depth += 1) data = { data };
    // Goes straight to the reader, since the JSON step of reread could itself fail at 100,000
    // levels and hide the answer under test.
    expect(() => readTransferDocument({ ...sound, nodes: [{ ...a, data }] })).toThrow('data is invalid');
  });
});
