/*
 * Reads and clears project covers kept as one JSON record in the page's storage. Entries are
 * checked at each read, and `remove` writes back only what `read` let through, so malformed ones
 * disappear with the next removal.
 */
import type { ProjectCover } from '../../../shared/contracts/desktop.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { pageStorage } from '../../app/bridge/page-storage.js';

const storageKey = 'ambrel.project-covers.v1';
/**
 * Looks at the start of the address only; the picture data after it is not checked.
 */
const pictureAddress = /^data:image\/(webp|png|jpeg);base64,/;

/** The cover of each project, by its id. */
export type ProjectCovers = Readonly<Record<string, ProjectCover>>;

/** Covers that early versions have kept in the page, until the host takes them. */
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

  remove(projectId: string): void {
    // Needs `this`, so call it on the store. An unknown id writes nothing.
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
