// Builds what has changed, into a folder of its own below .build/applications, and has out/ lead there once it is whole: whoever
// runs an older build keeps it. A process of its own, so that the lock lasts as long as the work: whoever wanted the build may
// be killed before it is done.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join, relative } from 'node:path';
import Database from 'better-sqlite3';
import { digestOf } from './digest-of.mjs';
import { linkLibraries, linkTree } from './link-tree.mjs';
import { fail, isRunning, projectRoot, run } from './machine.mjs';

const OTHER_BUILD_LIMIT_MS = 5 * 60_000;
const sources = ['shared', 'platform', 'packages', 'runtime', 'host', 'renderer', 'config', 'tools'];
const files = ['package-lock.json', 'tsconfig.json', 'assets'];
const builds = join(projectRoot, '.build', 'applications');
const current = join(projectRoot, 'out');

// Another build of this folder is waited for, and usually saves us ours.
const lock = lockBuild();
const name = digestOf([...sources, ...files]).slice(0, 16);
const folder = join(builds, name);
if (!existsSync(join(folder, '.built'))) {
  console.log('Building …');
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(join(folder, 'users'), { recursive: true });
  await build();
  writeFileSync(join(folder, '.built'), '');
}
const previous = switchTo(join(folder, 'out'));
for (const other of readdirSync(builds)) {
  // From the previous one somebody may be starting at this moment; the next command removes it.
  if (other !== name && !previous?.includes(other) && !isUsed(join(builds, other))) removeBuild(join(builds, other));
}
lock.close();

/** All that the application has of its own, so that neither a later build nor a new installation takes anything from it. */
async function build() {
  const parts = { programs: 'out', cli: 'out/ambrel-cli', bridge: 'out/host', pages: 'dist' };
  const vite = join(projectRoot, 'node_modules', 'vite', 'bin', 'vite.js');
  const builders = Object.entries(parts).map(([part, target]) => {
    const args = [
      'build',
      '-c',
      `tools/${part}.config.ts`,
      '--outDir',
      join(folder, target),
      '--emptyOutDir=false',
      '--logLevel=warn',
    ];
    return once(spawn(process.execPath, [vite, ...args], { cwd: projectRoot, stdio: 'inherit' }), 'exit');
  });
  if ((await Promise.all(builders)).some(([code]) => code !== 0)) process.exit(1);
  linkLibraries(folder);
  if (!existsSync(join(projectRoot, 'assets'))) return;
  for (const asset of readdirSync(join(projectRoot, 'assets')).filter((asset) => asset !== 'sample-project')) {
    linkTree(join(projectRoot, 'assets', asset), join(folder, 'assets', asset));
  }
  buildSampleProject();
}

/** Takes some seconds, and gives the same again unless its content changes or the command that makes it. */
function buildSampleProject() {
  const content = 'assets/sample-project';
  const target = join('.build', 'sample-project');
  const stamp = join(projectRoot, target, '.built');
  const digest = digestOf([content, 'tools/make-sample-project.ts']);
  if (!existsSync(stamp) || readFileSync(stamp, 'utf8') !== digest) {
    if (run(process.execPath, [join(folder, 'out', 'make-sample-project.js'), content, target])) process.exit(1);
    writeFileSync(stamp, digest);
  }
  linkTree(join(projectRoot, target), join(folder, target));
}

/** Gives where out/ has led before, if that was elsewhere. */
function switchTo(target) {
  const before = lstatSync(current, { throwIfNoEntry: false });
  const previous = before?.isSymbolicLink() ? readlinkSync(current) : undefined;
  // Relative, because the whole folder may be moved; Windows allows everybody only the other kind.
  const isWindows = process.platform === 'win32';
  const link = isWindows ? target : relative(projectRoot, target);
  if (previous === link) return undefined;
  if (isWindows || (before && !previous)) rmSync(current, { recursive: true, force: true, maxRetries: 5 });
  // Nothing stands in the way there any more, and a name that another program is reading could not be changed.
  const next = isWindows ? current : `${current}.${process.pid}`;
  symlinkSync(link, next, 'junction');
  if (next !== current) renameSync(next, current);
  return previous;
}

function removeBuild(build) {
  rmSync(join(build, '.built'), { force: true }); // first: what is left of it counts as no build
  try {
    rmSync(build, { recursive: true, force: true });
  } catch (error) {
    // Windows keeps a library that is loaded, as the driver of our lock is, also under the names that other builds have for it.
    if (process.platform !== 'win32') throw error;
  }
}

/** Each program of a build leaves a note with its process id there (`programs.config.ts`). */
function isUsed(build) {
  const users = join(build, 'users');
  return existsSync(users) && readdirSync(users).some((id) => isRunning(Number(id)));
}

/** The lock of a database: it waits without a loop, and is gone with its process, however that ends. */
function lockBuild() {
  mkdirSync(builds, { recursive: true });
  const lock = new Database(join(projectRoot, '.build', '.building'), { timeout: 0 });
  const take = () => {
    try {
      lock.exec('BEGIN EXCLUSIVE');
      return true;
    } catch (error) {
      if (error.code === 'SQLITE_BUSY') return false;
      throw error;
    }
  };
  if (take()) return lock;
  console.log('Waiting for another build of this folder …');
  lock.pragma(`busy_timeout = ${OTHER_BUILD_LIMIT_MS}`);
  if (!take()) fail('Another build of this folder does not end. End it, then run the command again.');
  return lock;
}
