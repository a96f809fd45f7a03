import { useEffect, useRef, useState } from 'react';
import type { AmbrelDesktop, ProjectCover } from '../../../shared/contracts/desktop.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { reportClientError } from '../../app/errors/report-client-error.js';
import { localProjectCoverStore, type ProjectCovers } from './local-project-cover-store.js';

/** What the home showed last: coming back to it must not start with empty places. */
let lastShown: ProjectCovers = {};

export function useProjectCovers(): {
  covers: ProjectCovers;
  save(cover: ProjectCover): Promise<void>;
  remove(projectId: string): void;
} {
  const [covers, setCovers] = useState<ProjectCovers>(() => ({ ...lastShown, ...localProjectCoverStore.read() }));
  // The host's covers may arrive after the user has changed one.
  const changedIds = useRef(new Set<string>());
  useEffect(() => {
    lastShown = covers;
  }, [covers]);

  useEffect(() => {
    const desktop = ambrelDesktop();
    if (!desktop) return;
    let shown = true;
    loadCovers(desktop).then(
      (loaded) => {
        if (!shown) return;
        setCovers((current) => {
          const entries = (covers: ProjectCovers, changed: boolean) =>
            Object.entries(covers).filter(([projectId]) => changedIds.current.has(projectId) === changed);
          return Object.fromEntries([...entries(loaded, false), ...entries(current, true)]);
        });
      },
      // The tiles keep what they show.
      (error) => reportClientError('renderer.project-covers.load-failed', error),
    );
    return () => {
      shown = false;
    };
  }, []);

  return {
    covers,
    async save(cover) {
      await keepCover(ambrelDesktop(), cover);
      changedIds.current.add(cover.projectId);
      setCovers((current) => ({ ...current, [cover.projectId]: cover }));
    },
    remove(projectId) {
      ambrelDesktop()
        ?.removeProjectCover(projectId)
        .catch((error) => reportClientError('renderer.project-covers.remove-failed', error));
      localProjectCoverStore.remove(projectId);
      changedIds.current.add(projectId);
      setCovers(({ [projectId]: _removed, ...others }) => others);
    },
  };
}

/** The host's covers, and the page's own of projects for which the host has none. It gets these now. */
async function loadCovers(desktop: AmbrelDesktop): Promise<ProjectCovers> {
  const hostCovers = await desktop.loadProjectCovers();
  const localCovers = localProjectCoverStore.read();
  for (const cover of Object.values(localCovers)) {
    if (hostCovers[cover.projectId]) localProjectCoverStore.remove(cover.projectId);
    // One that the host refuses stays in the page and holds up no other.
    else await keepCover(desktop, cover).catch(() => {});
  }
  return { ...localCovers, ...hostCovers };
}

async function keepCover(desktop: AmbrelDesktop | undefined, cover: ProjectCover): Promise<void> {
  if (!desktop) return;
  // Early versions stored no time.
  await desktop.saveProjectCover({ ...cover, updatedAt: cover.updatedAt || new Date().toISOString() });
  localProjectCoverStore.remove(cover.projectId);
}
