/*
 * Checks what is read from the system against things the tests set up themselves: a child process,
 * settings as Windows prints them, and files in a temporary folder. The parts share no state.
 * Where the platform matters it is passed as an argument, so most cases run on any machine.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { isProcessIdTaken, nativeProcessStartedAt } from './native-process-started-at.js';
import { writeJsonStateFile, writeStateFile } from './state-file.js';
import { proxiesInWindowsSettings, readMacosSystemProxyConfiguration } from './system-proxy.js';
import { temporaryFolder } from './temporary-folder.js';

it('tells whether a process lives and when it was started', async () => {
  const before = Date.now();
  // The timer keeps the child alive until it is killed.
  const child = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)']);
  await once(child, 'spawn');
  const startedAt = nativeProcessStartedAt(child.pid!)!;
  // Whole seconds, and the kernel's clock may differ a little from ours.
  expect(Math.abs(startedAt.getTime() - before)).toBeLessThan(3_000);
  expect(isProcessIdTaken(child.pid!)).toBe(true);

  child.kill();
  // Until the exit has been seen, the number may still be taken.
  await once(child, 'exit');
  expect(isProcessIdTaken(child.pid!)).toBe(false);
  expect(nativeProcessStartedAt(child.pid!)).toBeUndefined();
  expect([0, -1, 1.5].map((pid) => nativeProcessStartedAt(pid))).toEqual([undefined, undefined, undefined]);
});

it('knows of no system proxy where there is no such program', async () => {
  expect(await readMacosSystemProxyConfiguration('linux')).toBeUndefined();
  // Elsewhere the program cannot be started, and that failure becomes `undefined`. A real Mac
  // would answer.
  if (process.platform !== 'darwin') expect(await readMacosSystemProxyConfiguration('darwin')).toBeUndefined();
});

// An address without a kind counts for HTTP and HTTPS. The `ftp` entry is dropped, as only http,
// https and socks are known, and `nonsense` has no port.
it.each([
  ['proxy.example:3128', ['HTTP', 'HTTPS']],
  ['http=proxy.example:3128;ftp=other.example:21', ['HTTP']],
  ['socks=proxy.example:3128', ['SOCKS']],
  ['nonsense', []],
])('tells the proxies of Windows in the words of macOS: %s', (server, kinds) => {
  const settings = (isOn: number) =>
    `\r\nHKEY_CURRENT_USER\\Software\r\n    ProxyEnable    REG_DWORD    0x${isOn}\r\n    ProxyServer    REG_SZ    ${server}\r\n\r\n`;
  const expected = kinds.flatMap((kind) => [`${kind}Enable : 1`, `${kind}Proxy : proxy.example`, `${kind}Port : 3128`]);
  expect(proxiesInWindowsSettings(settings(1))).toBe(expected.join('\n'));
  // The server stays in the settings when the proxy is switched off, so the switch alone decides.
  expect(proxiesInWindowsSettings(settings(0))).toBe('');
});

it('replaces a state file as a whole and leaves nothing beside it', () => {
  // Neither folder exists yet: the first write has to create both.
  const folder = join(temporaryFolder(), 'new', 'state');
  const path = join(folder, 'marker.json');
  writeJsonStateFile(path, { a: 1 }, { mode: 0o600 });
  expect(readFileSync(path, 'utf8')).toBe('{\n  "a": 1\n}\n');
  // The mask leaves out the bits for the file type.
  expect(statSync(path).mode & 0o777).toBe(0o600);
  writeJsonStateFile(path, { a: 1 }, { compact: true });
  expect(readFileSync(path, 'utf8')).toBe('{"a":1}');

  // A folder cannot be replaced by a file.
  writeFileSync(join(folder, 'other'), '');
  expect(() => writeStateFile(folder, 'text')).toThrow();
  expect(readdirSync(folder).sort()).toEqual(['marker.json', 'other']);
  // The temporary file of the failed write lay beside its target, so here it is the parent folder
  // that must hold nothing else.
  expect(readdirSync(join(folder, '..'))).toEqual(['state']);
});
