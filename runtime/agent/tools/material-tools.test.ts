import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import type { PreparedVevaviNodeWork } from '../../modules/vevavi-agent/vevavi-agent-context.js';
import { openAgentTools } from './agent-tools-fixture.js';
import { createMaterialTools } from './material-tools.js';
import type { MusicTrackUse } from './session-music-package.js';

const nodeWork = { targetNodeId: 'card', references: [{ token: '[^1]', nodeId: 'input' }] } as PreparedVevaviNodeWork;

it('puts a track where the run works', async () => {
  const use = vi.fn((_track: MusicTrackUse) => ({ nodeIds: ['card'] }));
  const { call, steps } = openAgentTools(createMaterialTools, {
    nodeWork,
    musicPackage: { use, list: vi.fn() },
  });
  expect(await call('music_use', { trackId: 'rain' })).toEqual({ nodeIds: ['card'] });
  expect(use).toHaveBeenCalledWith(
    expect.objectContaining({ trackId: 'rain', targetNodeId: 'card', sourceNodeIds: ['input'] }),
  );
  await call('music_use', { trackId: 'rain', targetNodeId: 'other', sourceNodeIds: [] });
  expect(use.mock.lastCall?.[0]).toMatchObject({ targetNodeId: 'other', sourceNodeIds: [] });
  expect(steps().map(({ status }) => status)).toEqual(['completed', 'completed']);
});

it('publishes a file of the project once for each call, with its origin', async () => {
  const { call, card, cards, projectRoot, vevaviId, services } = openAgentTools(createMaterialTools);
  const source = services.vevaviNodeCreations.addNode({
    sessionOrVevaviId: vevaviId,
    kind: 'instruction',
    data: { eyebrow: '', title: 'Mood' },
  });
  writeFileSync(join(projectRoot, 'report.txt'), 'Done');
  const input = { projectRelativePath: 'report.txt', sourceNodeIds: [source] };
  const published = await call('project_file_publish', input, 'publish');
  expect(published).toMatchObject({ status: 'delivered', projectFile: { role: 'output' } });
  expect(card(published.nodeId)).toMatchObject({ sources: [source], data: { title: 'report.txt' } });
  expect(await call('project_file_publish', input, 'publish')).toMatchObject({ nodeId: published.nodeId });
  expect(cards()).toHaveLength(2);
  // The card is what was asked for; its copy in the project comes with the next start.
  rmSync(join(projectRoot, 'outputs'), { recursive: true });
  writeFileSync(join(projectRoot, 'outputs'), 'in the way');
  writeFileSync(join(projectRoot, 'second.txt'), 'More');
  expect(await call('project_file_publish', { projectRelativePath: 'second.txt' })).toMatchObject({
    status: 'delivered',
  });
  await expect(call('project_file_publish', { projectRelativePath: '../secret' })).rejects.toThrow();
  expect(cards()).toHaveLength(3);
});

it('places a material of the library on the canvas', async () => {
  const { call, card, cards, folder, sessionId, services, steps } = openAgentTools(createMaterialTools);
  const localPath = join(folder, 'cat.png');
  writeFileSync(localPath, 'cat');
  const asset = { id: 'cat', name: 'cat.png', kind: 'image' as const, localPath, size: 3 };
  const [ref] = await services.vevaviNodeCreations.addImportedAssetsToLibrary(sessionId, [asset]);
  const { versionId } = ref!;
  const { nodeId } = await call('vevavi_asset_project', { versionId }, 'place');
  expect(card(nodeId).data.items).toMatchObject([{ assetRef: { versionId } }]);
  expect(await call('vevavi_asset_project', { versionId }, 'place')).toMatchObject({ created: true, nodeId });
  expect([cards().length, steps().map(({ status }) => status)]).toEqual([1, ['completed']]);
});

it('searches materials with any number that the model may ask for', async () => {
  const { call } = openAgentTools(createMaterialTools);
  expect(await call('material_search', { limit: 100 })).toMatchObject({ items: [], limit: 50 });
});

it('collects a material once the user agrees, and keeps what came of it with the run', async () => {
  const { call, asked, answer, context, services, runId } = openAgentTools(createMaterialTools);
  const executeModelTool = vi.fn().mockResolvedValueOnce({ collected: true }).mockRejectedValueOnce(new Error('Gone'));
  context.capabilityRuntime = { executeModelTool };
  const collected = call('asset_catalog_collect', { versionId: 'version' });
  expect(await asked()).toMatchObject({ riskClass: 'R3', executionOwner: 'durable_task' });
  expect(executeModelTool).not.toHaveBeenCalled();
  answer('allow_session');
  expect(await collected).toEqual({ collected: true });
  await expect(call('asset_catalog_collect', { versionId: 'other' })).rejects.toThrow('Gone');
  const stored = services.agentRuns.getContext(runId);
  expect(stored).toContain('{"collected":true}');
  expect(stored).toContain('{"error":{"value":"Gone"}}');
});
