/*
 * Sends picture transformations to an opened project and checks the canvas, the recorded runs and
 * the pixels that come out. writePicture puts the position of each pixel into its color, and
 * corners reads the first and the last pixel of a result, which tells what part of the source it
 * shows. openPicture places such a picture on a canvas and returns the helpers that make drafts,
 * send the command and read back the outcome. Beside single edits, the cases cover sets of pieces,
 * undo, lack of space, stopping and damaged input.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import type { Size } from '../../shared/contracts/foundation.js';
import type { ImageTransform } from '../../shared/contracts/image-transform.js';
import { overlapOf } from '../modules/vevavi/layout/rectangles.js';
import { estimateVevaviNodeSize } from '../modules/vevavi/layout/vevavi-node-size.js';
import { fileContentIdentity } from '../project-folder/atomic-files.js';
import { openProject } from './command-fixture.js';

/** Each pixel says where it stands, so a cropped picture proves what it was cut from. */
async function writePicture(path: string, width: number, height: number): Promise<void> {
  const pixels = Buffer.alloc(width * height * 3);
  for (let index = 0; index < width * height; index += 1) {
    // Red is the column and green the row. In a picture 101 wide, index 205 is column 3 of row 2
    // and becomes [3, 2, 7]. One byte holds up to 255, so a picture with more than 256 columns or
    // rows would repeat its values.
    pixels.set([index % width, Math.floor(index / width), 7], index * 3);
  }
  await sharp(pixels, { raw: { width, height, channels: 3 } })
    .png()
    .toFile(path);
}

/** A canvas with a picture of 101 × 60 pixels, and a draft that is to get a new version of it. */
async function openPicture() {
  const project = await openProject();
  const { services, folder, send, sessionId, vevaviId } = project;
  const localPath = join(folder, 'boat.png');
  await writePicture(localPath, 101, 60);
  const { byteSize: size, contentHash } = fileContentIdentity(localPath);
  const { nodeId: sourceNodeId, items } = await services.piArtifactCollectionDelivery.deliver(sessionId, {
    title: 'Boat',
    description: '',
    provider: 'test',
    items: [{ id: 'boat', name: 'boat.png', kind: 'image', localPath, size, contentHash, width: 101, height: 60 }],
  });
  const { versionId } = items[0]!.assetRef!;
  type Mode = 'crop' | 'split' | 'orient' | 'upscale';
  // The source decides which card the draft is joined to. The version stays that of the first
  // picture, even when another card is given.
  const draft = async (mode: Mode = 'crop', source = sourceNodeId, draftShape?: Size) => {
    const created = await send({
      type: 'vevavi.node.create',
      sessionId,
      kind: 'instruction',
      draft: true,
      requestedKind: 'image',
      title: 'Crop',
      sourceNodeIds: [source],
      draftImageTransform: { mode, sourceVersionId: versionId },
      draftShape,
    });
    return created.nodeIds![0]!;
  };
  const canvas = () => services.vevaviStateReads.getVevavi(vevaviId);
  return {
    ...project,
    sourceNodeId,
    draft,
    canvas,
    // The changes are spread last, so they win over these defaults. Without a targetNodeId among
    // them, the result goes to a new card.
    transform: (changes: Partial<ImageTransform>) =>
      send({
        type: 'image.transform.run',
        sessionId,
        sourceNodeId,
        versionId,
        fit: 'inside',
        format: 'png',
        quality: 90,
        withoutEnlargement: true,
        ...changes,
      }),
    /** The picture of a card, as its pixels say where they come from. */
    async corners(nodeId: string) {
      const [item] = canvas().nodes.find(({ id }) => id === nodeId)!.data.items!;
      // Without alpha a pixel has three bytes. The first two of the data are column and row of the
      // top left pixel, and the range from -3 to -1 gives those of the bottom right one, without
      // its blue.
      const { data, info } = await sharp(readFileSync(item!.localPath!))
        .removeAlpha()
        .raw()
        .toBuffer({ resolveWithObject: true });
      // The size noted on the card has to be that of the file itself.
      expect(item).toMatchObject({ width: info.width, height: info.height });
      return { from: [...data.subarray(0, 2)], to: [...data.subarray(-3, -1)] };
    },
    // Sorted in the order in which the runs were added, so the tests can compare them by position.
    runs: () => project.database.prepare('SELECT status, node_id FROM agent_runs ORDER BY rowid').all(),
  };
}

