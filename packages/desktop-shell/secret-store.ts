import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { KeyStore } from './system/key-stores.js';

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

export class KeyedSecrets implements SecretStore {
  readonly #store: KeyStore;
  #key: Promise<Buffer> | undefined;

  constructor(store: KeyStore) {
    this.#store = store;
  }

  isPresent(): Promise<boolean> {
    return this.#store.isPresent();
  }

  async isAvailable(): Promise<boolean> {
    return this.#loadKey().then(
      () => true,
      (error) => {
        console.warn('The key store cannot be used', error);
        return false;
      },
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
    const stored = await this.#store.read();
    if (stored) return checkKey(Buffer.from(stored, 'base64'));
    await this.#store.write(randomBytes(KEY_BYTES).toString('base64'));
    // Some stores accept everything and keep nothing.
    return checkKey(Buffer.from(await this.#store.read(), 'base64'));
  }
}

function checkKey(key: Buffer): Buffer {
  if (key.length !== KEY_BYTES) throw new Error('The key store gave no usable key');
  return key;
}
