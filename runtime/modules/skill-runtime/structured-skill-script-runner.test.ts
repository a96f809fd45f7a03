/*
 * Exercises StructuredSkillScriptRunner on real temporary folders while a mocked command execution
 * stands in for npm, Python and the scripts, so path checks, hashing and the replacing of packages
 * really happen. openSkill gives each test its own skill, workspace and runner; the `npm` object
 * it returns is mutable state with which a test steers the next installation. Where packages are
 * locked, prepare has to come before start, because a run is refused until they are installed.
 * Requirements files are also checked directly through validatePythonRequirements. The last test
 * uses the platform's own sandbox and is skipped where that is unavailable.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import { createPlatformCommandExecution } from '../../infrastructure/process/create-platform-sandbox-runner.js';
import { resolveSandboxRuntimeCapability } from '../../infrastructure/process/host-runtimes.js';
import type { SandboxCommandRequest, SandboxCommandResult } from '../../infrastructure/process/sandbox-runner.js';
import { validatePythonRequirements } from './skill-dependency-lock.js';
import type { SkillLanguage, SkillRunPermissions } from './skill-script.js';
import { stagedSkillRuntimes, writeFiles } from './skill-script-fixture.js';
import { StructuredSkillScriptRunner } from './structured-skill-script-runner.js';

const registry = 'https://registry.test/';
/**
 * Only the signal is kept, not its controller, so nothing can abort it and the tests can share it.
 */
const { signal } = new AbortController();
/**
 * `entry` is spread last, so a test can replace one field of the package. Passing `integrity:
 * undefined` removes the field altogether, because JSON.stringify leaves out undefined properties.
 */
const locked = (entry: object = {}) => ({
  'package.json': '{}',
  'package-lock.json': JSON.stringify({
    lockfileVersion: 3,
    packages: {
      '': {},
      'node_modules/a': { resolved: `${registry}a/-/a-1.0.0.tgz`, integrity: 'sha512-YQ==', ...entry },
    },
  }),
});

/** A skill, and a sandbox that stands in for npm and Python: it installs one package that names the version it is given. */
function openSkill(files: Record<string, string> = locked(), language: SkillLanguage = 'javascript') {
  const root = writeFiles(temporaryFolder(), files);
  // Read anew at each command, so a change made after openSkill takes effect on the next
  // installation.
  const npm = { version: '1', result: {} as Partial<SandboxCommandResult> };
  const run = vi.fn(async (request: SandboxCommandRequest): Promise<SandboxCommandResult> => {
    // Answers before `npm.result` is applied: asking for the registry still succeeds when a test
    // makes the installation fail.
    if (request.arguments.includes('config')) return { exitCode: 0, output: `${registry}\n` };
    // The files are written before the exit code is returned, so a failing installation leaves a
    // new version in its working folder. That is what makes the test of a failed installation
    // meaningful.
    if (request.arguments.includes('ci')) writeFiles(request.cwd, { 'node_modules/a/index.js': npm.version });
    if (request.arguments.includes('venv')) {
      writeFiles(request.cwd, { '.venv/bin/python': 'python', '.venv/lib/python3.11/site-packages/a.py': '' });
    }
    return { exitCode: 0, output: 'done', ...npm.result };
  });
  const scratchRoot = temporaryFolder();
  const runner = new StructuredSkillScriptRunner({
    runtimes: stagedSkillRuntimes(),
    scratchRoot,
    commandExecution: { run },
    platform: process.platform,
  });
  const skill = { name: 'posts', root };
  const workspace = { root: temporaryFolder(), closedRoots: [] };
  return {
    root,
    npm,
    run,
    runner,
    skill,
    workspace,
    scratchRoot,
    installed: () => readFileSync(join(root, 'node_modules/a/index.js'), 'utf8'),
    inspect: () => runner.inspectDependencies(skill, language),
    async prepare() {
      // Takes the digest of the files as they are now, so this helper agrees to whatever the skill
      // currently pins.
      const { dependencyHash: expectedDependencyHash } = await runner.inspectDependencies(skill, language);
      return runner.installDependencies({ invocationId: 'call', skill, language, expectedDependencyHash, signal });
    },
    // The 500 ms are deliberately below the runner's minimum of 1,000.
    start: (entry = 'write.js') =>
      runner.run({ invocationId: 'c', skill, language, entry, arguments: [], workspace, timeoutMs: 500, signal }),
  };
}

