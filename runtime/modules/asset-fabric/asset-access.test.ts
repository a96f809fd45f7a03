/*
 * Checks which sessions may see, change and refer to what the asset catalog holds, against a
 * workspace database with the real `AssetFabricSQLite`. Sessions whose names share the part before
 * the slash belong to one project. Several tests write rows directly to reach states that the
 * calls used here do not produce, then look at them through the fabric, in places through a second
 * instance opened on the same database.
 */
import { describe, expect, test } from 'vitest';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { addSession, assetFabricIn } from './asset-fabric-fixture.js';
import { AssetFabricSQLite } from './asset-fabric-sqlite.js';
import { legacySessionScopeId } from './asset-scopes.js';

const openAssetFabric = (...sessionIds: string[]) => assetFabricIn(createWorkspaceDatabase(), sessionIds);

describe('libraries', () => {
  test('a session owns the personal library and that of its project, and reads all others', () => {
    const { database, fabric } = openAssetFabric('atlas/1', 'borneo/1');
    const personal = fabric.ensurePersonalCatalog('atlas/1');
    const atlas = fabric.ensureSessionProject('atlas/1');
    const borneo = fabric.ensureSessionProject('borneo/1');
    addSession(database, 'atlas/2');
    // A session that joins the project later gets the library that is already there, not a second
    // one.
    expect(fabric.ensureSessionProject('atlas/2')).toBe(atlas);

    const roles = fabric.listScopes('atlas/2').map(({ id, kind }) => [id, kind, fabric.canManageScope('atlas/2', id)]);
    expect(roles[0]).toEqual([personal, 'personal', true]);
    // Only the personal library has a fixed place, at the front. The others are compared as a map,
    // so their order does not matter.
    expect(new Map(roles.slice(1).map(([id, , manages]) => [id, manages]))).toEqual(
      new Map([
        [atlas, true],
        [borneo, false],
      ]),
    );
    expect(() => fabric.requireScope('atlas/2', borneo, true)).toThrow('Asset scope is not writable');
    // The id came from atlas/1, yet borneo/1 may manage it too: the personal library is shared
    // across projects.
    expect(fabric.canManageScope('borneo/1', personal)).toBe(true);
  });

  test('opening the catalog removes what earlier releases stored of who reads which library', () => {
    const { database, fabric } = openAssetFabric('atlas/1', 'borneo/1');
    const [atlas, borneo] = ['atlas/1', 'borneo/1'].map((sessionId) => fabric.ensureSessionProject(sessionId));
    // Pairs every scope with every session, which makes four rows here. The two owner grants exist
    // already and conflict, so two reader rows are added. SQLite needs `WHERE true`, as it would
    // otherwise take `ON CONFLICT` for the condition of a join.
    const readGrants = database.prepare(`
      INSERT INTO asset_fabric_scope_grants (scope_id, session_id, role, created_at)
      SELECT scope.id, sessions.id, 'reader', '' FROM asset_fabric_scopes AS scope, sessions WHERE true
      ON CONFLICT DO NOTHING`);
    const schema = () => database.prepare('SELECT type, name, sql FROM sqlite_schema ORDER BY name').all();
    // Taken before the reader rows go in, so the comparison below shows that neither those rows
    // nor the reopening change the schema or the list of libraries.
    const before = [schema(), fabric.listScopes('atlas/1')];
    expect(readGrants.run().changes).toBe(2);

    // A new instance on the same database stands for the next start of the program.
    const reopened = new AssetFabricSQLite({ database });
    expect([schema(), reopened.listScopes('atlas/1')]).toEqual(before);
    expect(database.prepare('SELECT scope_id, session_id, role FROM asset_fabric_scope_grants').all()).toEqual([
      { scope_id: atlas, session_id: 'atlas/1', role: 'owner' },
      { scope_id: borneo, session_id: 'borneo/1', role: 'owner' },
    ]);
  });

  test('nobody sees the scope of an organization', () => {
    const { database, fabric, ingest } = openAssetFabric('atlas/1');
    const { versionId } = ingest('atlas/1', 'cat');
    // Without a WHERE clause this turns every scope into one of an organization, the project
    // library included. Even the session that made the version then loses it, so its own reference
    // does not outweigh the kind of the scope.
    database.exec("UPDATE asset_fabric_scopes SET kind = 'organization'");
    expect(fabric.listScopes('atlas/1')).toEqual([]);
    expect(() => fabric.getVersion('atlas/1', versionId)).toThrow('Asset version does not exist or is inaccessible');
    expect(fabric.searchAssets('atlas/1').items).toEqual([]);
  });

  test('refuses unknown sessions and tenants', () => {
    const { fabric } = openAssetFabric();
    // The leading blank is refused as malformed, while `a` is well formed but unknown, as the
    // workspace was opened without sessions.
    expect(() => fabric.listScopes(' a')).toThrow('Asset Session identity is invalid');
    expect(() => fabric.listScopes('a')).toThrow('Asset Session does not exist');
    expect(() => fabric.ensureLocalTenant('acme')).toThrow('This version supports only the local tenant');
  });
});

