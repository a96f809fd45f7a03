import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import { createPlatformSandboxRunner } from './create-platform-sandbox-runner.js';
import { HeldFolders } from './held-folders.js';
import { compileMacSeatbeltProfile, macSeatbeltSystemReadRoots } from './mac-seatbelt-profile.js';
import { MacSeatbeltRunner } from './mac-seatbelt-runner.js';
import type { SandboxRunnerRequest } from './sandbox-runner.js';
import { WindowsAppContainerRunner } from './windows-app-container-runner.js';
import { materializeWindowsSandboxHelper } from './windows-sandbox-helper.js';
import { windowsSandboxHelperRequest } from './windows-sandbox-request.js';

const node = {
  id: 'node',
  supportedPlatforms: [],
  executable: 'C:\\Tools\\node.exe',
  readOnlyRoots: ['C:\\Tools'],
  requiredPaths: [],
  environment: { NODE_HOME: 'tools' },
};

const request = (members: Partial<SandboxRunnerRequest>): SandboxRunnerRequest => ({
  executable: '/bin/bash',
  arguments: [],
  cwd: '/tmp',
  readRoots: [],
  writeRoots: [],
  networkAccess: false,
  automationBundleIds: [],
  runtimeBundles: [],
  environment: {},
  timeoutMs: 20_000,
  maxOutputBytes: 1_000,
  ...members,
});

/** A program that stands in for a sandbox, in a folder of its own. */
function standIn(script: string) {
  const folder = realpathSync(temporaryFolder());
  const program = join(folder, 'sandbox');
  writeFileSync(program, `#!/bin/bash\n${script}\n`);
  chmodSync(program, 0o755);
  return { folder, program };
}

describe('the profile of macOS', () => {
  const nothing = { readRoots: [], writeRoots: [], systemReadRoots: [], networkAccess: false, automationBundleIds: [] };

  it('opens what is given and nothing else', () => {
    const profile = compileMacSeatbeltProfile({
      ...nothing,
      readRoots: ['/a/b/c', '/a/b/d', '/a/b/c/'],
      writeRoots: ['/a/"b\\'],
      networkAccess: true,
      networkProxyPort: 8080,
      automationBundleIds: ['com.apple.finder', 'x")(allow default)'],
    });
    expect(profile).toBe(`(version 1)
(deny default (with no-callout))
(allow process*)
(allow signal)
(allow network-outbound (remote tcp "localhost:8080"))
(allow appleevent-send (appleevent-destination "com.apple.finder"))
(allow appleevent-send (appleevent-destination "x\\")(allow default)"))
(allow sysctl-read)
(allow mach-lookup)
(allow file-ioctl)
(allow ipc-posix*)
(allow file-read-metadata)
(allow file-read*
  (literal "/")
  (literal "/a/b")
  (literal "/a")
  (subpath "/a/b/c")
  (subpath "/a/b/d")
)
(allow file-write*
  (literal "/dev/null")
  (subpath "/a/\\"b\\\\")
)
`);
    expect(compileMacSeatbeltProfile(nothing)).toContain('(allow signal)\n\n\n(allow sysctl-read)');
    expect(compileMacSeatbeltProfile({ ...nothing, networkAccess: true })).toContain('\n(allow network*)\n');
    for (const networkProxyPort of [0, 65_536, 1.5]) {
      expect(() => compileMacSeatbeltProfile({ ...nothing, networkProxyPort })).toThrow('port is invalid');
    }
    expect(macSeatbeltSystemReadRoots('/tools:bin::/usr/bin').slice(-2)).toEqual(['/tools', '/usr/bin']);
  });

  it('closes folders last, together with the way to them', () => {
    const profile = compileMacSeatbeltProfile({
      ...nothing,
      writeRoots: ['/p'],
      closedRoots: ['/p/.ambrel', '/p/.pi/skills'],
    });
    expect(profile.split('(deny file-write*\n')[1]).toBe(
      `  (literal "/p/.pi")\n  (subpath "/p/.ambrel")\n  (subpath "/p/.pi/skills")\n)
(deny file-write-unlink file-write-create\n  (literal "/p")\n)\n`,
    );
  });
});

