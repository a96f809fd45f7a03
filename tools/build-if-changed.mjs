import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fail, projectRoot, run } from './machine.mjs';

const sources = ['shared', 'platform', 'packages', 'runtime', 'host', 'renderer', 'config', 'tools'];
const files = ['package-lock.json', 'tsconfig.json'];
const stamp = join(projectRoot, 'out', '.built');

function* sourceStates(path) {
  const stat = statSync(join(projectRoot, path), { throwIfNoEntry: false });
  if (!stat) return;
  if (!stat.isDirectory()) yield `${path} ${stat.size} ${stat.mtimeMs}`;
  else for (const name of readdirSync(join(projectRoot, path)).sort()) yield* sourceStates(`${path}/${name}`);
}

function sourceDigest() {
  const digest = createHash('sha256');
  for (const path of [...sources, ...files]) for (const state of sourceStates(path)) digest.update(`${state}\n`);
  return digest.digest('hex');
}

/** Leaves a build alone that is still true: emptying `out/` would pull the ground from under a running application. */
export function buildIfChanged() {
  const digest = sourceDigest();
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === digest) return;
  console.log('Building …');
  const vite = join(projectRoot, 'node_modules', 'vite', 'bin', 'vite.js');
  // The first one empties out/, into which the second one writes.
  for (const part of ['programs', 'bridge', 'pages']) {
    const config = `tools/${part}.config.ts`;
    if (run(process.execPath, [vite, 'build', '-c', config, '--logLevel', 'warn'])) fail('The build failed.');
  }
  writeFileSync(stamp, digest);
}
