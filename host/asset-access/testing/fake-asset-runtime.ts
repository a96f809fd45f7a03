import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { ArtifactItem, AssetAccessDescriptor } from '../../../shared/contracts/assets.js';
import type { MediaKind } from '../../../shared/contracts/foundation.js';
import type { RuntimeQuery } from '../../../shared/contracts/runtime-queries.js';
import type { VevaviNode, VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import { AssetAccessGrantRegistry } from '../asset-access-grant-registry.js';
import { AssetDescriptorResolver } from '../asset-descriptor-resolver.js';
import { AssetGrantSession } from '../asset-grant-session.js';
import { AssetItemPreparation } from '../asset-item-preparation.js';
import type { RuntimeLink } from '../runtime-link.js';
import { SnapshotPreparation } from '../snapshot-preparation.js';

/** Stands in for the runtime that knows the files of one session, and for the host that shows them in page 1. */
export function openAssetAccess(folder: string) {
  const clock = { now: 1_000_000 };
  const now = () => clock.now;
  /** The files by their item or version. */
  const files = new Map<string, AssetAccessDescriptor>();
  const queries: RuntimeQuery[] = [];
  /** A test may hold an answer up, or do something while the host waits for it. */
  const hooks = { beforeAnswer: async (_query: RuntimeQuery): Promise<void> => {}, clearPreviews: () => {} };

  async function answer(query: RuntimeQuery): Promise<AssetAccessDescriptor> {
    queries.push(query);
    await hooks.beforeAnswer(query);
    const id = query.type === 'artifact.access.resolve' ? query.itemId : 'versionId' in query ? query.versionId : '';
    const descriptor = files.get(id);
    if (!descriptor) throw new Error(`No file of ${id}`);
    return descriptor;
  }

  /** Files that are asked for together count one by one. */
  const answerAll = (query: RuntimeQuery) =>
    query.type === 'artifact.access.resolveMany'
      ? Promise.all(
          query.questions.map((question) =>
            answer({ type: 'artifact.access.resolve', ...question }).catch(() => undefined),
          ),
        )
      : answer(query);

  const runtime = { query: answer, queryForSnapshotPreparation: answerAll } as unknown as RuntimeLink;
  const registry = new AssetAccessGrantRegistry(now);
  const grants = new AssetGrantSession({
    registry,
    clearPreviews: () => hooks.clearPreviews(),
    getMainPageId: () => 1,
    now,
  });
  const getRuntime = () => runtime;
  const resolver = new AssetDescriptorResolver({ getRuntime, grants });
  const items = new AssetItemPreparation({ descriptors: resolver, grants });
  const snapshots = new SnapshotPreparation({ items, grants });

  /** Puts a file on the disk and gives its item as the runtime sends it, with all that no page may see. */
  function addFile(name: string, kind: MediaKind, content: string | Uint8Array): ArtifactItem & { localPath: string } {
    const id = randomUUID();
    const localPath = join(folder, name);
    const bytes = Buffer.from(content);
    writeFileSync(localPath, bytes);
    const assetRef = { assetId: `asset-${id}`, versionId: `version-${id}`, shape: 'file' };
    files.set(id, {
      sessionId: 'session',
      itemId: id,
      assetRef,
      replicaId: 'replica',
      connectorId: 'connector',
      runtimeLocator: localPath,
      name,
      kind,
      totalBytes: bytes.length,
      contentHash: sha256Hex(bytes),
    });
    const projectFile = { cwdId: 'cwd', projectRelativePath: name };
    const forged = { previewUrl: 'ambrel-asset://preview/forged', exportToken: 'forged', previewText: 'forged' };
    return { id, name, kind, assetRef, localPath, projectFile, ...forged };
  }

  return { clock, files, queries, hooks, registry, grants, getRuntime, resolver, items, snapshots, addFile };
}

export type AssetAccessFixture = ReturnType<typeof openAssetAccess>;

export function card(id: string, items: ArtifactItem[] = [], data: Partial<VevaviNodeData> = {}): VevaviNode {
  return { id, kind: 'artifact', position: { x: 0, y: 0 }, data: { title: id, items, ...data } };
}
