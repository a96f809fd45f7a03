// Puts the programs of this machine where the runtime expects those that an installed application brings along: Node.js and
// Python for skills, and the media programs. They are linked, not copied.
import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { applicationNode, findProgram, projectRoot } from './machine.mjs';

const mediaPrograms = join(projectRoot, 'tools', 'media-programs');

/** What is missing is left out, and the application says so itself. Windows needs files of its own. */
export function stageRuntimes(build) {
  if (process.platform === 'win32') return;
  const node = { executable: realpathSync(applicationNode(build)), npm: findNpm() };
  const python = findPython();
  if (node.npm && python) stage(build, 'skill-runtime', { node, python }, stageSkillRuntime);
  const media = Object.fromEntries(
    ['ffmpeg', 'ffprobe', 'exiftool', 'oxipng'].map((name) => [name, findProgram([name])]),
  );
  if (media.ffmpeg && media.ffprobe && media.exiftool) {
    stage(build, 'media-toolchain', { ...media, libraries: join(build, 'node_modules') }, stageMediaToolchain);
  }
}

/** Begins anew only when the programs have changed. A running application keeps what it has. */
function stage(build, name, programs, fill) {
  const current = join(build, '.build', `${name}-current`);
  const stamp = join(current, '.staged');
  const state = JSON.stringify([programs, statOf(import.meta.filename), statOf(mediaPrograms)]);
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === state) return;
  const next = `${current}.${process.pid}`;
  const root = join(next, name);
  mkdirSync(root, { recursive: true });
  fill(root, programs);
  writeFileSync(join(next, '.staged'), state);
  rmSync(current, { recursive: true, force: true });
  renameSync(next, current);
}

const statOf = (path) => statSync(path).mtimeMs;

function stageSkillRuntime(root, { node, python }) {
  link(node.executable, join(root, 'node', 'bin', 'node'));
  link(dirname(dirname(node.npm)), join(root, 'node', 'lib', 'node_modules', 'npm'));
  for (const name of ['npm', 'npx']) {
    link(`../lib/node_modules/npm/bin/${name}-cli.js`, join(root, 'node', 'bin', name));
  }
  link(python.executable, join(root, 'python', 'bin', 'python3'));
  link('python3', join(root, 'python', 'bin', 'python'));
  for (const name of ['pip', 'pip3']) command(join(root, 'python', 'bin', name), 'exec python3 -m pip "$@"');
  const described = ({ version, executable }) => ({
    version: version ?? execFileSync(executable, ['--version'], { encoding: 'utf8' }).trim().slice(1),
    sha256: createHash('sha256').update(readFileSync(executable)).digest('hex'),
  });
  writeJson(join(root, 'manifest.json'), {
    schema: 'ambrel.skill-runtimes.v1',
    target: { platform: process.platform, architecture: process.arch },
    node: described(node),
    python: described(python),
  });
}

function stageMediaToolchain(root, { oxipng, libraries, ...programs }) {
  for (const [name, path] of Object.entries(programs)) link(realpathSync(path), join(root, 'bin', name));
  const ownProgram = (name) => {
    const script = join(root, 'libexec', `${name}.mjs`);
    mkdirSync(dirname(script), { recursive: true });
    writeFileSync(script, readFileSync(join(mediaPrograms, `${name}.mjs`)));
    command(
      join(root, 'bin', name),
      `exec "$AMBREL_HOST_EXECUTABLE" "$AMBREL_MEDIA_TOOLCHAIN_ROOT/libexec/${name}.mjs" "$@"`,
    );
  };
  ownProgram('image-tool');
  if (oxipng) link(realpathSync(oxipng), join(root, 'bin', 'oxipng'));
  else ownProgram('oxipng');
  link(libraries, join(root, 'node_modules'));
  writeJson(join(root, 'toolchain-manifest.json'), { schema: 'ambrel.media-toolchain.v1', linked: true });
}

function findNpm() {
  const npm = findProgram(['npm']);
  const script = npm && realpathSync(npm);
  return script?.endsWith('npm-cli.js') ? script : undefined;
}

/** One that can make environments for skills. That of the system is seen in every sandbox, so it comes first. */
function findPython() {
  const ask = 'import sys, platform, venv, ensurepip; print(sys.executable); print(platform.python_version())';
  for (const program of ['/usr/bin/python3', findProgram(['python3'])]) {
    if (!program || !existsSync(program) || onlyOffersTools(program)) continue;
    try {
      const answer = execFileSync(program, ['-c', ask], { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] });
      const [executable, version] = answer.trim().split('\n');
      return { executable: realpathSync(executable), version: version.replace(/^(\d+\.\d+\.\d+).*/, '$1') };
    } catch {
      // It lacks what skills need.
    }
  }
  return undefined;
}

/**
 * Tells a program that only offers to install Apple's developer tools: without them, the Python of macOS does nothing
 * else, and would do so at each start.
 */
function onlyOffersTools(program) {
  const isApples = process.platform === 'darwin' && program === '/usr/bin/python3';
  return isApples && spawnSync('xcode-select', ['-p']).status !== 0;
}

/** Links a path, relative within the project, so that it may be moved and copied. */
function link(target, path) {
  mkdirSync(dirname(path), { recursive: true });
  symlinkSync(target.startsWith(projectRoot + sep) ? relative(dirname(path), target) : target, path);
}

function command(path, line) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `#!/bin/sh\n${line}\n`);
  chmodSync(path, 0o755);
}

function writeJson(path, value) {
  writeFileSync(path, `${JSON.stringify(value, null, 2)}\n`);
}
