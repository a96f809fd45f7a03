import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { openProject } from './command-fixture.js';

it('deletes the files of a canvas with all copies, but leaves in the library what only they held', async () => {
  const { send, services, projectId, sessionId } = await openProject();
  const { vevaviId } = services.workspaceCreation.createVevavi('Cats', projectId);
  const { vevaviRoot } = services.vevaviWorkspacePersistence.get(vevaviId)!;
  writeFileSync(join(vevaviRoot, 'cat.png'), 'cat');
  const [card] = services.vevaviStateReads.getVevavi(vevaviId).nodes;
  const { versionId } = card!.data.items![0]!.assetRef!;
  const textId = services.vevaviNodeCreations.addNode({
    sessionOrVevaviId: vevaviId,
    kind: 'instruction',
    data: { title: 'Plan', description: 'Rain' },
  });
  services.vevaviNodeContentMutations.update({
    sessionOrVevaviId: vevaviId,
    updates: [{ nodeId: textId, description: 'Light' }],
  });
  const revisions = join(vevaviRoot, '../../.ambrel/revisions');
  expect(readdirSync(revisions)).toContain(textId);
  await send({ type: 'vevavi.delete', vevaviId, deleteWorkspaceDirectory: true });
  expect(readFileSync(services.materialLibrary.resolveAccess(sessionId, versionId).runtimeLocator, 'utf8')).toBe('cat');
  expect(readdirSync(revisions)).toEqual([card!.id]);
});
