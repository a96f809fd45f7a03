/*
 * Times the delivery of a 1 GB file into a project against hashing that file once and copying it
 * three times. prepare writes the file and takes its hash, which the delivery is given along with
 * the size. Both sides return their own duration, so checking and deleting the copies is not
 * counted. Each round removes what it made, which the next one relies on.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import {
  closeSync,
  copyFileSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readSync,
  realpathSync,
  rmSync,
  statSync,
  utimesSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createWorkspaceStore, type WorkspaceStore } from '../runtime/store/store.js';
import type { Benchmark } from './benchmark.js';

/**
 * One random megabyte is written 1,024 times, which makes 1,073,741,824 bytes. Its length is also
 * the size of the read buffer in hash.
 */
const chunk = randomBytes(1024 ** 2);
const chunkCount = 1024;
const size = chunk.length * chunkCount;
/** The file of the card, the first version that is kept of it, and the result in the project folder. */
const copies = 3;

let folder: string;
let source: string;
let contentHash: string;
let store: WorkspaceStore;
let sessionId: string;
let projectRoot: string;

/** A video passes through several hands that each have to be sure of it; all of them together may read it once. */
export default {
  name: 'delivering 1 GB onto the canvas and into its project, beside hashing it once and as many copies',
  target: 2,

  prepare() {
    folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-bench-'));
    source = join(folder, 'video.artifact');
    const file = openSync(source, 'w');
    for (let count = 0; count < chunkCount; count += 1) writeSync(file, chunk);
    closeSync(file);
    // Can only run once the file is written and closed, as hash reads it from source.
    contentHash = hash();
    store = createWorkspaceStore(join(folder, 'workspace.sqlite'), { managedProjectsRoot: join(folder, 'Projects') });
    ({ sessionId } = store.services.workspaceCreation.createManagedProject('Project'));
    projectRoot = store.services.projectWorkspaceQueries.get(sessionId).folder!.path;
  },

  async subject() {
    // Its time tells that it may have changed, so what is known of it counts no more.
    utimesSync(source, new Date(), new Date());
    const start = performance.now();
    await store.services.piArtifactCollectionDelivery.deliver(sessionId, {
      title: 'Video',
      description: '',
      provider: 'bench',
      items: [{ id: randomUUID(), name: 'Video.mp4', kind: 'video', localPath: source, size, contentHash }],
    });
    const duration = performance.now() - start;
    // Finds the copies by their exact size in bytes, wherever they lie below the project folder.
    const made = readdirSync(projectRoot, { recursive: true, encoding: 'utf8' })
      .map((name) => join(projectRoot, name))
      .filter((path) => statSync(path).size === size);
    if (made.length !== copies) throw new Error(`There are ${made.length} copies`);
    // A copy left behind would be counted in the next round and break the check for three.
    for (const path of made) rmSync(path);
    return duration;
  },

  baseline() {
    const names = Array.from({ length: copies }, (_, index) => join(folder, `copy-${index}`));
    const start = performance.now();
    hash();
    for (const copy of names) copyFileSync(source, copy);
    const duration = performance.now() - start;
    for (const copy of names) rmSync(copy);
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
  // Without a position each read goes on where the last one ended, and 0 means the end of the
  // file. Only the bytes just read are hashed, as a short read leaves old ones in the buffer.
  for (let read = readSync(file, buffer); read > 0; read = readSync(file, buffer))
    digest.update(buffer.subarray(0, read));
  closeSync(file);
  return digest.digest('hex');
}
