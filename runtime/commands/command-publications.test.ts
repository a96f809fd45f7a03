/*
 * Runs commands against a real workspace and checks three things: what pages hear, what the answer
 * names, and what is stored afterwards. The first tests send whole batches through `outcomes`,
 * which ties each command to its own publications. The later ones bring files in by several
 * routes, then read canvases and files back through the services. Within a batch each command
 * works on the state the earlier ones left, so the order of the entries matters.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { sha256Hex } from '../../platform/sha256-hex.js';
import type { LocalAssetImport } from '../../shared/contracts/assets.js';
import type { RuntimeCommand } from '../../shared/contracts/runtime-commands.js';
import { activeVevaviKey } from '../modules/conversation/session-selection.js';
import { openProject } from './command-fixture.js';

/** Sends the commands in turn, and gives for each what pages have heard before its answer, and what the answer names. */
async function outcomes({ send, published }: Awaited<ReturnType<typeof openProject>>, commands: RuntimeCommand[]) {
  // The commands must run one after another: they share one record, and many depend on the result
  // of the one before.
  const found = [];
  for (const command of commands) {
    // Emptied in place, because the notifier of the fixture keeps pushing to this very array; a
    // new array would stay empty.
    published.length = 0;
    const { status, commandType, ...details } = await send(command);
    // Checked here for each command, so that the expected tables below need to list only the
    // remaining details.
    expect({ status, commandType }).toEqual({ status: 'completed', commandType: command.type });
    // The names are joined in the order in which they came, so `vevavi.document catalog` also
    // fixes that the document is told before the catalog.
    found.push([command.type, published.join(' '), details]);
  }
  return found;
}

it('tells pages of changes to projects, canvases and conversations', async () => {
  const project = await openProject();
  const { send, projectId, vevaviId, sessionId, published } = project;
  // Creating the project is the only command so far, and its catalog deltas count as one entry.
  expect(published).toEqual(['catalog']);
  // A second canvas to archive, restore and delete, so that the first one and its conversation
  // remain for the commands after them.
  const other = { vevaviId: (await send({ type: 'vevavi.create', projectId, title: 'Other' })).vevaviId! };
  // Activating a canvas and activating a conversation both name the full trio, though each command
  // gives only one of the ids.
  const activated = { projectId, vevaviId, sessionId };

  // `project.delete` has to stay last, since the other commands need the project's canvas and
  // conversation. The id of the second conversation is not known beforehand, so any string will do
  // there.
  expect(
    await outcomes(project, [
      { type: 'project.rename', projectId, name: 'A longer film' },
      { type: 'vevavi.rename', vevaviId, title: 'Opening' },
      { type: 'vevavi.setPinned', vevaviId, pinned: true },
      { type: 'vevavi.setActive', vevaviId },
      { type: 'vevavi.archive', ...other },
      { type: 'vevavi.restore', ...other },
      { type: 'vevavi.delete', ...other },
      { type: 'session.create', vevaviId, title: 'Second' },
      { type: 'session.setActive', sessionId },
      { type: 'project.delete', projectId },
    ]),
  ).toEqual([
    ['project.rename', 'catalog', { projectId }],
    ['vevavi.rename', 'catalog', { vevaviId }],
    ['vevavi.setPinned', 'catalog', { vevaviId }],
    ['vevavi.setActive', 'catalog', activated],
    ['vevavi.archive', 'catalog', other],
    ['vevavi.restore', 'catalog', other],
    ['vevavi.delete', 'catalog', other],
    ['session.create', 'catalog', { vevaviId, sessionId: expect.any(String) }],
    ['session.setActive', 'catalog', activated],
    ['project.delete', 'catalog', { projectId }],
  ]);
});

