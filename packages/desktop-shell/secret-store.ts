import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { isInstalled, runProgram } from './system/run-program.js';

/** Encrypts with a key from the operating system's key store. Without such a store it is not available. */
export interface SecretStore {
  /** Whether there is one at all. It may still be locked: this asks the user for nothing. */
  isPresent(): Promise<boolean>;
  /** The user may have to unlock it first. */
  isAvailable(): Promise<boolean>;
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(bytes: Uint8Array): Promise<string>;
}

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
/** The user may have to unlock the store first. */
const UNLOCK_LIMIT_MS = 120_000;

/** The key store of Linux desktops, through libsecret's program `secret-tool`. */
export class LibsecretStore implements SecretStore {
  readonly #application: () => string;
  #key: Promise<Buffer> | undefined;

  constructor(application: () => string) {
    this.#application = application;
  }

  async isPresent(): Promise<boolean> {
    if (!isSupported()) return false;
    return this.#call(['search']).then(
      () => true,
      () => false,
    );
  }

  async isAvailable(): Promise<boolean> {
    return this.#loadKey().then(
      () => true,
      () => false,
    );
  }

  async encrypt(text: string): Promise<Uint8Array> {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv(CIPHER, await this.#loadKey(), nonce);
    const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([nonce, cipher.getAuthTag(), encrypted]);
  }

  async decrypt(bytes: Uint8Array): Promise<string> {
    const nonce = bytes.subarray(0, NONCE_BYTES);
    const decipher = createDecipheriv(CIPHER, await this.#loadKey(), nonce);
    decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
    return Buffer.concat([decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES)), decipher.final()]).toString('utf8');
  }

  #loadKey(): Promise<Buffer> {
    this.#key ??= this.#readOrCreateKey().catch((error) => {
      this.#key = undefined; // the user may unlock the store later
      throw error;
    });
    return this.#key;
  }

  async #readOrCreateKey(): Promise<Buffer> {
    if (!isSupported()) throw new Error('There is no key store on this system');
    const stored = await this.#call(['lookup']);
    if (stored) return checkKey(Buffer.from(stored, 'base64'));

    // A new key in place of a locked one would make every kept secret unreadable.
    if (await this.#call(['search'])) throw new Error('The key store keeps its key locked');

    const key = randomBytes(KEY_BYTES);
    await this.#call(['store', `--label=${this.#application()}`], key.toString('base64'));
    // Some stores accept everything and keep nothing.
    return checkKey(Buffer.from(await this.#call(['lookup']), 'base64'));
  }

  /** The key goes through the pipe: arguments can be seen by every process. */
  async #call(command: string[], input = ''): Promise<string> {
    const { code, output, errorText } = await runProgram(
      'secret-tool',
      [...command, 'application', this.#application(), 'purpose', 'desktop-shell-key'],
      { input, signal: AbortSignal.timeout(UNLOCK_LIMIT_MS) },
    );
    // A missing entry is no more than an exit code; a missing store says why.
    if (code !== 0 && errorText) throw new Error(`The key store does not answer: ${errorText}`);
    return output.trim();
  }
}

const isSupported = () => process.platform === 'linux' && isInstalled('secret-tool');

function checkKey(key: Buffer): Buffer {
  if (key.length !== KEY_BYTES) throw new Error('The key store gave no usable key');
  return key;
}
