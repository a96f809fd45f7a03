import type { ProjectCover } from '../../../shared/contracts/desktop.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { pageStorage } from '../../app/bridge/page-storage.js';

const storageKey = 'ambrel.project-covers.v1';
const pictureAddress = /^data:image\/(webp|png|jpeg);base64,/;

/** The cover of each project, by its id. */
export type ProjectCovers = Readonly<Record<string, ProjectCover>>;

/** Covers that the host does not keep, yet or at all. Pictures soon fill the page's storage, so nothing else stays here. */
export const localProjectCoverStore = {
  read(): ProjectCovers {
    const stored = pageStorage.readJson(storageKey);
    if (!isRecord(stored)) return {};
    return Object.fromEntries(
      Object.entries(stored).filter(
        (entry): entry is [string, ProjectCover] => isProjectCover(entry[1]) && entry[1].projectId === entry[0],
      ),
    );
  },

  save(cover: ProjectCover): void {
    pageStorage.writeJson(storageKey, { ...this.read(), [cover.projectId]: cover });
  },

  remove(projectId: string): void {
    const { [projectId]: removed, ...others } = this.read();
    if (removed) pageStorage.writeJson(storageKey, others);
  },
};

function isProjectCover(value: unknown): value is ProjectCover {
  if (!isRecord(value)) return false;
  const { projectId, versionId, dataUrl } = value;
  return (
    typeof projectId === 'string' &&
    typeof versionId === 'string' &&
    typeof dataUrl === 'string' &&
    pictureAddress.test(dataUrl)
  );
}
