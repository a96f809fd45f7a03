import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import type { PreparedVevaviNodeWork } from '../../modules/vevavi-agent/vevavi-agent-context.js';
import { openAgentTools } from './agent-tools-fixture.js';
import { createMaterialTools } from './material-tools.js';
import type { MusicTrackUse } from './session-music-package.js';

const nodeWork = { targetNodeId: 'card', references: [{ token: '[^1]', nodeId: 'input' }] } as PreparedVevaviNodeWork;

it('puts a track where the run works, and a file of the project with its origin', async () => {
  const use = vi.fn((_track: MusicTrackUse) => ({ nodeIds: ['card'] }));
  const { call, steps, services, projectRoot } = openAgentTools(createMaterialTools, {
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

  writeFileSync(join(projectRoot, 'report.txt'), 'Done');
  const deliver = vi.fn((_sessionId, { items }) => ({
    nodeId: 'card',
    nodeIds: ['card'],
    projectFiles: [],
    connectedSourceNodeIds: ['input'],
    items: [{ ...items[0], assetRef: { versionId: 'version' } }],
  }));
  services.piArtifactCollectionDelivery = { deliver } as never;
  expect(await call('project_file_publish', { projectRelativePath: 'report.txt' })).toEqual({
    nodeId: 'card',
    versionId: 'version',
    status: 'delivered',
    sourceConnections: { status: 'ready', autoConnectedNodeIds: ['input'] },
  });
  expect(deliver.mock.lastCall?.[1]).toMatchObject({
    title: 'report.txt',
    targetNodeId: 'card',
    sourceNodeIds: ['input'],
    provider: 'pi.project-file',
    event: 'Published the local artifact “report.txt”.',
  });
  await expect(call('project_file_publish', { projectRelativePath: '../secret' })).rejects.toThrow();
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
