/*
 * Runs the whole move from layout 4 to 5 on data written by a fixture, with real files and a real
 * database. Each test builds its own data root, often damages or extends it, migrates, and then
 * compares the transcripts in their new place with the expected text. Interruptions are played
 * through the phase callback, which either copies the data root as it stands or throws.
 */
import { chmodSync, cpSync, existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { type DesktopStorageLayout, resolveDesktopStorageLayout } from './desktop-storage-layout.js';
import { finalizeDesktopStorageV5Migration } from './desktop-storage-v5-migration.js';
import {
  inspectDesktopStorageV4ToV5,
  migrateDesktopStorageV4ToV5,
  verifyDesktopStorageV4ToV5,
} from './migrate-storage-v4-to-v5.js';
import { writeStorageV4Data } from './storage-v4-fixture.js';

/**
 * Expected text by relative path. Every call of `storageV4` replaces it, so `expectTranscripts`
 * fits only the data root built last, or copies of it.
 */
let transcripts: Record<string, string>;
function storageV4(): DesktopStorageLayout {
  const root = join(temporaryFolder(), 'data');
  transcripts = writeStorageV4Data(root);
  return resolveDesktopStorageLayout(root);
}

function expectTranscripts({ agentDataRoot }: DesktopStorageLayout): void {
  for (const [locator, content] of Object.entries(transcripts)) {
    expect(readFileSync(join(agentDataRoot, locator), 'utf8')).toBe(content);
  }
}

it('moves all conversations and removes the working folders of old sessions', () => {
  const layout = storageV4();
  // Counts characters, which equals the file size only as long as the fixture writes plain ASCII.
  const bytes = Object.values(transcripts).join('').length;
  expect(inspectDesktopStorageV4ToV5(layout)).toEqual({ requiredFreeBytes: bytes, affectedRecords: 2 });
  expect(migrateDesktopStorageV4ToV5(layout)).toMatchObject({
    transcriptFiles: 2,
    transcriptBytes: bytes,
    verifiedTranscriptRecords: 3,
    cleanedLegacyScratchRoots: 2,
  });
  verifyDesktopStorageV4ToV5(layout);
  expectTranscripts(layout);
  expect(existsSync(join(layout.legacyRuntimeRoot, 'old-session'))).toBe(false);
  // The parent folder goes too, because nothing is left in it once its working folders are
  // removed.
  expect(existsSync(join(layout.artifactRoot, 'ambrel-cli'))).toBe(false);

  const rollback = join(layout.stateRoot, 'upgrades/2026-08-31.desktop-storage-v4-to-v5/legacy-accounts.rollback');
  expect(existsSync(rollback)).toBe(true); // until the application has started
  expect(finalizeDesktopStorageV5Migration(layout)).toBe(true);
  expect(existsSync(rollback)).toBe(false);
  expectTranscripts(layout);
});

it('takes a transcript along to which a run had added before it crashed', () => {
  const layout = storageV4();
  const [locator = ''] = Object.keys(transcripts);
  // The expectation grows together with the file, while the database row stays as it was. A file
  // longer than its row says must therefore pass, unlike the replaced text in the table of
  // refusals below.
  transcripts[locator] += '{"type":"message"}\n';
  writeFileSync(join(layout.legacyRuntimeRoot, locator), transcripts[locator]!);
  migrateDesktopStorageV4ToV5(layout);
  verifyDesktopStorageV4ToV5(layout);
  expectTranscripts(layout);
});

it('removes working folders whatever tools have left there, and nothing that they link to', () => {
  const layout = storageV4();
  const home = join(layout.legacyRuntimeRoot, 'old-session/home');
  const linked = join(temporaryFolder(), 'kept');
  writeFileSync(linked, '');
  symlinkSync(linked, join(home, 'python'));
  mkdirSync(join(home, 'go/pkg'), { recursive: true });
  writeFileSync(join(home, 'go/pkg/module'), '');
  // Without write permission an ordinary user cannot delete `module` from this folder, so the
  // removal has to change the mode first.
  chmodSync(join(home, 'go/pkg'), 0o500);
  migrateDesktopStorageV4ToV5(layout);
  expect(existsSync(home)).toBe(false);
  expect(existsSync(linked)).toBe(true);
});

it('goes on wherever it was killed', () => {
  const layout = storageV4();
  const copies: string[] = [];
  // The callback runs inside the lock, right after a phase has been recorded, so each copy is what
  // a crash at that point would leave on disk.
  migrateDesktopStorageV4ToV5(layout, {
    onPhase(phase) {
      const copy = join(temporaryFolder(), phase);
      cpSync(layout.applicationDataRoot, copy, { recursive: true });
      // The copied lock names this very process, which is alive, so the second run would be
      // refused.
      rmSync(join(copy, 'state/.storage-migration.lock'), { recursive: true });
      copies.push(copy);
    },
  });
  // One for the plan and one for each of the four phases entered after it.
  expect(copies).toHaveLength(5);
  for (const copy of copies) {
    const killed = resolveDesktopStorageLayout(copy);
    migrateDesktopStorageV4ToV5(killed);
    verifyDesktopStorageV4ToV5(killed);
    expectTranscripts(killed);
    expect(finalizeDesktopStorageV5Migration(killed)).toBe(true);
  }
});

/**
 * Turns a statement into a damage function for the table below.
 */
const sql = (statement: string) => (layout: DesktopStorageLayout) => {
  const database = new Database(layout.databasePath);
  database.exec(statement);
  database.close();
};

// The first entry is both part of the test's title and the message that the error must contain.
// The last case shows that even an empty folder in the target counts as a difference.
it.each<[string, (layout: DesktopStorageLayout) => void]>([
  [
    'transcript metadata verification failed: talk',
    ({ legacyRuntimeRoot }) => writeFileSync(join(legacyRuntimeRoot, 'accounts/local/talk.jsonl'), 'changed'),
  ],
  [
    'transcript file is missing: talk',
    ({ legacyRuntimeRoot }) => rmSync(join(legacyRuntimeRoot, 'accounts/local/talk.jsonl')),
  ],
  [
    'transcript authority is missing',
    ({ legacyRuntimeRoot }) => rmSync(join(legacyRuntimeRoot, 'accounts'), { recursive: true }),
  ],
  [
    'transcript locator is invalid: accounts/../x',
    sql("UPDATE session_transcripts SET relative_locator = 'accounts/../x'"),
  ],
  ['transcript metadata is incomplete', sql('UPDATE session_transcripts SET byte_size = NULL')],
  [
    'rejects symbolic links',
    ({ legacyRuntimeRoot }) => symlinkSync('/', join(legacyRuntimeRoot, 'accounts/local/everything')),
  ],
  [
    'transcript source and target content conflict',
    ({ agentDataRoot }) => mkdirSync(join(agentDataRoot, 'accounts/somebody'), { recursive: true }),
  ],
])('leaves everything where it is when %s', (refusal, damage) => {
  const layout = storageV4();
  damage(layout);
  expect(() => migrateDesktopStorageV4ToV5(layout)).toThrow(refusal);
  // No marker and untouched working folders: the refusal has to come before the first step that
  // removes anything.
  expect(existsSync(join(layout.stateRoot, 'storage-layout-v5.json'))).toBe(false);
  expect(existsSync(join(layout.legacyRuntimeRoot, 'old-session/home/notes.txt'))).toBe(true);
});

it('leaves folders that it does not know where they are, also those that have come since it was planned', () => {
  const layout = storageV4();
  const { legacyRuntimeRoot } = layout;
  // `cache` is neither `home` nor `tmp`, so all of `old-session` counts as unknown; `a b` has a
  // space, which no session id may contain.
  const unknown = ['old-session/cache', 'a b'];
  for (const name of unknown) mkdirSync(join(legacyRuntimeRoot, name));
  const stop = () => {
    throw new Error('killed');
  };
  // The first report comes once the plan is on disk, so this run stops with a plan and nothing
  // moved.
  expect(() => migrateDesktopStorageV4ToV5(layout, { onPhase: stop })).toThrow('killed');
  unknown.push('new-session/home');
  // By its content this would pass as a working folder, but the recorded plan does not list it.
  // The second run follows that plan and must leave it alone.
  mkdirSync(join(legacyRuntimeRoot, 'new-session/home'), { recursive: true });
  migrateDesktopStorageV4ToV5(layout);
  verifyDesktopStorageV4ToV5(layout);
  expect(unknown.filter((name) => existsSync(join(legacyRuntimeRoot, name)))).toEqual(unknown);
});
