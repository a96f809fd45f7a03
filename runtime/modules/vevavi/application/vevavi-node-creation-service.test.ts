/*
 * Puts cards on a canvas in every way that the creation service offers and checks what is left
 * behind. Each test opens a canvas of its own from the fixture, sets up existing cards with
 * addNodes, acts through creations and then reads the outcome back. Because node, files, shown,
 * stored and undoReasons are functions, each call reads the state of that moment, so a result kept
 * from before can be compared with a later one. Several tests compare shown() with stored(), so
 * that the changes sent out must add up to what was written.
 */
import { describe, expect, it, vi } from 'vitest';
import type { ArtifactItem } from '../../../../shared/contracts/assets.js';
import { openVevaviContent } from '../../../testing/vevavi-content-fixture.js';
import type { ImportedAsset } from '../ports/vevavi-document-host.js';

/**
 * The id decides the name too, so a test can foretell a card's title and its file: 'sky' gives
 * 'sky.png'.
 */
const image = (id: string): ImportedAsset => ({
  id,
  name: `${id}.png`,
  kind: 'image',
  localPath: `/downloads/${id}.png`,
  size: 1,
});

describe('a new card', () => {
  // Each row is the input and the data it must lead to. Text is trimmed, so ' Sky ' becomes 'Sky',
  // and a prompt of nothing but spaces leaves no prompt in the draft at all.
  it.each([
    [{}, { title: '', draft: {} }],
    [{ initial: { title: ' Sky ', prompt: '  ' } }, { title: 'Sky', draft: {} }],
    [
      { initial: { prompt: ' A cloud ' }, requestedKind: 'image' as const, generation: { kind: 'image' as const } },
      { title: '', draft: { prompt: 'A cloud', requestedKind: 'image', generation: { kind: 'image' } } },
    ],
  ])('that is a draft keeps what it is to become, and has no file: %o', (input, data) => {
    const { creations, vevaviId, node, files } = openVevaviContent();
    const id = creations.addDraft({ sessionOrVevaviId: vevaviId, ...input });
    expect(node(id)).toMatchObject({ kind: 'instruction', position: { x: 1_000, y: 0 } });
    expect(node(id).data).toEqual({ eyebrow: 'DRAFT NODE', status: 'ready', ...data });
    // Only an instruction without a draft is given bindFiles, so nothing is written here.
    expect(files()).toEqual({});
  });

  it('with a text has it in a file', () => {
    const { creations, sessionId, node, files, shown, stored, undoReasons } = openVevaviContent();
    const data = { title: 'Plan', description: ' One\n\nTwo ' };
    // The session id serves as well as the canvas id that the drafts above use, since getVevaviId
    // is asked first in either case.
    const id = creations.addNode({
      sessionOrVevaviId: sessionId,
      kind: 'instruction',
      data,
      position: { x: 1.5, y: 0 },
    });
    // The file is named after the node. Spaces around the description go, the blank line inside it
    // stays, and one line break ends the file.
    expect(files()).toEqual({ [`${id}.md`]: '# Plan\n\nOne\n\nTwo\n' });
    // Coordinates are kept whole: 1.5 becomes 2.
    expect(node(id).position).toEqual({ x: 2, y: 0 });
    expect(shown()).toEqual(stored());
    expect(undoReasons()).toEqual(['Added a text']);
  });

  it('belongs to the open group in whose frame it lies', () => {
    const { addNodes, creations, vevaviId, node, shown, stored, revisions } = openVevaviContent();
    // The count starts at 0, so that the 2 expected below can only come from the cards that join.
    const frame = { width: 900, height: 600, groupMemberCount: 0 };
    addNodes({ id: 'open', kind: 'group', data: frame });
    addNodes({ id: 'closed', kind: 'group', x: 2_000, data: { ...frame, collapsed: true } });
    const groupOf = (x: number, y: number) =>
      node(creations.addDraft({ sessionOrVevaviId: vevaviId, position: { x, y } })).groupId;
    // The corners at 800 and 850 both lie inside the frame, which ends at 900, yet only the first
    // card belongs to it: a corner inside is not enough. The last point lies within the frame of
    // the collapsed group, which takes in no card.
    expect([groupOf(100, 100), groupOf(800, 100), groupOf(850, 100), groupOf(2_010, 10)]).toEqual([
      'open',
      'open',
      undefined,
      undefined,
    ]);
    expect(node('open').data).toMatchObject({ ...frame, groupMemberCount: 2 });
    expect(shown()).toEqual(stored());
    // Each of the four drafts is a change of its own, so it takes four steps back until the member
    // count is 0 again.
    for (let count = 0; count < 4; count += 1) revisions.restoreLatest(vevaviId, 'undo');
    expect(node('open').data).toMatchObject(frame);
  });

  it('belongs to no group when it is for the pieces of a picture, which go where all have room', () => {
    const { addNodes, creations, vevaviId, node } = openVevaviContent();
    addNodes({ id: 'group', kind: 'group', data: { width: 900, height: 600 } });
    const groupFor = (mode: 'crop' | 'split') => {
      const imageTransform = { mode, sourceVersionId: 'version' };
      return node(creations.addDraft({ sessionOrVevaviId: vevaviId, position: { x: 100, y: 100 }, imageTransform }))
        .groupId;
    };
    // Both drafts are put at the same point, so the mode alone makes the difference: cards with
    // mode 'split' are filtered out before groupByPlace sees them.
    expect([groupFor('crop'), groupFor('split')]).toEqual(['group', undefined]);
  });

  it('begins where the user points, whatever it is to become, and the draft of a text enlarges no group', () => {
    const { addNodes, creations, vevaviId, node } = openVevaviContent();
    const frame = { width: 300, height: 200 };
    const point = { x: 40, y: 150 };
    // The photo begins only 10 to the right of and below the point, so a card that kept clear of
    // others could not stay there.
    addNodes({ id: 'group', kind: 'group', data: frame }, { id: 'photo', x: 50, y: 160 });
    // Text has to come first. The drafts after it may enlarge the group, and the frame could then
    // no longer be compared with its first size.
    for (const requestedKind of ['text', 'image', 'video'] as const) {
      const id = creations.addDraft({ sessionOrVevaviId: vevaviId, position: point, isByUser: true, requestedKind });
      expect(node(id)).toMatchObject({ position: point, groupId: 'group' });
      if (requestedKind === 'text') expect(node('group').data).toMatchObject(frame);
    }
  });

  it('enlarges the group in which the user makes it without room, but over no other card', () => {
    const { addNodes, creations, vevaviId, node, revisions, shown, stored } = openVevaviContent();
    const frame = { width: 400, height: 300 };
    // This card begins 20 to the right of the group and is as high as the group, so the frame has
    // no way to grow to the right.
    addNodes({ id: 'group', kind: 'group', data: frame }, { id: 'beside', x: 420, data: { width: 100, height: 300 } });
    const make = (x: number, y: number) =>
      creations.addDraft({ sessionOrVevaviId: vevaviId, position: { x, y }, isByUser: true, requestedKind: 'image' });
    // From y 200 only 100 of the height is left, too little for the card, so the frame must grow
    // downwards.
    expect(node(make(100, 200)).groupId).toBe('group');
    const grown = node('group').data;
    expect(grown.width).toBe(frame.width);
    expect(grown.height).toBeGreaterThan(frame.height);
    expect(shown()).toEqual(stored());
    // Further right the card lacks width, but growing there would cover the other card. It joins
    // the group all the same, and the frame stays as it is.
    expect(node(make(300, 60)).groupId).toBe('group');
    expect(node('group').data).toMatchObject({ width: grown.width, height: grown.height });
    // The growth is written in the same change as the card, so undoing the two cards brings back
    // the first frame as well.
    for (let count = 0; count < 2; count += 1) revisions.restoreLatest(vevaviId, 'undo');
    expect(node('group').data).toMatchObject(frame);
  });

  it('is connected to its sources, members standing in for their group', () => {
    const canvas = openVevaviContent();
    const { addNodes, creations, vevaviId, node, lastChanges } = canvas;
    addNodes({ id: 'group', kind: 'group' }, { id: 'a', groupId: 'group' }, { id: 'b', groupId: 'group' });
    const id = creations.addNodeWithSources({
      sessionOrVevaviId: vevaviId,
      kind: 'artifact',
      data: { title: '' },
      sourceNodeIds: ['group'],
    });
    expect(node(id).position.y).toBe(2);
    // An array in toMatchObject must match in length too, so this also rules out a line from the
    // group itself. The node comes before the edges that point to it.
    expect(lastChanges()).toMatchObject([
      { type: 'node.upsert', node: { id } },
      { type: 'edge.upsert', edge: { source: 'a', target: id } },
      { type: 'edge.upsert', edge: { source: 'b', target: id } },
    ]);
  });

  it('is connected in pages to what the work had as its source', () => {
    const { addNodes, creations, vevaviId, shown, stored } = openVevaviContent();
    addNodes({ id: 'a' });
    const node = { sessionOrVevaviId: vevaviId, data: { title: '' } };
    const work = creations.addNodeWithSources({ ...node, kind: 'operation', sourceNodeIds: ['a'] });
    const result = creations.addNodeWithSources({ ...node, kind: 'artifact', sourceNodeIds: [work] });
    // Two edges are written, from 'a' to the work and from the work to the result. A single one is
    // shown, which passes over the work.
    expect(shown().edges).toMatchObject([{ source: 'a', target: result }]);
    expect(shown()).toEqual(stored());
  });

  it('leaves nothing behind when the unit of work fails that it belongs to', () => {
    const { creations, vevaviId, unitOfWork, files, stored } = openVevaviContent();
    const before = stored();
    const fail = () => {
      const source = creations.addNode({
        sessionOrVevaviId: vevaviId,
        kind: 'instruction',
        data: { title: 'Plan' },
      });
      creations.addDraft({ sessionOrVevaviId: vevaviId, sourceNodeIds: [source] });
      // The file must exist before the failure. Otherwise the empty list at the end would also
      // hold if nothing had ever been written.
      expect(Object.keys(files())).toHaveLength(1);
      throw new Error('No');
    };
    expect(() => unitOfWork.run(fail)).toThrow('No');
    expect(stored()).toEqual(before);
    expect(files()).toEqual({});
  });
});

