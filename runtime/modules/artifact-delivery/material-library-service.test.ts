/*
 * Follows one material through the wired services: recorded from a file, copied into the library,
 * then read after the first file is gone. The steps build on one another, since each removes or
 * alters the file that the step before relied on.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import { openWiredServices } from '../../store/wired-services-fixture.js';

it('finds the file of a material, and gives it a copy that outlives it', async () => {
  const { services, folder } = openWiredServices();
  const { sessionId } = services.workspaceCreation.createManagedProject('Cats');
  const localPath = join(folder, 'cat.png');
  writeFileSync(localPath, 'cat');
  const item = {
    id: 'cat',
    name: 'cat.png',
    kind: 'image' as const,
    localPath,
    size: 3,
    contentHash: sha256Hex('cat'),
  };
  const recording = { sessionId, vevaviNodeId: 'node', item, metadata: { provider: 'test' } };
  const { versionId } = services.artifactVersionRecording.record(recording).assetRef!;
  // The size of 3 is the length of 'cat', as it was recorded; the last step depends on it.
  const access = { itemId: versionId, runtimeLocator: localPath, name: 'cat.png', totalBytes: 3 };
  expect(services.materialLibrary.resolveAccess(sessionId, versionId)).toMatchObject(access);

  const managed = await services.materialLibrary.ensureManagedReplica(sessionId, versionId);
  rmSync(localPath);
  const found = services.materialLibrary.resolveAccess(sessionId, versionId);
  expect(found).toMatchObject({ runtimeLocator: managed, connectorId: 'managed.library' });
  expect(readFileSync(managed, 'utf8')).toBe('cat');
  // With the first file and the managed copy both removed, no replica is left to resolve.
  rmSync(managed);
  expect(() => services.materialLibrary.resolveAccess(sessionId, versionId)).toThrow('currently unavailable');
  // 'lion' has 4 bytes where 3 were recorded, so the size gives the change away before any digest
  // is compared.
  writeFileSync(managed, 'lion');
  expect(() => services.materialLibrary.resolveAccess(sessionId, versionId)).toThrow('size does not match');
});
