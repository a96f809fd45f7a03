import { writeFileSync } from 'node:fs';
import { get } from 'node:https';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { controlPath } from './http/service-server.js';
import type { LocalServicesAddresses } from './open-servers.js';
import { type OwnIdentity, readText } from './own-identity.js';

const noteOf = ({ folder }: OwnIdentity) => join(folder, 'running.txt');

/** Notes the services for the next start, which may use them. */
export function noteRunningServices(identity: OwnIdentity, { secureBaseUrl }: LocalServicesAddresses): void {
  writeFileSync(noteOf(identity), secureBaseUrl, { mode: 0o600 });
}

/** The addresses of the services that an earlier start of the same user has running. */
export async function findRunningServices(identity: OwnIdentity): Promise<LocalServicesAddresses | undefined> {
  const secureBaseUrl = readText(noteOf(identity));
  return secureBaseUrl ? askForAddresses(identity, secureBaseUrl) : undefined;
}

/** Nothing when these services have ended, whoever may answer there now. */
export async function askForAddresses(
  { cert }: OwnIdentity,
  secureBaseUrl: string,
): Promise<LocalServicesAddresses | undefined> {
  try {
    return await new Promise((resolve, reject) => {
      const options = { ca: cert, signal: AbortSignal.timeout(5_000) };
      const request = get(`${secureBaseUrl}${controlPath}addresses`, options, (response) => {
        text(response).then(JSON.parse).then(resolve, reject);
      });
      request.on('error', reject);
    });
  } catch {
    return undefined; // nobody, or a program without our key
  }
}
