/*
 * Checks the clean-up that follows a finished upgrade to layout 5. A helper builds a current data
 * root and adds what the upgrade would have left: old transcripts and a state file with their
 * digest. The tests then finalize it, once with matching evidence and once with evidence that no
 * longer fits.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { verifiedDirectoryDigest } from '../../platform/large-structure-migration.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { prepareDesktopStorageLayout, resolveDesktopStorageLayout } from './desktop-storage-layout.js';
import { storageV4ToV5MigrationId } from './desktop-storage-markers.js';
import { finalizeDesktopStorageV5Migration } from './desktop-storage-v5-migration.js';

function upgradedDataRoot() {
  const layout = prepareDesktopStorageLayout(temporaryFolder());
  const folder = join(layout.stateRoot, 'upgrades', storageV4ToV5MigrationId);
  const transcript = join(folder, 'legacy-accounts.rollback', 'transcript.jsonl');
  mkdirSync(join(transcript, '..'), { recursive: true });
  writeFileSync(transcript, 'a conversation');
  // Taken while the folder holds the original text, so a later change to the transcript breaks the
  // match.
  const transcriptDigest = verifiedDirectoryDigest(join(transcript, '..'));
  writeFileSync(join(folder, 'migration.json'), JSON.stringify({ transcriptDigest }));
  return { layout, folder, transcript };
}

it('drops the way back to layout 4 once', () => {
  const { layout, folder } = upgradedDataRoot();
  expect(finalizeDesktopStorageV5Migration(layout)).toBe(true);
  expect(existsSync(folder)).toBe(false);
  // The state file went with the folder, so the second call finds no upgrade. The root below has
  // no marker for layout 5 and is turned away even earlier.
  expect(finalizeDesktopStorageV5Migration(layout)).toBe(false);
  expect(finalizeDesktopStorageV5Migration(resolveDesktopStorageLayout(temporaryFolder()))).toBe(false);
});

it('keeps old conversations that are not the ones it has moved', () => {
  const { layout, folder, transcript } = upgradedDataRoot();
  writeFileSync(transcript, 'something else');
  const mismatch = 'Storage V5 transcript rollback evidence does not match';
  expect(() => finalizeDesktopStorageV5Migration(layout)).toThrow(mismatch);
  // Valid JSON without a digest. It is read as undefined, which equals no digest, so the
  // transcripts are kept here too.
  writeFileSync(join(folder, 'migration.json'), 'null');
  expect(() => finalizeDesktopStorageV5Migration(layout)).toThrow(mismatch);
  expect(readFileSync(transcript, 'utf8')).toBe('something else');
});
