/*
 * Lays out files for tests from a map of names to texts, and builds a resources folder with a
 * manifest from which the bundled runtimes are configured.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import {
  type BundledSkillRuntimes,
  configureBundledSkillRuntimes,
} from '../../infrastructure/process/bundled-skill-runtimes.js';

/**
 * Names may contain folders, which are created as needed; a file already there is overwritten.
 * Returns the folder, so that a call can stand where a path is wanted.
 */
export function writeFiles(folder: string, files: Record<string, string>): string {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  return folder;
}

/** For tests: the Node.js that runs them as that of the application, with neither npm nor Python. */
export function stagedSkillRuntimes(): BundledSkillRuntimes {
  const resourcesPath = temporaryFolder();
  const root = join(resourcesPath, 'skill-runtime');
  const release = (version: string) => ({ version, sha256: 'a'.repeat(64) });
  const manifest = {
    schema: 'ambrel.skill-runtimes.v1',
    target: { platform: process.platform, architecture: process.arch },
    node: release('20.1.2'),
    python: release('3.11.7'),
  };
  const npm = 'node/lib/node_modules/npm/bin/npm-cli.js';
  writeFiles(root, { 'manifest.json': JSON.stringify(manifest), [npm]: '', 'python/bin/python3': '' });
  // Must come after the files are written: the path of npm has created the `node` folder by then,
  // and this call does not create parents.
  mkdirSync(join(root, 'node', 'bin'));
  symlinkSync(process.execPath, join(root, 'node', 'bin', 'node'));
  return configureBundledSkillRuntimes({ repoRoot: '/none', resourcesPath, env: {} });
}
