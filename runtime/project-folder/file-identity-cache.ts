import { readFileSync, statSync } from 'node:fs';
import { type FileContentIdentity, fileContentIdentity, writeTextAtomic } from './atomic-files.js';

interface RememberedIdentity extends FileContentIdentity {
  /** What changes with the file. */
  stamp: string;
}

const maximumEntries = 20_000;

/**
 * Drives keep times in steps of up to two seconds. A file that changed just now can change again without a trace, so its
 * identity is not remembered yet.
 */
const settlingMs = 3000;

/** The identities of large files that are asked for again and again, as at every start. */
export class FileIdentityCache {
  /** The identities by path, in the order of use. */
  readonly #identities: Map<string, RememberedIdentity>;
  readonly #cacheFile: string | undefined;
  readonly #now: () => number;
  #hasChanges = false;

  /** Opens the cache. Without a file, it remembers only as long as it lives. */
  constructor(cacheFile?: string, now: () => number = Date.now) {
    this.#identities = new Map(cacheFile === undefined ? [] : readIdentities(cacheFile));
    this.#cacheFile = cacheFile;
    this.#now = now;
  }

  identity(filePath: string): FileContentIdentity {
    const { stamp, changedMs } = inspect(filePath);
    const known = this.#identities.get(filePath);
    this.#identities.delete(filePath);
    if (known?.stamp === stamp) {
      this.#identities.set(filePath, known);
      return { contentHash: known.contentHash, byteSize: known.byteSize };
    }
    this.#hasChanges = true;
    const identity = fileContentIdentity(filePath);
    const isSettled = this.#now() - changedMs > settlingMs;
    if (isSettled && inspect(filePath).stamp === stamp) this.#identities.set(filePath, { ...identity, stamp });
    return identity;
  }

  save(): void {
    if (this.#cacheFile === undefined || !this.#hasChanges) return;
    try {
      writeTextAtomic(this.#cacheFile, JSON.stringify([...this.#identities].slice(-maximumEntries)));
      this.#hasChanges = false;
    } catch {
      // Nothing is lost but the time to read the files once more.
    }
  }
}

function inspect(filePath: string): { stamp: string; changedMs: number } {
  const status = statSync(filePath, { bigint: true });
  return {
    stamp: [status.dev, status.ino, status.size, status.mtimeNs, status.ctimeNs].join(':'),
    changedMs: Math.max(Number(status.mtimeMs), Number(status.ctimeMs)),
  };
}

function readIdentities(cacheFile: string): [string, RememberedIdentity][] {
  try {
    const entries: unknown = JSON.parse(readFileSync(cacheFile, 'utf8'));
    return Array.isArray(entries) ? entries.filter(isRememberedIdentity) : [];
  } catch {
    // Missing or damaged: the files are read once more.
    return [];
  }
}

function isRememberedIdentity(entry: unknown): entry is [string, RememberedIdentity] {
  if (!Array.isArray(entry) || typeof entry[0] !== 'string' || typeof entry[1] !== 'object') return false;
  const { stamp, contentHash, byteSize }: Partial<Record<string, unknown>> = entry[1] ?? {};
  return typeof stamp === 'string' && typeof contentHash === 'string' && Number.isSafeInteger(byteSize);
}
