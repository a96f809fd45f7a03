import { rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { SecretStore } from '../../packages/desktop-shell/index.js';
import { writeJsonStateFile } from '../../platform/state-file.js';
import type { DesktopAccount } from '../../shared/contracts/authentication.js';
import { parseJson } from '../../shared/values/parse-json.js';
import type { DistributionConfig } from '../distribution/distribution-config.js';

export interface StoredCredentials {
  refreshToken: string;
  /** Shown when the next start finds no network. */
  account: DesktopAccount;
  /** The token was sent and nothing has come back: the service may have replaced it already. */
  isUnanswered?: true;
}

/** Each stage signs in to its own service, so none may overwrite another's token. */
export function resolveAuthCredentialPath(
  applicationDataRoot: string,
  { keychainService, stage }: Pick<DistributionConfig, 'keychainService' | 'stage'>,
): string {
  return join(applicationDataRoot, 'auth', `${keychainService}${stage === 'prod' ? '' : `.${stage}`}.json`);
}

/**
 * The file that lets the user stay signed in over a restart, encrypted by the operating system. Without the system's key
 * store there is none.
 */
export class AuthCredentialStore {
  readonly #path: string;
  readonly #secrets: SecretStore;
  /** Changes are numbered as they come in. */
  #lastChange = 0;
  #writtenChange = 0;
  /** What the file holds, as far as we know. */
  #written: string | undefined;
  /** The token that could not be stored. The sign-in lasts as long as the application runs. */
  #unsavedToken: string | undefined;

  constructor(path: string, secrets: SecretStore) {
    this.#path = path;
    this.#secrets = secrets;
  }

  /** Nothing when there is no file or it cannot be read, which may be temporary: it stays where it is. */
  async readStoredCredentials(): Promise<StoredCredentials | undefined> {
    const change = this.#lastChange;
    const text = await this.#decryptFile().catch(() => undefined);
    // The user may have to unlock the key store first, and may sign out or in anew meanwhile.
    if (text === undefined || change !== this.#lastChange) return undefined;
    this.#written = text;
    return parseCredentials(text);
  }

  /** The last of overlapping calls counts, whichever is encrypted first. */
  async writeStoredCredentials(credentials: StoredCredentials): Promise<void> {
    const change = ++this.#lastChange;
    const text = JSON.stringify(credentials);
    if (text === this.#written) {
      this.#writtenChange = change;
      return;
    }
    // The system may ask the user to unlock the store. A new balance is no reason to ask again.
    if (credentials.refreshToken === this.#unsavedToken) return;
    if (!(await this.#secrets.isAvailable())) {
      this.#unsavedToken = credentials.refreshToken;
      return;
    }
    const ciphertext = Buffer.from(await this.#secrets.encrypt(text)).toString('base64');
    if (change < this.#writtenChange) return;
    try {
      writeJsonStateFile(this.#path, { version: 1, ciphertext }, { mode: 0o600 });
    } catch (error) {
      console.warn('[Account] The sign-in cannot be stored, and ends with the application', error);
      this.#unsavedToken = credentials.refreshToken;
      return;
    }
    this.#writtenChange = change;
    this.#written = text;
  }

  /** Deletes the file at once, so that nothing that is still being saved comes back. */
  clearCredentials(): void {
    this.#writtenChange = ++this.#lastChange;
    this.#written = undefined;
    rmSync(this.#path, { force: true });
  }

  async #decryptFile(): Promise<string | undefined> {
    const { ciphertext } = JSON.parse(await readFile(this.#path, 'utf8'));
    if (!ciphertext || !(await this.#secrets.isAvailable())) return undefined;
    return this.#secrets.decrypt(Buffer.from(ciphertext, 'base64'));
  }
}

function parseCredentials(text: string): StoredCredentials | undefined {
  const { refreshToken, account, isUnanswered } = (parseJson(text) ?? {}) as Partial<StoredCredentials>;
  return refreshToken && account ? { refreshToken, account, ...(isUnanswered && { isUnanswered }) } : undefined;
}
