/*
 * Records items as artifact versions and checks what comes of it in three places: the returned
 * item, the asset catalog behind fabric, and the rows that the read repository gives back. Each
 * test opens a database of its own, makes items with image, whose second argument is the content
 * of the file, and hands them to record. The later groups cover how equal content shares one
 * asset, how a verification outcome lets an item in or keeps it out, and how versions are found by
 * the id of their generation.
 */
import { rmSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { addSession } from '../asset-fabric/asset-fabric-fixture.js';
import { artifactsIn } from './artifact-fixture.js';
import type { VerificationOutcome } from './artifact-version-recording-service.js';
import { SQLiteArtifactVersionReadRepository } from './sqlite-artifact-version-read-repository.js';

/**
 * Makes a new database on each call, so nothing carries over between tests. Sessions named
 * together share one canvas, which the tests with two sessions rely on.
 */
const openArtifacts = (...sessionIds: string[]) => artifactsIn(createWorkspaceDatabase(), sessionIds);

describe('recording an item', () => {
  test('begins a family and lists the version in the library of the project', () => {
    const { database, fabric, image, record } = openArtifacts('atlas/1');
    const item = {
      ...image('cat'),
      width: 3,
      height: 2,
      isDamaged: true as const,
      projectFile: { cwdId: 'c', projectRelativePath: 'p' },
    };
    // The source nodes are given out of order and the provider has a slash, because both come back
    // changed in one of the places below.
    const recorded = record('atlas/1', item, {
      provider: 'ambrel.cli.team/model',
      parameters: { prompt: 'a cat' },
      externalExecutionId: 'remote',
      agentToolCallId: 'call',
      sourceNodeIds: ['b', 'a'],
    });
    // Without a parent the item begins its own family: its id becomes the family id and the number
    // is 1.
    expect(recorded).toMatchObject({ version: 1, versionFamilyId: 'cat', parentItemIds: [], parentItemCount: 0 });
    // The catalog writes the provider with a hyphen in place of the slash, while the repository
    // below keeps it as it was given. The version is unverified because no verificationId came
    // with it.
    expect(fabric.getVersion('atlas/1', recorded.assetRef!.versionId)).toMatchObject({
      ...recorded.assetRef,
      name: 'cat.png',
      totalBytes: item.size,
      contentDigest: item.contentHash,
      integrityStatus: 'unverified',
      metadata: {
        sourceItemId: 'cat',
        sourceFamilyId: 'cat',
        provider: 'ambrel.cli.team-model',
        width: 3,
        height: 2,
        isDamaged: true,
      },
    });

    const reads = new SQLiteArtifactVersionReadRepository(database);
    // The stored item is the returned one without projectFile, so that field is taken out before
    // the two are compared.
    const { projectFile: _, ...stored } = recorded;
    expect(reads.get('cat')).toMatchObject({
      provider: 'ambrel.cli.team/model',
      parameters: { prompt: 'a cat' },
      contentHash: item.contentHash,
      parentItemIds: [],
    });
    expect(reads.get('cat')?.item).toEqual(stored);
    expect(reads.get('dog')).toBeUndefined();
    // The ids given as b, a come back sorted, as the JSON text ["a","b"].
    expect(reads.listDeliveryProjection('atlas/1', 'call')).toEqual([
      {
        vevaviNodeId: 'node',
        item: stored,
        provider: 'ambrel.cli.team/model',
        externalExecutionId: 'remote',
        sourceNodeIdsJson: '["a","b"]',
      },
    ]);
  });

  test('happens once', () => {
    const { image, record } = openArtifacts('atlas/1');
    record('atlas/1', image('cat'));
    // The item id decides, so a second record under it throws instead of adding a version.
    expect(() => record('atlas/1', image('cat'))).toThrow('Artifact version already exists: cat');
  });

  test('continues the family of its one parent, over all conversations of the canvas', () => {
    const { image, record } = openArtifacts('atlas/1', 'atlas/2');
    const next = { inheritSingleParentVersion: true };
    record('atlas/1', image('a'));
    record('atlas/2', image('b'), { parentItemIds: ['a'], ...next });
    // The repeated parent counts once, so this still has a single parent. The number is the next
    // one in the family, not that of the parent plus one: a is 1, b from the other session took 2,
    // and c becomes 3 although it comes from a.
    const third = record('atlas/1', image('c'), { parentItemIds: ['a', 'a'], ...next });
    expect(third).toMatchObject({ version: 3, versionFamilyId: 'a', parentItemIds: ['a'], parentItemCount: 1 });
    // Both cases begin a new family: the first has two different parents in spite of the flag, the
    // second has one parent but no flag.
    for (const metadata of [{ parentItemIds: ['a', 'b'], ...next }, { parentItemIds: ['a'] }]) {
      // Gives "new 2" and then "new 1", so the second round does not fail on an id that exists
      // already.
      const id = `new ${metadata.parentItemIds.length}`;
      expect(record('atlas/1', image(id), metadata)).toMatchObject({ version: 1, versionFamilyId: id });
    }
  });

  test('keeps all parents, and names the first twenty', () => {
    const { database, image, record } = openArtifacts('atlas/1');
    // Runs from "parent 24" down to "parent 0", an order that sorting by id would not give.
    const parentItemIds = Array.from({ length: 25 }, (_, n) => `parent ${24 - n}`);
    // Recorded in sorted order, so reading the parents back by time of recording would show as a
    // wrong order too. toSorted leaves the given list as it is.
    for (const id of parentItemIds.toSorted()) record('atlas/1', image(id));
    const recorded = record('atlas/1', image('child'), { parentItemIds, relation: 'informed_by' });
    // The returned item names "parent 24" to "parent 5" and tells by the count of 25 that there
    // are more. The repository gives all 25.
    expect(recorded).toMatchObject({ parentItemIds: parentItemIds.slice(0, 20), parentItemCount: 25 });
    expect(new SQLiteArtifactVersionReadRepository(database).get('child')?.parentItemIds).toEqual(parentItemIds);
  });

  test('refuses a parent of another canvas', () => {
    const { database, image, record } = openArtifacts('atlas/1');
    // Lies in the same database but on another canvas, so the parent exists and is refused only
    // for where it belongs.
    addSession(database, 'atlas/2', 'atlas/other canvas');
    record('atlas/2', image('a'));
    expect(() => record('atlas/1', image('b'), { parentItemIds: ['a'] })).toThrow(
      'Artifact source version does not exist or does not belong to the current Session',
    );
  });

  test('tells the catalog when the file is missing', () => {
    const { fabric, image, record } = openArtifacts('atlas/1');
    const item = image('cat');
    // Has to happen before the item is recorded: recording still succeeds, but both the version
    // and its replica are marked offline.
    rmSync(item.localPath);
    const { versionId } = record('atlas/1', item).assetRef!;
    expect(fabric.getVersion('atlas/1', versionId).integrityStatus).toBe('offline');
    expect(fabric.resolveReplicaForRuntime('atlas/1', versionId).state).toBe('offline');
  });

  test('lists what was generated by what was asked for', () => {
    const { fabric, image, record } = openArtifacts('atlas/1');
    const description = 'A paper boat\nat night';
    // Listed under the first line of its description, where the sail below keeps its own file
    // name.
    record('atlas/1', { ...image('boat'), name: 'ambrel-1.png' }, { description });
    record('atlas/1', image('sail'), { description });
    // The word stands only in the second line of the description, so the search must look at more
    // than the name that is shown.
    const found = fabric.searchAssets('atlas/1', { query: 'night', sort: 'name' }).items;
    expect(found.map(({ name }) => name)).toEqual(['A paper boat', 'sail.png']);
  });

  test('takes a file name of any length', () => {
    const { fabric, image, record } = openArtifacts('atlas/1');
    const name = `${'x'.repeat(200)}.png`;
    const recorded = record('atlas/1', { ...image('cat'), name });
    expect(recorded.name).toBe(name);
    // The catalog cuts 204 characters to 160 and spares the ending: 156 times x and ".png". The
    // recorded item keeps the whole name.
    expect(fabric.getVersion('atlas/1', recorded.assetRef!.versionId).name).toMatch(/^x{156}\.png$/);
  });
});

test('the same file imported twice is one asset', () => {
  const { database, fabric, image, record } = openArtifacts('atlas/1');
  // All three items hold the same content under different ids. The two imports share one asset,
  // while the third, which is not an import, gets its own.
  const first = record('atlas/1', image('a', 'same'), { provider: 'local.import' });
  const second = record('atlas/1', image('b', 'same'), { provider: 'local.import' });
  const made = record('atlas/1', image('c', 'same'));
  expect(second.assetRef).toEqual(first.assetRef);
  expect(made.assetRef).not.toEqual(first.assetRef);
  expect(fabric.getIngestedAssetRef('atlas/1', 'artifact-version:b')).toEqual(first.assetRef);
  // Both imports left a place where the shared version can be found, hence two replicas for one
  // version id.
  const places = database.prepare('SELECT count(*) FROM asset_fabric_replicas WHERE version_id = ?').pluck();
  expect(places.get(first.assetRef!.versionId)).toBe(2);
});

test('a copied card adds nothing to the library, and a removed favourite is one again after its next import', () => {
  const { fabric, image, record } = openArtifacts('atlas/1');
  const { assetRef } = record('atlas/1', image('boat'));
  const copy = () => record('atlas/1', image('copy', 'boat'), { provider: 'local.vevavi.reference' });
  expect(copy().assetRef).toEqual(assetRef);
  // A function, so that the library is read after all changes and not here.
  const listed = () => fabric.searchAssets('atlas/1').items.map(({ assetId, favorite }) => [assetId, favorite]);
  const entry = { scopeId: fabric.ensureSessionProject('atlas/1'), assetId: assetRef!.assetId };
  // The mark is set before the entry is removed. The import below has the same content, brings
  // back the same asset, and finds the mark still there.
  fabric.setCatalogFavorite({ sessionId: 'atlas/1', ...entry, favorite: true });
  fabric.removeCatalogEntry('atlas/1', entry.scopeId, entry.assetId);
  record('atlas/1', image('again', 'boat'), { provider: 'local.import' });
  expect(listed()).toEqual([[assetRef!.assetId, true]]);
});

describe('a verified item', () => {
  // Puts an outcome under the id "check" that fits the item in session, id, digest and status.
  // What a test passes as change is spread last and so replaces single fields.
  function openVerified(change: Partial<VerificationOutcome> = {}) {
    const opened = openArtifacts('atlas/1', 'atlas/2');
    const item = opened.image('cat');
    const outcome = { sessionId: 'atlas/1', itemId: 'cat', contentHash: item.contentHash, status: 'passed', ...change };
    opened.verifications.set('check', outcome);
    return { ...opened, item };
  }

  test('gets a gate in the catalog when it passed', () => {
    const { database, fabric, item, record } = openVerified();
    database.pragma('foreign_keys = OFF'); // The run and the call that it belongs to do not matter here.
    // Tells of the same check as the outcome from openVerified: same id, session, item, digest and
    // status. The unverified item in the next test is recorded without such a row.
    insertRow(database, 'artifact_verifications', {
      id: 'check',
      session_id: 'atlas/1',
      agent_run_id: 'run',
      agent_tool_call_id: 'call',
      item_id: 'cat',
      item_kind: 'image',
      content_hash: item.contentHash,
      policy_id: 'ambrel.artifact.image-output',
      policy_version: 1,
      requirement_hash: 'b'.repeat(64),
      requirement_json: '{}',
      requires_multimodal: 0,
      status: 'passed',
      created_at: '2030-01-01T00:00:00.000Z',
      updated_at: '2030-01-01T00:00:00.000Z',
    });
    const recorded = record('atlas/1', item, { verificationId: 'check' });
    expect(recorded.verificationStatus).toBe('verified');
    expect(fabric.requireVerifiedVersionForUse('atlas/1', recorded.assetRef!.versionId).gateId).toMatch(/^gate\./);
  });

  test('is recorded as unverified when only its look was in doubt', () => {
    // Evidence is there and the status is needs_review, which lets the item in without the mark of
    // a verified one. The same evidence with a pending status is refused below.
    const { item, record } = openVerified({ status: 'needs_review', errorCode: 'offline', deterministicEvidence: {} });
    expect(record('atlas/1', item, { verificationId: 'check' }).verificationStatus).toBe('unverified');
  });

  // The first three belong to another session, item or content although they passed. The last
  // three fit the item, but their status is pending or failed, and evidence does not help them.
  test.each<Partial<VerificationOutcome>>([
    { sessionId: 'atlas/2' },
    { itemId: 'dog' },
    { contentHash: 'x' },
    { status: 'pending', errorCode: 'offline', deterministicEvidence: {} },
    { status: 'failed', errorCode: 'offline' },
    { status: 'failed', errorCode: 'deterministic_failed', deterministicEvidence: {} },
  ])('is refused when its verification has %j', (change) => {
    const { item, record } = openVerified(change);
    expect(() => record('atlas/1', item, { verificationId: 'check' })).toThrow(
      'Artifact cat Verification Receipt does not match the delivered version',
    );
  });
});

test('versions of a paid generation are found by its id, oldest first', () => {
  const { database, image, record } = openArtifacts('atlas/1', 'atlas/2');
  // Recorded as b and then a, so that sorting by id would give the wrong order.
  for (const id of ['b', 'a']) record('atlas/1', image(id), { externalExecutionId: 'remote' });
  // Has the same execution id but another session, and must stay out of the result even though the
  // canvas is shared.
  record('atlas/2', image('c'), { externalExecutionId: 'remote' });
  // A row whose JSON cannot be read keeps its place in the list and only lacks its item.
  database.exec("UPDATE artifact_versions SET item_json = 'broken' WHERE item_id = 'a'");
  const reads = new SQLiteArtifactVersionReadRepository(database);
  expect(() => reads.listByExternalExecution('atlas/1', ' ')).toThrow('Provider execution ID cannot be empty');
  // Spaces around the id are cut off, so " remote " finds "remote", while an id of spaces alone is
  // refused above.
  expect(reads.listByExternalExecution('atlas/1', ' remote ').map(({ itemId, item }) => [itemId, item?.id])).toEqual([
    ['b', 'b'],
    ['a', undefined],
  ]);
});
