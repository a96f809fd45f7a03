import { existsSync, lstatSync } from 'node:fs';
import { join } from 'node:path';
import { verifiedFileDigest } from '../../platform/verified-tree.js';
import { readWorkspaceDatabase } from '../../platform/workspace-database.js';
import { isSha256 } from '../../shared/values/is-sha256.js';
import { isCount } from './state-file-values.js';

interface TranscriptRecord {
  sessionId: string;
  locator: string;
  contentHash: string | null;
  byteSize: number | null;
}

/**
 * Compares transcripts with what the database says of them, and gives how many conversations have one. `folder` holds what
 * their locators name as "accounts".
 */
export function verifyStoredTranscripts(databasePath: string, folder: string | undefined): number {
  const records = existsSync(databasePath) ? readTranscriptRecords(databasePath) : [];
  for (const record of records) verifyTranscript(record, folder);
  return records.length;
}

/** Transcripts that have to move. Those of a project lie in its folder and stay there. */
function readTranscriptRecords(databasePath: string): TranscriptRecord[] {
  return readWorkspaceDatabase(databasePath, (database) => {
    const table = database.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = 'session_transcripts'");
    if (!table.get()) return [];
    return database
      .prepare<[], TranscriptRecord>(
        `SELECT session_id AS sessionId, relative_locator AS locator, content_hash AS contentHash, byte_size AS byteSize
         FROM session_transcripts WHERE storage_scope = 'runtime' ORDER BY session_id`,
      )
      .all();
  });
}

function verifyTranscript({ sessionId, locator, contentHash, byteSize }: TranscriptRecord, folder?: string): void {
  const [first, ...segments] = locator.split('/');
  const isValid =
    first === 'accounts' &&
    segments.length > 0 &&
    !locator.includes('\\') &&
    !segments.some((segment) => ['', '.', '..'].includes(segment));
  if (!isValid) throw new Error(`Storage V5 transcript locator is invalid: ${locator}`);
  if ((contentHash === null) !== (byteSize === null)) {
    throw new Error(`Storage V5 transcript metadata is incomplete: ${sessionId}`);
  }
  if (contentHash === null) return; // nothing has been said in it yet
  if (!isSha256(contentHash) || !isCount(byteSize)) {
    throw new Error(`Storage V5 transcript metadata is invalid: ${sessionId}`);
  }
  if (folder === undefined) throw new Error(`Storage V5 transcript authority is missing: ${sessionId}`);

  const path = join(folder, ...segments);
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status) throw new Error(`Storage V5 transcript file is missing: ${sessionId}`);
  if (!status.isFile()) throw new Error(`Storage V5 transcript file is invalid: ${sessionId}`);
  // Each run recorded its transcript when it ended. One that a crash ended could not, and had written on until then.
  if (status.size < byteSize || verifiedFileDigest(path, byteSize) !== contentHash) {
    throw new Error(`Storage V5 transcript metadata verification failed: ${sessionId}`);
  }
}
