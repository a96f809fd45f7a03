/*
 * Exercises how replicas are recorded and chosen, and how strict the three checks for using a
 * version are. The first group takes replicas offline one by one and moves their paths. The second
 * leads a version with status 'verified' from having no gate to having a recorded one, and tries
 * receipts that do not fit. The last test puts unverified, offline and compound assets through the
 * checks. Some steps change rows directly with SQL to reach the state they need.
 */
import { describe, expect, test } from 'vitest';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { assetFabricIn } from './asset-fabric-fixture.js';

const openAssetFabric = (...sessionIds: string[]) => assetFabricIn(createWorkspaceDatabase(), sessionIds);

/**
 * Has the form of a SHA-256 in hex, which is 64 digits. No real file has to hash to it.
 */
const contentDigest = 'a'.repeat(64);

describe('replicas', () => {
  test('the best is available, no sample, in no project folder, and the newest', () => {
    const { fabric, ingest } = openAssetFabric('atlas/1');
    const { versionId } = ingest('atlas/1', 'cat');
    // Ingested without a replica, the version has nothing to resolve, and that is an error rather
    // than an empty answer.
    expect(() => fabric.resolveReplicaForRuntime('atlas/1', versionId)).toThrow(
      'Asset replica does not exist or is inaccessible',
    );
    const record = (connectorId: string) =>
      fabric.recordAvailableFileReplica('atlas/1', versionId, { connectorId, runtimeLocator: `/${connectorId}` });
    const best = () => fabric.resolveReplicaForRuntime('atlas/1', versionId);
    // The sample is recorded last, so the newest replica alone would win if age came first. That
    // the managed one is chosen shows that the kind of place outranks age.
    const managed = record('managed.library');
    const workspace = record('project.workspace:1');
    const sample = record('sample.workspace');
    expect(best().replicaId).toBe(managed);
    // Taking the current best offline each time brings the next in rank to light.
    fabric.markReplicaOffline('atlas/1', versionId, managed);
    expect(best().replicaId).toBe(workspace);
    fabric.markReplicaOffline('atlas/1', versionId, workspace);
    expect(best().replicaId).toBe(sample);
    fabric.markReplicaOffline('atlas/1', versionId, sample);
    // With all three offline, resolving still returns one, and its state tells the caller that the
    // file is not there.
    expect(best()).toMatchObject({ replicaId: workspace, state: 'offline' });
    // The same connector and path lead back to the same replica id, and recording it makes it
    // available again.
    expect(record('managed.library')).toBe(managed);
    expect(best()).toMatchObject({ replicaId: managed, state: 'available' });
    // A replica asked for by its id is returned without any ranking, here the sample although it
    // is offline and a better one is available.
    expect(fabric.resolveReplicaForRuntime('atlas/1', versionId, sample).connectorId).toBe('sample.workspace');
  });

  test('follow a folder that was renamed and came back', () => {
    const { database, fabric, ingest } = openAssetFabric('atlas/1');
    const { versionId } = ingest('atlas/1', 'cat');
    const record = (runtimeLocator: string) =>
      fabric.recordAvailableFileReplica('atlas/1', versionId, { connectorId: 'vevavi.workspace:1', runtimeLocator });
    // Moves the path while the id stays, as the row looks after its folder was renamed.
    const rename = (id: string, locator: string) =>
      database.prepare('UPDATE asset_fabric_replicas SET runtime_locator = ? WHERE id = ?').run(locator, id);
    const locators = () => database.prepare('SELECT id, runtime_locator FROM asset_fabric_replicas ORDER BY id').raw();

    const id = record('/old/cat.png');
    rename(id, '/new/cat.png');
    // The row was created for '/old/cat.png' but now holds '/new/cat.png'. Recording either path
    // has to find this one row, and the second call writes the old path back into it.
    expect(record('/new/cat.png')).toBe(id);
    expect(record('/old/cat.png')).toBe(id);
    expect(locators().all()).toEqual([[id, '/old/cat.png']]);

    // Both at once: the place stands under another id, and its own id stands for another place.
    const other = record('/other/cat.png');
    rename(other, '/third/cat.png');
    rename(id, '/other/cat.png');
    // By now the first row holds '/other/cat.png', while the row once created for that path holds
    // '/third/cat.png'. The row that has the path now wins, and no third row appears.
    expect(record('/other/cat.png')).toBe(id);
    expect(locators().all()).toHaveLength(2);
  });

  test('name a file by its absolute path', () => {
    const { fabric, ingest } = openAssetFabric('atlas/1');
    const cat = ingest('atlas/1', 'cat');
    const set = ingest('atlas/1', 'set', { shape: 'files', members: [cat] });
    // Each case has one fault: a relative path, a NUL character in the path, a blank connector,
    // and a version that is a set instead of a file.
    for (const [versionId, connectorId, runtimeLocator] of [
      [cat.versionId, 'managed.library', 'cat.png'],
      [cat.versionId, 'managed.library', '/cat\0.png'],
      [cat.versionId, ' ', '/cat.png'],
      [set.versionId, 'managed.library', '/cat.png'],
    ] as const) {
      expect(() => fabric.recordAvailableFileReplica('atlas/1', versionId, { connectorId, runtimeLocator })).toThrow(
        'Asset file replica is invalid',
      );
    }
  });
});

