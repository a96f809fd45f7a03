import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { type DesktopStorageLayout, resolveDesktopStorageLayout } from './desktop-storage-layout.js';

export const transcripts = {
  'accounts/local/talk.jsonl': '{"role":"user","content":"Which colour?"}\n',
  'accounts/local/about/heron.jsonl': '{"role":"user","content":"How tall?"}\n',
};

/**
 * For tests: what layout 4 adds to a data root with or without a workspace. Two conversations with their transcripts, a third
 * in which nothing was said, and the working folders of old sessions.
 */
export function writeStorageV4Data(applicationDataRoot: string): DesktopStorageLayout {
  const layout = resolveDesktopStorageLayout(applicationDataRoot);
  const write = (path: string, content: string) => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
  };
  const marker = { schema: 'ambrel.desktop-storage-layout.v4', version: 4 };
  write(join(layout.stateRoot, 'storage-layout-v4.json'), JSON.stringify(marker));
  for (const [locator, content] of Object.entries(transcripts)) {
    write(join(layout.legacyRuntimeRoot, locator), content);
  }
  write(join(layout.legacyRuntimeRoot, 'old-session', 'home', 'notes.txt'), 'scratch');
  write(join(layout.artifactRoot, 'ambrel-cli', 'old-session', 'tmp', 'part'), 'scratch');
  registerTranscripts(layout.databasePath);
  return layout;
}

function registerTranscripts(databasePath: string): void {
  const database = new Database(databasePath);
  database.exec(`
    CREATE TABLE IF NOT EXISTS session_transcripts (
      session_id TEXT PRIMARY KEY, account_key TEXT, storage_scope TEXT, format TEXT, layout_version INTEGER,
      relative_locator TEXT, content_hash TEXT, byte_size INTEGER, created_at TEXT, updated_at TEXT
    );
  `);
  const register = database.prepare(`
    INSERT OR REPLACE INTO session_transcripts (session_id, account_key, storage_scope, format, layout_version,
      relative_locator, content_hash, byte_size, created_at, updated_at)
    VALUES (?, 'local', 'runtime', 'pi-jsonl-v1', 1, ?, ?, ?, '', '')`);
  const [talk, aboutHeron] = Object.entries(transcripts);
  register.run('talk', talk![0], sha256Hex(talk![1]), talk![1].length);
  register.run('about-heron', aboutHeron![0], sha256Hex(aboutHeron![1]), aboutHeron![1].length);
  register.run('fork', 'accounts/local/fork.jsonl', null, null);
  database.close();
}
