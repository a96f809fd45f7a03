/*
 * Runs the tools for the canvas and the library against a real database and real files, and checks
 * that a change happens completely and once, or not at all. Each test opens a project of its own
 * through open(), notes the state, makes a call and compares. Some tests kill the process that
 * runs the tool and let a new set of tools recover the run. Others spoil a condition just before
 * or during the work and expect a refusal that leaves everything as it was.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { sha256Hex } from '../../platform/sha256-hex.js';
import type { VevaviDocumentDelta } from '../../shared/contracts/vevavi-document.js';
import type { ImageTransformPublication } from '../tool-adapters/image-transform-adapter.js';
import { callDurableTool, openDurableTools } from './durable-tools-fixture.js';
import { killDurableTool } from './killed-tool-fixture.js';
import { openToolProject } from './tool-project-fixture.js';

/**
 * Both tools are off without these values. The same object goes to the first runtime, to the
 * process that is killed and to the one that recovers, so the three agree on what is enabled.
 */
const environment = { AMBREL_DURABLE_TASK_VEVAVI_LAYOUT: '1', AMBREL_TOOL_RUNTIME_ASSET_METADATA: '1' };
const onePixel = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

/** A canvas with notes that follow from one another, and a picture that was verified. An agent is at work. */
async function open() {
  const deltas: VevaviDocumentDelta[] = [];
  const { runtime, database, path, folder, sessionId, vevaviId, startRun, addNote } = openToolProject({
    environment,
    onVevaviDocumentDelta: (delta) => void deltas.push(delta),
  });
  const { services } = runtime;
  // The run under test. The picture below is prepared under a run of its own, so that call is no
  // part of what recovery later settles for this one.
  const agentRunId = startRun();
  const idea = addNote('Idea', 900);
  // Follows the idea but stands to its left, at 400 against 900, so the layout has something to
  // put right.
  const script = addNote('Script', 400, [idea]);
  const localPath = join(folder, 'boat.png');
  writeFileSync(localPath, onePixel);
  const [imported] = await services.vevaviNodeCreations.addImportedAssetsToLibrary(sessionId, [
    { id: 'boat', name: 'boat.png', kind: 'image', localPath, size: onePixel.length, contentHash: sha256Hex(onePixel) },
  ]);
  // The tests use the version that this call publishes, not the imported one. vevavi_asset_project
  // refuses a version whose integrity is not verified, as one of the cases below shows.
  const turned = await callDurableTool(runtime, {
    agentRunId: startRun(),
    sessionId,
    modelToolName: 'image_transform',
    input: { versionId: imported!.versionId, format: 'png', rotate: 90 },
  });
  const { assetRef, collectionNodeId } = turned as ImageTransformPublication;
  // The transform has put a node on the canvas. Without its removal the layout would not deal with
  // the two notes alone.
  services.vevaviNodeTrash.remove(vevaviId, [collectionNodeId]);
  // Drops what the preparation caused. The array is emptied in place because the listener above
  // goes on pushing into this same one.
  deltas.length = 0;
  const projectRoot = services.projectWorkspaceQueries.get(sessionId).folder!.path;
  // Read anew at each call, newest entry first. The preparation may leave entries of its own, so
  // tests compare with an earlier count and not with zero.
  const history = () =>
    services.vevaviDocuments.readHistory(vevaviId).entries.filter(({ direction }) => direction === 'undo');
  return {
    ...runtime,
    database,
    deltas,
    vevaviId,
    sessionId,
    agentRunId,
    idea,
    script,
    versionId: assetRef.versionId,
    history,
    // No call id is given here. Tests rely on two equal calls being taken as the same call, which
    // is then answered and not carried out again.
    call: (modelToolName: string, input: object) =>
      callDurableTool(runtime, { agentRunId, sessionId, modelToolName, input }),
    /** All that a tool could have changed. */
    state: () => ({
      canvas: services.vevaviDocuments.findNodeRecords(
        vevaviId,
        services.vevaviDocuments.listActiveNodeKinds(vevaviId).map(({ id }) => id),
      ),
      revision: services.vevaviDocuments.getDocumentRevision(vevaviId),
      history: history().length,
      library: services.assetFabric.searchAssets(sessionId).items.length,
      files: readdirSync(projectRoot, { recursive: true }).filter((name) => !String(name).startsWith('.ambrel')),
    }),
    /** Begins the call in another process, which is killed, and carries it on as the next start does. */
    async killAndRecover(moment: string, modelToolName: string, input: object) {
      const call = { agentRunId, sessionId, modelToolName, input };
      await killDurableTool({ path, folder }, moment, call, environment);
      // Works on the database connection of the test, so the services returned by open() see what
      // recovery has done.
      const next = openDurableTools(database, folder, { environment });
      // Recovery collects failures and does not throw them, so an unchecked list would let a
      // failed recovery pass unnoticed.
      const { failures } = await next.tools.durableTaskCoordinator.recoverInterruptedAgentRuns();
      expect(failures).toEqual([]);
      // A start does not wait for long work.
      await next.tools.durableTaskCoordinator.settleAgentRunTasks(agentRunId);
    },
    // The column holds the capability, such as vevavi.layout.apply, and not the name the model
    // uses. One element comes back for each call, so expecting ['completed'] also proves that
    // there was no second call.
    statusOf: (toolName: string) =>
      database.prepare('SELECT status FROM agent_tool_calls WHERE tool_name = ?').pluck().all(toolName),
  };
}

