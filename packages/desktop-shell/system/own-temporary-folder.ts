import { lstatSync, mkdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * A place for temporary files that no other user can read or change. macOS and Windows give each user one. On Linux all
 * share a folder, in which anybody may have taken a name before us.
 */
export function ownTemporaryFolder(): string {
  if (process.platform !== 'linux') return tmpdir();
  const user = process.getuid?.();
  const folder = join(tmpdir(), `desktop-shell-${user}`);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const status = lstatSync(folder);
  if (status.isDirectory() && status.uid === user && (status.mode & 0o077) === 0) return folder;
  throw new Error(`Other users have access to ${folder}. Remove it, or set TMPDIR to a folder of your own`);
}