it('crops into the card that asked, to the pixel, and leaves the source as it was', async () => {
  const { transform, draft, canvas, corners, sourceNodeId, runs, services, sessionId } = await openPicture();
  const targetNodeId = await draft();
  await transform({ targetNodeId, crop: { left: 10, top: 5, width: 50, height: 20 } });
  // From left 10, a width of 50 reaches column 59; from top 5, a height of 20 reaches row 24.
  expect(await corners(targetNodeId)).toEqual({ from: [10, 5], to: [59, 24] });
  expect(await corners(sourceNodeId)).toEqual({ from: [0, 0], to: [100, 59] });
  const { nodes, edges } = canvas();
  // The source and the filled draft: a result that has a target adds no card.
  expect(nodes).toHaveLength(2);
  expect(edges).toMatchObject([{ source: sourceNodeId, target: targetNodeId }]);
  expect(runs()).toEqual([{ status: 'completed', node_id: targetNodeId }]);

  // Nobody was allowed to look at it, and the card says so.
  const { badge, items } = nodes.find(({ id }) => id === targetNodeId)!.data;
  expect(badge).toBe(services.workspaceCopy('artifact.badge.unverified'));
  // Follows the picture on the card back to the tool call that made it, which has to be recorded
  // for this session and as completed.
  const { agentToolCallId = '' } = services.artifactVersionReads.get(items![0]!.id)!;
  expect(services.agentToolCallReads.get(agentToolCallId)).toMatchObject({ sessionId, status: 'completed' });
});

// A quarter turn clockwise brings the bottom left pixel [0, 59] to the top left. The crop covers
// columns 3 to 7 and rows 4 to 9, so after half a turn [7, 9] comes first and [3, 4] last; turning
// first would cut out other pixels. Doubling with the nearest kernel repeats pixels and does not
// blend them, so the corners keep their exact values.
it.each<[name: string, changes: Partial<ImageTransform>, corners: { from: number[]; to: number[] }]>([
  ['turns', { rotate: 90 }, { from: [0, 59], to: [100, 0] }],
  ['mirrors', { flipHorizontal: true }, { from: [100, 0], to: [0, 59] }],
  [
    'crops before it turns',
    { crop: { left: 3, top: 4, width: 5, height: 6 }, rotate: 180 },
    { from: [7, 9], to: [3, 4] },
  ],
  [
    'enlarges without making up pixels',
    { width: 202, height: 120, withoutEnlargement: false, kernel: 'nearest' },
    { from: [0, 0], to: [100, 59] },
  ],
])('%s', async (_name, changes, corners) => {
  const picture = await openPicture();
  const targetNodeId = await picture.draft();
  await picture.transform({ targetNodeId, ...changes });
  expect(await picture.corners(targetNodeId)).toEqual(corners);
});

// The last value is the width of the result's card as a share of the source's card. A crop keeps
// 75 of 101 columns, a turned picture is 60 wide where the source is 101, and an enlarged one
// shows the same content and so keeps the full width.
it.each<['crop' | 'orient' | 'upscale', Size, Partial<ImageTransform>, widthOfSource: number]>([
  ['crop', { width: 75, height: 60 }, { crop: { left: 0, top: 0, width: 75, height: 60 } }, 75 / 101],
  ['orient', { width: 60, height: 101 }, { rotate: 90 }, 60 / 101],
  ['upscale', { width: 202, height: 120 }, { width: 202, height: 120, withoutEnlargement: false }, 1],
])('shows the result of %s at the scale of a picture that was enlarged', async (mode, shape, changes, share) => {
  const { draft, transform, canvas, services, sessionId, sourceNodeId } = await openPicture();
  const size = (nodeId: string) => estimateVevaviNodeSize(canvas().nodes.find(({ id }) => id === nodeId)!);
  const firstSize = size(sourceNodeId);
  // The source card is three times its first size, so a result measured by its pixels alone would
  // come out too small beside it.
  const enlarged = { width: firstSize.width * 3, height: firstSize.height * 3 };
  services.vevaviNodeGeometryMutations.resize({ sessionOrVevaviId: sessionId, nodeId: sourceNodeId, ...enlarged });
  const targetNodeId = await draft(mode, sourceNodeId, shape);
  const before = size(targetNodeId);
  await transform({ targetNodeId, ...changes });
  // The draft was given the shape of the result beforehand, so the card must not change its size
  // when the picture arrives.
  expect(size(targetNodeId)).toEqual(before);
  // Two digits allow a difference of less than 0.005, which leaves room for rounded card sizes.
  expect(before.width / size(sourceNodeId).width).toBeCloseTo(share, 2);
});