describe('on macOS', () => {
  it('a command gets its profile by real paths, its own environment, and the variables of its runtimes', async () => {
    const { folder, program } = standIn('echo "$1 $3 $4 $5"; env; echo "$2"');
    mkdirSync(join(folder, 'real'));
    symlinkSync(join(folder, 'real'), join(folder, 'link'));
    const runner = new MacSeatbeltRunner(new HeldFolders(), program);
    const { exitCode, output } = await runner.run(
      request({
        arguments: ['-c', 'ls'],
        cwd: folder,
        writeRoots: [join(folder, 'link', 'new')],
        environment: { OWN: '1', NODE_HOME: 'tools' },
        runtimeBundles: [node],
        maxOutputBytes: 10_000,
      }),
    );
    expect(exitCode).toBe(0);
    expect(output).toMatch(/^-p \/bin\/bash -c ls\n/);
    expect(output).toContain(`(subpath "${folder}/real/new")`);
    expect(output.match(/^[A-Z_]+=/gm)!.sort()).toEqual(['NODE_HOME=', 'OWN=', 'PWD=', 'SHLVL=', '_=']);
    const other = request({ environment: { NODE_HOME: 'mine' }, runtimeBundles: [node] });
    await expect(runner.run(other)).rejects.toThrow('override Runtime bundle node environment variable NODE_HOME');
  });

  it('closed folders are there while a command runs, and links are closed with what they lead to', async () => {
    const { folder, program } = standIn('ls -A; echo "$NODE_OPTIONS"; echo "$2"');
    mkdirSync(join(folder, 'shared'));
    symlinkSync('shared', join(folder, '.agents'));
    const closedRoots = ['.agents/skills', '.pi/skills'].map((name) => join(folder, name));
    const runner = new MacSeatbeltRunner(new HeldFolders(), program);
    const command = { cwd: folder, writeRoots: [folder], closedRoots, environment: { PATH: '/bin' } };
    const { output } = await runner.run(
      request({ ...command, networkAccess: true, networkProxyPort: 1, maxOutputBytes: 10_000 }),
    );
    expect(output).toMatch(/^\.agents\n\.pi\nsandbox\nshared\n--import=data:/);
    for (const rule of ['literal "F/.agents"', 'subpath "F/.agents/skills"', 'subpath "F/shared/skills"']) {
      expect(output.split('(deny file-write*')[1]).toContain(`(${rule.replace('F', folder)})`);
    }
    expect(readdirSync(folder).sort()).toEqual(['.agents', 'sandbox', 'shared']);
    expect(readdirSync(join(folder, 'shared'))).toEqual([]);
  });

  it('a stopped command takes with it what it has started', async () => {
    const { folder, program } = standIn(
      `trap '' TERM; (trap '' TERM; exec >&- 2>&-; while :; do date +%N > beat; sleep 0.05; done) & until [ -e beat ]; do :; done; echo €; exec sleep 100`,
    );
    const user = new AbortController();
    void vi.waitUntil(() => existsSync(join(folder, 'beat')), 10_000).then(() => user.abort());
    const result = await new MacSeatbeltRunner(new HeldFolders(), program).run(
      request({ cwd: folder, signal: user.signal, environment: { PATH: '/bin' } }),
    );
    expect(result).toMatchObject({ exitCode: null, exitSignal: 'SIGKILL', terminationReason: 'cancelled' });
    await new Promise((resolve) => setTimeout(resolve, 100));
    const last = readFileSync(join(folder, 'beat'), 'utf8');
    await new Promise((resolve) => setTimeout(resolve, 200));
    expect(readFileSync(join(folder, 'beat'), 'utf8')).toBe(last);
  });

  it('output is counted in bytes and read as one text, however it arrives', async () => {
    const { program } = standIn("printf '\\xe2\\x82'; sleep 0.1; printf '\\xac!'");
    const run = (maxOutputBytes: number) =>
      new MacSeatbeltRunner(new HeldFolders(), program).run(request({ maxOutputBytes, environment: { PATH: '/bin' } }));
    expect(await run(4)).toEqual({ exitCode: 0, output: '€!' });
    expect(await run(3)).toMatchObject({ output: '€', terminationReason: 'output_limit' });
    const kept = request({ maxOutputBytes: 3, keepsEndOfOutput: true, environment: { PATH: '/bin' } });
    const shortened = { exitCode: 0, output: '!', isOutputShortened: true };
    expect(await new MacSeatbeltRunner(new HeldFolders(), program).run(kept)).toEqual(shortened);
    const missing = await new MacSeatbeltRunner(new HeldFolders(), '/none').run(request({}));
    expect(missing).toMatchObject({ exitCode: null, output: '', spawnError: { code: 'ENOENT' } });
  });
});

