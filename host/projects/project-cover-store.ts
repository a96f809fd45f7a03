/*
 * Keeps the covers of all projects in one JSON file, keyed by project id. Loading and changing go
 * through the same filter, so a record that is not valid is left out on reading and vanishes from
 * the file at the next change.
 */
import { join } from 'node:path';
import { changeJsonStateFile, readJsonStateFile } from '../../platform/state-file.js';
import type { ProjectCover } from '../../shared/contracts/desktop.js';
import { isRecord } from '../../shared/values/is-record.js';

/** All covers are read at once for the home, and the picker makes small ones. */
const longestCover = 2 * 1024 ** 2;

type ProjectCovers = Record<string, ProjectCover>;

/**
 * The limit counts characters of the whole data URL. As base64 takes four characters for three
 * bytes, a picture may have about 1.5 MiB.
 */
export function validProjectCover(value: unknown): value is ProjectCover {
  if (typeof value !== 'object' || value === null) return false;
  const { projectId, versionId, updatedAt, dataUrl } = value as Record<string, unknown>;
  return (
    isText(projectId) &&
    isText(versionId) &&
    typeof updatedAt === 'string' &&
    typeof dataUrl === 'string' &&
    dataUrl.length <= longestCover &&
    /^data:image\/(?:webp|png|jpeg);base64,/.test(dataUrl)
  );
}

export async function loadProjectCovers(applicationDataRoot: string): Promise<ProjectCovers> {
  return readJsonStateFile(storePath(applicationDataRoot), readCovers) ?? {};
}

export async function saveProjectCover(applicationDataRoot: string, record: unknown): Promise<void> {
  if (!validProjectCover(record)) throw new Error('Project cover record is invalid');
  // The computed key makes even '__proto__' an ordinary entry, where an assignment would set the
  // prototype.
  changeCovers(applicationDataRoot, (covers) => ({ ...covers, [record.projectId]: record }));
}

export async function removeProjectCover(applicationDataRoot: string, projectId: unknown): Promise<void> {
  if (!isText(projectId)) throw new Error('Project is invalid');
  changeCovers(applicationDataRoot, ({ [projectId]: _removed, ...others }) => others);
}

/**
 * Reading, changing and writing happen in one call without an await, so saves started together in
 * this process do not overwrite each other's covers.
 */
function changeCovers(applicationDataRoot: string, change: (covers: ProjectCovers) => ProjectCovers): void {
  changeJsonStateFile(storePath(applicationDataRoot), {
    read: readCovers,
    change: (covers = {}) => change(covers),
    mode: 0o600,
    compact: true,
  });
}

function readCovers(stored: unknown): ProjectCovers | undefined {
  if (!isRecord(stored)) return undefined;
  // An entry counts only if its key equals the projectId in its record; a cover for 'three' stored
  // under 'two' is dropped.
  return Object.fromEntries(
    Object.entries(stored).flatMap(([projectId, cover]) =>
      validProjectCover(cover) && cover.projectId === projectId ? [[projectId, cover]] : [],
    ),
  );
}

function storePath(applicationDataRoot: string): string {
  return join(applicationDataRoot, 'state', 'project-covers.v1.json');
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