it('tells pages of changes to a canvas, and which canvas changed last', async () => {
  const project = await openProject();
  const { sessionId, vevaviId, note, send, services } = project;
  // Made one at a time, so that each note is on the canvas before the next. `b` and `c` go into
  // the group; `a` stays outside until `vevavi.group.updateMembers`.
  const [a, b, c] = [await note('A'), await note('B'), await note('C')];
  await send({ type: 'vevavi.group.create', sessionId, title: 'Scene', nodeIds: [b, c] });
  // Read before the batch, so `vevaviHistory` holds only revisions from the preparation. The last
  // command of the batch goes back to the last entry of this list. Structure nodes are asked for
  // because the group is looked up among the nodes.
  const { nodes, vevaviHistory } = services.vevaviStateReads.getVevavi(vevaviId, { includeStructureNodes: true });
  const groupId = nodes.find(({ kind }) => kind === 'group')!.id;
  // The place of `b` serves as origin for later moves: `a` is dropped 4,000 to the right of it,
  // and `c` is moved to 600 right and 20 down.
  const { x, y } = nodes.find(({ id }) => id === b)!.position;
  const relations = [{ source: a, target: c }];

  // Several entries prepare the next. Undo and redo act on the node just created, and `a` is
  // removed before it is restored. It joins the group before `dropNode` takes it out with
  // `groupId: null`. `c` is moved so that the layout has something to change, and exactly one node
  // id is expected from it. Two commands tell pages nothing: the second `vevavi.node.update`,
  // whose title is already `A2`, and the persisted viewport.
  expect(
    await outcomes(project, [
      { type: 'vevavi.node.create', sessionId, kind: 'instruction', title: '', draft: true, sourceNodeIds: [a] },
      { type: 'vevavi.undo', sessionId },
      { type: 'vevavi.redo', sessionId },
      { type: 'vevavi.node.remove', sessionId, nodeIds: [a] },
      { type: 'vevavi.node.restore', sessionId, nodeIds: [a] },
      { type: 'vevavi.node.update', sessionId, nodeId: a, title: 'A2' },
      { type: 'vevavi.node.update', sessionId, nodeId: a, title: 'A2' },
      { type: 'vevavi.node.resize', sessionId, nodeId: a, width: 400, height: 300 },
      { type: 'vevavi.nodes.move', sessionId, positions: [{ nodeId: a, x: 9_000, y: 10 }] },
      { type: 'vevavi.moveNode', sessionId, nodeId: a, position: { x: 9_000, y: 20 } },
      { type: 'vevavi.viewport.persist', sessionId, viewport: { x: 1, y: 2, zoom: 1 } },
      { type: 'vevavi.edge.connect', sessionId, relations },
      { type: 'vevavi.edge.disconnect', sessionId, relations },
      { type: 'vevavi.group.updateMembers', sessionId, assignments: [{ nodeId: a, groupId }] },
      { type: 'vevavi.group.dropNode', sessionId, nodeId: a, position: { x: x + 4_000, y: y + 9 }, groupId: null },
      { type: 'vevavi.group.resize', sessionId, nodeId: groupId, width: 3_000, height: 3_000 },
      { type: 'vevavi.group.setCollapsed', sessionId, groupId, collapsed: true },
      { type: 'vevavi.group.remove', sessionId, groupIds: [groupId] },
      { type: 'vevavi.nodes.move', sessionId, positions: [{ nodeId: c, x: x + 600, y: y + 20 }] },
      { type: 'vevavi.autoLayout', sessionId },
      { type: 'vevavi.history.restore', sessionId, revisionId: vevaviHistory.entries.at(-1)!.id, direction: 'undo' },
    ]),
  ).toEqual([
    ['vevavi.node.create', 'vevavi.document catalog', { sessionId, nodeIds: [expect.any(String)] }],
    ['vevavi.undo', 'vevavi.document catalog', { sessionId }],
    ['vevavi.redo', 'vevavi.document catalog', { sessionId }],
    ['vevavi.node.remove', 'vevavi.document catalog', { sessionId, nodeIds: [a] }],
    ['vevavi.node.restore', 'vevavi.document catalog', { sessionId, nodeIds: [a] }],
    ['vevavi.node.update', 'vevavi.document catalog', { sessionId, nodeIds: [a] }],
    ['vevavi.node.update', '', { sessionId, nodeIds: [a] }],
    ['vevavi.node.resize', 'vevavi.document catalog', { sessionId, nodeIds: [a] }],
    ['vevavi.nodes.move', 'vevavi.document catalog', { sessionId, nodeIds: [a] }],
    ['vevavi.moveNode', 'vevavi.document catalog', { sessionId, nodeIds: [a] }],
    ['vevavi.viewport.persist', '', { sessionId }],
    ['vevavi.edge.connect', 'vevavi.document catalog', { sessionId }],
    ['vevavi.edge.disconnect', 'vevavi.document catalog', { sessionId }],
    ['vevavi.group.updateMembers', 'vevavi.document catalog', { sessionId, nodeIds: [a] }],
    ['vevavi.group.dropNode', 'vevavi.document catalog', { sessionId, nodeIds: [a] }],
    ['vevavi.group.resize', 'vevavi.document catalog', { sessionId, nodeIds: [groupId] }],
    ['vevavi.group.setCollapsed', 'vevavi.document catalog', { sessionId, groupIds: [groupId] }],
    ['vevavi.group.remove', 'vevavi.document catalog', { sessionId, groupIds: [groupId] }],
    ['vevavi.nodes.move', 'vevavi.document catalog', { sessionId, nodeIds: [c] }],
    ['vevavi.autoLayout', 'vevavi.document catalog', { sessionId, nodeIds: [expect.any(String)] }],
    ['vevavi.history.restore', 'vevavi.document catalog', { sessionId }],
  ]);
});

