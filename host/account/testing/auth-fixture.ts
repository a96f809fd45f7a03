/*
 * Sets up sign-in tests: local services, key stores that need no operating system, and brokers
 * wired to both. The services and the credential path are made once per fixture, while `start`
 * makes a new broker on each call, so a later broker finds what an earlier one stored. Services
 * and brokers are shut down when the test finishes.
 */
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { SecretStore } from '../../../packages/desktop-shell/index.js';
import {
  type LocalServices,
  type LocalServicesOptions,
  startLocalServices,
} from '../../../packages/local-services/index.js';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import type { AuthSnapshot } from '../../../shared/contracts/authentication.js';
import { AuthBroker, type AuthBrokerDependencies } from '../auth-broker.js';

/** A key store that is there, with a key of its own. */
export function memorySecrets(): SecretStore {
  // XOR with a fixed byte undoes itself: 0x41 becomes 0x1b, and 0x1b becomes 0x41 again. One
  // function therefore serves both directions, and a store from another call can decrypt the text,
  // as a restart requires.
  const turn = (bytes: Uint8Array) => Buffer.from(bytes.map((byte) => byte ^ 0x5a));
  return {
    isPresent: async () => true,
    isAvailable: async () => true,
    encrypt: async (text) => turn(Buffer.from(text)),
    decrypt: async (bytes) => turn(bytes).toString(),
  };
}

/**
 * Encrypting and decrypting reject, so code that skips the availability check fails visibly.
 */
export const noSecrets: SecretStore = {
  isPresent: async () => false,
  isAvailable: async () => false,
  encrypt: () => Promise.reject(new Error('There is no key store')),
  decrypt: () => Promise.reject(new Error('There is no key store')),
};

export interface AuthFixture {
  services: LocalServices;
  credentialPath: string;
  /** Another start of the application, with the same data folder. */
  start(changes?: Partial<AuthBrokerDependencies>): { broker: AuthBroker; snapshots: AuthSnapshot[] };
}

/** Sign-in against the local services, with a browser in which nobody has to press a button. */
export async function authFixture(options: LocalServicesOptions = {}): Promise<AuthFixture> {
  const services = await startLocalServices({ anyPort: true, ...options });
  onTestFinished(() => services.close());
  const { webBaseUrl, apiBaseUrl } = services.addresses;
  const credentialPath = join(temporaryFolder(), 'auth', 'test.json');
  return {
    services,
    credentialPath,
    start(changes) {
      const snapshots: AuthSnapshot[] = [];
      const broker = new AuthBroker({
        config: { webBaseUrl, apiBaseUrl, clientId: 'ambrel-desktop-global-macos', market: 'global' },
        credentialPath,
        // Snapshots collect in the order they are reported. A test that passes its own `onChange`
        // replaces this one, and the returned array stays empty.
        onChange: (snapshot) => void snapshots.push(snapshot),
        fetchImpl: fetch,
        secrets: memorySecrets(),
        getLocale: () => 'en-US',
        // A plain request takes the browser's place, and opening counts as done only once the
        // response has arrived.
        openUrl: async (url) => void (await fetch(url)),
        pauseAgents: async () => {},
        isUserThere: () => true,
        ...changes,
      });
      onTestFinished(() => broker.dispose());
      return { broker, snapshots };
    },
  };
}
