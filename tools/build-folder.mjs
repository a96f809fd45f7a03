// Builds what has changed. A process of its own, so that the lock lasts as long as the work: whoever wanted the build may be
// killed before it is done.
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { fail, projectRoot, run } from './machine.mjs';

const OTHER_BUILD_LIMIT_MS = 5 * 60_000;
const sources = ['shared', 'platform', 'packages', 'runtime', 'host', 'renderer', 'config', 'tools'];
const files = ['package-lock.json', 'tsconfig.json', 'assets/sample-project'];
const stamp = join(projectRoot, 'out', '.built');

function* sourceStates(path) {
  const stat = statSync(join(projectRoot, path), { throwIfNoEntry: false });
  if (!stat) return;
  if (!stat.isDirectory()) yield `${path} ${stat.size} ${stat.mtimeMs}`;
  else for (const name of readdirSync(join(projectRoot, path)).sort()) yield* sourceStates(`${path}/${name}`);
}

function digestOf(paths) {
  const digest = createHash('sha256');
  for (const path of paths) for (const state of sourceStates(path)) digest.update(`${state}\n`);
  return digest.digest('hex');
}

// Another build of this folder is waited for, and usually saves us ours. One that is still true is left alone: emptying
// out/ would pull the ground from under a running application.
const lock = lockBuild();
const digest = digestOf([...sources, ...files]);
if (!existsSync(stamp) || readFileSync(stamp, 'utf8') !== digest) {
  console.log('Building …');
  build();
  writeFileSync(stamp, digest);
}
lock.close();

function build() {
  const vite = join(projectRoot, 'node_modules', 'vite', 'bin', 'vite.js');
  // The first one empties out/, into which the others write.
  for (const part of ['programs', 'cli', 'bridge', 'pages']) {
    const config = `tools/${part}.config.ts`;
    if (run(process.execPath, [vite, 'build', '-c', config, '--logLevel', 'warn'])) process.exit(1);
  }
  buildSampleProject();
}

/** Takes some seconds, and gives the same again unless its content changes or the command that makes it. */
function buildSampleProject() {
  const content = 'assets/sample-project';
  const target = join('.build', 'sample-project');
  const stamp = join(projectRoot, target, '.built');
  const digest = digestOf([content, 'tools/make-sample-project.ts']);
  if (!existsSync(join(projectRoot, content))) return;
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === digest) return;
  if (run(process.execPath, [join('out', 'make-sample-project.js'), content, target])) process.exit(1);
  writeFileSync(stamp, digest);
}

/** The lock of a database: it waits without a loop, and is gone with its process, however that ends. */
function lockBuild() {
  const lock = new Database(join(projectRoot, 'node_modules', '.building'), { timeout: 0 });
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
