/*
 * Checks how ids given by a caller are resolved, validated and expanded, on a fixture canvas that
 * each test opens anew. The expected lists fix the order of results as well as their content, so a
 * change of order fails here too.
 */
import { describe, expect, it } from 'vitest';
import { openVevavi } from '../../../testing/vevavi-fixture.js';

function open() {
  const canvas = openVevavi();
  canvas.addNodes(
    { id: 'a' },
    { id: 'group', kind: 'group' },
    { id: 'empty', kind: 'group' },
    { id: 'b', groupId: 'group' },
    { id: 'c', groupId: 'group' },
    { id: 'work', kind: 'operation' },
  );
  // The trashed "c" stays a member of its group and still passes validation, as the expectations
  // below show.
  canvas.documents.markNodesTrashed(canvas.vevaviId, [{ id: 'c' }], 'now');
  return canvas;
}

describe('the identity of a canvas and its nodes', () => {
  it('is found by a session or by the canvas', () => {
    const { identity, sessionId, vevaviId } = open();
    expect([sessionId, vevaviId].map((id) => identity.resolveVevaviId(id))).toEqual([vevaviId, vevaviId]);
    // "a" is the id of a node, which names neither a session nor a canvas.
    expect(() => identity.resolveVevaviId('a')).toThrow('Vevavi does not exist');
  });

  it('names all nodes that the canvas lacks', () => {
    const { identity, vevaviId } = open();
    expect(identity.validateNodeIds(vevaviId, ['c', 'a', 'c'])).toEqual(['c', 'a']);
    expect(() => identity.validateNodeIds(vevaviId, ['x', 'a', 'y', 'x'])).toThrow(
      'Vevavi nodes do not exist or do not belong to the current Session: x, y',
    );
  });

  it('puts members in the place of their group', () => {
    const { identity, vevaviId } = open();
    expect(identity.expandGroupNodeIds(vevaviId, ['group', 'a', 'empty'])).toEqual(['b', 'c', 'a']);
    // The group expands to "b" and "c", but "c" was already named before it, so its first place
    // counts and "b" follows.
    expect(identity.expandGroupNodeIds(vevaviId, ['c', 'group'])).toEqual(['c', 'b']);
  });

  it('refuses agent work as a source, also inside a group', () => {
    const { identity, vevaviId, documents } = open();
    // The operation now sits in "empty", so it is found only if groups are expanded before kinds
    // are checked.
    documents.setNodeGroup(vevaviId, 'work', 'empty');
    expect(identity.resolveSemanticSourceNodeIds(vevaviId, ['group'])).toEqual(['b', 'c']);
    expect(() => identity.resolveSemanticSourceNodeIds(vevaviId, ['a', 'empty'])).toThrow(
      'Artifact sources cannot use Tool execution-history nodes: work',
    );
  });

  it('connects a pair of nodes once', () => {
    const { identity, sessionId, vevaviId, documents } = open();
    identity.insertEdge(sessionId, 'a', 'b');
    identity.insertEdge(vevaviId, 'a', 'b');
    expect(documents.listEdges(vevaviId)).toEqual([{ source: 'a', target: 'b' }]);
  });
});
