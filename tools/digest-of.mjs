import { createHash } from 'node:crypto';
import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { projectRoot } from './machine.mjs';

function* fileStates(path) {
  const stat = statSync(join(projectRoot, path), { throwIfNoEntry: false });
  if (!stat) return;
  if (!stat.isDirectory()) yield `${path} ${stat.size} ${stat.mtimeMs}`;
  else for (const name of readdirSync(join(projectRoot, path)).sort()) yield* fileStates(`${path}/${name}`);
}

/** Another one as soon as one of these files, or a file in one of these folders, has changed. */
export function digestOf(paths) {
  const digest = createHash('sha256');
  for (const path of paths) for (const state of fileStates(path)) digest.update(`${state}\n`);
  return digest.digest('hex');
}
