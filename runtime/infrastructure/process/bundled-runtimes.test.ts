/*
 * Tests the staged runtimes and tools on real temporary folders: Node.js with Python, the runner
 * for scripts, the media programs and the CLI for Windows. Each test writes a small tree of mostly
 * empty files, calls the code, then changes the tree and calls it again to see the other outcome.
 * The platform is passed in as an argument, so that the layouts of Linux, macOS and Windows are
 * tried without running there. Only the sandbox test starts a process, and it is skipped where no
 * sandbox is available.
 */
import { mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import { bundledMediaRuntimeManifests, configureBundledMediaToolchain } from './bundled-media-toolchain.js';
import { createBundledNodeComponentRunner } from './bundled-node-component-runner.js';
import { configureBundledSkillRuntimes } from './bundled-skill-runtimes.js';
import { createPlatformCommandExecution } from './create-platform-sandbox-runner.js';
import { resolveSandboxRuntimeCapability } from './host-runtimes.js';
import { materializeWindowsAmbrelCliRuntime } from './windows-ambrel-cli-runtime.js';

function write(root: string, files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), text);
  }
}

const release = (version: string) => ({ version, sha256: 'a'.repeat(64) });
/**
 * Members given here replace the valid ones, so that each case spoils just one part.
 */
const manifest = (members = {}) =>
  JSON.stringify({
    schema: 'ambrel.skill-runtimes.v1',
    target: { platform: 'linux', architecture: 'x64' },
    node: release('20.1.2'),
    python: release('3.11.7'),
    ...members,
  });

function stageSkillRuntimes() {
  const resourcesPath = temporaryFolder();
  const root = join(resourcesPath, 'skill-runtime');
  const npm = 'node/lib/node_modules/npm/bin/npm-cli.js';
  write(root, { 'manifest.json': manifest(), [npm]: '', 'python/bin/python3': '' });
  // The folder above exists already, because writing the npm file has made it.
  mkdirSync(join(root, 'node', 'bin'));
  // A link to the Node.js that runs the tests gives the sandbox test a program that really starts.
  symlinkSync(process.execPath, join(root, 'node', 'bin', 'node'));
  // The name is not all capitals, one entry is empty and one is already the Node folder. The test
  // below expects the same name to be used, the empty entry gone and the Node folder only once, in
  // front.
  const env: NodeJS.ProcessEnv = { Path: `/usr/bin::${root}/node/bin` };
  const configure = () =>
    configureBundledSkillRuntimes({ repoRoot: '/none', resourcesPath, platform: 'linux', architecture: 'x64', env });
  return { root, env, configure };
}

it('finds Node.js and Python, and puts them before the programs of the system', () => {
  const { root, env, configure } = stageSkillRuntimes();
  const { node, python, bundles } = configure();
  expect(env.Path).toBe(`${root}/python/bin:${root}/node/bin:/usr/bin`);
  expect([env.AMBREL_NODE_RUNTIME, env.AMBREL_PYTHON_RUNTIME]).toEqual([node.executable, python.executable]);
  // It is a link, and nobody could run it without seeing where that leads.
  expect(bundles[0]!.readOnlyRoots).toEqual([join(root, 'node'), expect.stringMatching(/node$/)]);
  // The first has two numbers in place of three, the second another schema. The third is well
  // formed and fails only when compared with linux-x64.
  for (const [text, problem] of [
    [manifest({ node: release('20.1') }), 'manifest is invalid'],
    [manifest({ schema: 'v2' }), 'manifest is invalid'],
    [manifest({ target: { platform: 'win32', architecture: 'x64' } }), 'target mismatch: win32-x64'],
  ] as const) {
    writeFileSync(join(root, 'manifest.json'), text);
    expect(configure).toThrow(problem);
  }
  // With the valid manifest back, only the removed program can be the cause of the next error.
  writeFileSync(join(root, 'manifest.json'), manifest());
  rmSync(python.executable);
  expect(configure).toThrow('missing Python executable');
});

