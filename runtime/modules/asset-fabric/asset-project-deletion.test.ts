/*
 * Exercises the deletion of a project against a real workspace database with two projects, atlas
 * and borneo. Each test ingests material, runs the plan, the row deletion and the finish in that
 * order, and then looks at which assets and library entries remain. Together they cover sole use,
 * the personal library, use by another project, sets and their members, and the settling of a
 * plan.
 */
import { describe, expect, test } from 'vitest';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { assetCollectInputHash } from './artifact-identities.js';
import { addSession, assetFabricIn } from './asset-fabric-fixture.js';

/**
 * Each call creates a database of its own, so no test sees the rows of another.
 */
const openAssetFabric = (...sessionIds: string[]) => assetFabricIn(createWorkspaceDatabase(), sessionIds);

describe('deleting a project', () => {
  /** Opens a workspace that deletes projects as the application does: plan, delete its own rows, finish. */
  function workspace() {
    const opened = openAssetFabric('atlas/1', 'borneo/1');
    const { database, fabric } = opened;
    return {
      ...opened,
      deleteAtlas() {
        // The plan comes first, while the project's rows can still be read. The session is passed
        // twice to show that the plan lists it once.
        const plan = fabric.prepareProjectDeletion('atlas', ['atlas/1', 'atlas/1']);
        database.exec("DELETE FROM sessions WHERE project_id = 'atlas'; DELETE FROM projects WHERE id = 'atlas';");
        fabric.finalizeProjectDeletion(plan);
        return plan;
      },
      // A set, because the order of the rows does not matter to these tests.
      assetIds: () => new Set(database.prepare('SELECT id FROM asset_fabric_objects').pluck().all()),
    };
  }

  test('removes what nothing else uses', () => {
    const { database, fabric, ingest, deleteAtlas, assetIds } = workspace();
    ingest('atlas/1', 'cat', { replica: { runtimeLocator: '/cat.png' } });
    const dog = ingest('borneo/1', 'dog');
    const plan = deleteAtlas();
    expect(plan.sessionIds).toEqual(['atlas/1']);
    expect(assetIds()).toEqual(new Set([dog.assetId]));
    // The deletion code has no statement for replicas, so this shows that the row goes together
    // with its version.
    expect(database.prepare('SELECT count(*) FROM asset_fabric_replicas').pluck().get()).toBe(0);
    expect(fabric.listScopes('borneo/1').filter(({ kind }) => kind === 'project')).toHaveLength(1);
  });

  test('keeps what the personal library has', () => {
    const { fabric, ingest, deleteAtlas } = workspace();
    const { assetId, versionId } = ingest('atlas/1', 'cat');
    const input = { effectId: 'e', sourceVersionIds: [versionId] };
    fabric.collectToPersonalCatalog('atlas/1', { ...input, inputHash: assetCollectInputHash(input) });
    deleteAtlas();
    expect(fabric.getAsset('borneo/1', assetId).versionId).toBe(versionId);
  });

  test('lists what another project uses in the library of that one, and knows it again when the project comes back', () => {
    const { fabric, database, ingest, deleteAtlas } = workspace();
    const { versionId } = ingest('atlas/1', 'cat');
    // Borneo gets a reference only, no entry in its library; the entry expected below comes from
    // the hand-over.
    fabric.addSessionReference('borneo/1', versionId, 'library_projection');
    const list = (scopeId: string) => fabric.searchAssets('borneo/1', { scopeId }).items.map((item) => item.versionId);
    deleteAtlas();
    const borneo = fabric.ensureSessionProject('borneo/1');
    expect(list(borneo)).toEqual([versionId]);
    addSession(database, 'atlas/1');
    // The returning session arrives at the version that borneo's use has kept, instead of creating
    // a second one.
    expect(ingest('atlas/1', 'cat').versionId).toBe(versionId);
    expect([borneo, fabric.ensureSessionProject('atlas/1')].map(list)).toEqual([[versionId], [versionId]]);
  });

  test("removes the project's sets with all their members, whatever their order", () => {
    const { ingest, deleteAtlas, assetIds } = workspace();
    // The set is 'b', between its members 'a' and 'c', so a single pass in id order would meet 'a'
    // while the set still holds it. The first round removes 'b', the second 'a' and 'c'.
    const members = ['a', 'c'].map((name) => ingest('atlas/1', name, { assetId: name }));
    ingest('atlas/1', 'set', { assetId: 'b', shape: 'files', totalBytes: 20, members });
    deleteAtlas();
    expect(assetIds()).toEqual(new Set());
  });

  test('keeps the members of a set of others until that set goes', () => {
    const { database, fabric, ingest, deleteAtlas, assetIds } = workspace();
    const cat = ingest('atlas/1', 'cat');
    const set = ingest('borneo/1', 'set', { shape: 'files', members: [cat] });
    deleteAtlas();
    // The cat outlives its project because an entry of borneo's set still names its version.
    expect(assetIds()).toEqual(new Set([cat.assetId, set.assetId]));

    const plan = fabric.prepareProjectDeletion('borneo', ['borneo/1']);
    database.exec('DELETE FROM sessions');
    fabric.finalizeProjectDeletion(plan);
    expect(assetIds()).toEqual(new Set());
  });

  test('accepts each plan once, and only the plan itself', () => {
    const { database, fabric } = workspace();
    const plan = fabric.prepareProjectDeletion('unknown', []);
    expect(plan).toMatchObject({ projectScopeIds: [], candidateAssetIds: [] });
    const refusal = 'Asset Project deletion plan is invalid or already settled';
    // A copy with equal fields is refused, since plans are recognized by object identity.
    expect(() => fabric.finalizeProjectDeletion({ ...plan })).toThrow(refusal);
    database.pragma('query_only = ON');
    // A finish that fails in the database leaves the plan open, so the same object is accepted
    // once writing works again.
    expect(() => fabric.finalizeProjectDeletion(plan)).toThrow(/readonly/);
    database.pragma('query_only = OFF');
    fabric.finalizeProjectDeletion(plan);
    expect(() => fabric.finalizeProjectDeletion(plan)).toThrow(refusal);
    expect(() => fabric.prepareProjectDeletion(' atlas', [])).toThrow('Asset Project identity is invalid');
  });
});
