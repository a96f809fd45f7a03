/*
 * Runs the canvas services through a whole store rather than one by one. A helper opens a new
 * database and folder for a test, adds one session and collects the document deltas that the store
 * hands out. The tests then change the canvas or the library through the services and compare what
 * can be read back: nodes, history, asset rows and search results. Some cases read the database
 * tables directly, because the stored rows are what they are about.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { expect, it, onTestFinished } from 'vitest';
import type { VevaviDocumentDelta } from '../../shared/contracts/vevavi-document.js';
import { persistedWorkspaceCopy } from '../../shared/copy/persisted-workspace-copy.js';
import { addSession } from '../modules/asset-fabric/asset-fabric-fixture.js';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { createWorkspaceStore } from './store.js';

const sessionId = 'project/1';
/**
 * The canvas that belongs to the session above. Tests write under one id and read under the other,
 * which works only while both lead to the same document.
 */
const vevaviId = 'project/canvas';

/** The project has no folder. */
function openStore() {
  const { connection: database, folder, dispose } = createWorkspaceDatabase();
  // Registered before anything else is set up, so the database is released even when a later line
  // of the setup throws.
  onTestFinished(dispose);
  addSession(database, sessionId);
  const deltas: VevaviDocumentDelta[] = [];
  const { services } = createWorkspaceStore(database, {
    schemaReady: true,
    bootstrap: 'deferred',
    managedImportsRoot: join(folder, 'imports'),
    // Kept in the order of arrival, which the check on revisions relies on.
    onVevaviDocumentDelta: (delta) => void deltas.push(delta),
  });
  // Fixes the language, since a test compares a history reason with its English text.
  services.setAppLocale('en-US');
  return { services, database, folder, deltas };
}

it('lets the services of a canvas work on one document', () => {
  const { services, deltas } = openStore();
  const { vevaviNodeCreations, vevaviNodeContentMutations, vevaviRelations, vevaviGrouping } = services;
  const data = { title: 'Plan', description: 'One' };
  const source = vevaviNodeCreations.addNode({ sessionOrVevaviId: sessionId, kind: 'instruction', data });
  const draft = vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, sourceNodeIds: [source] });
  vevaviNodeContentMutations.fillText(sessionId, { nodeId: draft, text: 'Two' });
  vevaviRelations.disconnect(sessionId, [{ source, target: draft }]);
  // Changed halfway on purpose. The reason of an earlier step has to stay in English, while the
  // steps from here on get theirs in Chinese.
  services.setAppLocale('zh-CN');
  const { groupId } = vevaviGrouping.createGroup(sessionId, { title: 'Group', nodeIds: [source, draft] });
  services.vevaviGeometryMeasurements.report(sessionId, []);
  services.vevaviNodeGeometryMutations.move({
    sessionOrVevaviId: sessionId,
    positions: [{ nodeId: groupId, x: 5_000, y: 0 }],
  });
  services.vevaviNodeTrash.remove(sessionId, [groupId]);
  // Takes back the removal of the group, so both cards must return with their group id, and the
  // move becomes the last change again.
  services.vevaviRevisions.restoreLatest(sessionId, 'undo');

  const { nodes, documentRevision, vevaviHistory } = services.vevaviStateReads.getVevavi(vevaviId);
  expect(nodes.map((node) => [node.id, node.data.description, node.groupId])).toEqual([
    [source, 'One', groupId],
    [draft, 'Two', groupId],
  ]);
  // The revisions must run 1, 2, 3 and so on without a gap or a repeat, whichever service made the
  // change. The next check ties the last of them to the revision of the document.
  expect(deltas.map(({ toRevision }) => toRevision)).toEqual(deltas.map((_, index) => index + 1));
  expect(documentRevision).toBe(deltas.length);
  expect(vevaviHistory.entries.map(({ reason }) => reason)).toContain('Added a text');
  // The count is 1 because the group was moved as one node, though two cards lie in it.
  expect(vevaviHistory.lastChange).toBe(persistedWorkspaceCopy('zh-CN', 'vevavi.reason.moveNodes', { count: 1 }));
});

