/*
 * Pins down what the document repository does with nodes, relations, files, trash and view of one
 * canvas. Each test starts from the same small set: a card without a file, one with a file, one in
 * the trash and one on another canvas. Most methods are tried on the last two, because they differ
 * in whether they reach into the trash and in whether they throw or do nothing when the canvas has
 * no such node. Lists are expected in the order of insertion, whatever order the ids were asked
 * in.
 */
import { describe, expect, it } from 'vitest';
import { openVevavi } from '../../../testing/vevavi-fixture.js';
import { addSession } from '../../asset-fabric/asset-fabric-fixture.js';

/** The canvas "project/canvas" with "a", "b" and "trashed", and another one with "foreign". */
function open() {
  const canvas = openVevavi();
  const { documents, vevaviId, database } = canvas;
  const data = { title: '' };
  addSession(database, 'other/1');
  documents.insertNode({ id: 'foreign', vevaviId: 'other/canvas', kind: 'artifact', x: 0, y: 0, data });
  canvas.addNodes({ id: 'a' }, { id: 'b', text: 'B' }, { id: 'trashed', text: 'C' });
  // From here on the node has two paths: `filePath` still says `trashed.md`, where the file
  // belongs on the canvas, and `trashPath` says where it waits.
  documents.markNodesTrashed(vevaviId, [{ id: 'trashed', trashPath: 'trash/c.md' }], '2030');
  return { ...canvas, data };
}

type Canvas = ReturnType<typeof open>;

describe('the revision of a canvas', () => {
  it('moves on only from the expected one', () => {
    const { documents, vevaviId } = open();
    // The canvas starts at 1 and the first call takes it to 5. The second still expects 1 and is
    // refused, so 6 is never written. A missing canvas is answered with false here, but reading
    // its revision throws.
    expect([
      documents.compareAndSetDocumentRevision(vevaviId, 1, 5),
      documents.compareAndSetDocumentRevision(vevaviId, 1, 6),
      documents.compareAndSetDocumentRevision('gone', 1, 6),
    ]).toEqual([true, false, false]);
    expect(documents.getDocumentRevision(vevaviId)).toBe(5);
    expect(() => documents.getDocumentRevision('gone')).toThrow('Vevavi does not exist');
  });
});

