/*
 * Builds test data on disk and in SQLite in the shape of layout 4. The marker and two scratch
 * files are written first, then the transcript rows are created or taken from the database, and
 * last the transcript files go under the legacy runtime root, at the locators of those rows. Hash
 * and size in a row come from the same text as the file, so checking one against the other can
 * succeed.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { resolveDesktopStorageLayout } from './desktop-storage-layout.js';

/**
 * For tests: what layout 4 adds to a data root. Each conversation that the workspace keeps a transcript of gets one; without a
 * workspace there are three, and in the last nothing was said. Gives the transcripts by their locators.
 */
export function writeStorageV4Data(applicationDataRoot: string): Record<string, string> {
  const layout = resolveDesktopStorageLayout(applicationDataRoot);
  const write = (path: string, content: string) => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
  };
  const marker = { schema: 'ambrel.desktop-storage-layout.v4', version: 4 };
  write(join(layout.stateRoot, 'storage-layout-v4.json'), JSON.stringify(marker));
  write(join(layout.legacyRuntimeRoot, 'old-session', 'home', 'notes.txt'), 'scratch');
  write(join(layout.artifactRoot, 'ambrel-cli', 'old-session', 'tmp', 'part'), 'scratch');
  const transcripts = registerTranscripts(layout.databasePath);
  for (const [locator, content] of Object.entries(transcripts)) {
    write(join(layout.legacyRuntimeRoot, locator), content);
  }
  return transcripts;
}

function registerTranscripts(databasePath: string): Record<string, string> {
  const database = new Database(databasePath);
  // Opening creates the database file when there is none, so the missing table is what tells a
  // root without a workspace.
  if (!database.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'session_transcripts'").get()) {
    database.exec(`
      CREATE TABLE session_transcripts (session_id, storage_scope, relative_locator, content_hash, byte_size);
      INSERT INTO session_transcripts VALUES
        ('talk', 'runtime', 'accounts/local/talk.jsonl', '', 0),
        ('about-heron', 'runtime', 'accounts/local/nodes/about-heron.jsonl', '', 0),
        ('silent', 'runtime', 'accounts/local/silent.jsonl', NULL, NULL);
    `);
  }
  // `silent` is left out, so its hash and size stay NULL and no file is written for it.
  const records = database.prepare<[], { sessionId: string; locator: string }>(
    `SELECT session_id AS sessionId, relative_locator AS locator FROM session_transcripts WHERE session_id <> 'silent'`,
  );
  const record = database.prepare(
    'UPDATE session_transcripts SET content_hash = ?, byte_size = ? WHERE session_id = ?',
  );
  // `all()` ends the read before the first update runs on the same connection. The string length
  // is the size in bytes as long as the text is ASCII.
  const transcripts = records.all().map(({ sessionId, locator }) => {
    const content = transcriptOf(sessionId);
    record.run(sha256Hex(content), content.length, sessionId);
    return [locator, content];
  });
  database.close();
  return Object.fromEntries(transcripts);
}

/**
 * The id is part of the text, so two conversations never share content or hash.
 */
function transcriptOf(sessionId: string): string {
  const timestamp = '2026-08-01T12:00:00.000Z';
  const message = { role: 'user', content: 'Which colour?', timestamp: Date.parse(timestamp) };
  const entries = [
    { type: 'session', id: sessionId, parentId: null, timestamp, format: 'pi-jsonl-v1' },
    { type: 'message', id: 'question', parentId: sessionId, timestamp, message },
  ];
  return entries.map((entry) => `${JSON.stringify(entry)}\n`).join('');
}
