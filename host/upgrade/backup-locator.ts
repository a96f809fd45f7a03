import { normalizeLegacyPortableRelativePath } from '../../shared/files/portable-path.js';

/** The path of a backup below the state root, as state files hold it. An absent one is valid. */
export function normalizeBackupRelativePath(value: unknown): string | undefined {
  if (value === undefined) return undefined;
  const locator = validBackupRelativePath(value) && normalizeLegacyPortableRelativePath(value);
  if (!locator) throw new Error('Desktop upgrade backup path invalid');
  return locator;
}

export function validBackupRelativePath(value: unknown): boolean {
  if (value === undefined) return true;
  try {
    return /^backups\/workspace-(?:before|daily)-[A-Za-z0-9._-]+\.sqlite$/.test(
      normalizeLegacyPortableRelativePath(value),
    );
  } catch {
    return false; // not a portable path at all
  }
}
