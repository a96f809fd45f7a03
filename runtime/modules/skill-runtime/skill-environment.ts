import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, readdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { cp, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { ordinaryFolder } from './ordinary-path.js';
import type { SkillDependencies, SkillLanguage } from './skill-script.js';

/** For what an installed environment was made. With anything else it is not used. */
export interface EnvironmentPurpose {
  language: SkillLanguage;
  platform: string;
  runtimeVersion: string;
  dependencyHash: string;
}

const markerName = '.ambrel-runtime.json';
const markerSchema = 'ambrel.skill-local-environment.v2';
/** Skills that get an environment just now, by its path. */
const underWay = new Set<string>();

export const venvInterpreter = (platform: string) =>
  platform === 'win32' ? join('Scripts', 'python.exe') : join('bin', 'python');

/** Puts a complete environment into the skill. Until it is there, and whenever that fails, the earlier one stays. */
export async function installEnvironment(
  skillRoot: string,
  prepared: string,
  purpose: EnvironmentPurpose,
): Promise<void> {
  const name = environmentOf(purpose.language);
  const target = join(skillRoot, name);
  const place = join(skillRoot, `.ambrel-${name.replace(/^\./, '')}-${randomUUID()}`);
  const [next, previous] = [`${place}.next`, `${place}.previous`];
  ordinaryFolder(prepared, `Prepared ${name}`);
  writeMarker(prepared, purpose);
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
async function mendEnvironment(skillRoot: string, name: SkillDependencies['environment']): Promise<void> {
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
  const expected = { ...purpose, architecture: process.arch, schema: markerSchema };
  if (Object.entries(expected).some(([member, value]) => marker[member] !== value)) throw new Error(missing);
  if (purpose.language === 'python' && marker.interpreterDigest !== interpreterDigest(environment, purpose.platform)) {
    throw new Error('Skill .venv interpreter identity changed; call skill_script prepare again');
  }
  return environment;
}

export const environmentOf = (language: SkillLanguage): SkillDependencies['environment'] =>
  language === 'javascript' ? 'node_modules' : '.venv';

function writeMarker(folder: string, { language, platform, runtimeVersion, dependencyHash }: EnvironmentPurpose): void {
  const marker = {
    schema: markerSchema,
    language,
    platform,
    architecture: process.arch,
    runtimeVersion,
    dependencyHash,
    ...(language === 'python' && { interpreterDigest: interpreterDigest(folder, platform) }),
  };
  writeFileSync(join(folder, markerName), `${JSON.stringify(marker)}\n`, { flag: 'wx', mode: 0o600 });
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

/** The interpreter is a link to the Python of the application, or a copy of it. */
function interpreterDigest(environment: string, platform: string): string {
  const path = join(environment, venvInterpreter(platform));
  if (!existsSync(path)) throw new Error('Skill .venv is missing its interpreter');
  return sha256Hex(readFileSync(realpathSync.native(path)));
}
