import { createHash, randomBytes } from 'node:crypto';
import {
  closeSync,
  copyFileSync,
  mkdtempSync,
  openSync,
  readSync,
  realpathSync,
  rmSync,
  utimesSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createWorkspaceStore, type WorkspaceStore } from '../runtime/store/store.js';
import type { ArtifactItem } from '../shared/contracts/assets.js';
import type { Benchmark } from './benchmark.js';

const chunk = randomBytes(1024 ** 2);
const chunkCount = 1024;

let folder: string;
let source: string;
let store: WorkspaceStore;
let sessionId: string;
let item: ArtifactItem;

/** A video passes through several hands that each have to be sure of it; all of them together may read it once. */
export default {
  name: 'delivering 1 GB into a project folder, beside hashing and copying it once',
  target: 2,

  prepare() {
    folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-bench-'));
    source = join(folder, 'video.artifact');
    const file = openSync(source, 'w');
    for (let count = 0; count < chunkCount; count += 1) writeSync(file, chunk);
    closeSync(file);
    store = createWorkspaceStore(join(folder, 'workspace.sqlite'), { managedProjectsRoot: join(folder, 'Projects') });
    ({ sessionId } = store.services.workspaceCreation.createManagedProject('Project'));
    item = store.services.artifactVersionRecording.record({
      sessionId,
      vevaviNodeId: 'node',
      item: {
        id: 'video',
        name: 'Video.mp4',
        kind: 'video',
        localPath: source,
        size: chunk.length * chunkCount,
        contentHash: hash(),
      },
      metadata: { provider: 'bench' },
    });
  },

  async subject() {
    // Its time tells that it may have changed, so what is known of it counts no more.
    utimesSync(source, new Date(), new Date());
    const start = performance.now();
    const [delivery] = await store.services.projectArtifactDeliveryService.syncGeneratedArtifactsToProject(sessionId, [
      item,
    ]);
    const duration = performance.now() - start;
    if (!delivery || delivery.reused) throw new Error('The file was not copied');
    rmSync(delivery.absolutePath);
    return duration;
  },

  baseline() {
    const copy = join(folder, 'copy');
    const start = performance.now();
    hash();
    copyFileSync(source, copy);
    const duration = performance.now() - start;
    rmSync(copy);
    return duration;
  },

  dispose() {
    store.close();
    rmSync(folder, { recursive: true });
  },
} satisfies Benchmark;

function hash(): string {
  const digest = createHash('sha256');
  const buffer = Buffer.allocUnsafe(chunk.length);
  const file = openSync(source, 'r');
  for (let read = readSync(file, buffer); read > 0; read = readSync(file, buffer))
    digest.update(buffer.subarray(0, read));
  closeSync(file);
  return digest.digest('hex');
}