/**
 * These words go to killDurableTool as they are and also end up in the test titles, so changing
 * one here means changing what the fixture understands.
 */
const moments = ['before the change', 'in the middle of the change', 'after the change'];

describe('vevavi_auto_layout', () => {
  it('puts what follows behind what it follows from, in one change that one undo takes back', async () => {
    const { call, services, database, deltas, vevaviId, idea, script, history, state } = await open();
    const before = state();
    const layout = await call('vevavi_auto_layout', {});
    // The notes began at 900 and 400. The arrangement keeps the left edge of 400 and sets the idea
    // there, so the script has to move too. The ids are compared in sorted order.
    expect(layout).toMatchObject({
      movedNodeIds: [idea, script].sort(),
      selectedNodeIds: [idea, script].sort(),
      componentCount: 1,
      bounds: { x: 400, y: 0 },
      direction: 'horizontal',
    });
    const place = (nodeId: string) => services.vevaviDocuments.findNodeRecord(vevaviId, nodeId)!.position;
    expect(place(idea)).toEqual({ x: 400, y: 0 });
    expect(place(script).x).toBeGreaterThan(500);
    // One delta, one revision and one undo entry: more of any would mean that the change was made
    // in pieces.
    expect([deltas.length, state().revision - before.revision, history().length - before.history]).toEqual([1, 1, 1]);
    expect(history()[0]!.reason).toBe('Arranged the canvas by its connections');
    // The effect noted for the tool names the very revision that an undo would take back.
    const record = database.prepare('SELECT vevavi_revision_id FROM tool_vevavi_effects').pluck().get();
    expect(record).toBe(history()[0]!.id);

    // The same call again has its answer.
    expect(await call('vevavi_auto_layout', {})).toEqual(layout);
    expect(deltas).toHaveLength(1);
    services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
    expect(place(idea)).toEqual({ x: 900, y: 0 });
  });

  it('leaves a canvas alone that is in order', async () => {
    const { services, vevaviId, call, deltas, history, idea } = await open();
    services.vevaviNodeTrash.remove(vevaviId, [idea]);
    deltas.length = 0;
    // Taken after the removal, which makes an entry of its own. A single note is left, and even
    // another direction gives it no reason to move.
    const before = history().length;
    expect(await call('vevavi_auto_layout', { direction: 'vertical' })).toMatchObject({
      movedNodeIds: [],
      componentCount: 1,
    });
    expect([deltas.length, history().length]).toEqual([0, before]);
  });

  it.each(moments)('happens once when the runtime is killed %s', async (moment) => {
    const { killAndRecover, history, statusOf, services, vevaviId, idea } = await open();
    const before = history().length;
    await killAndRecover(moment, 'vevavi_auto_layout', {});
    // Exactly one more at every moment: a kill before the change must not lose it, and a kill
    // after it must not repeat it.
    expect(history()).toHaveLength(before + 1);
    expect(services.vevaviDocuments.findNodeRecord(vevaviId, idea)!.position).toEqual({ x: 400, y: 0 });
    expect(statusOf('vevavi.layout.apply')).toEqual(['completed']);
  });
});

describe('the durable vevavi_asset_project', () => {
  it('puts a material on a card of its own, in one change that one undo takes back', async () => {
    const { call, services, deltas, sessionId, vevaviId, versionId, history, state } = await open();
    const before = state();
    const placed = (await call('vevavi_asset_project', { versionId })) as { nodeId: string };
    expect(placed).toMatchObject({ created: true, assetRef: { versionId }, verificationStatus: 'unverified' });
    const card = services.vevaviDocuments.findNodeRecord(vevaviId, placed.nodeId)!;
    expect(card.data).toMatchObject({ items: [{ assetRef: { versionId } }] });
    const { vevaviRoot } = services.vevaviWorkspacePersistence.get(vevaviId)!;
    const { contentHash } = services.materialLibrary.resolveAccess(sessionId, versionId);
    // The card has a file of its own below the root of the canvas, and its hash shows that it
    // holds the same bytes as the version in the library.
    expect(sha256Hex(readFileSync(join(vevaviRoot, card.file!.vevaviRelativePath)))).toBe(contentHash);
    expect([deltas.length, state().revision - before.revision, history().length - before.history]).toEqual([1, 1, 1]);
    // The answer still says created: true, because it is the recorded one; a fresh run would have
    // found the card in place.
    expect(await call('vevavi_asset_project', { versionId })).toEqual(placed);
    services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
    expect(state().canvas).toEqual(before.canvas);
  });

  it.each(moments)('happens once when the runtime is killed %s', async (moment) => {
    const { killAndRecover, versionId, statusOf, state } = await open();
    const before = state();
    await killAndRecover(moment, 'vevavi_asset_project', { versionId });
    const { canvas, history } = state();
    expect([canvas.length, history]).toEqual([before.canvas.length + 1, before.history + 1]);
    expect(statusOf('vevavi.asset.project')).toEqual(['completed']);
  });
});