describe('imported files', () => {
  it('become cards around the place where they were dropped', () => {
    const { creations, sessionId, recorded, notices, host, node, files, shown, stored, undoReasons } =
      openVevaviContent();
    // The spy only records; without a mock implementation the call still reaches the host's own
    // method.
    const markVersionUsed = vi.spyOn(host, 'markVersionUsed');
    const assets = [image('sky'), image('sea')];
    const { nodeIds } = creations.addImportedAssetsWithResult({ sessionId, assets, position: { x: 0, y: 0 } });
    const cards = nodeIds.map(node);
    expect(cards.map(({ data }) => data)).toMatchObject([
      { eyebrow: 'NODE FILE', title: 'sky.png', description: 'Local file', badge: 'Indexed', items: [recorded[0]] },
      { title: 'sea.png', items: [recorded[1]] },
    ]);
    // The two are arranged around the drop at x 0, so one begins to its left and the other to its
    // right.
    expect(cards[0]!.position.x).toBeLessThan(0);
    expect(cards[1]!.position.x).toBeGreaterThan(0);
    expect(markVersionUsed.mock.calls).toEqual([
      [sessionId, 'sky v1'],
      [sessionId, 'sea v1'],
    ]);
    expect(files()).toEqual({ 'sky.png': 'sky', 'sea.png': 'sea' });
    // One notice and one undo step stand for the whole import, however many files it has.
    expect(notices).toEqual(['2 copied']);
    expect(undoReasons()).toEqual(['Imported 2 files']);
    expect(shown()).toEqual(stored());
  });

  it('that are a mask stand small below their picture, between no other cards, and go with what is made with them', () => {
    const { addNodes, creations, sessionId, node, shown, undoReasons, revisions } = openVevaviContent();
    addNodes({ id: 'photo', kind: 'source', data: { items: [{ id: 'sky', name: 'sky.png', kind: 'image' }] } });
    // Shows where a draft goes without a mask, as the measure for the one made with it. It is
    // undone at once so that it takes up no room.
    const unmasked = node(creations.addDraft({ sessionOrVevaviId: sessionId, sourceNodeIds: ['photo'] }));
    revisions.restoreLatest(sessionId, 'undo');
    const input = { sessionId, assets: [image('mask')], sourceNodeIds: ['photo'], isMask: true };
    const mask = node(creations.addImportedAssets(input)!);
    const draft = () =>
      creations.addDraft({ sessionOrVevaviId: sessionId, sourceNodeIds: ['photo', mask.id], requestedKind: 'image' });
    const made = node(draft());
    expect(mask.data).toMatchObject({ width: 78, height: 59 });
    expect(made.position).toEqual(unmasked.position);
    // The 78 is the mask's own width, so its right edge ends 64 before the draft begins. With a
    // draft at x 1000 the mask would begin at 858.
    expect(mask.position).toEqual({ x: made.position.x - 64 - 78, y: made.position.y + 117 + 32 });
    // No edge led from the mask yet, so the draft took over the mask's undo step instead of
    // opening another.
    expect(undoReasons()).toHaveLength(1);
    // Another one made with the same mask is a step of its own.
    draft();
    // The first draft has left an edge from the mask, so #stepOf no longer answers the mask's
    // step.
    expect(undoReasons()).toHaveLength(2);
    // The first undo removes the second draft, the next one the mask together with the first
    // draft.
    for (let count = 0; count < 2; count += 1) revisions.restoreLatest(sessionId, 'undo');
    expect(shown().nodes.map(({ id }) => id)).toEqual(['photo']);
  });

  it('stand beside their sources, or else where any new card would', () => {
    const { addNodes, creations, sessionId, node } = openVevaviContent();
    addNodes({ id: 'a' });
    const add = (id: string, sourceNodeIds?: string[]) =>
      node(creations.addImportedAssets({ sessionId, assets: [image(id)], sourceNodeIds })!).position;
    // Neither has a position, so the host is asked for places in both cases; only the second
    // passes a source along, and its y differs by 1.
    expect([add('alone'), add('beside', ['a'])]).toEqual([
      { x: 923, y: -58 },
      { x: 923, y: -57 },
    ]);
  });

  it('are undone together when one of them fails', () => {
    const { creations, sessionId, host, notices, files, stored } = openVevaviContent();
    const before = stored();
    // Taken before the spy replaces it, since the mock would otherwise call itself without end.
    const { insertImportedNodes } = host;
    vi.spyOn(host, 'insertImportedNodes').mockImplementation((input) => {
      // One card with its file really goes in before the error, so there is something to undo.
      insertImportedNodes({ ...input, cards: input.cards.slice(0, 1) });
      throw new Error('The disk is full');
    });
    const assets = [image('sky'), image('sea')];
    expect(() => creations.addImportedAssets({ sessionId, assets })).toThrow('The disk is full');
    expect(stored()).toEqual(before);
    expect(files()).toEqual({});
    // The notice is sent only after the commit, which the error never lets finish.
    expect(notices).toEqual([]);
  });

  it('change nothing when there are none', () => {
    const { creations, sessionId, deltas, notices } = openVevaviContent();
    // An empty list returns before an id is made or the host is asked, so there is no first node
    // to name.
    expect(creations.addImportedAssets({ sessionId, assets: [] })).toBeUndefined();
    expect([...deltas, ...notices]).toEqual([]);
  });

  it('go into the library as copies, without a card', async () => {
    const { creations, sessionId, deltas } = openVevaviContent();
    const listed = await creations.addImportedAssetsToLibrary(sessionId, [image('sky'), image('sea')]);
    // Several copies run at once, but each is stored under its index, so the list keeps the order
    // given. The paths are those of the copies, not of the downloads.
    expect(listed.map(({ assetId }) => assetId)).toEqual(['/managed/sky.png', '/managed/sea.png']);
    expect(deltas).toEqual([]);
  });
});

it('restores an earlier version as a card of its own', () => {
  const { creations, sessionId, node, files } = openVevaviContent();
  const item: ArtifactItem = { id: 'item', name: 'sky.png', kind: 'image' };
  const first = node(creations.restoreArtifactVersion(sessionId, item, 2));
  // The version appears in the title, while the item is passed on as it is and its id is kept as
  // the reference.
  expect(first).toMatchObject({
    kind: 'artifact',
    position: { x: 1_000, y: 0 },
    data: { title: 'sky.png · v2', badge: 'Historical version', items: [item], referenceArtifactItemId: 'item' },
  });
  expect(files()).toEqual({ 'sky.png': 'item' });
});
