import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeJsonStateFile } from '../../platform/state-file.js';
import type { ProjectCover } from '../../shared/contracts/desktop.js';

type ProjectCovers = Record<string, ProjectCover>;

export function validProjectCover(value: unknown): value is ProjectCover {
  if (typeof value !== 'object' || value === null) return false;
  const { projectId, versionId, updatedAt, dataUrl } = value as Record<string, unknown>;
  return (
    isText(projectId) &&
    isText(versionId) &&
    typeof updatedAt === 'string' &&
    typeof dataUrl === 'string' &&
    /^data:image\/(?:webp|png|jpeg);base64,/.test(dataUrl)
  );
}

/** A damaged file counts as no covers. */
export async function loadProjectCovers(applicationDataRoot: string): Promise<ProjectCovers> {
  return readCovers(applicationDataRoot);
}

export async function saveProjectCover(applicationDataRoot: string, record: unknown): Promise<void> {
  if (!validProjectCover(record)) throw new Error('Project cover record is invalid');
  changeCovers(applicationDataRoot, (covers) => ({ ...covers, [record.projectId]: record }));
}

export async function removeProjectCover(applicationDataRoot: string, projectId: unknown): Promise<void> {
  if (!isText(projectId)) throw new Error('Project is invalid');
  changeCovers(applicationDataRoot, ({ [projectId]: _removed, ...others }) => others);
}

/** Reads and writes without a pause, so that of two changes neither undoes the other. */
function changeCovers(applicationDataRoot: string, change: (covers: ProjectCovers) => ProjectCovers): void {
  const covers = change(readCovers(applicationDataRoot));
  writeJsonStateFile(storePath(applicationDataRoot), covers, { mode: 0o600, compact: true });
}

function readCovers(applicationDataRoot: string): ProjectCovers {
  try {
    const stored: object = JSON.parse(readFileSync(storePath(applicationDataRoot), 'utf8'));
    return Object.fromEntries(
      Object.entries(stored).filter(([projectId, cover]) => validProjectCover(cover) && cover.projectId === projectId),
    );
  } catch {
    return {};
  }
}

function storePath(applicationDataRoot: string): string {
  return join(applicationDataRoot, 'state', 'project-covers.v1.json');
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
