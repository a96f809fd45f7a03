import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, readdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { cp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { toPortableRelativePath } from '../../../platform/native-path.js';
import { rename } from '../../../platform/rename.js';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { ordinaryFolder } from './ordinary-path.js';
import type { SkillDependencyInspection, SkillLanguage } from './skill-script.js';

export interface EnvironmentPurpose {
  language: SkillLanguage;
  platform: string;
  runtimeVersion: string;
  dependencyHash: string;
}

/** Lies in an installed environment and says for what it was made. With anything else it is not used. */
interface SkillEnvironmentMarker extends EnvironmentPurpose {
  schema: string;
  architecture: string;
  /**
   * Where the packages of Python lie; like the next two only in its environments. Paths begin at the environment, with
   * `/` between names.
   */
  sitePackages?: string;
  interpreterPath?: string;
  interpreterDigest?: string;
}

const markerName = '.ambrel-runtime.json';
const markerSchema = 'ambrel.skill-local-environment.v2';
/** Skills that get an environment just now, by its path. */
const underWay = new Set<string>();

export const venvInterpreter = (platform: string) =>
  platform === 'win32' ? join('Scripts', 'python.exe') : join('bin', 'python');

/** Puts a complete environment into the skill. Until it is there, and whenever that fails, the earlier one stays. */
export async function installPreparedEnvironment(
  skillRoot: string,
  prepared: string,
  purpose: EnvironmentPurpose,
): Promise<void> {
  const name = environmentOf(purpose.language);
  const target = join(skillRoot, name);
  const place = join(skillRoot, `.ambrel-${name.replace(/^\./, '')}-${randomUUID()}`);
  const [next, previous] = [`${place}.next`, `${place}.previous`];
  ordinaryFolder(prepared, `Prepared ${name}`);
  const marker = `${JSON.stringify(markerOf(prepared, purpose))}\n`;
  writeFileSync(join(prepared, markerName), marker, { flag: 'wx', mode: 0o600 });
  underWay.add(target);
  try {
    await mendEnvironment(skillRoot, name);
    await cp(prepared, next, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true });
    const hadEarlier = lstatSync(target, { throwIfNoEntry: false }) !== undefined;
    if (hadEarlier) {
      ordinaryFolder(target, `Skill ${name}`);
      await rename(target, previous);
    }
    try {
      await rename(next, target);
    } catch (error) {
      if (hadEarlier) await rename(previous, target);
      throw error;
    }
  } finally {
    await rm(next, { recursive: true, force: true });
    if (existsSync(target)) await rm(previous, { recursive: true, force: true });
    underWay.delete(target);
  }
}

/** A process that ended between two renames has left the skill without its environment, and folders beside it. */
async function mendEnvironment(skillRoot: string, name: SkillDependencyInspection['environment']): Promise<void> {
  const target = join(skillRoot, name);
  const begin = `.ambrel-${name.replace(/^\./, '')}-`;
  for (const left of readdirSync(skillRoot).filter((entry) => entry.startsWith(begin))) {
    const path = join(skillRoot, left);
    if (left.endsWith('.previous') && !existsSync(target)) await rename(path, target);
    else await rm(path, { recursive: true, force: true });
  }
}

/** The folder of the environment. Fails when it was made for something else, or not at all. */
export async function requireEnvironment(skillRoot: string, purpose: EnvironmentPurpose): Promise<string> {
  const name = environmentOf(purpose.language);
  const folder = join(skillRoot, name);
  if (!existsSync(folder) && !underWay.has(folder)) await mendEnvironment(skillRoot, name);
  const missing = `Skill ${name} is missing or stale; call skill_script prepare first`;
  if (!existsSync(folder)) throw new Error(missing);
  const environment = ordinaryFolder(folder, `Skill ${name}`);
  const marker = readMarker(environment);
  const { interpreterDigest, ...expected } = markerOf(environment, purpose);
  if (Object.entries(expected).some(([member, value]) => marker[member] !== value)) throw new Error(missing);
  if (marker.interpreterDigest !== interpreterDigest) {
    throw new Error('Skill .venv interpreter identity changed; call skill_script prepare again');
  }
  return environment;
}

export const environmentOf = (language: SkillLanguage): SkillDependencyInspection['environment'] =>
  language === 'javascript' ? 'node_modules' : '.venv';

function markerOf(environment: string, purpose: EnvironmentPurpose): SkillEnvironmentMarker {
  const { language, platform, runtimeVersion, dependencyHash } = purpose;
  const marker = {
    schema: markerSchema,
    language,
    platform,
    architecture: process.arch,
    runtimeVersion,
    dependencyHash,
  };
  if (language === 'javascript') return marker;
  const interpreter = join(environment, venvInterpreter(platform));
  return {
    ...marker,
    sitePackages: toPortableRelativePath(environment, pythonSitePackages(environment, platform)),
    interpreterPath: toPortableRelativePath(environment, interpreter),
    // It is a link to the Python of the application, which may have gone, or a copy of it.
    ...(existsSync(interpreter) && { interpreterDigest: sha256Hex(readFileSync(realpathSync.native(interpreter))) }),
  };
}

/** Where the packages lie. On most systems the name of the folder above says for which Python. */
function pythonSitePackages(venv: string, platform: string): string {
  const label = 'Python Skill site-packages';
  if (platform === 'win32') return ordinaryFolder(join(venv, 'Lib', 'site-packages'), label);
  const lib = ordinaryFolder(join(venv, 'lib'), 'Python Skill lib');
  const versions = readdirSync(lib).filter((name) => /^python\d+\.\d+$/.test(name));
  const [found, ...others] = versions
    .map((name) => join(lib, name, 'site-packages'))
    .filter((path) => existsSync(path));
  if (!found || others.length > 0) throw new Error('Python Skill .venv does not have a unique site-packages directory');
  return ordinaryFolder(found, label);
}

function readMarker(folder: string): Record<string, unknown> {
  const path = join(folder, markerName);
  try {
    const marker: unknown = lstatSync(path).isFile() ? JSON.parse(readFileSync(path, 'utf8')) : undefined;
    return isRecord(marker) ? marker : {};
  } catch {
    return {}; // without a readable one, nobody knows what the environment is for
  }
}
