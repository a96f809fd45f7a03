import { randomBytes, randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { sha256Hex } from '../platform/sha256-hex.js';
import { copyFileAtomic } from '../runtime/project-folder/atomic-files.js';
import { createWorkspaceStore, type WorkspaceStore } from '../runtime/store/store.js';
import type { LocalAssetImport } from '../shared/contracts/assets.js';
import type { Benchmark } from './benchmark.js';

const presentCount = 3_000;
const copiedCount = 100;
const fileBytes = 200_000;
const columns = 60;

let folder: string;
let store: WorkspaceStore;
let vevaviId: string;
let sessionId: string;
let clipboardId: string;
/** Takes what is only written, so that the canvas stays as large as it is. */
let other: { vevaviId: string; sessionId: string };
let assets: LocalAssetImport[];

export default {
  name: 'pasting 100 cards with files among 3,000, beside the same file copies and database writes alone',
  target: 2,

  prepare() {
    folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-bench-'));
    store = createWorkspaceStore(join(folder, 'workspace.sqlite'), { managedProjectsRoot: join(folder, 'Projects') });
    const { workspaceCreation, vevaviDocuments, unitOfWork, vevaviNodeCreations, vevaviClipboard } = store.services;
    const source = workspaceCreation.createManagedProject('Tea');
    ({ vevaviId, sessionId } = workspaceCreation.createManagedProject('Film'));
    other = workspaceCreation.createManagedProject('Other');
    unitOfWork.run(() => {
      for (let card = 0; card < presentCount; card += 1) {
        const place = { x: (card % columns) * 400, y: Math.floor(card / columns) * 300 };
        const data = { title: `Card ${card}`, description: 'A red sailing boat on a lake at dawn' };
        vevaviDocuments.insertNode({ id: `card-${card}`, vevaviId, kind: 'instruction', ...place, data });
      }
    });
    assets = Array.from({ length: copiedCount }, (_, index) => createPicture(`${index}.png`));
    const { nodeIds } = vevaviNodeCreations.addImportedAssetsWithResult({ sessionId: source.sessionId, assets });
    clipboardId = randomUUID();
    vevaviClipboard.copy(source.sessionId, nodeIds, clipboardId);
    mkdirSync(join(folder, 'copies'));
  },

  async subject() {
    const { vevaviClipboard, vevaviRevisions } = store.services;
    const start = performance.now();
    const { nodeIds } = await vevaviClipboard.paste(sessionId, clipboardId, { type: 'point', point: { x: 0, y: 0 } });
    const duration = performance.now() - start;
    if (nodeIds.length !== copiedCount) throw new Error('Not all cards were pasted');
    vevaviRevisions.restoreLatest(vevaviId, 'undo');
    return duration;
  },

  /** Each card has a file of its own and a copy of it that is kept as its first revision. */
  baseline() {
    const { unitOfWork, vevaviDocuments, nodeRevisionRepository, artifactVersionRecording } = store.services;
    const start = performance.now();
    unitOfWork.run(() => {
      for (const asset of assets) {
        const id = randomUUID();
        const item = artifactVersionRecording.record({
          sessionId: other.sessionId,
          vevaviNodeId: id,
          item: { ...asset, id: randomUUID() },
          metadata: { provider: 'bench' },
        });
        const data = { title: asset.name, items: [item] };
        vevaviDocuments.insertNode({ id, vevaviId: other.vevaviId, kind: 'source', x: 0, y: 0, data });
        for (const copy of ['file', 'revision'])
          copyFileAtomic(asset.localPath, join(folder, 'copies', `${id}.${copy}`));
        nodeRevisionRepository.record(other.vevaviId, id, {
          origin: 'import',
          availability: 'managed',
          contentKind: 'image',
        });
      }
    });
    return performance.now() - start;
  },

  dispose() {
    store.close();
    rmSync(folder, { recursive: true });
  },
} satisfies Benchmark;

function createPicture(name: string): LocalAssetImport {
  const content = randomBytes(fileBytes);
  const localPath = join(folder, name);
  writeFileSync(localPath, content);
  return { id: randomUUID(), name, kind: 'image', localPath, size: fileBytes, contentHash: sha256Hex(content) };
}