describe('packages of JavaScript', () => {
  it.each([
    ['only permits registry packages with integrity metadata: node_modules/a', { link: true }],
    ['only permits registry packages with integrity metadata: node_modules/a', { integrity: undefined }],
    ['does not use the official npm registry: node_modules/a', { resolved: 'https://registry.test.evil/a.tgz' }],
    ['integrity is invalid: node_modules/a', { integrity: 'md5-YQ==' }],
  ])('must be pinned: %s', async (message, entry) => {
    // The lock file is rejected while it is being hashed, before anything is installed. The third
    // address begins with the same letters as the registry but names another host, so comparing
    // without the closing slash would let it pass.
    await expect(openSkill(locked(entry)).inspect()).rejects.toThrow(message);
  });

  it('are used as long as they are those that were agreed to', async () => {
    const { root, prepare, start, run, scratchRoot, installed } = openSkill({ ...locked(), 'write.js': '' });
    await expect(start()).rejects.toThrow('call skill_script prepare first');
    expect(await prepare()).toMatchObject({ status: 'prepared', environment: 'node_modules' });
    expect(installed()).toBe('1');
    expect(await start()).toMatchObject({ status: 'completed', output: 'done' });
    // The script is the last command, after those of the installation. Its 500 ms were raised to
    // 1,000, and without permissions it gets only the public network.
    expect(run.mock.lastCall?.[0]).toMatchObject({ network: 'public', timeoutMs: 1_000 });
    expect(readdirSync(scratchRoot)).toEqual([]);
    // The added space leaves the JSON equal in meaning but changes the bytes, which is enough to
    // make the installed packages stale.
    writeFileSync(join(root, 'package.json'), '{ }');
    await expect(start()).rejects.toThrow('missing or stale');
  });

  it('come through networks whose certificates only the user trusts', async () => {
    const certificates = join(writeFiles(temporaryFolder(), { 'own.pem': '' }), 'own.pem');
    vi.stubEnv('NODE_EXTRA_CA_CERTS', certificates);
    const { prepare, run } = openSkill();
    await prepare();
    // The registry is asked for through the same mock, so the installation is picked out by its
    // `ci` argument.
    const installation = run.mock.calls.find(([request]) => request.arguments.includes('ci'))![0];
    expect(installation.environment).toMatchObject({ NODE_EXTRA_CA_CERTS: certificates });
    // Naming the file in the environment is not enough; the sandboxed npm must also be allowed to
    // read it.
    expect(installation.readRoots).toContain(certificates);
    vi.unstubAllEnvs();
  });

  it('stay as they are when others cannot be installed', async () => {
    const { root, npm, runner, skill, prepare, installed } = openSkill();
    await prepare();
    // The mock now writes version 2 and then reports failure, so version 1 survives only if the
    // new packages are kept apart until they are complete.
    Object.assign(npm, { version: '2', result: { exitCode: 1, output: 'No network' } });
    await expect(prepare()).rejects.toThrow(
      'JavaScript Skill dependency installation failed with exit code 1: No network',
    );
    // Has the shape of a digest but does not match the skill's files, as when they change after
    // the user agreed.
    const earlier = {
      invocationId: 'c',
      skill,
      language: 'javascript' as const,
      expectedDependencyHash: 'b'.repeat(64),
      signal,
    };
    await expect(runner.installDependencies(earlier)).rejects.toThrow('changed after user approval');
    expect(installed()).toBe('1');
    // Clears only the failure. The version is still 2, so the next installation succeeds with it.
    npm.result = {};
    await prepare();
    expect(installed()).toBe('2');
    // No folder of the replacement, neither `.next` nor `.previous`, may remain beside the
    // packages.
    expect(readdirSync(root)).toEqual(['node_modules', 'package-lock.json', 'package.json']);
  });

  it('return when a process ended while it replaced them', async () => {
    const { root, prepare, start } = openSkill({ ...locked(), 'write.js': '' });
    await prepare();
    // Recreates the moment between moving the old packages aside and moving the new ones in:
    // `node_modules` is gone, the complete packages are in `.previous`, and `.next` is unfinished.
    // Starting a script must bring the former back and remove the latter.
    renameSync(join(root, 'node_modules'), join(root, '.ambrel-node_modules-1.previous'));
    mkdirSync(join(root, '.ambrel-node_modules-1.next'));
    await start();
    expect(readdirSync(root)).toEqual(['node_modules', 'package-lock.json', 'package.json', 'write.js']);
  });
});

