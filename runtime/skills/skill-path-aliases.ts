import { dirname, relative, sep } from 'node:path';
import { canonicalPath } from '../../platform/canonical-path.js';
import { buildPiSkillRegistrySnapshot, type PiSkillRegistrySnapshot, type SkillRoots } from './pi-skill-registry.js';
import { skillSources } from './skill-sources.js';

/**
 * A short name for a folder of skills: the model writes `PKG:remove-background/SKILL.md`, and the tool that reads files
 * finds it.
 */
export interface SkillPathAliasRoot {
  alias: string;
  path: string;
  canonical: string;
}

/** All folders in which a skill that the model may choose can lie, whether one lies there or not. */
export function skillPathAliasRoots(roots: SkillRoots, snapshot: PiSkillRegistrySnapshot): SkillPathAliasRoot[] {
  const sources = new Map(skillSources(roots).map(({ sourceId, root }) => [sourceId, root]));
  const folders = {
    PKG: snapshot.bundledSkillsDir,
    GUIDE: snapshot.packageRoot,
    APP: snapshot.appSkillsDir,
    PROJECT: sources.get('project-agents'),
    PROJECT_PI: sources.get('project-pi'),
    CUSTOM: snapshot.globalSkillsDir,
  };
  const known = Object.entries(folders).flatMap(([alias, path]) =>
    path === undefined ? [] : { alias, path, canonical: canonicalPath(path) },
  );
  const configured = known.filter(
    ({ canonical }, index) => known.findIndex((root) => root.canonical === canonical) === index,
  );

  // Behind a link, a skill may lie anywhere.
  const elsewhere = invocableSkills(snapshot)
    .filter(({ filePath }) => !aliasedPath(configured, filePath))
    .map(({ baseDir }) => dirname(canonicalPath(baseDir)));
  const extra = [...new Set(elsewhere)].sort().map((path, index) => ({
    alias: `EXTRA_${index + 1}`,
    path,
    canonical: path,
  }));
  return [...configured, ...extra];
}

/**
 * How the model names the file, and the folder that its name begins with. Only the real place counts: the tool that reads
 * it follows no link out of a folder, and asks the user about any place outside.
 */
export function aliasedPath(
  aliasRoots: readonly SkillPathAliasRoot[],
  filePath: string,
): { root: SkillPathAliasRoot; path: string } | undefined {
  const canonical = canonicalPath(filePath);
  // Real paths have one spelling, and a project may bring thousands of folders.
  const root = aliasRoots.find((folder) => canonical.startsWith(folder.canonical + sep));
  return root && { root, path: `${root.alias}:${relative(root.canonical, canonical).replaceAll(sep, '/')}` };
}

function invocableSkills({ entries }: PiSkillRegistrySnapshot) {
  return entries.map(({ skill }) => skill).filter(({ disableModelInvocation }) => !disableModelInvocation);
}

/** The files of the package that help to choose among skills. */
export function packageGuides(snapshot: PiSkillRegistrySnapshot): { tag: string; filePath: string }[] {
  const { routingGuidePath, workflowCatalogPath, workflowGuidePath } = snapshot;
  const guides = {
    routing_guide: routingGuidePath,
    workflow_catalog: workflowCatalogPath,
    workflow_guide: workflowGuidePath,
  };
  return Object.entries(guides).flatMap(([tag, filePath]) => (filePath === undefined ? [] : { tag, filePath }));
}

/** Tells the agent to write into the folder of the user's own skills, which may still be empty. */
const skillForWritingSkills = 'create-custom-skill';

/** The roots that the prompt names. */
export function usedAliasRoots(
  aliasRoots: readonly SkillPathAliasRoot[],
  snapshot: PiSkillRegistrySnapshot,
): SkillPathAliasRoot[] {
  const skills = invocableSkills(snapshot);
  const files = [...skills, ...packageGuides(snapshot)].map(({ filePath }) => filePath);
  const used = new Set(files.map((filePath) => aliasedPath(aliasRoots, filePath)?.root));
  const writesSkills = skills.some(({ name }) => name === skillForWritingSkills);
  return aliasRoots.filter((root) => used.has(root) || (writesSkills && root.alias === 'CUSTOM'));
}

/** The folder of each alias that the model has been told, for the tools that read files. */
export function piSkillPathAliases(roots: SkillRoots): Record<string, string> {
  const snapshot = buildPiSkillRegistrySnapshot(roots);
  const used = usedAliasRoots(skillPathAliasRoots(roots, snapshot), snapshot);
  return Object.fromEntries(used.map(({ alias, path }) => [alias, path]));
}