describe('nodes', () => {
  it('are listed in the order of their insertion, and only those of the canvas', () => {
    const { documents, vevaviId } = open();
    // `b` is asked for twice and comes once; the unknown and the foreign id are left out without
    // an error.
    const found = documents.findDocumentNodes(vevaviId, ['trashed', 'gone', 'b', 'a', 'b', 'foreign']);
    expect(found.map(({ id }) => id)).toEqual(['a', 'b', 'trashed']);
    expect(found[2]).toMatchObject({ trashedAt: '2030', filePath: 'trashed.md' });
    expect(documents.listActiveDocumentNodes(vevaviId)).toEqual([
      { id: 'a', kind: 'artifact', x: 0, y: 0, data: { title: 'a' } },
      { id: 'b', kind: 'artifact', x: 0, y: 0, currentRevisionId: expect.any(String), data: { title: 'b' } },
    ]);
    // The count includes the node in the trash, which the list of active nodes leaves out.
    expect(documents.countNodes(vevaviId)).toBe(3);
  });

  it('have a size of their own for the rules, and the one in their data for pages', () => {
    const { documents, vevaviId } = open();
    // The size is written as part of the data only. The plain node leaves it there, while the
    // record also lifts it out as `size`.
    documents.updateNodeData(vevaviId, 'a', { title: '', width: 320, height: 240 });
    expect(documents.findDocumentNode(vevaviId, 'a')).not.toHaveProperty('width');
    expect(documents.findNodeRecord(vevaviId, 'a')).toMatchObject({ size: { width: 320, height: 240 } });
  });

  it('come with the revisions of their file, the newest first', () => {
    const { documents, vevaviId, bindFile } = open();
    // The text of `b` made revision 1, so binding another file makes revision 2.
    bindFile('b', 'b.md', 'Second');
    expect(documents.findNodeRecord(vevaviId, 'a')).not.toHaveProperty('file');
    expect(documents.findNodeRecord(vevaviId, 'b')!.file!.revisions.map(({ number }) => number)).toEqual([2, 1]);
    // A card without revisions still has an entry, with an empty list, so callers can look up each
    // id they asked for.
    const revisions = documents.listNodeRevisions(['a', 'b', 'a']);
    expect([...revisions].map(([id, list]) => [id, list.length])).toEqual([
      ['a', 0],
      ['b', 2],
    ]);
  });

  // Each row is one way to write a single node, run by the same test: first on the node in the
  // trash, where it must succeed without bringing the node back, then on the foreign one, where it
  // must throw.
  it.each<[string, (canvas: Canvas, nodeId: string) => void]>([
    [
      'content',
      ({ documents, vevaviId, data }, id) =>
        documents.updateNodeDocument(vevaviId, id, { kind: 'artifact', x: 0, y: 0, data }),
    ],
    [
      'size',
      ({ documents, vevaviId, data }, nodeId) =>
        documents.updateNodeSize({ vevaviId, nodeId, data, width: 1, height: 1 }),
    ],
    ['data', ({ documents, vevaviId, data }, id) => documents.updateNodeData(vevaviId, id, data)],
    ['group', ({ documents, vevaviId }, id) => documents.setNodeGroup(vevaviId, id, 'group')],
    [
      'file',
      ({ documents, vevaviId }, nodeId) =>
        documents.updateNodeFileBinding({ vevaviId, nodeId, filePath: '', fileMtimeMs: 0 }),
    ],
  ])('must be there to get another %s, though they may be in the trash', (_case, write) => {
    const canvas = open();
    write(canvas, 'trashed');
    expect(canvas.documents.findDocumentNode(canvas.vevaviId, 'trashed')!.trashedAt).toBe('2030');
    expect(() => write(canvas, 'foreign')).toThrow('Node does not exist');
  });

  it('are written one by one, until one is missing', () => {
    const { documents, vevaviId, unitOfWork, data } = open();
    const moves = ['a', 'foreign'].map((nodeId) => ({ nodeId, x: 9, y: 9 }));
    // `a` is moved before `foreign` fails. It is back at 0 only because the unit of work rolls
    // back, so callers of the batch need a transaction around it.
    expect(() => unitOfWork.run(() => documents.updateNodePositions(vevaviId, moves))).toThrow(
      'Node foreign does not exist',
    );
    expect(documents.findDocumentNode(vevaviId, 'a')!.x).toBe(0);
    expect(() => documents.updateNodeDataBatch(vevaviId, [{ nodeId: 'gone', data }])).toThrow(
      'Node gone does not exist',
    );
  });

  it('may be missing where nobody needs to know', () => {
    const { documents, vevaviId, data } = open();
    // These four writers skip a node that the canvas does not have. The foreign node must come out
    // unchanged, which shows that they go by canvas as well as by id.
    documents.updateStoredNodeGeometry({ vevaviId, nodeId: 'foreign', width: 1, height: 1 });
    documents.updateNodeGroups(vevaviId, [{ nodeId: 'foreign', groupId: 'group' }]);
    documents.updateNodeFileMtime(vevaviId, 'foreign', 1);
    documents.updateNodeFromExternalFile(vevaviId, 'foreign', { kind: 'source', data, fileMtimeMs: 1 });
    expect(documents.findDocumentNode('other/canvas', 'foreign')).toEqual({
      id: 'foreign',
      kind: 'artifact',
      x: 0,
      y: 0,
      data,
    });
  });

  it('cannot be deleted while they have revisions', () => {
    const { documents, vevaviId } = open();
    // `b` has a revision that refers to it. The failed call deletes nothing, not even `a`, which
    // is why the next one can still count 1 for it.
    expect(() => documents.deleteNodes(vevaviId, ['a', 'b'])).toThrow('FOREIGN KEY');
    expect(documents.deleteNodes(vevaviId, ['a', 'gone', 'foreign'])).toBe(1);
  });
});

it('lists the members of groups, with or without those in the trash', () => {
  const { documents, vevaviId } = open();
  // The group id is stored as given: no node called `group` exists here.
  documents.updateNodeGroups(
    vevaviId,
    ['trashed', 'a'].map((nodeId) => ({ nodeId, groupId: 'group' })),
  );
  const members = [
    { id: 'a', groupId: 'group' },
    { id: 'trashed', groupId: 'group' },
  ];
  expect(documents.listGroupMembers(vevaviId, ['group', 'x'])).toEqual(members);
  expect(documents.listActiveGroupMembers(vevaviId, ['group'])).toEqual([members[0]]);
});

it('keeps one relation for each pair', () => {
  const { documents, vevaviId } = open();
  const edge = { vevaviId, source: 'a', target: 'b' };
  // The second insert has another id but the same pair, so it is refused and the relation keeps id
  // `1`.
  expect([1, 2].map((id) => documents.insertEdgeIfMissing({ ...edge, id: `${id}` }))).toEqual([true, false]);
  documents.insertEdgeIfMissing({ id: '3', vevaviId, source: 'b', target: 'trashed' });
  expect(documents.listDocumentEdges(vevaviId)).toEqual([
    { id: '1', source: 'a', target: 'b' },
    { id: '3', source: 'b', target: 'trashed' },
  ]);
  expect(documents.listNodeRelations(vevaviId, 'trashed')).toEqual([{ source: 'b', target: 'trashed' }]);
  // Direction matters: `b` to `a` matches nothing, and only `a` to `b` goes. That leaves `b` with
  // the relation to `trashed`, the one that the last call deletes.
  expect(documents.deleteEdges(vevaviId, [{ source: 'b', target: 'a' }, edge])).toBe(1);
  expect(documents.deleteNodeRelations(vevaviId, 'b')).toBe(1);
});

