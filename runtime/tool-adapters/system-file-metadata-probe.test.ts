/*
 * Runs the metadata probe against small shell scripts that take the place of the system's program.
 * Each test writes its own script and a note to look at, then checks the metadata or the message
 * of the failure.
 */
import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { createSystemFileMetadataProbe } from './system-file-metadata-probe.js';

/** A probe whose program is this script, and a file to look at. */
function open(script: string, options: { timeoutMs?: number } = {}) {
  const folder = temporaryFolder();
  const executable = join(folder, 'file');
  writeFileSync(executable, `#!/bin/sh\n${script}\n`);
  // Without the execute bit the script could not be started.
  chmodSync(executable, 0o755);
  const localPath = join(folder, 'note.txt');
  writeFileSync(localPath, 'A note');
  const probe = createSystemFileMetadataProbe({ executable, ...options });
  const grant = { itemId: 'note', sessionId: 's', familyId: 'f', version: 1, provider: 'p', name: 'Note', localPath };
  const inspect = (signal = new AbortController().signal) => probe.inspect({ ...grant, kind: 'file' }, signal);
  return { probe, inspect };
}

it('takes the type from the program, which gets the open file and nothing else', async () => {
  // The script succeeds only if descriptor 3 yields the note and HOME is empty. Its capital
  // letters show that the type is put into lower case.
  const { inspect } = open('test "$(cat /dev/fd/3)" = "A note" && test -z "$HOME" && echo "Text/Plain"');
  expect(await inspect()).toEqual({
    byteSize: 6,
    mediaType: 'text/plain',
    observedContentHash: sha256Hex('A note'),
  });
});

// Octal 377 is a byte that is not valid UTF-8. The last script writes to stderr without end, which
// shows that the limit holds there too.
it.each([
  ['exit 1', 'Asset metadata probe failed'],
  ['echo data', 'Asset metadata probe returned an invalid media type'],
  ['printf "text/\\377"', 'Asset metadata probe returned invalid text'],
  ['yes >&2', 'Asset metadata probe output exceeds the safe limit'],
])('ends "%s" with its reason', async (script, message) => {
  const { inspect } = open(script, { timeoutMs: 60_000 });
  await expect(inspect()).rejects.toThrow(message);
});

it('ends a program that takes too long', async () => {
  // With `exec` the shell becomes the sleep itself, so killing the child leaves no second process
  // behind.
  const { inspect } = open('exec sleep 60', { timeoutMs: 100 });
  await expect(inspect()).rejects.toThrow('Asset metadata probe timed out');
});

it('ends at once when the call is stopped, and is not available without its program', async () => {
  const { inspect } = open('exec sleep 60', { timeoutMs: 60_000 });
  const stop = new AbortController();
  const inspection = inspect(stop.signal);
  // The stop comes after 50 ms, far ahead of the 60 seconds allowed, so the message cannot stem
  // from a timeout.
  setTimeout(() => stop.abort(), 50);
  await expect(inspection).rejects.toThrow('Asset metadata probe was cancelled');
  expect(createSystemFileMetadataProbe({ executable: '/gone' }).available).toBe(false);
});
