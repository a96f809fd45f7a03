/*
 * Runs the revision repository on a canvas from the shared fixture and reads the outcome back
 * through it and the document repository. Each test opens a canvas of its own, so numbering starts
 * anew. The cases follow a revision from its recording to later changes of its place, where
 * `availability` decides which writes take effect.
 */
import { describe, expect, it } from 'vitest';
import { openVevavi } from '../../../testing/vevavi-fixture.js';

/**
 * Only `b` starts with a revision, as it alone has a text. The first one recorded for `a`
 * therefore gets number 1.
 */
function open() {
  const canvas = openVevavi();
  canvas.addNodes({ id: 'a' }, { id: 'b', text: 'B' }, { id: 'c' });
  const { documents, nodeRevisions, vevaviId } = canvas;
  return {
    ...canvas,
    record: (input: Partial<Parameters<typeof nodeRevisions.record>[2]> = {}, nodeId = 'a') =>
      nodeRevisions.record(vevaviId, nodeId, { origin: 'user', availability: 'managed', ...input }),
    revisions: (nodeId = 'a') =>
      documents
        .listNodeRevisions([nodeId])
        .get(nodeId)!
        .map(({ number, availability, locator }) => [number, availability, locator]),
  };
}

describe('a revision of a file', () => {
  it('is read as it was recorded, and becomes the current one', () => {
    const { record, nodeRevisions, documents, vevaviId } = open();
    // A `byteSize` of 0 must survive as a size, while the empty strings at the end of the test
    // count as no value.
    const given = {
      id: 'first',
      contentKind: 'text',
      contentHash: 'a'.repeat(64),
      byteSize: 0,
      locator: 'a.md',
      artifactItemId: 'item',
      recipe: { prompt: 'A sky' },
      agentRunId: 'run',
    };
    const revision = record(given);
    expect(revision).toEqual({
      ...given,
      nodeId: 'a',
      number: 1,
      origin: 'user',
      availability: 'managed',
      sourceRevisionIds: [],
      createdAt: expect.any(String),
    });
    expect(nodeRevisions.find('a', 'first')).toEqual(revision);
    expect(nodeRevisions.find('b', 'first')).toBeUndefined();
    expect(documents.findDocumentNode(vevaviId, 'a')!.currentRevisionId).toBe('first');
    expect(record({ locator: '', contentKind: '' })).not.toHaveProperty('locator');
  });

  it('takes the place in the canvas folder from the one before', () => {
    const { record, revisions } = open();
    // The first revision is managed, so the second leaves its locator alone. The third takes
    // `a.md` over from the second, which ends as `metadata_only` without a locator.
    record({ locator: 'kept' });
    record({ availability: 'workspace', locator: 'a.md' });
    record({ availability: 'workspace', locator: 'a.md' });
    expect(revisions()).toEqual([
      [3, 'workspace', 'a.md'],
      [2, 'metadata_only', undefined],
      [1, 'managed', 'kept'],
    ]);
  });

  it('remembers what other cards held when it was made from them', () => {
    const { record, documents, vevaviId } = open();
    const { currentRevisionId } = documents.findDocumentNode(vevaviId, 'b')!;
    // `c` has no revision, `gone` is no card, and `b` counts once though it is named twice.
    expect(record({ sourceNodeIds: ['b', 'c', 'gone', 'b'] }).sourceRevisionIds).toEqual([currentRevisionId]);
  });

  it('needs a node, which may be in the trash', () => {
    const { record, documents, vevaviId } = open();
    documents.markNodesTrashed(vevaviId, [{ id: 'a' }], 'now');
    expect(record().number).toBe(1);
    expect(() => record({}, 'gone')).toThrow('Node does not exist');
  });

  it('changes its place only while the canvas folder holds its content', () => {
    const { record, revisions, nodeRevisions } = open();
    const { id: managed } = record({ locator: 'kept' });
    const { id: revisionId } = record({ availability: 'workspace', locator: 'a.md' });
    // Both ids get the same call, but only the second revision is in the workspace, so the first
    // stays at `kept`.
    for (const id of [managed, revisionId]) nodeRevisions.restoreWorkspaceLocator(id, 'b.md');
    expect(revisions()).toEqual([
      [2, 'workspace', 'b.md'],
      [1, 'managed', 'kept'],
    ]);
    const copy = { locator: 'copy', contentHash: 'b'.repeat(64), byteSize: 1 };
    // Once preserved, the revision is managed, and marking it right after changes nothing. In the
    // reverse order its locator would be cleared and the copy no longer taken.
    for (const id of [managed, revisionId]) {
      nodeRevisions.preserveWorkspaceRevisionAsManaged({ revisionId: id, ...copy });
      nodeRevisions.markWorkspaceRevisionMetadataOnly(id);
    }
    expect(revisions()).toEqual([
      [2, 'managed', 'copy'],
      [1, 'managed', 'kept'],
    ]);
    nodeRevisions.attachArtifactItem(managed, 'item');
    expect(nodeRevisions.find('a', managed)!.artifactItemId).toBe('item');
  });
});
