/*
 * Runs whole executions through ArtifactWriter in real temporary folders and judges them by their
 * results and by the files then found under objects, manifests and .staging. The first group
 * covers publishing, running again, limits, cancelling and downloads. The second plants leftovers
 * in .staging and checks which of them are cleared, then deletes a published execution. The last
 * test alters a valid manifest one field at a time. Tests share no store, since openStore makes a
 * new folder for each call.
 */
import { spawnSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { link } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import { stableExecutionKey } from './artifact-keys.js';
import type { ArtifactManifest } from './artifact-manifest.js';
import type { ArtifactWriteSession } from './artifact-write-session.js';
import { ArtifactWriter, type ArtifactWriterOptions } from './artifact-writer.js';
import { normalizeArtifactReachabilityManifest } from './normalize-artifact-reachability-manifest.js';

// With `spy` the functions still do their real work, yet a single one can be overridden. That is
// how a test makes `link` fail inside the publication code.
vi.mock('node:fs/promises', { spy: true });

function openStore(options: Partial<ArtifactWriterOptions> = {}) {
  const artifactRoot = join(temporaryFolder(), 'artifacts');
  const writer = new ArtifactWriter({ artifactRoot, ...options });
  // The execution id is fixed, so a second call on the same store is a rerun of the same
  // execution. The position of a text is its ordinal: write('cat', 'dog') stages 'cat' as 0 and
  // 'dog' as 1.
  const write = (...texts: string[]) =>
    writer.execute({ executionId: 'one' }, (session) =>
      Promise.all(texts.map((text, ordinal) => writeText(session, text, ordinal))),
    );
  // Lists files only, at any depth, so empty folders do not count. A folder that was never made
  // gives an empty list, which lets a test ask about it after a failed run.
  const files = (folder: string) => {
    const path = join(artifactRoot, folder);
    return existsSync(path)
      ? readdirSync(path, { recursive: true, withFileTypes: true }).filter((e) => e.isFile())
      : [];
  };
  return { artifactRoot, writer, write, files };
}

/**
 * The upper-case extension is deliberate input: the manifest item has to come out with '.txt'.
 */
const writeText = (session: ArtifactWriteSession, text: string, ordinal = 0) =>
  session.writeBytes({ ordinal, bytes: Buffer.from(text), extension: 'TXT', mediaType: 'text/plain' });

describe('an execution', () => {
  it('publishes its files together with a manifest, and gives the same ones when it runs again', async () => {
    const seen: string[] = [];
    const { writer, write, files } = openStore({
      manifestLifecycle: {
        // Counting the objects inside the hooks pins the order: `prepare` gets the complete
        // manifest while no file has its final name, and `markPublished` comes once both have.
        prepare: async ({ items }) => void seen.push(`prepare ${items.length}, ${files('objects').length} visible`),
        markPublished: async () => void seen.push(`published, ${files('objects').length} visible`),
      },
    });
    const first = await write('cat', 'dog');
    expect(seen).toEqual(['prepare 2, 0 visible', 'published, 2 visible']);
    expect(first.files.map(({ absolutePath }) => readFileSync(absolutePath, 'utf8'))).toEqual(['cat', 'dog']);
    expect(first.files[1]).toMatchObject({ size: 3, sha256: sha256Hex('dog'), extension: '.txt', reused: false });
    expect(await writer.readPersistedManifest('one')).toEqual(first.manifest);
    expect(await writer.readPersistedManifest('two')).toBeUndefined();
    const second = await write('cat', 'dog');
    // Keys follow from the execution id and the ordinal, not from the content, so the rerun meets
    // its own names. Equal hashes turn that into `reused: true`, and nothing else may differ.
    expect(second.files).toEqual(first.files.map((file) => ({ ...file, reused: true })));
    expect(files('.staging')).toEqual([]);
  });

  it('never replaces what it has published before', async () => {
    const { write, files } = openStore();
    const { files: published } = await write('cat');
    // 'cow' is as long as 'cat' and gets the same key, so only the hash can tell them apart.
    await expect(write('cow')).rejects.toMatchObject({
      name: 'ArtifactCollisionError',
      message: expect.stringContaining(published[0]!.relativeKey),
    });
    expect(readFileSync(published[0]!.absolutePath, 'utf8')).toBe('cat');
    expect(files('.staging')).toEqual([]);
  });

  it('does the same on a drive that knows no links', async () => {
    // Registered before the override, so that a failed expectation cannot leave `link` broken for
    // later tests.
    onTestFinished(() => void vi.mocked(link).mockReset());
    // The code says nothing about a taken name, so placeNewFile has to look for itself. On the
    // first write the name is free and it renames; on the later ones it finds the file and leaves
    // it to the hash comparison.
    vi.mocked(link).mockRejectedValue(Object.assign(new Error('Not supported'), { code: 'ENOTSUP' }));
    const { write, files } = openStore();
    const { files: published } = await write('cat');
    expect(readFileSync(published[0]!.absolutePath, 'utf8')).toBe('cat');
    expect((await write('cat')).files).toMatchObject([{ reused: true }]);
    await expect(write('cow')).rejects.toMatchObject({ name: 'ArtifactCollisionError' });
    expect([files('objects').length, files('.staging')]).toEqual([1, []]);
  });

  // Each row holds what the execution does wrong, the operation, and a part of the expected
  // message. In the gap row, ordinals 0 and 2 sort to positions 0 and 1, so item 1 is the one with
  // the wrong ordinal. In the last row the operation succeeds and swallows the failure itself;
  // finalize still waits for the write and then throws its error.
  it.each<[string, (session: ArtifactWriteSession) => Promise<unknown>, string]>([
    ['writes nothing', async () => {}, 'Artifact execution has no files to finalize'],
    ['writes an empty file', (session) => writeText(session, ''), 'Artifact content is empty'],
    ['writes a file above the limit', (session) => writeText(session, '123456'), 'Artifact exceeds the 5-byte limit'],
    [
      'writes too much altogether',
      (session) => Promise.all([0, 1].map((ordinal) => writeText(session, '12345', ordinal))),
      'Artifact exceeds the 9-byte limit',
    ],
    [
      'writes a file twice',
      (session) => Promise.all([writeText(session, 'a'), writeText(session, 'b')]),
      'Artifact ordinal is duplicated: 0',
    ],
    [
      'leaves a gap',
      (session) => Promise.all([0, 2].map((ordinal) => writeText(session, 'a', ordinal))),
      'Artifact manifest item 1 is invalid',
    ],
    ['does not wait for a write that fails', async (session) => void writeText(session, '').catch(() => {}), 'empty'],
  ])('that %s publishes nothing', async (_case, operation, message) => {
    // Six bytes break the limit of 5 for one file. Two files of five bytes each pass it, but 5 + 5
    // = 10 breaks the limit of 9 for the execution.
    const { writer, files } = openStore({ maxArtifactBytes: 5, maxExecutionBytes: 9 });
    await expect(writer.execute({ executionId: 'one' }, operation)).rejects.toThrow(message);
    expect([...files('objects'), ...files('manifests'), ...files('.staging')]).toEqual([]);
  });

  it('ends with the reason of whoever cancels it', async () => {
    const { writer, files } = openStore();
    const cancellation = new AbortController();
    // The code after `yield` runs only when the next chunk is asked for, so the cancellation comes
    // in the middle of the write. The stream never ends by itself; only the signal can stop it.
    async function* endless() {
      for (;;) {
        yield Buffer.from('more');
        cancellation.abort(new Error('The user has left'));
      }
    }
    const running = writer.execute({ executionId: 'one', signal: cancellation.signal }, async (session) => {
      // Asked while the first run holds the execution. The refusal must leave that run able to go
      // on.
      await expect(writer.beginExecution({ executionId: 'one' })).rejects.toThrow('already active');
      return session.writeStream({ ordinal: 0, stream: endless() });
    });
    await expect(running).rejects.toThrow('The user has left');
    expect(files('.staging')).toEqual([]);
  });

  it('runs again after its process was killed', async () => {
    const { artifactRoot, write, writer } = openStore();
    const key = stableExecutionKey('one');
    // spawnSync returns after the child has ended, which gives the number of a process that no
    // longer runs.
    const { pid } = spawnSync(process.execPath, ['-e', '']);
    leaveStaging(artifactRoot, key, { schema: 'ambrel.artifact-staging.v1', executionKey: key, pid });
    await expect(write('cat')).resolves.toMatchObject({ files: [{ size: 3 }] });
    expect(await writer.reconcileStaging()).toEqual({ removed: [], active: [], fresh: [], ignored: [] });
  });

  it('downloads within its limits', async () => {
    // Functions, because the body of a Response can be read only once. A text body brings its own
    // text/plain type, so the '.png' expected below can only come from the address. '/large'
    // announces 999 bytes but carries 3, so it is the announced length that breaks the limit of
    // 99.
    const answers: Record<string, () => Response> = {
      '/a.PNG': () => new Response('cat'),
      '/typed': () => new Response('cat', { headers: { 'content-type': 'Image/WebP; q=1' } }),
      '/large': () => new Response('cat', { headers: { 'content-length': '999' } }),
      '/gone': () => new Response('', { status: 404 }),
    };
    const { writer } = openStore({ fetchImpl: async (url) => answers[new URL(url).pathname]!() });
    const download = async (url: string) => {
      const operation = (session: ArtifactWriteSession) => session.download({ ordinal: 0, url, maxBytes: 99 });
      // The address serves as execution id. All downloads use ordinal 0 in one store and would
      // otherwise collide.
      return (await writer.execute({ executionId: url }, operation)).value;
    };
    expect(await download('https://host/a.PNG')).toMatchObject({ extension: '.png', size: 3 });
    expect(await download('https://host/typed')).toMatchObject({ extension: '.webp', mediaType: 'Image/WebP' });
    await expect(download('https://host/large')).rejects.toThrow('Artifact exceeds the 99-byte limit');
    await expect(download('https://host/gone')).rejects.toThrow('Artifact download failed (HTTP 404)');
    // There is no answer for this path, so a call to fetch would fail with another message. The
    // address is refused before that.
    await expect(download('file:///etc/passwd')).rejects.toThrow('Artifact download address is unsafe');
  });
});

describe('what is left', () => {
  it('of executions is cleared away unless somebody may still use it', async () => {
    const { artifactRoot, writer } = openStore();
    const key = (digit: string) => `exec_${digit.repeat(40)}`;
    const owner = (executionKey: string, pid: number) => ({ schema: 'ambrel.artifact-staging.v1', executionKey, pid });
    const session = await writer.beginExecution({ executionId: 'running' });
    // The parent process is alive and is not this one, so its folder counts as active.
    leaveStaging(artifactRoot, key('1'), owner(key('1'), process.ppid));
    // This process is alive too, but it has no such execution open, so the folder is a leftover
    // and goes.
    leaveStaging(artifactRoot, key('2'), owner(key('2'), process.pid));
    // The number of a process that ended before this one began may belong to another by now.
    leaveStaging(artifactRoot, key('3'), owner(key('3'), process.ppid), new Date(performance.timeOrigin - 60_000));
    // Without a marker nobody can tell whose folder it is. It is kept as fresh until it is old
    // enough, which the later clock below brings about.
    leaveStaging(artifactRoot, key('4'), undefined);
    // The marker names another execution than the folder does, so the folder is left alone.
    leaveStaging(artifactRoot, key('5'), owner(key('1'), process.pid));
    leaveStaging(artifactRoot, 'notes', undefined);
    // The link leads to the store itself: following it while clearing away would delete everything
    // published.
    symlinkSync(artifactRoot, join(artifactRoot, '.staging', key('6')));
    const found = await writer.reconcileStaging();
    expect(Object.fromEntries(Object.entries(found).map(([state, names]) => [state, names.sort()]))).toEqual({
      removed: [key('2'), key('3')],
      active: [key('1'), stableExecutionKey('running')].sort(),
      fresh: [key('4')],
      ignored: [key('5'), key('6'), 'notes'],
    });
    await session.abort();
    expect(await writer.reconcileStaging({ nowMs: Date.now() + 24 * 60 * 60 * 1000 })).toMatchObject({
      removed: [key('4')],
    });
  });

  it('of an execution is out of the way when a start takes it up again while it cleans up', async () => {
    const { artifactRoot, writer } = openStore();
    for (let round = 0; round < 100; round += 1) {
      const executionId = `round ${round}`;
      const executionKey = stableExecutionKey(executionId);
      leaveStaging(artifactRoot, executionKey, {
        schema: 'ambrel.artifact-staging.v1',
        executionKey,
        pid: process.pid,
      });
      const cleaned = writer.reconcileStaging();
      const start = performance.now();
      // Starts the execution at a different moment of the cleanup in each of the first 60 rounds,
      // from 0 to 1.18 ms; round 30 waits 0.6 ms. setImmediate lets the cleanup go on meanwhile,
      // and a timer would be too coarse for such steps.
      while (performance.now() - start < (round % 60) * 0.02) await new Promise((resolve) => setImmediate(resolve));
      await Promise.all([cleaned, writer.execute({ executionId }, (session) => writeText(session, 'cat'))]);
    }
  });

  it('of an execution that nobody uses is deleted, but nothing else in its place', async () => {
    const { writer, write, files } = openStore();
    const { manifest, files: published } = await write('cat', 'dog');
    writeFileSync(published[1]!.absolutePath, 'cow');
    await expect(writer.quarantineManifest(manifest)).rejects.toThrow('identity does not match');
    // Items are deleted in order: 'cat' is already gone when the changed second file stops the
    // deletion. The manifest remains, so the next call can finish.
    expect(files('objects')).toHaveLength(1);
    writeFileSync(published[1]!.absolutePath, 'dog');
    await writer.quarantineManifest(manifest);
    // Deleting again finds neither files nor manifest and must succeed quietly.
    await writer.quarantineManifest(manifest);
    expect([...files('objects'), ...files('manifests')]).toEqual([]);
  });
});

it('accepts a manifest only as we write it', async () => {
  const { manifest } = await openStore().write('cat', 'dog');
  // Works on a copy, so each change starts from the valid manifest, and returns a function because
  // toThrow has to make the call itself.
  const change = (change: (manifest: ArtifactManifest) => void) => {
    const changed = structuredClone(manifest);
    change(changed);
    return () => normalizeArtifactReachabilityManifest(changed);
  };
  expect(change(({ items }) => items.reverse())()).toEqual(manifest);
  // A well-formed id, but the execution key in the manifest was derived from 'one'.
  expect(change((changed) => (changed.executionId = 'two'))).toThrow('identity is invalid');
  expect(change((changed) => (changed.executionId = ' '))).toThrow('executionId is invalid');
  expect(change((changed) => (changed.items = []))).toThrow('count is invalid');
  // Keys are joined to the store's root for reading and deleting, so one that leads out of it must
  // not get through.
  expect(change(({ items }) => (items[1]!.relativeKey = '../../secret'))).toThrow('item 1 is invalid');
  expect(change(({ items }) => (items[0]!.extension = '.TXT'))).toThrow('item 0 is invalid');
  expect(change(({ items }) => (items[0]!.mediaType = 'text/\nplain'))).toThrow('item 0 is invalid');
  expect(change(({ items }) => (items[0]!.size = 0))).toThrow('item 0 is invalid');
});

/**
 * Plants a staging folder as an ended run would leave it. Without an owner it stays empty, and
 * `time` sets back the age of the marker, not of the folder.
 */
function leaveStaging(artifactRoot: string, name: string, owner: object | undefined, time?: Date): void {
  const folder = join(artifactRoot, '.staging', name);
  mkdirSync(folder, { recursive: true });
  if (!owner) return;
  const marker = join(folder, 'owner.json');
  writeFileSync(marker, JSON.stringify(owner));
  if (time) utimesSync(marker, time, time);
  expect(statSync(marker).isFile()).toBe(true);
}