describe('on Windows', () => {
  it('the helper learns exactly what the command may see', () => {
    const host = { SYSTEMROOT: 'C:\\Windows', OS: 'Windows_NT', APPDATA: 'C:\\Users\\me', AMBREL_TOKEN: 'secret' };
    const helper = windowsSandboxHelperRequest(
      request({
        executable: 'C:\\Git\\usr\\bin\\bash.exe',
        cwd: 'd:\\Work',
        readRoots: ['d:\\Work', 'D:\\work', 'c:\\tools'],
        writeRoots: ['d:\\Work'],
        environment: { Home: 'd:\\Home', systemroot: 'X', node_home: 'tools' },
        runtimeBundles: [node],
      }),
      host,
    );
    expect(Object.keys(helper)).toEqual([
      ...['executable', 'arguments', 'cwd', 'readRoots', 'sharedReadRoots', 'repairableReadRoots', 'writeRoots'],
      ...['networkAccess', 'environment', 'profileName'],
    ]);
    expect(helper).toMatchObject({
      readRoots: ['d:\\Work'],
      sharedReadRoots: ['C:\\Tools', 'C:\\Tools\\node.exe', 'C:\\Git'],
      repairableReadRoots: ['C:\\Tools', 'C:\\Tools\\node.exe'],
      profileName: expect.stringMatching(/\.agent\.run\.[a-f0-9]{32}$/),
    });
    expect(helper.environment.map(({ name, value }) => `${name}=${value}`)).toEqual([
      ...['systemroot=X', 'OS=Windows_NT', 'USERPROFILE=d:\\Home', 'HOMEDRIVE=d:', 'HOMEPATH=\\Home'],
      ...['APPDATA=d:\\Home', 'LOCALAPPDATA=d:\\Home', 'TEMP=d:\\Home', 'TMP=d:\\Home', '=D:=d:\\Work'],
      ...['node_home=tools', 'Home=d:\\Home'],
    ]);
  });

  it('a command runs through the helper, whose request lasts as long as it', async () => {
    const { folder, program } = standIn('echo "$1"; cat "$2"; echo; echo "$2" > seen; exit 3');
    const runner = new WindowsAppContainerRunner({ helperExecutable: program });
    const { exitCode, output } = await runner.run(request({ cwd: folder, maxOutputBytes: 10_000 }));
    const [option, text] = output.split('\n');
    expect([exitCode, option, JSON.parse(text!).cwd]).toEqual([3, '--request', folder]);
    expect(existsSync(readFileSync(join(folder, 'seen'), 'utf8').trim())).toBe(false);
    for (const [members, problem] of [
      [{ automationBundleIds: ['a.b'] }, 'macOS Automation'],
      [{ networkProxyPort: 1 }, 'macOS loopback proxy'],
      [{ closedRoots: ['/x'] }, 'cannot close folders'],
    ] as const) {
      await expect(runner.run(request(members))).rejects.toThrow(problem);
    }
  });

  it('the helper is copied once for each build', () => {
    const repoRoot = temporaryFolder();
    const artifactRoot = join(repoRoot, 'artifacts');
    const copy = (platform: string) => materializeWindowsSandboxHelper({ platform, repoRoot, artifactRoot });
    expect(() => copy('win32')).toThrow('not been built or installed');
    const built = join(repoRoot, '.build/windows-sandbox-current/windows-sandbox');
    mkdirSync(built, { recursive: true });
    writeFileSync(join(built, 'ambrel-windows-sandbox-helper.exe'), 'helper');
    expect([copy('darwin'), existsSync(artifactRoot)]).toEqual([undefined, false]);
    const path = copy('win32')!;
    expect([copy('win32'), readFileSync(path, 'utf8')]).toEqual([path, 'helper']);
    expect(readdirSync(join(artifactRoot, 'windows-sandbox-helpers'))).toHaveLength(1);
    writeFileSync(path, 'damaged');
    expect(() => copy('win32')).toThrow('preparation failed');
  });
});

it('runs no command where nothing confines it', () => {
  const none = { exists: () => false, repoRoot: '/none' };
  expect(() => createPlatformSandboxRunner({ ...none, platform: 'win32' })).toThrow('not been built or installed');
  for (const platform of ['linux', 'freebsd']) {
    expect(() => createPlatformSandboxRunner({ ...none, platform })).toThrow(`no trusted Sandbox Runner: ${platform}`);
  }
});
