import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { LibsecretStore } from './secret-store.js';
import { fakeKeyStore } from './testing/fake-key-store.js';
import { fakeProgram } from './testing/fake-program.js';

describe.runIf(process.platform === 'linux')('secrets', () => {
  afterEach(() => vi.unstubAllEnvs());

  it('are encrypted with a key that only the key store holds', async () => {
    const folder = fakeKeyStore();
    const store = new LibsecretStore(() => 'Test');
    expect(await store.isAvailable()).toBe(true);
    const encrypted = await store.encrypt('Geheimnis ✓');
    expect(Buffer.from(encrypted).includes('Geheimnis')).toBe(false);
    expect(await store.encrypt('Geheimnis ✓')).not.toEqual(encrypted);
    // Another run finds the same key.
    expect(await new LibsecretStore(() => 'Test').decrypt(encrypted)).toBe('Geheimnis ✓');
    expect(readdirSync(folder).sort()).toEqual(['entry', 'secret-tool']);
    expect(readFileSync(join(folder, 'entry'), 'utf8')).toHaveLength(44);

    encrypted.set([(encrypted.at(-1) ?? 0) ^ 1], encrypted.length - 1);
    await expect(store.decrypt(encrypted)).rejects.toThrow();
  });

  it.each([
    ['a store that does not answer', false, 'echo "Cannot autolaunch D-Bus" >&2; exit 1'],
    ['a store that keeps nothing', true, 'cat > /dev/null'],
    ['a locked store, whose key must not be replaced', true, 'case "$1" in search) echo "[/1]" ;; *) exit 1 ;; esac'],
  ])('are not available with %s', async (_, isPresent, script) => {
    fakeProgram('secret-tool', script);
    const store = new LibsecretStore(() => 'Test');
    expect(await store.isPresent()).toBe(isPresent);
    expect(await store.isAvailable()).toBe(false);
    await expect(store.encrypt('text')).rejects.toThrow('key');
  });
});