it('puts further pieces beside their source, joined to it, and one undo takes each back', async () => {
  const { transform, draft, canvas, corners, sourceNodeId, send, sessionId, database } = await openPicture();
  const targetNodeId = await draft('split');
  const right = { left: 50, top: 0, width: 51, height: 60 };
  // This first piece fills the draft itself, so only the next two add cards.
  await transform({ targetNodeId, crop: { left: 0, top: 0, width: 50, height: 60 } });
  // Both ways to ask for one more: at the card that has the first, and at none.
  await transform({ targetNodeId, crop: right });
  await transform({ crop: right });
  const { nodes, edges } = canvas();
  const pieces = nodes.filter(({ id }) => id !== sourceNodeId && id !== targetNodeId);
  expect(pieces).toHaveLength(2);
  for (const { id } of pieces) expect(await corners(id)).toEqual({ from: [50, 0], to: [100, 59] });
  // All three edges start at the source. A further piece asked for at the first one's card is
  // therefore not joined to that card.
  expect(edges.map(({ source }) => source)).toEqual(Array(3).fill(sourceNodeId));
  const status = database.prepare('SELECT status FROM sessions WHERE id = ?').pluck().get(sessionId);
  expect(status).not.toBe('running');
  await send({ type: 'vevavi.undo', sessionId });
  // Four cards before, three after: the undo takes back the latest piece and leaves the one before
  // it.
  expect(canvas().nodes).toHaveLength(3);
});

it('makes all pieces of a picture with one command, in order, or none after one that fails', async () => {
  const { transform, draft, canvas, corners, sourceNodeId, runs } = await openPicture();
  const targetNodeId = await draft('split');
  const column = (left: number, width = 20) => ({ left, top: 0, width, height: 60 });
  await transform({ targetNodeId, pieces: [column(0), column(20), column(40)] });
  const pieces = canvas().nodes.filter(({ id }) => id !== sourceNodeId);
  // The left edges come back in the order in which the pieces were asked for, as the cards stand
  // on the canvas in that order.
  expect(await Promise.all(pieces.map(async ({ id }) => (await corners(id)).from))).toEqual([
    [0, 0],
    [20, 0],
    [40, 0],
  ]);
  // The first piece goes into the card that asked, and one run covers all three.
  expect(pieces[0]!.id).toBe(targetNodeId);
  expect(runs()).toEqual([{ status: 'completed', node_id: targetNodeId }]);

  const next = await draft('split');
  // The second piece would span columns 90 to 109, but the picture ends at column 100. It fails
  // between two pieces that are fine.
  const damaged = { targetNodeId: next, pieces: [column(0), column(90), column(20)] };
  await expect(transform(damaged)).rejects.toThrow('bad extract area');
  // The source, the three earlier pieces and the new draft. The piece that came before the bad one
  // is not left behind.
  expect(canvas().nodes).toHaveLength(5);
  // The card is a draft for splitting again, which is what lets the next command use it.
  expect(canvas().nodes.find(({ id }) => id === next)?.data.draft?.imageTransform).toMatchObject({ mode: 'split' });
  expect(runs()).toMatchObject([{}, { status: 'failed' }]);
  await transform({ targetNodeId: next, pieces: [column(0), column(20)] });
  expect(await corners(next)).toMatchObject({ from: [0, 0] });
  // The first of the two pieces fills the draft, so only one card is added to the five.
  expect(canvas().nodes).toHaveLength(6);
});

