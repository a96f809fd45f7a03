/*
 * Decides whether the files that pin the packages of a skill leave anything open, and gives a
 * digest of them. Both checks throw at the first thing they do not accept. The digest is taken
 * over the raw bytes, so that even a changed blank or comment gives another one. For Python the
 * accepted lines come back as well, rebuilt, so that an installer can read these in place of the
 * file.
 */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../../../shared/values/is-record.js';
import { ordinaryFile, readJsonObject } from './ordinary-path.js';

const maxRequirementBytes = 256 * 1024;
/**
 * Matches a name, extras in brackets if there are any, `==` with a version, and at least one
 * sha256 of 64 lower-case hex digits. A condition after `;` does not match, since only hashes may
 * follow the version.
 */
const pinnedRequirement =
  /^[A-Za-z0-9][A-Za-z0-9._-]*(?:\[[A-Za-z0-9_,.-]+\])?==[^\s;]+(?:\s+--hash=sha256:[a-f0-9]{64})+$/;

/** Every package of the lock file must come from the registry, with the hash of its content. Gives the hash of both files. */
export function validateNodeLock(skillRoot: string, registry: string): string {
  const manifest = ordinaryFile(join(skillRoot, 'package.json'), 'Skill package.json');
  const lock = ordinaryFile(join(skillRoot, 'package-lock.json'), 'Skill package-lock.json');
  // Only the shape matters here and the value is dropped; the content of the manifest counts
  // through the hash.
  readJsonObject(manifest, 'Skill package.json');
  const { lockfileVersion, packages } = readJsonObject(lock, 'Skill package-lock.json');
  // The test for a number comes first, so that the string "3" is refused and not converted.
  if (!Number.isSafeInteger(lockfileVersion) || Number(lockfileVersion) < 2) {
    throw new Error('Skill package-lock.json must use lockfileVersion 2 or later');
  }
  if (!isRecord(packages)) throw new Error('Skill package-lock.json is missing packages');
  for (const [path, entry] of Object.entries(packages)) {
    // The skill itself has no path.
    if (path !== '') checkLockEntry(path, entry, registry);
  }
  return hashOf([manifest, lock]);
}

function checkLockEntry(path: string, entry: unknown, registry: string): void {
  if (!isRecord(entry)) throw new Error(`Skill lock entry is invalid: ${path}`);
  const { link, resolved, integrity } = entry;
  if (link === true || typeof resolved !== 'string' || typeof integrity !== 'string') {
    throw new Error(`Skill lock only permits registry packages with integrity metadata: ${path}`);
  }
  if (!resolved.startsWith(registry)) {
    throw new Error(`Skill lock package does not use the official npm registry: ${path}`);
  }
  // One digest only: several of them with blanks between do not match.
  if (!/^sha(?:256|384|512)-[A-Za-z0-9+/=]+$/.test(integrity)) {
    throw new Error(`Skill lock package integrity is invalid: ${path}`);
  }
}

export interface PythonRequirements {
  hash: string;
  /** The packages, one to a line, and nothing that pip could read as an option of another kind. */
  text: string;
}

/** Every package must have one version, and the hashes of its files. */
export function validatePythonRequirements(skillRoot: string): PythonRequirements {
  const path = ordinaryFile(join(skillRoot, 'requirements.txt'), 'Skill requirements.txt');
  const text = readFileSync(path, 'utf8');
  // The limit counts bytes of UTF-8, not characters; exactly 262,144 still pass.
  if (!text.trim() || Buffer.byteLength(text) > maxRequirementBytes) {
    throw new Error('Skill requirements.txt is empty or too large');
  }
  // Continued lines are joined first, so that hashes on lines of their own belong to their package
  // and are not taken for options below. A `#` begins a comment only at the start of a line or
  // after a blank.
  const lines = text
    .replace(/\\\r?\n/g, ' ')
    .split(/\r?\n/)
    .map((line) => line.replace(/(?:^|\s)#.*$/, '').trim())
    .filter(Boolean);
  // Options with a single dash, such as `-r other.txt`, stay among the requirements and fail the
  // pattern.
  const requirements = lines.filter((line) => !line.startsWith('--'));
  if (requirements.length === 0) throw new Error('Skill requirements.txt contains no dependencies');
  if (!requirements.every((line) => pinnedRequirement.test(line))) {
    throw new Error('Python Skill dependencies must pin an == version and provide a sha256 hash for every item');
  }
  const options = lines.filter((line) => line.startsWith('--'));
  // Even this one option is checked and then left out of the text that is returned.
  if (!options.every((line) => /^--only-binary(?:=|\s+)\S+$/.test(line))) {
    throw new Error('Skill requirements.txt does not permit custom indexes, find-links, or other pip options');
  }
  return { hash: hashOf([path]), text: requirements.map((line) => `${line.split(/\s+/).join(' ')}\n`).join('') };
}

function hashOf(paths: readonly string[]): string {
  const hash = createHash('sha256');
  // The zero byte marks where a file ends: without it, "ab" and "c" would give the same hash as
  // "a" and "bc". The order of the paths counts too.
  for (const path of paths) hash.update(readFileSync(path)).update('\0');
  return hash.digest('hex');
}
