import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { openProject } from './command-fixture.js';

it('leaves in the library what only the deleted files of a canvas held', async () => {
  const { send, services, projectId, sessionId } = await openProject();
  const { vevaviId } = services.workspaceCreation.createVevavi('Cats', projectId);
  const { vevaviRoot } = services.vevaviWorkspacePersistence.get(vevaviId)!;
  writeFileSync(join(vevaviRoot, 'cat.png'), 'cat');
  const [card] = services.vevaviStateReads.getVevavi(vevaviId).nodes;
  const { versionId } = card!.data.items![0]!.assetRef!;
  await send({ type: 'vevavi.delete', vevaviId, deleteWorkspaceDirectory: true });
  expect(readFileSync(services.materialLibrary.resolveAccess(sessionId, versionId).runtimeLocator, 'utf8')).toBe('cat');
});
