/*
 * Sets up tests that need recorded artifact versions: real image files in the workspace folder, a
 * recording service writing to the test database, and nodes that hold items. A test makes an item
 * with `image`, records it with `record`, and puts the item that comes back on a node with
 * `addNode`. Recording and direct inserts go to one database, so a query service opened on it sees
 * both.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { ArtifactItem, LocalAssetImport } from '../../../shared/contracts/assets.js';
import type { VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { assetFabricIn } from '../asset-fabric/asset-fabric-fixture.js';
import { ArtifactAssetIngestService } from './artifact-asset-ingest-service.js';
import type { ArtifactVersionMetadata } from './artifact-version.js';
import { ArtifactVersionRecordingService, type VerificationOutcome } from './artifact-version-recording-service.js';
import { SQLiteArtifactVersionWriteRepository } from './sqlite-artifact-version-write-repository.js';

/** For tests: a workspace that records artifact versions, with a folder for their files. */
export function artifactsIn(workspace: Parameters<typeof assetFabricIn>[0], sessionIds: readonly string[]) {
  const opened = assetFabricIn(workspace, sessionIds);
  const { database, fabric, folder, now } = opened;
  // Shared by the service and the test: an outcome put in here is what recording finds under
  // `verificationId`.
  const verifications = new Map<string, VerificationOutcome>();
  const recording = new ArtifactVersionRecordingService({
    versionWrites: new SQLiteArtifactVersionWriteRepository(database),
    artifactVerifications: verifications,
    assetIngest: new ArtifactAssetIngestService(fabric, (key) => key),
    assetFabric: fabric,
    now,
  });
  return {
    ...opened,
    verifications,
    /** An image with a file of its own. */
    image(id: string, content = id): LocalAssetImport {
      // The path follows from the id alone, so a second call with the same id overwrites the first
      // file.
      const localPath = join(folder, 'files', `${id}.png`);
      mkdirSync(join(folder, 'files'), { recursive: true });
      writeFileSync(localPath, content);
      // Bytes, not characters, so that the size fits the file when the content is not plain ASCII.
      const size = Buffer.byteLength(content);
      return { id, name: `${id}.png`, kind: 'image', localPath, size, contentHash: sha256Hex(content) };
    },
    // Metadata given by the test wins over the provider `test`.
    record: (sessionId: string, item: ArtifactItem, metadata: Partial<ArtifactVersionMetadata> = {}) =>
      recording.record({ sessionId, vevaviNodeId: 'node', item, metadata: { provider: 'test', ...metadata } }),
  };
}

export function addNode(
  database: SQLiteConnection,
  node: { id: string; vevaviId: string; items?: ArtifactItem[]; dataJson?: string; trashed?: boolean },
): void {
  // Without `items` the key is absent from the JSON, because `JSON.stringify` drops undefined
  // values.
  const data: VevaviNodeData = { eyebrow: '', title: node.id, items: node.items };
  // Inserted directly, so `dataJson` may be text that does not parse; when given, it replaces
  // `items` altogether.
  insertRow(database, 'vevavi_nodes', {
    id: node.id,
    vevavi_id: node.vevaviId,
    kind: 'artifact',
    x: 0,
    y: 0,
    trashed_at: node.trashed ? '2030-01-01T00:00:00.000Z' : null,
    data_json: node.dataJson ?? JSON.stringify(data),
  });
}