describe('a verified version', () => {
  // Meets every condition of isReceiptFor for the version from verifiedCat, so a test can spoil
  // one field and know what caused the refusal.
  const verification = {
    id: 'check',
    session_id: 'atlas/1',
    item_id: 'item',
    item_kind: 'image',
    content_hash: contentDigest,
    policy_id: 'ambrel.artifact.image-output',
    policy_version: 1,
    requirement_hash: 'b'.repeat(64),
    status: 'passed',
  };

  // The version has the status 'verified' but no gate yet. Its metadata must name the same item
  // and verification ids as the receipt above, or no gate could be recorded.
  function verifiedCat() {
    const workspace = openAssetFabric('atlas/1', 'borneo/1');
    const cat = workspace.ingest('atlas/1', 'cat', {
      contentDigest,
      integrityStatus: 'verified',
      replica: { runtimeLocator: '/cat.png' },
      metadata: { sourceItemId: 'item', verificationId: 'check' },
    });
    return { ...workspace, versionId: cat.versionId };
  }

  function addVerification(database: SQLiteConnection, change: Partial<typeof verification> = {}) {
    database.pragma('foreign_keys = OFF'); // The run and the call that it belongs to do not matter here.
    insertRow(database, 'artifact_verifications', {
      ...verification,
      ...change,
      agent_run_id: 'run',
      agent_tool_call_id: 'call',
      requirement_json: '{}',
      requires_multimodal: 0,
      created_at: '2030-01-01T00:00:00.000Z',
      updated_at: '2030-01-01T00:00:00.000Z',
    });
  }

  test('may be used everywhere once its verification made a gate', () => {
    const { database, fabric, versionId } = verifiedCat();
    const integrity = fabric.requireProjectableVersionForUse('atlas/1', versionId);
    expect(integrity).toMatchObject({ verificationStatus: 'unverified', gateId: /^artifact-integrity-gate\./ });
    // Both looser checks take their gate from gateOrIntegrity, so the derived id must be the same
    // in both.
    expect(fabric.requireMaterialLibraryVersionForProjection('atlas/1', versionId)).toEqual(integrity);
    // The status passes, so the check gets as far as the missing gate. That is why this message
    // appears and not the one about the status.
    expect(() => fabric.requireVerifiedVersionForUse('atlas/1', versionId)).toThrow(
      'Asset version lacks a strong verification snapshot or usable replica',
    );

    addVerification(database);
    const source = { sourceVerificationId: 'check' };
    const gateId = fabric.recordArtifactVerificationGate('atlas/1', versionId, source);
    // The same evidence again is no error: the stored row is compared and the same id comes back.
    expect(fabric.recordArtifactVerificationGate('atlas/1', versionId, source)).toBe(gateId);
    // Gates are looked up by version and digest, not by session, so another session that can read
    // the version benefits from the gate too.
    expect(fabric.requireVerifiedVersionForUse('borneo/1', versionId).gateId).toBe(gateId);
    expect(fabric.requireProjectableVersionForUse('atlas/1', versionId)).toMatchObject({
      gateId,
      verificationStatus: 'verified',
    });

    // The time becomes passedAt in the evidence but is no part of the gate id. The id therefore
    // leads to the stored row, whose values now differ.
    database.exec("UPDATE artifact_verifications SET updated_at = '2031-01-01T00:00:00.000Z'");
    expect(() => fabric.recordArtifactVerificationGate('atlas/1', versionId, source)).toThrow(
      'Asset verification gate identity is bound to different evidence',
    );
  });

  test.each<Partial<typeof verification>>([
    { session_id: 'borneo/1' },
    { item_id: 'other' },
    { item_kind: 'video' },
    { content_hash: 'c'.repeat(64) },
    { policy_id: 'ambrel.artifact.video-output' },
    { policy_version: 2 },
    { requirement_hash: 'x' },
    { status: 'failed' },
    { id: 'another' },
  ])('gets no gate from a verification with %j', (change) => {
    const { database, fabric, versionId } = verifiedCat();
    addVerification(database, change);
    // With the id 'another' the receipt is found, and the refusal comes from the metadata of the
    // version, which still names 'check'.
    const sourceVerificationId = change.id ?? 'check';
    expect(() => fabric.recordArtifactVerificationGate('atlas/1', versionId, { sourceVerificationId })).toThrow(
      'Asset verification gate requires an exact passed Verification Receipt',
    );
  });

  test('needs a file that is there', () => {
    const { fabric, versionId } = verifiedCat();
    // Only the replica goes offline. The version keeps its status 'verified', so both checks get
    // past the status and stop at the replica.
    const { replicaId } = fabric.resolveReplicaForRuntime('atlas/1', versionId);
    fabric.markReplicaOffline('atlas/1', versionId, replicaId);
    expect(() => fabric.requireProjectableVersionForUse('atlas/1', versionId)).toThrow(
      'Asset version lacks a usable immutable replica',
    );
    expect(() => fabric.requireMaterialLibraryVersionForProjection('atlas/1', versionId)).toThrow(
      'Asset lacks a usable immutable replica',
    );
  });
});

