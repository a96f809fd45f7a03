import type { ProjectCover } from '../../../shared/contracts/desktop.js';
import { pageStorage } from '../../app/bridge/page-storage.js';

const storageKey = 'ambrel.project-covers.v1';
const pictureAddress = /^data:image\/(webp|png|jpeg);base64,/;

/** The cover of each project, by its id. */
export type ProjectCovers = Readonly<Record<string, ProjectCover>>;

/** Covers that the host does not keep, yet or at all. Pictures soon fill the page's storage, so nothing else stays here. */
export const localProjectCoverStore = {
  read(): ProjectCovers {
    let stored: unknown;
    try {
      stored = JSON.parse(pageStorage.read(storageKey) ?? '{}');
    } catch {
      return {};
    }
    if (typeof stored !== 'object' || !stored) return {};
    return Object.fromEntries(
      Object.entries(stored).filter(([projectId, cover]) => isProjectCover(cover) && cover.projectId === projectId),
    );
  },

  save(cover: ProjectCover): void {
    write({ ...this.read(), [cover.projectId]: cover });
  },

  remove(projectId: string): void {
    const { [projectId]: removed, ...others } = this.read();
    if (removed) write(others);
  },
};

function write(covers: ProjectCovers): void {
  pageStorage.write(storageKey, JSON.stringify(covers));
}

function isProjectCover(value: unknown): value is ProjectCover {
  if (typeof value !== 'object' || !value) return false;
  const { projectId, versionId, dataUrl } = value as Partial<ProjectCover>;
  return (
    typeof projectId === 'string' &&
    typeof versionId === 'string' &&
    typeof dataUrl === 'string' &&
    pictureAddress.test(dataUrl)
  );
}