describe('packages of Python', () => {
  const skillFiles = { 'requirements.txt': `a==1 --hash=sha256:${'a'.repeat(64)}`, 'write.py': '' };

  it('are used as long as their interpreter is the one that installed them', async () => {
    const { root, prepare, start, run } = openSkill(skillFiles, 'python');
    await prepare();
    // The mock wrote the text `python` as the interpreter, so its digest is that of this text.
    // Both paths are relative to `.venv`.
    expect(JSON.parse(readFileSync(join(root, '.venv/.ambrel-runtime.json'), 'utf8'))).toMatchObject({
      schema: 'ambrel.skill-local-environment.v2',
      language: 'python',
      sitePackages: 'lib/python3.11/site-packages',
      interpreterPath: 'bin/python',
      interpreterDigest: sha256Hex('python'),
    });
    await start('write.py');
    expect(run.mock.lastCall?.[0].executable).toBe(join(root, '.venv/bin/python'));
    // The path stays the same and only the content differs, so the digest is what gives the change
    // away.
    writeFileSync(join(root, '.venv/bin/python'), 'another');
    await expect(start('write.py')).rejects.toThrow('interpreter identity changed');
  });

  const hash = `--hash=sha256:${'a'.repeat(64)}`;
  const check = (text: string) =>
    validatePythonRequirements(writeFiles(temporaryFolder(), { 'requirements.txt': text }));

  it('are handed to pip without anything else', () => {
    const text = `# Notes\n--only-binary=:all:\na==1.0 \\\n  ${hash} # good\nb[x]==2 ${hash} ${hash}\n`;
    // The comments, the option line and the line continuation are gone, while the extra `[x]` and
    // both hashes of `b` remain.
    expect(check(text).text).toBe(`a==1.0 ${hash}\nb[x]==2 ${hash} ${hash}\n`);
  });

  it.each([
    ['provide a sha256 hash', 'a==1.0'],
    ['must pin an == version', `a>=1.0 ${hash}`],
    ['must pin an == version', `a==1.0; python_version>"3" ${hash}`],
    ['does not permit custom indexes', `a==1.0 ${hash}\n--index-url https://evil.test`],
    ['does not permit custom indexes', `a==1.0 ${hash}\n--only-binary=:all: --extra-index-url https://evil.test`],
    ['contains no dependencies', '--only-binary=:all:'],
    ['empty or too large', ' \n'],
  ])('must be pinned: %s', (message, text) => {
    // An environment marker after the version counts as not pinned, and a permitted option does
    // not cover another one on the same line.
    expect(() => check(text)).toThrow(message);
  });
});