describe('the file of a node', () => {
  it('is that of a node on the canvas, unless its state is asked for', () => {
    const { documents, vevaviId } = open();
    expect(documents.listCardFileNames(vevaviId)).toEqual([{ id: 'b', filePath: 'b.md' }]);
    // Two different reasons for the same answer: `a` has no file, and `trashed` is off the canvas.
    // Only the file state below still answers for a node in the trash.
    expect(['a', 'trashed'].map((id) => documents.findCurrentRevisionNode(vevaviId, id))).toEqual([
      undefined,
      undefined,
    ]);
    expect(documents.findNodeFileState(vevaviId, 'trashed')).toEqual({
      filePath: 'trashed.md',
      data: { title: 'trashed' },
    });
  });

  it('shows another revision only while the node is on the canvas', () => {
    const { documents, vevaviId, data } = open();
    // No revision called `earlier` exists. The switch stores the id without looking for it, so the
    // caller has to make sure that it does.
    const change = { kind: 'source' as const, revisionId: 'earlier', data, filePath: 'c.md', fileMtimeMs: 1 };
    documents.switchCurrentRevision(vevaviId, 'b', change);
    expect(documents.findCurrentRevisionNode(vevaviId, 'b')).toEqual({
      filePath: 'c.md',
      currentRevisionId: 'earlier',
      data,
    });
    expect(() => documents.switchCurrentRevision(vevaviId, 'trashed', change)).toThrow('Node does not exist');
  });
});

it('takes each node to the trash and back once', () => {
  const { documents, vevaviId, data } = open();
  // A second trashing must fail, or it would overwrite the time and path of the first.
  expect(() => documents.markNodesTrashed(vevaviId, [{ id: 'trashed' }], '')).toThrow(
    'Node trashed is no longer on the active Vevavi',
  );
  documents.markNodesTrashed(vevaviId, [{ id: 'a', trashPath: '' }], '2031');
  // `b` is listed although it is not in the trash; the absent `trashedAt` tells it apart. An empty
  // `trashPath` reads back as none. The list for restoring, by contrast, leaves `b` out.
  expect(documents.listTrashNodes(vevaviId, ['a', 'b'])).toEqual([
    { id: 'a', trashedAt: '2031' },
    { id: 'b', filePath: 'b.md' },
  ]);
  expect(documents.listTrashRestoreNodes(vevaviId, ['trashed', 'b', 'a'])).toMatchObject([
    { id: 'a' },
    { id: 'trashed', trashPath: 'trash/c.md', filePath: 'trashed.md' },
  ]);
  const back = { id: 'trashed', x: 5, y: 6, data };
  documents.restoreNodes(vevaviId, [back]);
  // Restoring clears the time and the trash path but keeps `filePath`. After that the node no
  // longer counts as trashed, so the same call fails.
  expect(documents.listTrashNodes(vevaviId, ['trashed'])).toEqual([{ id: 'trashed', filePath: 'trashed.md' }]);
  expect(documents.findDocumentNode(vevaviId, 'trashed')).toMatchObject(back);
  expect(() => documents.restoreNodes(vevaviId, [back])).toThrow('Node trashed is no longer in Trash');
});

describe('the view', () => {
  it('is read back as written, one for each canvas', () => {
    const { documents, vevaviId } = open();
    // Dots are the default for a canvas whose view was never written.
    expect(documents.readView(vevaviId)).toEqual({ background: 'dots' });
    const view = { background: 'lines' as const, viewport: { x: 1.5, y: -2, zoom: 3 } };
    documents.writeView(vevaviId, view);
    expect(documents.readView(vevaviId)).toEqual(view);
    // Writing replaces the whole view: without a viewport in it, the earlier one is gone.
    documents.writeView(vevaviId, { background: 'plain' });
    expect(documents.readView(vevaviId)).toEqual({ background: 'plain' });
  });

  // One zoom is too small and one too large, while the 3 of the test before is accepted. Only the
  // viewport is dropped; the background stays.
  it.each([0.04, 3.5])('has no viewport with a zoom of %s', (zoom) => {
    const { documents, vevaviId } = open();
    documents.writeView(vevaviId, { background: 'lines', viewport: { x: 0, y: 0, zoom } });
    expect(documents.readView(vevaviId)).toEqual({ background: 'lines' });
  });
});