it.skipIf(!resolveSandboxRuntimeCapability().available)('runs scripts of the application in a sandbox', async () => {
  const runtimes = stageSkillRuntimes().configure();
  const scratchRoot = join(temporaryFolder(), 'tasks');
  const commandExecution = createPlatformCommandExecution();
  const components = createBundledNodeComponentRunner({ runtimes, scratchRoot, commandExecution });
  const scripts = temporaryFolder();
  write(scripts, { 'say.js': "console.log(' ' + process.argv[2] + ' '); process.exit(Number(process.argv[3]))" });
  const run = (...args: string[]) =>
    components.runRequired({
      entry: join(scripts, 'say.js'),
      arguments: args,
      readRoots: [],
      writeRoots: [],
      network: 'none',
      timeoutMs: 20_000,
    });
  // On success the output comes back untouched, with its spaces and the line end.
  expect(await run('hello', '0')).toBe(' hello \n');
  // The same script prints ' broken ' and exits with 2, and the error carries the trimmed word
  // alone.
  await expect(run('broken', '2')).rejects.toThrow(/^broken$/);
  // Neither the run that succeeded nor the one that failed has left its task folder.
  expect(readdirSync(scratchRoot)).toEqual([]);
});

it('takes the media programs only where none is missing', () => {
  const [resourcesPath, repoRoot] = [temporaryFolder(), temporaryFolder()];
  const names = ['bin/image-tool', 'bin/ffmpeg', 'bin/ffprobe', 'bin/exiftool', 'bin/oxipng', 'libexec/image-tool.mjs'];
  const files = [...names, 'node_modules/sharp/package.json', 'toolchain-manifest.json'];
  const whole = Object.fromEntries(files.map((name) => [name, '']));
  // Seven of the eight files, without oxipng.
  const { 'bin/oxipng': _, ...incomplete } = whole;
  write(join(resourcesPath, 'media-toolchain'), incomplete);
  const env = { PATH: '/usr/bin' };
  const configure = () => configureBundledMediaToolchain({ resourcesPath, repoRoot, env, platform: 'darwin' });
  expect(configure).toThrow('media toolchain is missing for darwin');
  // The incomplete folder stays where it is, and must be passed over in favour of this one.
  write(join(repoRoot, '.build/media-toolchain-current/media-toolchain'), whole);
  const root = configure();
  expect(env.PATH).toBe(`${root}/bin:/usr/bin`);
  // The unusual capital shows that the ending is matched in either case. The readable root is cut
  // right after it, which gives /Applications/Ambrel.App.
  const hostExecutablePath = '/Applications/Ambrel.App/Contents/MacOS/Ambrel';
  const bundles = bundledMediaRuntimeManifests({ root, hostExecutablePath, platform: 'darwin' });
  expect(bundles.map(({ id }) => id)).toContain('builtin.media.exiftool');
  expect(bundles[0]!.readOnlyRoots).toEqual([root, '/Applications/Ambrel.App']);
  // In the order of the commands: only image-tool, the first, is a script that needs the host to
  // run it.
  expect(bundles.map(({ requiredPaths }) => requiredPaths.includes(hostExecutablePath))).toEqual([
    true,
    false,
    false,
    false,
    false,
  ]);
});

it('copies the CLI for Windows once for each build', () => {
  const repoRoot = temporaryFolder();
  const artifactRoot = join(repoRoot, 'artifacts');
  const copy = (platform = 'win32') => materializeWindowsAmbrelCliRuntime({ platform, repoRoot, artifactRoot });
  const staged = join(repoRoot, '.build/windows-cli-current/ambrel-cli-runtime');
  // One character short of the 64 that a SHA-256 has in hexadecimal.
  write(staged, { 'node.exe': '', 'node_modules/ambrel-cli/dist/index.js': '', 'fingerprint.txt': 'b'.repeat(63) });
  expect(copy).toThrow('has not been built or installed');
  // The line end is accepted, and does not become part of the folder's name below.
  write(staged, { 'fingerprint.txt': `${'b'.repeat(64)}\n` });
  // Other platforms get nothing, even though a staged copy is there.
  expect(copy('linux')).toBeUndefined();
  expect(copy()).toMatchObject({ root: join(artifactRoot, 'ambrel-cli-runtimes', 'b'.repeat(64)) });
  // A copy whose fingerprint no longer fits is reported, not silently used.
  write(copy()!.root, { 'fingerprint.txt': 'c' });
  expect(copy).toThrow('preparation failed');
});
