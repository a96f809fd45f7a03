import { readdirSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { readFrontMatter } from './front-matter.js';

export interface Skill {
  name: string;
  description: string;
  /** The path of its `SKILL.md`. */
  filePath: string;
  baseDir: string;
  /** The skill may not be offered to the model. */
  disableModelInvocation: boolean;
}

interface ParsedSkillFile {
  version: string;
  head?: Pick<Skill, 'name' | 'description' | 'disableModelInvocation'>;
}

/** Far more than skills need. In a project that somebody else has made, a link may lead to the whole disk. */
const mostFolders = 2_000;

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
  const visited = new Set<string>();
  return roots.flatMap((root) => skillsIn(root, visited));
}

function skillsIn(folder: string, visited: Set<string>): Skill[] {
  const { folders, hasSkillFile } = listFolder(folder, visited);
  if (!hasSkillFile) return folders.sort().flatMap((name) => skillsIn(join(folder, name), visited));
  const filePath = join(folder, 'SKILL.md');
  const head = readSkillHead(filePath);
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

function readSkillHead(filePath: string): ParsedSkillFile['head'] {
  try {
    const status = statSync(filePath);
    // A named pipe would keep us waiting for somebody who writes to it, and a device may never end.
    if (!status.isFile()) return undefined;
    const { size, mtimeMs } = status;
    const version = `${size} ${mtimeMs}`;
    const known = parsedFiles.get(filePath);
    if (known?.version === version) return known.head;
    const head = parseSkillHead(readFileSync(filePath, 'utf8'));
    parsedFiles.set(filePath, { version, head });
    return head;
  } catch {
    return undefined;
  }
}

function parseSkillHead(markdown: string): ParsedSkillFile['head'] {
  const { name, description, ...members } = readFrontMatter(markdown)?.members ?? {};
  if (typeof name !== 'string' || typeof description !== 'string' || !name.trim() || !description.trim())
    return undefined;
  const disableModelInvocation = members['disable-model-invocation'] === true;
  return { name: name.trim(), description: description.trim(), disableModelInvocation };
}