it('leaves no piece when the disk is full at the third of four, and makes each once when there is room again', async () => {
  const { transform, draft, canvas, services, sourceNodeId } = await openPicture();
  const targetNodeId = await draft('split');
  // Keeps the item IDs beside the card IDs, so the comparison notices a changed picture as well as
  // an added card.
  const pictures = () => canvas().nodes.map(({ id, data }) => ({ id, items: data.items?.map((item) => item.id) }));
  const before = pictures();
  const pieces = [0, 20, 40, 60].map((left) => ({ left, top: 0, width: 20, height: 60 }));
  const { piArtifactCollectionDelivery: delivery } = services;
  // Bound before the spy takes its place, so that the first two calls reach the real delivery.
  const deliver = delivery.deliver.bind(delivery);
  const full = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
  // Rejecting is the lasting behavior. The two implementations for one call each are used up
  // first, so the failures begin with the third delivery.
  const delivered = vi.spyOn(delivery, 'deliver').mockRejectedValue(full);
  delivered.mockImplementationOnce(deliver).mockImplementationOnce(deliver);
  await expect(transform({ targetNodeId, pieces })).rejects.toThrow('ENOSPC');
  // More than two and not exactly three, which leaves open whether a failed delivery is tried
  // again.
  expect(delivered.mock.calls.length).toBeGreaterThan(2);
  expect(pictures()).toEqual(before);

  delivered.mockRestore();
  await transform({ targetNodeId, pieces });
  // Four pieces and not six: the two that had been delivered before the failure do not turn up a
  // second time.
  expect(canvas().nodes.filter(({ id }) => id !== sourceNodeId)).toHaveLength(4);
});

it('leaves no piece when the database has no room at the third of four, and the card is free again once it has', async () => {
  const { transform, draft, canvas, services, sourceNodeId, database, runs } = await openPicture();
  const targetNodeId = await draft('split');
  // SQLite refuses to let the database grow beyond this number of pages and reports it as full.
  const limit = (pages: number) => database.pragma(`max_page_count = ${pages}`);
  const pictures = () => canvas().nodes.map(({ id, data }) => ({ id, items: data.items?.map((item) => item.id) }));
  const before = pictures();
  const pieces = [0, 20, 40, 60].map((left) => ({ left, top: 0, width: 20, height: 60 }));
  const { piArtifactCollectionDelivery: delivery } = services;
  const deliver = delivery.deliver.bind(delivery);
  const delivered = vi.spyOn(delivery, 'deliver').mockImplementation((...call) => {
    // The call under way is already counted, so this holds from the third delivery on. VACUUM
    // gives up the free pages first, since they could still take new data; with the limit at the
    // pages in use, there is no room to grow.
    if (delivered.mock.calls.length > 2) {
      database.exec('VACUUM');
      limit(database.pragma('page_count', { simple: true }) as number);
    }
    return deliver(...call);
  });
  await expect(transform({ targetNodeId, pieces })).rejects.toThrow('database or disk is full');
  delivered.mockRestore();
  // Makes room again before the run is looked at, because its failed status has to be written to
  // the same database. The wait below allows for that write coming later than the rejection.
  limit(1_000_000);
  await vi.waitFor(() => expect(runs()).toMatchObject([{ status: 'failed' }]), { timeout: 10_000 });
  expect(pictures()).toEqual(before);
  await transform({ targetNodeId, pieces });
  expect(canvas().nodes.filter(({ id }) => id !== sourceNodeId)).toHaveLength(4);
});

