import { linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { createLocalCertificate } from './http/local-certificate.js';

export interface OwnIdentity {
  /** Only this user can read it. */
  folder: string;
  key: string;
  cert: string;
}

/**
 * All local services of one user have the same key. Who can answer with it is one of them: a port alone proves nothing, since
 * any other user of the machine may be the first to listen there.
 */
export function readOwnIdentity(): OwnIdentity {
  const folder = join(process.env.XDG_CACHE_HOME || join(homedir(), '.cache'), 'ambrel-local-services');
  const file = join(folder, 'identity.json');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return { folder, ...JSON.parse(readText(file) ?? createIdentity(file)) };
}

/** Creates an identity. Two starts at once both get what the first one has made. */
function createIdentity(file: string): string {
  const draft = `${file}.${process.pid}`;
  writeFileSync(draft, JSON.stringify(createLocalCertificate()), { mode: 0o600 });
  try {
    linkSync(draft, file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  } finally {
    rmSync(draft);
  }
  return readFileSync(file, 'utf8');
}

export function readText(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    return undefined;
  }
}
