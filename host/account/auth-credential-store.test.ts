/*
 * Exercises the credential store against files in a temporary folder and an in-memory key store.
 * The tests settle which of several overlapping changes ends up on disk, when the key store is
 * left alone, and what an unusable file yields. A second store on the same path stands for a
 * restart: it remembers nothing and has to read the file.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { AuthCredentialStore, resolveAuthCredentialPath } from './auth-credential-store.js';
import { memorySecrets } from './testing/auth-fixture.js';

const account = { id: 'a', market: 'global', powerBalanceAmount: 1, powerTotalAmount: 1 } as const;
const credentials = (refreshToken: string) => ({ refreshToken, account });

/** A key store that finishes its work when the test says so. */
function slowSecrets() {
  const secrets = memorySecrets();
  // Each encryption parks its resolver here in call order, and none is taken out, so index 2 is
  // the third encryption of the test.
  const pending: (() => void)[] = [];
  const encrypt = vi.fn(async (text: string) => {
    await new Promise<void>((resolve) => pending.push(resolve));
    return secrets.encrypt(text);
  });
  return { secrets: { ...secrets, encrypt }, pending };
}

it('keeps what was saved last, whichever is encrypted first', async () => {
  const path = join(temporaryFolder(), 'auth', 'file.json');
  const { secrets, pending } = slowSecrets();
  const store = new AuthCredentialStore(path, secrets);
  const saves = [store.writeStoredCredentials(credentials('old')), store.writeStoredCredentials(credentials('new'))];
  // A save awaits `isAvailable` before it encrypts, so the resolvers are not there yet when the
  // calls return.
  await vi.waitFor(() => expect(pending).toHaveLength(2));
  // The newer save, change 2, is written first. The older one then finds that 1 is below 2 and
  // drops its text.
  pending[1]!();
  await saves[1];
  pending[0]!();
  await saves[0];
  expect(await new AuthCredentialStore(path, secrets).readStoredCredentials()).toEqual(credentials('new'));

  const late = store.writeStoredCredentials(credentials('late'));
  await vi.waitFor(() => expect(pending).toHaveLength(3));
  // The late save is change 3 and clearing makes it 4, so the finished encryption is discarded and
  // the file stays deleted.
  store.clearCredentials();
  pending[2]!();
  await late;
  expect(existsSync(path)).toBe(false);
});

it('does not bother the key store with what the file holds already, or cannot hold', async () => {
  const path = join(temporaryFolder(), 'file.json');
  const secrets = memorySecrets();
  const encrypt = vi.spyOn(secrets, 'encrypt');
  await new AuthCredentialStore(path, secrets).writeStoredCredentials(credentials('token'));
  const store = new AuthCredentialStore(path, secrets);
  // Reading remembers the decrypted text. The same credentials serialize to the same text, so this
  // write returns before it encrypts.
  await store.writeStoredCredentials((await store.readStoredCredentials())!);
  expect(encrypt).toHaveBeenCalledOnce();

  const isAvailable = vi.fn(async () => false);
  const locked = new AuthCredentialStore(path, { ...secrets, isAvailable });
  await locked.writeStoredCredentials(credentials('other'));
  // Only the balance differs. The token is the one that just could not be stored, so the store
  // returns without asking again.
  await locked.writeStoredCredentials({ ...credentials('other'), account: { ...account, powerBalanceAmount: 0 } });
  expect(isAvailable).toHaveBeenCalledOnce();
  await locked.writeStoredCredentials(credentials('another'));
  expect(isAvailable).toHaveBeenCalledTimes(2);
});

it.each(['', '{}', '{"ciphertext":"bm8="}', 'null'])('takes %j for no sign-in and leaves it alone', async (content) => {
  const path = join(temporaryFolder(), 'file.json');
  writeFileSync(path, content);
  expect(await new AuthCredentialStore(path, memorySecrets()).readStoredCredentials()).toBeUndefined();
  expect(existsSync(path)).toBe(true);
});

it('has a file for each stage', () => {
  const path = (stage: 'dev' | 'prod') => resolveAuthCredentialPath('/data', { keychainService: 'service', stage });
  expect([path('prod'), path('dev')]).toEqual(['/data/auth/service.json', '/data/auth/service.dev.json']);
});