describe('a library that a session had for itself once', () => {
  test('is merged into that of the project, and never shows again', () => {
    const { database, fabric, ingest } = openAssetFabric('atlas/1', 'borneo/1');
    const both = ingest('atlas/1', 'both');
    const legacy = addLegacyScope(database, 'atlas/1');
    // The same asset is now in both libraries: version 1 in that of the project, version 2 in the
    // old one.
    ingest('atlas/1', 'newer', { scopeId: legacy, assetId: both.assetId, versionNumber: 2 });
    const alone = ingest('atlas/1', 'alone', { scopeId: legacy });
    const folderId = fabric.createCatalogFolder('atlas/1', legacy, 'Favourites');
    fabric.setFolderMembers('atlas/1', folderId, [alone.assetId]);

    addSession(database, 'atlas/2');
    const atlas = fabric.ensureSessionProject('atlas/2');
    const listed = fabric.listAssets('borneo/1', atlas).map(({ versionId }) => versionId);
    // Where both libraries held the asset, the project's own entry wins and stays at version 1,
    // although the old library had version 2. What only the old one held moves over, along with
    // its folder.
    expect(new Set(listed)).toEqual(new Set([both.versionId, alone.versionId]));
    expect(fabric.listFolders('borneo/1', atlas)).toMatchObject([{ name: 'Favourites', memberCount: 1 }]);
    // The merge drops no references: that to version 2 remains, though the project library lists
    // another version.
    expect(fabric.listSessionReferences('atlas/1')).toHaveLength(3);

    // The merged library must stay hidden from the instance that was open at the time and from one
    // opened afterwards.
    for (const reader of [fabric, new AssetFabricSQLite({ database })]) {
      expect(reader.listScopes('atlas/2').map(({ id }) => id)).not.toContain(legacy);
      expect(reader.searchAssets('atlas/1').items).toHaveLength(2);
    }
  });

  // Writes the scope and its owner grant straight into the tables, because `ensureSessionProject`
  // hands out the shared library of the project. The scope goes in first, as the grant names its
  // id.
  function addLegacyScope(database: SQLiteConnection, sessionId: string): string {
    const id = legacySessionScopeId(sessionId);
    const created_at = '2020-01-01T00:00:00.000Z';
    const name = `Session ${sessionId}`;
    insertRow(database, 'asset_fabric_scopes', { id, tenant_id: 'ambrel.local', kind: 'project', name, created_at });
    const grant = { scope_id: id, session_id: sessionId, role: 'owner', created_at };
    insertRow(database, 'asset_fabric_scope_grants', grant);
    return id;
  }
});

describe('a version is readable', () => {
  test('through a library that pins it, also after its removal', () => {
    const { fabric, ingest } = openAssetFabric('atlas/1', 'borneo/1');
    const first = ingest('atlas/1', 'cat');
    const scopeId = fabric.ensureSessionProject('atlas/1');
    fabric.removeCatalogEntry('atlas/1', scopeId, first.assetId);
    // The removed entry still pins the version, so even a session of another project can open it
    // by id.
    expect(fabric.getVersion('borneo/1', first.versionId).scopeId).toBe(scopeId);

    // The entry now pins version 2, and with that borneo/1 loses its only way to version 1.
    ingest('atlas/1', 'cat 2', { assetId: first.assetId, versionNumber: 2 });
    expect(() => fabric.getVersion('borneo/1', first.versionId)).toThrow(
      'Asset version does not exist or is inaccessible',
    );
    // The session that made it still refers to it.
    expect(fabric.getVersion('atlas/1', first.versionId).versionNumber).toBe(1);
  });

  test('through the oldest of its references, if that names where it came from', () => {
    const { database, fabric, ingest } = openAssetFabric('atlas/1');
    const first = ingest('atlas/1', 'cat');
    // Moves the pin to version 2, so that version 1 can only be reached through the references of
    // the session.
    ingest('atlas/1', 'cat 2', { assetId: first.assetId, versionNumber: 2 });
    fabric.addSessionReference('atlas/1', first.versionId, 'library_projection');
    // Clears the source of the older references alone. The later `library_projection` reference
    // keeps its own but does not make up for it: `getVersion` refuses, while the list still shows
    // that one.
    database.exec("UPDATE asset_fabric_session_refs SET source_scope_id = NULL WHERE role = 'working'");
    expect(() => fabric.getVersion('atlas/1', first.versionId)).toThrow('inaccessible');
    expect(fabric.listSessionReferences('atlas/1')).toEqual([{ role: 'library_projection', assetRef: first }]);
  });
});

test('a reference is written once for each role', () => {
  const { fabric, ingest } = openAssetFabric('atlas/1', 'borneo/1');
  const assetRef = ingest('atlas/1', 'cat');
  // Without a role the reference counts as `working`. Adding it again succeeds and leaves one row.
  expect(fabric.addSessionReference('borneo/1', assetRef.versionId)).toEqual(assetRef);
  fabric.addSessionReference('borneo/1', assetRef.versionId);
  expect(fabric.listSessionReferences('borneo/1')).toEqual([{ role: 'working', assetRef }]);
  // One blank would satisfy a minimum length of 1, so the refusal shows that the role is trimmed
  // before it is measured.
  expect(() => fabric.addSessionReference('borneo/1', assetRef.versionId, ' ')).toThrow(
    'Asset reference role length must be 1–160 characters',
  );
});
