import { isAbsolute, resolve } from 'node:path';
import { isNativePathInside } from '../../platform/native-path.js';

/** Short names for folders of skills, as the prompt lists them. */
export type SkillPathAliases = ReadonlyMap<string, string>;

const aliasPattern = /^[A-Z][A-Z0-9_]*$/;

export function skillPathAliases(folders: Readonly<Record<string, string>> = {}): SkillPathAliases {
  for (const alias of Object.keys(folders)) {
    if (!aliasPattern.test(alias)) throw new Error(`Skill path alias is invalid: ${alias}`);
  }
  return new Map(Object.entries(folders).map(([alias, folder]) => [alias, resolve(folder)]));
}

/** `PKG:remove-background/SKILL.md` as a path. Nothing when the path does not begin with a known alias. */
export function resolvePathAlias(aliases: SkillPathAliases, path: string): string | undefined {
  const colon = path.indexOf(':');
  const folder = isAbsolute(path) ? undefined : aliases.get(path.slice(0, colon));
  if (colon < 0 || folder === undefined) return undefined;
  const rest = path.slice(colon + 1);
  if (!rest || isAbsolute(rest)) throw new Error(`Skill path alias target is invalid: ${path}`);
  const expanded = resolve(folder, rest);
  if (!isNativePathInside(folder, expanded)) throw new Error(`Skill path alias escapes its root: ${path}`);
  return expanded;
}