it('shows pages everything anew after files came in from outside', async () => {
  const project = await openProject();
  const { sessionId, folder } = project;
  // ASCII text of 14 characters, thus 14 bytes, which is the `size` given below. A change of the
  // text needs a change of that number too.
  const content = 'A lake at dawn';
  // The files share name, content and hash, and differ only in path and id. `number` must be a
  // single digit, as it fills the last place of the UUID.
  const file = (number: number) => {
    const localPath = join(folder, `lake-${number}.txt`);
    writeFileSync(localPath, content);
    const id = `4d1a51b4-0f4f-4a66-b7e8-1a29a7ac3d0${number}`;
    return { id, name: 'lake.txt', kind: 'file', localPath, size: 14, contentHash: sha256Hex(content) } as const;
  };

  // Without a destination the files land on the canvas: each gets its own node despite the equal
  // content, and the timeline hears of them too. With `library` no node is made, so the answer
  // names only the conversation and pages get just the snapshot.
  expect(
    await outcomes(project, [
      { type: 'asset.addMany', sessionId, assets: [file(1), file(2)] },
      { type: 'asset.addMany', sessionId, assets: [file(3)], destination: 'library' },
    ]),
  ).toEqual([
    [
      'asset.addMany',
      'vevavi.document conversation.timeline.delta snapshot',
      { sessionId, nodeIds: [expect.any(String), expect.any(String)] },
    ],
    ['asset.addMany', 'snapshot', { sessionId }],
  ]);
});

it('shows the conversation that a failed command has brought to the front', async () => {
  const { send, published, sessionId, projectId } = await openProject();
  // Puts another canvas in front, so that the command below has to bring the first conversation
  // back. The record is then cleared, or this change would count as well.
  await send({ type: 'vevavi.create', projectId });
  published.length = 0;
  // The unknown `cwdId` makes the command fail, yet the entry expected below shows that pages
  // heard of the change of conversation.
  await expect(send({ type: 'shell.run', sessionId, command: 'ls', cwdId: 'gone' })).rejects.toThrow();
  expect(published).toEqual(['catalog']);
});

it('leaves users on the canvas to which they went while files arrive on another', async () => {
  const { services, send, sessionId, vevaviId, projectId, folder } = await openProject();
  const localPath = join(folder, 'lake.txt');
  writeFileSync(localPath, 'A lake');
  // From here on the new canvas is in front, while `sessionId` and `vevaviId` still mean the first
  // one.
  await send({ type: 'vevavi.create', projectId });
  // Remembered after the switch and compared at the end; neither the import nor the projection
  // from the library may change it.
  const shown = services.workspaceCatalog.getMetadata(activeVevaviKey);
  const asset = { id: 'lake', name: 'lake.txt', kind: 'file', localPath, size: 6, contentHash: sha256Hex('A lake') };
  await send({ type: 'asset.addMany', sessionId, assets: [asset as LocalAssetImport] });
  // Proves that the file did arrive on the first canvas; otherwise an import that did nothing
  // would pass the test too.
  expect(services.vevaviStateReads.getVevavi(vevaviId).nodes).toHaveLength(1);
  const [item] = services.vevaviStateReads.getVevavi(vevaviId).nodes[0]!.data.items!;
  await send({ type: 'material.library.project', sessionId, versionId: item!.assetRef!.versionId });
  expect(services.workspaceCatalog.getMetadata(activeVevaviKey)).toBe(shown);
});

