import { mkdtempSync, realpathSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

/** For tests: a folder that is gone when the test ends. */
export function temporaryFolder(): string {
  const folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-platform-'));
  // What the test has started may still write there: each retry looks again, which those of `rmSync` do not.
  onTestFinished(() => rm(folder, { recursive: true, maxRetries: 5 }));
  return folder;
}
