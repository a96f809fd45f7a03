import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeJsonStateFile } from '../../platform/state-file.js';
import { isRecord } from '../../shared/values/is-record.js';

const schema = 'ambrel.desktop-installation-identity.v1';

export function desktopInstallationIdentityPath(applicationDataRoot: string): string {
  return join(applicationDataRoot, 'state', 'desktop-installation.json');
}

/** A random id that says nothing of the user. Whoever deletes the file gets another one. */
export function resolveDesktopInstallationId(identityPath: string): string {
  const known = readIdentity(identityPath);
  if (known) return known;
  const did = randomUUID();
  writeJsonStateFile(identityPath, { schema, did, createdAt: new Date().toISOString() }, { mode: 0o600 });
  return did;
}

export function isUuid(value: unknown): value is string {
  return (
    typeof value === 'string' && /^[\da-f]{8}-[\da-f]{4}-[1-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i.test(value)
  );
}

function readIdentity(path: string): string | undefined {
  try {
    const identity: unknown = JSON.parse(readFileSync(path, 'utf8'));
    return isRecord(identity) && identity.schema === schema && isUuid(identity.did) ? identity.did : undefined;
  } catch {
    return undefined; // none yet, or damaged: a new one takes its place
  }
}