it('lays the pieces as they lie in the picture, clear of other cards, and one undo takes them back', async () => {
  const { transform, draft, canvas, corners, send, sessionId, services, vevaviId } = await openPicture();
  const targetNodeId = await draft('split');
  const placeOf = (id: string) => canvas().nodes.find((node) => node.id === id)!.position;
  // Room for the first piece, but for no other.
  const { x, y } = placeOf(targetNodeId);
  services.vevaviNodeCreations.addNode({
    sessionOrVevaviId: vevaviId,
    kind: 'instruction',
    data: { title: 'Mood', eyebrow: '' },
    position: { x: x + 200, y: y + 20 },
  });
  const others = canvas().nodes.map(({ id }) => id);
  // The pieces are the four quarters of the picture, row by row: columns 0 to 49 and 50 to 100,
  // rows 0 to 29 and 30 to 59.
  const [first, below] = [{ left: 0, top: 0, width: 50, height: 30 }, { top: 30 }];
  const right = { left: 50, width: 51 };
  await transform({
    targetNodeId,
    pieces: [first, { ...first, ...right }, { ...first, ...below }, { ...first, ...right, ...below }],
  });
  const added = canvas().nodes.filter(({ id }) => !others.includes(id));
  const [one, two, three, four] = [targetNodeId, ...added.map(({ id }) => id)].map(placeOf);
  // The second piece shares its row with the first and the third its column. The fourth takes x
  // from the second and y from the third, so the grid holds wherever the pieces were put.
  expect([two!.y, three!.x, four]).toEqual([one!.y, one!.x, { x: two!.x, y: three!.y }]);
  const frames = canvas().nodes.map((node) => ({ ...node.position, ...estimateVevaviNodeSize(node) }));
  // Compares each pair of cards once, including the card that was put in the way.
  for (const [index, frame] of frames.entries()) {
    expect(frames.slice(index + 1).filter((other) => overlapOf(frame, other) > 0)).toEqual([]);
  }

  await send({ type: 'vevavi.undo', sessionId });
  // The undo takes the card with the first piece along with the three added ones, so the target is
  // missing from what remains.
  expect(canvas().nodes.map(({ id }) => id)).toEqual(others.filter((id) => id !== targetNodeId));
  await send({ type: 'vevavi.redo', sessionId });
  // One redo brings the whole set back, and the first quarter is in the card that had asked for
  // it.
  expect(canvas().nodes).toHaveLength(others.length + added.length);
  expect(await corners(targetNodeId)).toEqual({ from: [0, 0], to: [49, 29] });
});

it('takes pieces back with one undo that lie in a group for want of room, and leaves them out of that', async () => {
  const { transform, draft, canvas, send, sessionId, services, vevaviId } = await openPicture();
  const targetNodeId = await draft('split');
  // The group reaches from -2000 to 3000 in both directions, so pieces placed near their source
  // find no free spot outside it.
  const groupId = services.vevaviNodeCreations.addNode({
    sessionOrVevaviId: vevaviId,
    kind: 'group',
    data: { title: 'Ideas', eyebrow: '', width: 5_000, height: 5_000 },
    position: { x: -2_000, y: -2_000 },
  });
  const before = canvas().nodes.length;
  await transform({ targetNodeId, pieces: [0, 20, 40].map((left) => ({ left, top: 0, width: 20, height: 60 })) });
  // Three pieces add two cards, as the first one fills the draft.
  expect(canvas().nodes).toHaveLength(before + 2);
  // Lying inside the frame must not make the new pieces members of the group. The target is left
  // out of this check.
  expect(canvas().nodes.filter((node) => node.groupId === groupId && node.id !== targetNodeId)).toEqual([]);
  await send({ type: 'vevavi.undo', sessionId });
  // Both added pieces and the card of the first one are gone after a single undo, which is one
  // card fewer than before the split.
  expect(canvas().nodes).toHaveLength(before - 1);
});

it('frees the card when it fails or is stopped', async () => {
  const { transform, draft, runs, send, sessionId, database, canvas } = await openPicture();
  const targetNodeId = await draft();
  // Columns 90 to 139 lie partly outside a picture of 101, so this command fails whenever it is
  // carried out.
  const outside = { targetNodeId, crop: { left: 90, top: 0, width: 50, height: 10 } };
  await expect(transform(outside)).rejects.toThrow('bad extract area');
  // Not awaited: enlarging to a width of 8000 is meant to be still at work while the next commands
  // are sent.
  const stopped = transform({ targetNodeId, width: 8_000, withoutEnlargement: false });
  // The rejection can come before anything awaits it, and Node would report it as unhandled. The
  // promise itself still rejects for the check further down.
  stopped.catch(() => {});
  // Refused because the card is busy, and before a run is created: the list below has two runs,
  // not three.
  await expect(transform(outside)).rejects.toMatchObject({ code: 'agent_node_run_active' });
  const runId = database.prepare("SELECT id FROM agent_runs WHERE status = 'running'").pluck().get() as string;
  await send({ type: 'agent.cancel', sessionId, runId });
  await expect(stopped).rejects.toThrow();
  expect(runs()).toEqual(['failed', 'cancelled'].map((status) => ({ status, node_id: targetNodeId })));
  expect(canvas().nodes).toHaveLength(2);
  // After a failure and a stop, the same card has to take a picture again.
  await transform({ targetNodeId, width: 50 });
});

