import { rmSync } from 'node:fs';

/** Call it on the way out of a failure, which is the one that the caller must hear of. */
export function removeTemporaryFile(temporaryPath: string): void {
  try {
    rmSync(temporaryPath, { force: true });
  } catch {
    // The folder became unwritable or its drive is gone; nobody reads a file of this name.
  }
}
