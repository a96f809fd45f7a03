/*
 * Runs `KeyedSecrets` over the key stores of Linux, macOS and Windows, with short shell scripts in
 * place of each system's program. A test installs its fake first and then opens the secrets, which
 * ask that program for the key. A new instance has no key in memory, so whatever it decrypts
 * proves that the key came back from the store. The later tests cover stores that refuse, forget
 * or hold a damaged key.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { KeyedSecrets } from './secret-store.js';
import { systemKeyStore } from './system/key-stores.js';
import { powerShell } from './system/power-shell.js';
import { fakeKeyStore } from './testing/fake-key-store.js';
import { fakeProgram } from './testing/fake-program.js';
import { temporaryFolder } from './testing/temporary-folder.js';

/** Stand-ins for programs of macOS and Windows, which answer as these do and keep what they get beside themselves. */
const fakeKeychain = `
  entry="$(dirname "$0")/entry"
  case "$1" in
    default-keychain) echo '"/login.keychain-db"' ;;
    find-generic-password) [ -f "$entry" ] || exit 44; cat "$entry" ;;
    -i) read -r line; [ "\${line#*-s \\"Test\\"}" != "$line" ] && echo "$line" | sed 's/.*-w "\\(.*\\)"/\\1/' > "$entry" ;;
  esac`;
/**
 * Marks the text instead of encrypting it: a fifth argument with `::Unprotect` strips the leading
 * `protected `, any other adds it.
 */
const fakeProtection = `
  text=$(cat)
  case "$5" in *::Unprotect*) echo "\${text#protected }" ;; *) echo "protected $text" ;; esac`;

/**
 * The name has to stay `Test`, because the fake Keychain keeps a key only from a command with `-s
 * "Test"`.
 */
function openSecrets(platform: NodeJS.Platform = 'linux', profile = '') {
  return new KeyedSecrets(systemKeyStore({ name: 'Test', folders: { profile } }, platform));
}

describe.runIf(process.platform === 'linux')('secrets', () => {
  afterEach(() => vi.unstubAllEnvs());

  it.each([
    ['linux', fakeKeyStore],
    ['darwin', () => fakeProgram('security', fakeKeychain)],
    ['win32', () => fakeProgram(powerShell('')[0], fakeProtection)],
  ] as const)('are encrypted with a key that only the key store holds, on %s', async (platform, fakeStore) => {
    const folder = fakeStore();
    const profile = temporaryFolder();
    const store = openSecrets(platform, profile);
    expect([await store.isPresent(), await store.isAvailable()]).toEqual([true, true]);
    const encrypted = await store.encrypt('Geheimnis ✓');
    expect(Buffer.from(encrypted).includes('Geheimnis')).toBe(false);
    expect(await store.encrypt('Geheimnis ✓')).not.toEqual(encrypted);
    // Another run finds the same key.
    expect(await openSecrets(platform, profile).decrypt(encrypted)).toBe('Geheimnis ✓');
    // The 32 bytes of a key make 44 characters of base64.
    if (platform === 'win32')
      expect(readFileSync(join(profile, readdirSync(profile)[0]!), 'utf8')).toMatch('protected ');
    else expect(readFileSync(join(folder, 'entry'), 'utf8').trim()).toHaveLength(44);

    // One flipped bit leaves the length as it was but no longer fits the GCM tag, so decrypting
    // has to fail instead of returning altered text.
    encrypted.set([(encrypted.at(-1) ?? 0) ^ 1], encrypted.length - 1);
    await expect(store.decrypt(encrypted)).rejects.toThrow();
  });

  // The second script swallows the key and prints nothing, so reading it back gives 0 bytes
  // instead of 32. The third finds an entry but fails on everything else; a new key there would
  // make older secrets unreadable.
  it.each([
    ['a store that does not answer', false, 'echo "Cannot autolaunch D-Bus" >&2; exit 1'],
    ['a store that keeps nothing', true, 'cat > /dev/null'],
    ['a locked store, whose key must not be replaced', true, 'case "$1" in search) echo "[/1]" ;; *) exit 1 ;; esac'],
  ])('are not available with %s', async (_, isPresent, script) => {
    fakeProgram('secret-tool', script);
    const store = openSecrets();
    expect(await store.isPresent()).toBe(isPresent);
    expect(await store.isAvailable()).toBe(false);
    await expect(store.encrypt('text')).rejects.toThrow('key');
  });

  it('get another key where a crash has left half of one on Windows', async () => {
    fakeProgram(powerShell('')[0], fakeProtection);
    const profile = temporaryFolder();
    await openSecrets('win32', profile).encrypt('text');
    const file = join(profile, readdirSync(profile)[0]!);
    // Twenty bytes cannot hold the 44 characters of a key. The store must take this rest for no
    // key at all, or `checkKey` would reject it on every start.
    writeFileSync(file, readFileSync(file).subarray(0, 20));
    const encrypted = await openSecrets('win32', profile).encrypt('text');
    expect(await openSecrets('win32', profile).decrypt(encrypted)).toBe('text');
  });

  it('are not available while the Keychain of macOS is locked', async () => {
    fakeProgram('security', 'case "$1" in find*) echo "User interaction is not allowed." >&2; exit 36 ;; esac');
    await expect(openSecrets('darwin').encrypt('text')).rejects.toThrow('not allowed');
  });
});
