/*
 * Feeds hand-made rows to the mappers and compares the objects that come out, without opening a
 * database. Most rows hold only the columns that a case is about, so the other members come out as
 * texts such as "undefined" and are not looked at. The cases centre on what is absent, outdated or
 * damaged: a default takes its place, or the member is left out. Checks with `not.toHaveProperty`
 * matter there, because `toEqual` takes a member that is undefined for one that is absent.
 */
import { describe, expect, it, vi } from 'vitest';
import { mapNodeRevision } from './map-node-revision.js';
import {
  mapOperationRun,
  mapSessionSummary,
  mapTimelineMessage,
  mapVevaviNode,
  mapVevaviSummary,
} from './record-mappers.js';

describe('a canvas node', () => {
  const row = { id: 'node', kind: 'artifact', x: 1, y: 2, data_json: '{"title":"Cat","width":320,"height":240}' };

  // Each case lays its columns over the row above. The third replaces the data too; otherwise the
  // missing height would come from there as 240, and the card would have a size of 400 by 240.
  it.each([
    ['the size in its data', { width: null, height: null }, { width: 320, height: 240 }],
    ['the size in its columns first', { width: 400, height: 300 }, { width: 400, height: 300 }],
    ['no size when one side is missing', { width: 400, height: null, data_json: '{"title":"Cat"}' }, undefined],
    ['no size of 0 for a null in its data', { data_json: '{"title":"Cat","width":null,"height":null}' }, undefined],
  ])('has %s', (_case, columns, size) => {
    expect(mapVevaviNode({ ...row, ...columns }).size).toEqual(size);
  });

  it('has a file only with a path', () => {
    expect(mapVevaviNode({ ...row, current_revision_id: 'revision', file_path: null })).not.toHaveProperty('file');
    expect(mapVevaviNode({ ...row, file_path: 'cat.png', current_revision_id: null }).file).toEqual({
      vevaviRelativePath: 'cat.png',
      revisions: [],
    });
  });

  it('stands there without what is damaged, whoever has written it', () => {
    // The clone drops members keyed by a symbol, under which the reader keeps what it could not
    // read. Without it, `toEqual` would find that extra member.
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    // As pages get it.
    const data = (value: object) => structuredClone(mapVevaviNode({ ...row, data_json: JSON.stringify(value) }).data);
    const item = { id: 'item', name: 'cat.png', kind: 'image' };
    // `own` stays because no test is kept for its name: only known members are checked.
    expect(data({ title: 'Cat', eyebrow: {}, items: 'none', draft: null, own: 1 })).toEqual({ title: 'Cat', own: 1 });
    expect(data({ title: 7, items: [item] })).toEqual({ title: '', items: [item] });
    expect(data({ title: 'Cat', items: [item, { name: 'dog.png' }] })).toEqual({ title: 'Cat', items: [item] });
    const generation = { kind: 'image', model: 'a', parameters: { quality: 'low' } };
    const draft = { prompt: 'A jar', requestedKind: 'image', generation };
    expect(data({ title: 'Cat', draft }).draft).toEqual(draft);
    // Each member is damaged by itself, and one wrong `model` takes the whole `generation` along.
    // The draft itself stays, as an empty object.
    const damaged = { prompt: {}, requestedKind: 'poem', generation: { ...generation, model: 1 }, apiTool: 'a' };
    expect(data({ title: 'Cat', draft: damaged }).draft).toEqual({});
    // Damage is reported once for each node id in the life of the module, and all these rows share
    // one id. A case with damaged data under the same id before this one would use up that single
    // report.
    expect(log).toHaveBeenCalledOnce();
    log.mockRestore();
  });
});

it('reads old and odd sessions, canvases and runs with their defaults', () => {
  expect(
    mapSessionSummary({ scope: 'canvas', approval_mode: null, thinking_level: 'extreme', model_id: null }),
  ).toEqual(expect.objectContaining({ scope: 'vevavi', approvalMode: 'smart' }));
  expect(mapSessionSummary({ thinking_level: null, model_id: null })).not.toHaveProperty('thinkingLevel');
  expect(mapSessionSummary({ thinking_level: 'max' }).thinkingLevel).toBe('max');
  expect(mapVevaviSummary({ pinned_at: '2026-01-01', archived_at: null })).toMatchObject({
    pinned: true,
    archived: false,
  });
  expect(mapOperationRun({ kernel: 'other', approval_json: '{"id":"approval"}' })).toMatchObject({
    kernel: 'tool_runtime',
    approval: { id: 'approval' },
  });
});

describe('the references of a message', () => {
  const reference = { nodeId: 'node', marker: '[1]', title: 'Cat' };
  const map = (references: unknown) => mapTimelineMessage({ references_json: JSON.stringify(references) }).references;

  it('are reduced to what pages know', () => {
    expect(map([{ ...reference, color: 'red' }])).toEqual([reference]);
    expect(map([])).toBeUndefined();
    expect(mapTimelineMessage({ references_json: null })).not.toHaveProperty('references');
  });

  // References are judged one by one, so a bad one costs only itself, whether it stands first or
  // last. When none is left, the member is absent rather than an empty list.
  it.each([
    ['too many', Array(65).fill(reference), Array(64).fill(reference)],
    ['no list', reference, undefined],
    ['a title too long', [reference, { ...reference, title: 'x'.repeat(161) }], [reference]],
    ['an empty id', [{ ...reference, nodeId: '' }, reference], [reference]],
    ['nothing', [null], undefined],
  ])('are left out where they are stored wrongly, and nothing else: %s', (_case, references, shown) => {
    expect(map(references)).toEqual(shown);
  });
});

it('leaves out what a node revision does not have', () => {
  const row = {
    id: 'revision',
    node_id: 'node',
    revision_number: 2,
    origin: 'agent',
    availability: 'managed',
    created_at: 'now',
  };
  const revision = {
    id: 'revision',
    nodeId: 'node',
    number: 2,
    origin: 'agent',
    availability: 'managed',
    createdAt: 'now',
  };
  expect(mapNodeRevision({ ...row, byte_size: null, recipe_json: null, locator: null })).toEqual({
    ...revision,
    sourceRevisionIds: [],
  });
  // A size of 0 bytes is a real value and must stay, unlike the null above.
  expect(
    mapNodeRevision({ ...row, byte_size: 0, recipe_json: '{"a":1}', source_revision_ids_json: '["one"]' }),
  ).toEqual({
    ...revision,
    byteSize: 0,
    recipe: { a: 1 },
    sourceRevisionIds: ['one'],
  });
});