it('asks only for folders that a script could not reach anyway, and only when it could start', async () => {
  const { runner, root, skill, workspace } = openSkill({ 'a.py': '' });
  const [outside, inside] = [temporaryFolder(), join(workspace.root, 'sub')];
  mkdirSync(inside);
  // Names Python itself, because openSkill was left at JavaScript, which only its own helpers use.
  const ask = (permissions: SkillRunPermissions, entry = 'a.py') =>
    runner.inspectRun({ skill, language: 'python', entry, workspace, permissions });
  const read = (directory: string) => ({ directory, access: 'read' as const });
  // These three can be read without a grant, so there is nothing left to ask.
  expect(await ask({ filesystem: [read(inside), read(workspace.root), read(skill.root)] })).toBeUndefined();
  // Three grants for one folder become one with the wider access; the later `read` does not narrow
  // it again.
  const both = [read(outside), { directory: outside, access: 'read_write' as const }, read(outside)];
  expect(await ask({ localNetwork: true, filesystem: both })).toEqual({
    localNetwork: true,
    filesystem: [{ directory: outside, access: 'read_write' }],
  });
  await expect(ask({ filesystem: [read('relative')] })).rejects.toThrow('must use absolute paths');
  await expect(ask({ localNetwork: true }, 'b.py')).rejects.toThrow('does not exist');
  // The entry is fine now, but a requirement without a version means the script could not start,
  // so the question is not put.
  writeFiles(root, { 'requirements.txt': 'requests' });
  await expect(ask({ localNetwork: true })).rejects.toThrow('must pin an == version');
});

it('runs nothing that does not belong to the skill', async () => {
  const outside = writeFiles(temporaryFolder(), { 'x.js': '' });
  const { root, start, run } = openSkill({ 'a.py': '' });
  // Both links lie inside the skill by name. Through the linked folder the real path turns out to
  // be outside, whereas the linked file is refused for being a link.
  symlinkSync(outside, join(root, 'linked'));
  symlinkSync(join(outside, 'x.js'), join(root, 'link.js'));
  for (const [entry, message] of [
    ['../x.js', 'escapes the Skill root'],
    ['linked/x.js', 'resolves outside the Skill root'],
    ['link.js', 'not a trusted regular file'],
    ['none.js', 'does not exist'],
    ['a.py', 'does not match javascript'],
  ] as const) {
    await expect(start(entry)).rejects.toThrow(message);
  }
  // Refusal comes before any command, including those that would deal with packages.
  expect(run).not.toHaveBeenCalled();
});

it.skipIf(!resolveSandboxRuntimeCapability().available)(
  'lets a script change its workspace, not its skill',
  async () => {
    // Prints `closed` only if writing to its own file fails. The 300,000 bytes are not valid UTF-8
    // and far exceed the output limit.
    const code = `const { writeFileSync } = require('node:fs');
    writeFileSync('made.txt', process.argv[2]);
    process.stdout.write(Buffer.alloc(300_000, 0xe9)); // no UTF-8
    try { writeFileSync(__filename, ''); } catch { console.log('closed'); }`;
    const skill = { name: 'posts', root: writeFiles(temporaryFolder(), { 'write.js': code }) };
    const workspace = { root: temporaryFolder(), closedRoots: [] };
    const commandExecution = createPlatformCommandExecution();
    const runner = new StructuredSkillScriptRunner({
      runtimes: stagedSkillRuntimes(),
      scratchRoot: temporaryFolder(),
      commandExecution,
    });
    const script = { skill, workspace, language: 'javascript' as const, entry: 'write.js', arguments: ['a b'], signal };
    const result = await runner.run({ ...script, invocationId: 'call', timeoutMs: 60_000 });
    const output = 'output' in result ? result.output : '';
    // The notice comes first and `closed`, printed last, is still there: the end of the output is
    // kept, not its beginning. Undecodable bytes appear as U+FFFD.
    expect(output).toMatch(/^\[Ambrel\] Output exceeded 40 KiB.*\n\ufffd+closed\n$/);
    // U+FFFD takes three bytes in UTF-8, so the limit has to hold for the decoded text. 40 KiB are
    // 40,960 bytes, which leaves about 1,000 for the notice.
    expect(Buffer.byteLength(output)).toBeLessThan(42_000);
    // The space in `a b` shows that an argument arrives whole, not split as by a shell.
    expect(readFileSync(join(workspace.root, 'made.txt'), 'utf8')).toBe('a b');
    expect(existsSync(join(skill.root, 'made.txt'))).toBe(false);
  },
);
