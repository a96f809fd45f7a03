/*
 * Checks the access service against a real workspace database and real files, not mocks. The
 * fixture records items in one session, and the tests then ask for them from that session, from a
 * second one on the same canvas, or from outsiders. The cases cover matching of references,
 * changes to the card and to the file, bulk answers compared with single ones, and the sources
 * given to tools. The last test uses the same setup for the order in which the material library
 * lists cards.
 */
import { symlinkSync, unlinkSync, writeFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { readVerifiedAssetBytes } from '../../../platform/asset-file-broker.js';
import type { AssetRef } from '../../../shared/contracts/assets.js';
import { JustSeenFiles } from '../../project-folder/just-seen-files.js';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { addSession } from '../asset-fabric/asset-fabric-fixture.js';
import { addNode, artifactsIn } from './artifact-fixture.js';
import { RuntimeAssetAccessService } from './runtime-asset-access-service.js';
import { SQLiteMaterialLibraryRepository } from './sqlite-material-library-repository.js';
import { SQLiteRuntimeAssetAccessRepository } from './sqlite-runtime-asset-access-repository.js';

/**
 * Each test gets its own database and its own memory of seen files, so no state passes from one to
 * the next.
 */
function openAccess() {
  const artifacts = artifactsIn(createWorkspaceDatabase(), ['atlas/1', 'atlas/2']);
  const justSeenFiles = new JustSeenFiles();
  const access = new RuntimeAssetAccessService({
    repository: new SQLiteRuntimeAssetAccessRepository(artifacts.database),
    assetFabric: artifacts.fabric,
    // The non-null assertion hides that an unknown session gives undefined here, which the
    // question from "nobody" below relies on being harmless.
    resolveVevaviId: (id) =>
      artifacts.database.prepare<[string], string>('SELECT vevavi_id FROM sessions WHERE id = ?').pluck().get(id)!,
    // Upper case makes it visible in a descriptor that the name went through the label function.
    safeAssetLabel: (value) => value.toUpperCase(),
    justSeenFiles,
  });
  return { ...artifacts, access, justSeenFiles };
}

describe('access to an artifact', () => {
  test('names a file with exactly the bytes of the version', async () => {
    const { access, image, record } = openAccess();
    const item = record('atlas/1', image('cat'));
    // Recorded in one session and asked for from the other, since both work on the same canvas.
    const descriptor = access.resolveArtifactAccess('atlas/2', 'cat', item.assetRef!);
    expect(descriptor).toMatchObject({ sessionId: 'atlas/2', itemId: 'cat', assetRef: item.assetRef, name: 'cat.png' });
    expect(Buffer.from(await readVerifiedAssetBytes(descriptor)).toString()).toBe('cat');
  });

  test('computes a digest that nobody stored', async () => {
    const { access, image, record } = openAccess();
    // Takes the digest and the size out of the recorded item but keeps them as the expected
    // values, so the service has to find both from the file.
    const { contentHash, size, ...bare } = image('cat');
    const item = record('atlas/1', bare);
    const descriptor = access.resolveArtifactAccess('atlas/1', 'cat', item.assetRef!);
    expect(descriptor).toMatchObject({ contentHash, totalBytes: size });
  });

  test('goes by the card, in the trash or not, as it stands now', () => {
    const { access, database, image, record } = openAccess();
    const cat = record('atlas/1', image('cat'));
    const dog = record('atlas/1', image('dog'));
    const shownAs = (name: string) => access.resolveArtifactAccess('atlas/1', 'cat', cat.assetRef!).name === name;
    expect(shownAs('cat.png')).toBe(true);
    // The card is in the trash and has another name than the snapshot, so seeing "Tom" proves both
    // that trashed cards count and that they win over the record.
    addNode(database, { id: 'n', vevaviId: 'atlas/canvas', items: [{ ...cat, name: 'Tom' }], trashed: true });
    expect(shownAs('Tom')).toBe(true);

    // The change is left uncommitted on purpose: the name must follow it at once and go back after
    // the rollback, so nothing read in between may be kept.
    database.exec("BEGIN; UPDATE vevavi_nodes SET data_json = replace(data_json, 'Tom', 'Tim')");
    expect(shownAs('Tim')).toBe(true);
    database.exec('ROLLBACK');
    expect(shownAs('Tom')).toBe(true);

    // This card holds the dog under the cat's reference. The dog's own recorded reference no
    // longer fits, because the card decides.
    addNode(database, { id: 'm', vevaviId: 'atlas/canvas', items: [{ ...dog, assetRef: cat.assetRef! }] });
    expect(() => access.resolveArtifactAccess('atlas/1', 'dog', dog.assetRef!)).toThrow(
      'AssetRef does not match the current Session ArtifactVersion',
    );
  });

  test('is for one file of this canvas only', () => {
    const { access, database, image, record } = openAccess();
    const { assetRef } = record('atlas/1', image('cat'));
    // A session on another canvas, which must not reach the cat even with a correct reference.
    addSession(database, 'atlas/3', 'atlas/other canvas');
    // Each call starts from the valid reference and changes one thing at most, so a refusal has a
    // single cause.
    const resolve = (sessionId: string, change = {}) =>
      access.resolveArtifactAccess(sessionId, 'cat', { ...assetRef!, ...change });
    expect(() => resolve('atlas/3')).toThrow('AssetRef does not match the current Session ArtifactVersion');
    expect(() => resolve('atlas/1', { versionId: 'other' })).toThrow('AssetRef does not match');
    expect(() => resolve('atlas/1', { shape: 'files' })).toThrow(
      'Asset preview and export support only an exact file AssetVersion',
    );
  });

  test('ends when the file is another one, a link or offline', () => {
    const { access, fabric, image, record } = openAccess();
    const item = image('cat');
    const { assetRef } = record('atlas/1', item);
    const resolve = () => access.resolveArtifactAccess('atlas/1', 'cat', assetRef!);
    // Six bytes where three were recorded, so the size alone gives the change away.
    writeFileSync(item.localPath, 'a lion');
    expect(resolve).toThrow('Asset file size does not match the indexed version');
    // The file has to go before the link can take its path, and its absence is checked on the way.
    unlinkSync(item.localPath);
    expect(resolve).toThrow('Asset replica is currently unavailable');
    // The link leads to a proper image, so it is refused for being a link and not for its content.
    symlinkSync(image('dog').localPath, item.localPath);
    expect(resolve).toThrow('Asset is not a readable regular file or has an invalid size');
    const { replicaId } = fabric.resolveReplicaForRuntime('atlas/1', assetRef!.versionId);
    // Once the replica is marked offline, its state decides and the error is no longer about the
    // link at its path.
    fabric.markReplicaOffline('atlas/1', assetRef!.versionId, replicaId);
    expect(resolve).toThrow('Asset replica is offline or does not match the ArtifactVersion');
  });
});

test('the files of many cards are the same as of each, and one that cannot be had keeps back no other', () => {
  const { access, image, record, justSeenFiles } = openAccess();
  const refs = ['cat', 'dog', 'owl'].map((id) => record('atlas/1', image(id)).assetRef!);
  const [cat, dog, owl] = refs as [AssetRef, AssetRef, AssetRef];
  // The first is as it was seen; the second has changed since, and the third was never seen.
  justSeenFiles.note(image('cat').localPath, 3);
  // If this noted size of 1 were used, it would differ from the recorded size and the dog would be
  // refused.
  justSeenFiles.note(image('dog').localPath, 1);
  // Two questions must fail, one for its unknown session and one for a version that is not the
  // owl's. They stand between good ones, so a failure that spread or shifted the answers would
  // show.
  const questions = [
    { sessionId: 'atlas/1', itemId: 'cat', assetRef: cat },
    { sessionId: 'nobody', itemId: 'cat', assetRef: cat },
    { sessionId: 'atlas/2', itemId: 'dog', assetRef: dog },
    { sessionId: 'atlas/1', itemId: 'owl', assetRef: { ...owl, versionId: 'other' } },
    { sessionId: 'atlas/1', itemId: 'owl', assetRef: owl },
  ];
  // The expected values come from single calls, which read their replicas without the shared bulk
  // read.
  expect(access.findArtifactAccesses(questions)).toEqual([
    access.resolveArtifactAccess('atlas/1', 'cat', cat),
    undefined,
    access.resolveArtifactAccess('atlas/2', 'dog', dog),
    undefined,
    access.resolveArtifactAccess('atlas/1', 'owl', owl),
  ]);
});

describe('the source of a tool', () => {
  test('is an exact image, whether or not anybody has verified it', async () => {
    const { access, fabric, image } = openAccess();
    const { localPath, contentHash, size } = image('cat');
    // Ingests the same file each time under a new key. The change is spread last, so it overrides
    // the defaults, and the key doubles as the name.
    const ingest = (ingestKey: string, change: object) =>
      fabric.ingestAsset('atlas/1', {
        ingestKey,
        name: ingestKey,
        kind: 'image',
        shape: 'file',
        totalBytes: size,
        integrityStatus: 'verified',
        contentDigest: contentHash,
        replica: { runtimeLocator: localPath },
        ...change,
      }).versionId;
    const verified = ingest('verified', {});
    const unverified = ingest('unverified', { integrityStatus: 'unverified' });
    const unmeasured = ingest('unmeasured', { totalBytes: 0 });

    // Asked for from the second session, although the version was ingested in the first.
    const embedded = access.resolveHtmlEmbedSource('atlas/2', verified);
    expect(embedded).toMatchObject({ itemId: verified, name: 'VERIFIED', kind: 'image' });
    expect(access.resolveImageTransformSource('atlas/2', verified)).toEqual(embedded);
    for (const source of [access.resolveHtmlEmbedSource, access.resolveImageTransformSource]) {
      // Taken off the object, the methods lose their receiver, and the private field they read
      // needs it; hence the explicit call.
      expect(source.call(access, 'atlas/1', unverified).contentHash).toBe(contentHash);
    }
    // Ingested with 0 bytes, so the descriptor carries the size measured on disk, and reading
    // through it must succeed.
    await readVerifiedAssetBytes(access.resolveImageTransformSource('atlas/1', unmeasured));

    // The three versions share a readable image file, so each is refused for its recorded data:
    // the kind, the missing digest or the offline state.
    const film = ingest('film', { kind: 'video' });
    const unhashed = ingest('unhashed', { contentDigest: undefined });
    const gone = ingest('gone', { replica: { runtimeLocator: localPath, state: 'offline' } });
    for (const versionId of [film, unhashed, gone]) {
      expect(() => access.resolveImageTransformSource('atlas/1', versionId)).toThrow(
        'image.transform source lacks an exact immutable Runtime replica',
      );
    }
    expect(() => access.resolveHtmlEmbedSource('atlas/1', film)).toThrow(
      'HTML embed source lacks an exact immutable image replica',
    );
  });

  test('may be a recorded item with what was known of it', () => {
    const { access, image, record } = openAccess();
    const item = { ...image('cat'), width: 3 };
    record('atlas/1', item);
    // This item is recorded but has no path, while "dog" further down was never recorded. Both end
    // in the same error.
    record('atlas/1', { id: 'text', name: 'text', kind: 'file' });
    // The grant names the asking session, not the recording one. It has a width but no height, as
    // only the width was recorded.
    expect(access.resolveLocalAssetForTool('atlas/2', 'cat')).toEqual({
      itemId: 'cat',
      sessionId: 'atlas/2',
      familyId: 'cat',
      version: 1,
      provider: 'test',
      name: 'cat.png',
      kind: 'image',
      localPath: item.localPath,
      indexedSize: 3,
      indexedContentHash: item.contentHash,
      width: 3,
    });
    for (const itemId of ['text', 'dog']) {
      expect(() => access.resolveLocalAssetForTool('atlas/1', itemId)).toThrow('Asset does not exist or is unreadable');
    }
  });
});

test('the material library sees the cards of a project, the canvas that changed last first', () => {
  const { database } = openAccess();
  addSession(database, 'atlas/3', 'atlas/new canvas');
  // Moves the new canvas ahead of the first one, so its card must be listed first although it is
  // added last.
  database.exec("UPDATE canvases SET updated_at = '2031-01-01T00:00:00.000Z' WHERE id = 'atlas/new canvas'");
  // Adding b before a tells the order of insertion from an order by id.
  for (const id of ['b', 'a']) addNode(database, { id, vevaviId: 'atlas/canvas', dataJson: id });
  addNode(database, { id: 'c', vevaviId: 'atlas/canvas', dataJson: 'c', trashed: true });
  addNode(database, { id: 'd', vevaviId: 'atlas/new canvas', dataJson: 'd' });
  const repository = new SQLiteMaterialLibraryRepository(database);
  // The trashed card c is missing, and within one canvas the cards keep the order in which they
  // were added.
  expect(repository.listProjectVevaviUsage('atlas').map(({ dataJson }) => dataJson)).toEqual(['d', 'b', 'a']);
});