it('notes which pictures move or were cut short, however they come, and not those that hold more than a picture', async () => {
  const { services, send, sessionId, vevaviId, folder } = await openProject();
  // Plain pictures of 90 by 60 pixels, told apart by colour and format.
  const picture = (background: string) => sharp({ create: { width: 90, height: 60, channels: 3, background } });
  const [jpeg, png] = [await picture('#248').jpeg().toBuffer(), await picture('#248').png().toBuffer()];
  // Two more colours, so that the pictures for the scan and the library differ in content from
  // those imported first.
  const [red, green] = [await picture('#a22').jpeg().toBuffer(), await picture('#2a2').jpeg().toBuffer()];
  const [still, avif] = [await picture('#248').webp().toBuffer(), await picture('#248').avif().toBuffer()];
  // The size and hash are those of the bytes as written, so a shortened picture is a consistent
  // file and only its content can give it away.
  const write = (name: string, bytes: Buffer): LocalAssetImport => {
    const localPath = join(folder, name);
    writeFileSync(localPath, bytes);
    return { id: name, name, kind: 'image', localPath, size: bytes.length, contentHash: sha256Hex(bytes) };
  };
  // `subarray(0, -40)` drops the last 40 bytes, so each `cut` file starts like a whole picture and
  // lacks its end. `live.jpg` is the opposite: a whole picture with further bytes after it, which
  // must not count as damaged. `dance.webp` joins two pictures as frames and is the only one that
  // moves.
  const assets = [
    write('whole.jpg', jpeg),
    write('live.jpg', Buffer.concat([jpeg, Buffer.from('a short film')])),
    write('cut.jpg', jpeg.subarray(0, -40)),
    write('whole.png', png),
    write('cut.png', png.subarray(0, -30)),
    write('still.webp', still),
    write('cut.webp', still.subarray(0, -10)),
    write('whole.avif', avif),
    write('cut.avif', avif.subarray(0, -10)),
    write(
      'dance.webp',
      await sharp([png, red], { join: { animated: true } })
        .webp()
        .toBuffer(),
    ),
  ];
  await send({ type: 'asset.addMany', sessionId, assets });
  // The second way in: the file is written straight into the folder of the canvas, and the scan
  // has to find it there.
  writeFileSync(join(services.vevaviWorkspacePersistence.get(vevaviId)!.vevaviRoot, 'found.jpg'), red.subarray(0, -40));
  services.vevaviFileScan.scan(vevaviId);
  // The third way in: the picture goes to the library first, and reaches the canvas only when its
  // version is projected.
  const collected = [write('collected.jpg', green.subarray(0, -40))];
  const [listed] = await services.vevaviNodeCreations.addImportedAssetsToLibrary(sessionId, collected);
  await services.materialProjections.projectVersion(sessionId, listed!.versionId);
  const items = services.vevaviStateReads.getVevavi(vevaviId).nodes.flatMap(({ data }) => data.items ?? []);
  const damaged = items.flatMap(({ name, isDamaged }) => (isDamaged ? name : []));
  // Sorted, because the order of the nodes is of no interest here. The list has the four shortened
  // imports and one picture from each of the other two ways; whole files, `live.jpg` and
  // `dance.webp` must be absent.
  expect(damaged.sort()).toEqual(['collected.jpg', 'cut.avif', 'cut.jpg', 'cut.png', 'cut.webp', 'found.jpg']);
  expect(items.flatMap(({ name, isMoving }) => (isMoving ? name : []))).toEqual(['dance.webp']);
});

it('keeps a file for a project that has no folder, and whose original soon goes', async () => {
  const { services, send, sessionId, vevaviId, folder, database } = await openProject();
  // Takes the folder away from the project directly in the database, after `openProject` has set
  // everything up.
  database.exec('DELETE FROM project_folder_bindings');
  const localPath = join(folder, 'clipboard.png');
  writeFileSync(localPath, 'A lake');
  const asset = { id: 'lake', name: 'lake.png', kind: 'image', localPath, size: 6, contentHash: sha256Hex('A lake') };
  await send({ type: 'asset.addMany', sessionId, assets: [asset as LocalAssetImport] });
  // Must come before the file is read back: with the original gone, the text can only come from a
  // copy that was kept.
  rmSync(localPath);
  const [item] = services.vevaviStateReads.getVevavi(vevaviId).nodes[0]!.data.items!;
  const { runtimeLocator } = services.runtimeAssetAccess.resolveArtifactAccess(sessionId, item!.id, item!.assetRef!);
  expect(readFileSync(runtimeLocator, 'utf8')).toBe('A lake');
});

it('describes a new note by what it is made from', async () => {
  const { services, send, sessionId, vevaviId, note } = await openProject();
  const source = await note('Source');
  await send({ type: 'app.locale.set', locale: 'en-US' });
  // The badge is made from `generation`: the ratio `16:9` and the `branchCount` of 4 give `16:9 ·
  // 4 branches`. The plain source note has no badge.
  await send({
    type: 'vevavi.node.create',
    sessionId,
    kind: 'instruction',
    title: 'Lake',
    sourceNodeIds: [source],
    generation: { kind: 'image', aspectRatio: '16:9', branchCount: 4 },
  });
  const { nodes, edges } = services.vevaviStateReads.getVevavi(vevaviId);
  expect(nodes.map(({ data: { title, eyebrow, badge } }) => ({ title, eyebrow, badge }))).toEqual([
    { title: 'Source', eyebrow: 'NOTE', badge: undefined },
    { title: 'Lake', eyebrow: 'GENERATION BRIEF', badge: '16:9 · 4 branches' },
  ]);
  // The array must match in length, so there is exactly one edge, and it starts at the source
  // note.
  expect(edges).toMatchObject([{ source }]);
});
