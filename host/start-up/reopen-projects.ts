import { basename } from 'node:path';
import type { RuntimeLink } from '../asset-access/runtime-link.js';
import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { forgetProjectsToReopen, projectsToReopen } from '../upgrade/start-anew.js';

/** Opens the projects again whose workspace was begun anew. One that cannot be opened keeps none of the others away. */
export async function reopenProjects(layout: DesktopStorageLayout, runtime: RuntimeLink): Promise<void> {
  const folders = projectsToReopen(layout);
  if (folders.length === 0) return;
  for (const path of folders) {
    const name = basename(path);
    try {
      await runtime.invoke({ type: 'project.create', name, folder: { path, name } });
    } catch (error) {
      console.error(`[Projects] the project in ${path} was not opened again`, error);
    }
  }
  forgetProjectsToReopen(layout);
}