// Each row names a tool, the SQL that spoils its condition and the expected refusal. The SQL is
// set into the body of a trigger, which needs a statement, so the last row has one that deletes
// nothing: that call fails for want of approval alone.
it.each([
  ['vevavi_auto_layout', 'DELETE FROM durable_resource_leases', 'missing a valid global Vevavi mutation lease'],
  ['vevavi_auto_layout', 'UPDATE durable_tasks SET cancel_requested = 1', 'was cancelled'],
  [
    'vevavi_auto_layout',
    "UPDATE agent_runs SET status = 'cancelled'",
    'parent Agent Run, binding, or projection is stale',
  ],
  ['vevavi_asset_project', 'DELETE FROM durable_resource_leases', 'missing a valid global resource lease'],
  ['vevavi_asset_project', 'UPDATE durable_tasks SET cancel_requested = 1', 'was cancelled'],
  [
    'vevavi_asset_project',
    "UPDATE asset_fabric_versions SET integrity_status = 'unverified'",
    'has not passed deterministic integrity verification',
  ],
  [
    'asset_catalog_collect',
    'DELETE FROM agent_runs WHERE false',
    'is missing user approval bound to the current input',
  ],
])('%s changes nothing after "%s", and says why', async (tool, sabotage, message) => {
  // The trigger is temporary and thus exists only on this connection. It works because the tool
  // writes its receipt through the same one.
  const { call, database, versionId, state, deltas } = await open();
  // The last moment before the tool begins.
  database.exec(`CREATE TEMP TRIGGER sabotage AFTER UPDATE OF phase ON main.tool_receipts
    WHEN new.phase = 'running' BEGIN ${sabotage}; END`);
  const before = state();
  await expect(call(tool, tool === 'vevavi_auto_layout' ? {} : { versionId })).rejects.toThrow(message);
  expect(state()).toEqual(before);
  expect(deltas).toEqual([]);
});

it('takes a file out of the project again when the task was stopped while it was copied', async () => {
  // A second project without nodes is made here, while the material comes from the first. Its file
  // must therefore be copied over, and zero nodes at the end means that no card was left.
  const { services, database, tools, versionId } = await open();
  const { sessionId, vevaviId } = services.workspaceCreation.createManagedProject('Other film');
  const agentRunId = services.agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' });
  const { path } = services.projectWorkspaceQueries.get(sessionId).folder!;
  const list = () =>
    readdirSync(path, { recursive: true, withFileTypes: true }).flatMap((entry) => (entry.isFile() ? entry.name : []));
  const before = list();
  const { materialProjections } = services;
  // Bound before the spy replaces the method; looked up later, the name would lead back into the
  // mock and never end.
  const copy = materialProjections.withFilesAtHand.bind(materialProjections);
  vi.spyOn(materialProjections, 'withFilesAtHand').mockImplementation((sessionId, versionIds, change) =>
    copy(sessionId, versionIds, () => {
      // Proves that the copy is already on disk when the lease goes. Without this the test could
      // pass without any file to take out again.
      expect(list().length).toBeGreaterThan(before.length);
      database.exec('DELETE FROM durable_resource_leases');
      return change();
    }),
  );
  const call = { agentRunId, sessionId, modelToolName: 'vevavi_asset_project', input: { versionId } };
  await expect(callDurableTool({ services, tools }, call)).rejects.toThrow(
    'Global resource lease expired after Asset effect content verification',
  );
  expect([list(), services.vevaviDocuments.countNodes(vevaviId)]).toEqual([before, 0]);
});

it('refuses a material whose file holds something else', async () => {
  const { services, call, sessionId, versionId, state } = await open();
  const before = state();
  // Every replica is replaced, so no intact one is left to fall back on. The new file is as long
  // as the old one, so its size gives nothing away and only a look at the content can tell.
  for (const { runtimeLocator, totalBytes } of services.assetFabric.listAvailableReplicas(sessionId, versionId)) {
    rmSync(runtimeLocator);
    writeFileSync(runtimeLocator, Buffer.alloc(totalBytes));
  }
  await expect(call('vevavi_asset_project', { versionId })).rejects.toThrow(
    'Asset effect replica does not match the verified version',
  );
  expect(state()).toEqual(before);
});
