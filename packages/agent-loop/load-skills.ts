import { existsSync, readdirSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { readSkillHead, type SkillHead } from './skill-head.js';

export interface Skill extends SkillHead {
  /** The path of its `SKILL.md`. */
  filePath: string;
  baseDir: string;
}

interface ParsedSkillFile {
  version: string;
  head?: SkillHead;
}

/** Far more than skills need. In a project that somebody else has made, a link may lead to the whole disk. */
const mostFolders = 2_000;
/** The size that the import of skills takes, too. */
const longestFile = 1_000_000;
/** A limit for all skills that are looked for together: each message looks through their texts. */
const mostText = 8_000_000;

/** Where one search has been, and how much it may still read. */
interface Search {
  visited: Set<string>;
  textLeft: number;
}

/** Skills are looked up for every message, but their files seldom change. */
const parsedFiles = new Map<string, ParsedSkillFile>();

/**
 * Finds the folders that hold a `SKILL.md`, at any depth, in the order of the roots and then of their names. What has no
 * readable name and description is skipped, so that one broken skill does not hide the others.
 */
export function loadSkills(options: {
  cwd: string;
  agentDir: string;
  skillPaths: string[];
  /** Adds the skills of the user and of the project. */
  includeDefaults: boolean;
}): Skill[] {
  const { cwd, agentDir, skillPaths, includeDefaults } = options;
  const defaults = [join(agentDir, 'skills'), join(cwd, '.pi', 'skills'), join(cwd, '.agents', 'skills')];
  const roots = [...skillPaths, ...(includeDefaults ? defaults : [])].map((path) => resolve(cwd, path));
  // A link to the folder around them must not take all that a project holds for skills.
  const search = { visited: new Set(folderAndThoseAround(cwd)), textLeft: mostText };
  return roots.flatMap((root) => skillsIn(root, search));
}

function folderAndThoseAround(folder: string): string[] {
  const path = existsSync(folder) ? realpathSync(folder) : resolve(folder);
  const parent = dirname(path);
  return parent === path ? [path] : [path, ...folderAndThoseAround(parent)];
}

function skillsIn(folder: string, search: Search): Skill[] {
  const { folders, hasSkillFile } = listFolder(folder, search.visited);
  if (!hasSkillFile) return folders.sort().flatMap((name) => skillsIn(join(folder, name), search));
  const filePath = join(folder, 'SKILL.md');
  const head = readHead(filePath, search);
  return head ? [{ ...head, filePath, baseDir: folder }] : [];
}

/** Links are followed, but each folder is entered once: a link may lead back to where it stands. */
function listFolder(folder: string, visited: Set<string>): { folders: string[]; hasSkillFile: boolean } {
  try {
    const realPath = realpathSync(folder);
    if (visited.has(realPath) || visited.size >= mostFolders) return { folders: [], hasSkillFile: false };
    visited.add(realPath);
    const entries = readdirSync(realPath, { withFileTypes: true });
    const folders = entries.flatMap((entry) =>
      (entry.isDirectory() || entry.isSymbolicLink()) && !/^(?:\..*|node_modules)$/.test(entry.name)
        ? [entry.name]
        : [],
    );
    return { folders, hasSkillFile: entries.some((entry) => entry.name === 'SKILL.md') };
  } catch {
    // No folder, or none that may be read: there are no skills in it.
    return { folders: [], hasSkillFile: false };
  }
}

function readHead(filePath: string, search: Search): SkillHead | undefined {
  try {
    const status = statSync(filePath);
    // A named pipe would keep us waiting for somebody who writes to it, and a device may never end.
    if (!status.isFile()) return undefined;
    const { size, mtimeMs } = status;
    if (size > Math.min(longestFile, search.textLeft)) return undefined;
    search.textLeft -= size;
    const version = `${size} ${mtimeMs}`;
    const known = parsedFiles.get(filePath);
    if (known?.version === version) return known.head;
    const head = readSkillHead(readFileSync(filePath, 'utf8'));
    parsedFiles.set(filePath, { version, head });
    return head;
  } catch {
    return undefined;
  }
}
