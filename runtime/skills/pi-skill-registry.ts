import { existsSync, lstatSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { loadSkills, type Skill } from '../../packages/agent-loop/load-skills.js';
import { canonicalPath } from '../../platform/canonical-path.js';
import { skillDiscovery } from './skill-discovery.js';
import { readSkillText, skillCatalogValue } from './skill-markdown.js';
import { readSkillPackageCatalog, type SkillPackageCatalog } from './skill-package-catalog.js';
import {
  bundledAppAgentSkillsDir,
  customSkillsDir,
  type SkillRoots,
  type SkillSource,
  skillSources,
} from './skill-sources.js';

export { bundledAppAgentSkillsDir, type SkillRoots, type SkillSourceKind } from './skill-sources.js';

export interface PiSkillRegistryEntry extends Omit<SkillSource, 'root'> {
  skill: Skill;
  /** A system skill cannot be replaced by another of its name, and is not listed for users. */
  visibility: 'system' | 'public';
  qualifiedId: string;
}

export interface SkillIdentity {
  qualifiedId: string;
  filePath: string;
}

export interface PiSkillRegistrySnapshot {
  entries: PiSkillRegistryEntry[];
  /** Skills that are not used, because another one has their name. */
  collisions: { name: string; winner: SkillIdentity; loser: SkillIdentity }[];
  globalSkillsDir: string;
  bundledSkillsDir: string;
  packageRoot: string;
  appSkillsDir: string;
  catalog: SkillPackageCatalog;
  routingGuidePath?: string;
  workflowCatalogPath?: string;
  workflowGuidePath?: string;
}

/** A skill whose scripts may run, and where they lie. */
export interface PiSkillExecutionTarget extends Pick<SkillSource, 'source' | 'writable'> {
  name: string;
  root: string;
}

/** Guides of the package took their place. */
const retiredNames = ['ambrel-router', 'orchestrate-multi-step-workflow'];

/** The one set of skills that an agent in this folder has, as the disk holds them now. */
export function buildPiSkillRegistrySnapshot(roots: SkillRoots): PiSkillRegistrySnapshot {
  const sources = skillSources(roots);
  const bundledSkillsDir = sources.find(({ sourceId }) => sourceId === 'package')!.root;
  const packageRoot = dirname(bundledSkillsDir);
  const candidates = sources.flatMap((source) => loadSource(source, roots));
  const ranked = [
    ...candidates.filter(({ visibility }) => visibility === 'system'),
    ...candidates.filter(({ visibility }) => visibility === 'public'),
  ];
  return {
    ...selectSkills(ranked),
    globalSkillsDir: customSkillsDir(roots.artifactRoot),
    bundledSkillsDir,
    packageRoot,
    appSkillsDir: bundledAppAgentSkillsDir(roots.repoRoot),
    catalog: readSkillPackageCatalog(packageRoot),
    routingGuidePath: firstExisting(
      join(packageRoot, 'routing', 'guide.md'),
      join(bundledSkillsDir, 'ambrel-router', 'SKILL.md'),
    ),
    workflowCatalogPath: firstExisting(join(packageRoot, 'workflows', 'catalog.json')),
    workflowGuidePath: firstExisting(
      join(packageRoot, 'workflows', 'guide.md'),
      join(bundledSkillsDir, 'orchestrate-multi-step-workflow', 'SKILL.md'),
    ),
  };
}

/**
 * Finds the skill whose scripts to run for a name that the model gave. Skills that the model may not choose by itself
 * have them too.
 */
export function resolvePiSkillExecutionTarget(input: SkillRoots & { skillName: string }): PiSkillExecutionTarget {
  const name = input.skillName.trim();
  const entry = buildPiSkillRegistrySnapshot(input).entries.find(({ skill }) => skill.name === name);
  if (!entry) throw new Error(`Skill was not found in the current context: ${name}`);
  const status = lstatSync(entry.skill.filePath, { throwIfNoEntry: false });
  if (!status) throw new Error(`Skill definition does not exist: ${name}`);
  if (!status.isFile()) throw new Error(`Skill definition is not a trusted regular file: ${name}`);
  return { name, root: canonicalPath(entry.skill.baseDir), source: entry.source, writable: entry.writable };
}

function loadSource({ root, ...source }: SkillSource, { cwd, artifactRoot }: SkillRoots): PiSkillRegistryEntry[] {
  const agentDir = join(artifactRoot, 'pi-agent');
  const isOfficial = source.source === 'package' || source.source === 'app';
  return loadSkills({ cwd, agentDir, skillPaths: [root], includeDefaults: false })
    .filter(({ name, filePath }) => !retiredNames.includes(name) && !(isOfficial && needsMissingTool(filePath)))
    .map((skill) => {
      const claimed = skillCatalogValue(readSkillText(skill.filePath), 'Visibility')?.toLowerCase();
      const visibility = isOfficial && claimed === 'system' ? 'system' : 'public';
      return { ...source, skill, visibility, qualifiedId: `${source.sourceId}:${skill.name}` };
    });
}

/** Official skills name the tools that they cannot do without. Nobody is offered a skill that could only fail. */
function needsMissingTool(filePath: string): boolean {
  const needed = skillCatalogValue(readSkillText(filePath), 'Tools')?.split(',') ?? [];
  if (needed.length === 0) return false;
  const missing = skillDiscovery().missingTools?.() ?? [];
  return needed.some((name) => missing.includes(name.trim()));
}

/** The first of each name. One that is reached in two ways is still one. */
function selectSkills(
  ranked: readonly PiSkillRegistryEntry[],
): Pick<PiSkillRegistrySnapshot, 'entries' | 'collisions'> {
  const winners = new Map<string, PiSkillRegistryEntry>();
  const winnerFiles = new Set<string>();
  const collisions: PiSkillRegistrySnapshot['collisions'] = [];
  for (const entry of ranked) {
    const { name, filePath } = entry.skill;
    const file = canonicalPath(filePath);
    if (winnerFiles.has(file)) continue;
    const winner = winners.get(name);
    if (winner) {
      collisions.push({ name, winner: identityOf(winner), loser: identityOf(entry) });
    } else {
      winners.set(name, entry);
      winnerFiles.add(file);
    }
  }
  return { entries: [...winners.values()], collisions };
}

function identityOf({ qualifiedId, skill }: PiSkillRegistryEntry): SkillIdentity {
  return { qualifiedId, filePath: skill.filePath };
}

function firstExisting(...paths: string[]): string | undefined {
  return paths.find((path) => existsSync(path));
}