it('lists imported files as assets, on the canvas and in the library', async () => {
  const { services, database, folder } = openStore();
  const localPath = join(folder, 'sky.png');
  writeFileSync(localPath, 'picture');
  const asset = { id: 'sky', name: 'sky.png', kind: 'image' as const, localPath, size: 7, width: 0, height: 0 };
  const nodeId = services.vevaviNodeCreations.addImportedAssets({ sessionId, assets: [asset] })!;
  const [item] = services.vevaviDocuments.findNodeRecord(vevaviId, nodeId)!.data.items!;
  expect(item).toMatchObject({ id: 'sky', version: 1, assetRef: { shape: 'file' } });
  // The asset came with width 0, and the text in the file holds no picture size either. The item
  // must then lack the key instead of saying 0.
  expect(item).not.toHaveProperty('width');
  expect(database.prepare('SELECT role, kind FROM messages').all()).toEqual([{ role: 'system', kind: 'event' }]);

  const again = [{ ...asset, id: 'again' }];
  const [listed] = await services.vevaviNodeCreations.addImportedAssetsToLibrary(sessionId, again);
  expect(listed).toMatchObject({ shape: 'file' });
});

it('finds a file that was imported twice by both names', async () => {
  const { services, folder } = openStore();
  for (const name of ['poster v3.png', 'poster final.png', 'poster final.png']) {
    const localPath = join(folder, name);
    writeFileSync(localPath, 'poster');
    const asset = { id: crypto.randomUUID(), name, kind: 'image', localPath, size: 6 } as const;
    await services.vevaviNodeCreations.addImportedAssetsToLibrary(sessionId, [asset]);
  }
  const find = (query: string) => services.assetFabric.searchAssets(sessionId, { query }).items.map(({ name }) => name);
  // The three imports have the same bytes, so they make one item that keeps its first name. A
  // search for the later name finds it too, and the repeated third import adds no second hit.
  expect([find('final'), find('v3'), find('draft')]).toEqual([['poster v3.png'], ['poster v3.png'], []]);
});

it('reads the size of pictures that come without one', async () => {
  const { services, database, folder } = openStore();
  const localPath = join(folder, 'boat.png');
  // Just the start of a PNG, enough to read its size: the first four signature bytes, the header
  // length 13 at byte 8, the chunk name at 12, then width at 16 and height at 20, both big-endian.
  const picture = Buffer.alloc(64);
  picture.writeUInt32BE(0x89504e47);
  picture.writeUInt32BE(13, 8);
  picture.write('IHDR', 12, 'latin1');
  picture.writeUInt32BE(3_000, 16);
  picture.writeUInt32BE(2_000, 20);
  writeFileSync(localPath, picture);
  const asset = { id: 'boat', name: 'boat.png', kind: 'image' as const, localPath, size: 64 };
  const nodeId = services.vevaviNodeCreations.addImportedAssets({ sessionId, assets: [asset] })!;
  const size = { width: 3_000, height: 2_000 };
  expect(services.vevaviDocuments.findNodeRecord(vevaviId, nodeId)!.data.items).toMatchObject([size]);
  await services.vevaviNodeCreations.addImportedAssetsToLibrary(sessionId, [{ ...asset, id: 'again' }]);
  // Two rows are expected, one from the canvas and one from the library, so both ways of importing
  // have to measure the picture.
  const versions = database.prepare('SELECT metadata_json FROM asset_fabric_versions').pluck().all();
  expect(versions.map((metadata) => JSON.parse(String(metadata)))).toMatchObject([size, size]);
});

it('lets others work while hundreds of files are listed', async () => {
  const { services, database, folder } = openStore();
  const assets = Array.from({ length: 120 }, (_, index) => {
    const localPath = join(folder, `${index}.txt`);
    writeFileSync(localPath, `${index}`);
    return { id: `${index}`, name: `${index}.txt`, kind: 'file' as const, localPath, size: `${index}`.length };
  });
  let isDone = false;
  const importing = services.vevaviNodeCreations.addImportedAssetsToLibrary(sessionId, assets).finally(() => {
    isDone = true;
  });
  const seen = new Set<unknown>();
  // Lets the event loop turn once per round and notes how many versions are stored by then. If the
  // import held the thread to its end, the counts in between would never show up here.
  while (!isDone) {
    await turn();
    seen.add(database.prepare('SELECT count(*) FROM asset_fabric_versions').pluck().get());
  }
  expect(await importing).toHaveLength(120);
  // A set keeps the order of insertion, so this also proves the sequence: nothing yet, then groups
  // of 50, and the last 20. A count such as 37 would mean that the loop was let in during a group.
  expect([...seen]).toEqual([0, 50, 100, 120]);
});