it.each(['undone', 'deleted'])('makes no picture for a card that was %s meanwhile', async (how) => {
  const { transform, draft, runs, send, sessionId, canvas, sourceNodeId } = await openPicture();
  const targetNodeId = await draft();
  const making = transform({ targetNodeId, width: 8_000, withoutEnlargement: false });
  making.catch(() => {});
  // The card may go only once its run is there. Before that, the handler would find no card and
  // return quietly, and the promise would not reject as expected below.
  await vi.waitFor(() => expect(runs()).toMatchObject([{ status: 'running' }]));
  if (how === 'undone') await send({ type: 'vevavi.undo', sessionId });
  else await send({ type: 'vevavi.node.remove', sessionId, nodeIds: [targetNodeId] });
  await expect(making).rejects.toThrow();
  expect(runs()).toMatchObject([{ status: 'cancelled' }]);
  // Only the source is left, so the picture was not put on another card instead.
  expect(canvas().nodes.map(({ id }) => id)).toEqual([sourceNodeId]);
});

it('names the new picture after the card that is changed, not after the first import of the same file', async () => {
  const { transform, draft, folder, services, sessionId, canvas } = await openPicture();
  const localPath = join(folder, 'boat.png');
  const { byteSize: size, contentHash } = fileContentIdentity(localPath);
  // The same bytes under a second name: the hash cannot tell which name is meant, so the card has
  // to.
  const assets = [{ id: 'again', name: 'poster final.png', kind: 'image', localPath, size, contentHash } as const];
  const { nodeIds } = services.vevaviNodeCreations.addImportedAssetsWithResult({ sessionId, assets });
  // Only the draft is joined to the second card. The command still names the first card and its
  // version, so the new name has to come by way of this connection.
  const targetNodeId = await draft('crop', nodeIds[0]);
  await transform({ targetNodeId, rotate: 90 });
  const mirroredNodeId = await draft('orient', nodeIds[0]);
  await transform({ targetNodeId: mirroredNodeId, flipHorizontal: true });
  const nameOf = (nodeId: string) => canvas().nodes.find(({ id }) => id === nodeId)!.data.items![0]!.name;
  // The ending of the name tells what was done, turning or mirroring, and stands before the file
  // extension.
  expect([targetNodeId, mirroredNodeId].map(nameOf)).toEqual(['poster final 旋转.png', 'poster final 翻转.png']);
});

it('says at the card that the picture is damaged', async () => {
  const { transform, folder, services, sessionId, database } = await openPicture();
  const localPath = join(folder, 'cut short.png');
  // The first 200 bytes still begin like a PNG, but the pixel data breaks off.
  writeFileSync(localPath, readFileSync(join(folder, 'boat.png')).subarray(0, 200));
  const { byteSize: size, contentHash } = fileContentIdentity(localPath);
  const assets = [{ id: 'short', name: 'cut short.png', kind: 'image', localPath, size, contentHash } as const];
  services.vevaviNodeCreations.addImportedAssets({ sessionId, assets });
  const [damaged] = services.assetFabric.searchAssets(sessionId, { query: 'cut short' }).items;
  await expect(transform({ versionId: damaged!.versionId, rotate: 90 })).rejects.toThrow('damaged');
  const detail = database.prepare("SELECT detail FROM agent_runs WHERE status = 'failed'").pluck().get();
  // The error that reaches the caller speaks of damage in words, while the detail stored with the
  // run has to carry the code too.
  expect(detail).toContain('"code":"image_unreadable"');
});

it('works for several cards at a time', async () => {
  const { transform, draft, corners } = await openPicture();
  const drafts = [await draft(), await draft(), await draft()];
  // All three commands start together. The index is also the left edge of the crop, so the
  // pictures begin at columns 0, 1 and 2, and one that landed on the wrong card would show.
  await Promise.all(
    drafts.map((targetNodeId, left) => transform({ targetNodeId, crop: { left, top: 0, width: 10, height: 10 } })),
  );
  const starts = await Promise.all(drafts.map(async (id) => (await corners(id)).from));
  expect(starts).toEqual([0, 1, 2].map((left) => [left, 0]));
});