test('only the user may place what was never verified', () => {
  const { fabric, ingest } = openAssetFabric('atlas/1');
  const replica = { runtimeLocator: '/cat.png' };
  const unverified = ingest('atlas/1', 'cat', { replica });
  const offline = ingest('atlas/1', 'gone', { replica, integrityStatus: 'offline' });
  // The set is marked 'verified' so that only its shape can be the reason for a refusal.
  const set = ingest('atlas/1', 'set', { shape: 'files', members: [unverified], integrityStatus: 'verified' });
  const place = (versionId: string) => fabric.requireMaterialLibraryVersionForProjection('atlas/1', versionId);
  expect(place(unverified.versionId).verificationStatus).toBe('unverified');
  for (const { versionId } of [offline, set]) {
    expect(() => place(versionId)).toThrow('Asset is not an online single-file version that can be projected');
  }
  // One fails by its status and the other by its shape, but this check has a single message for
  // both.
  for (const { versionId } of [unverified, set]) {
    expect(() => fabric.requireProjectableVersionForUse('atlas/1', versionId)).toThrow(
      'Asset version has not passed deterministic integrity verification',
    );
  }
  expect(() => fabric.requireVerifiedVersionForUse('atlas/1', unverified.versionId)).toThrow(
    'Asset version has not passed the strong verification gate',
  );
  // Shape is tested before status, so a set gets this message whatever its status is.
  expect(() => fabric.requireVerifiedVersionForUse('atlas/1', set.versionId)).toThrow(
    'Compound Asset does not have an aggregate verification gate',
  );
});
