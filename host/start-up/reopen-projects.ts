import { basename } from 'node:path';
import type { RuntimeLink } from '../asset-access/runtime-link.js';
import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { projectNameIn } from '../projects/validate-project-trash-target.js';
import { findLostWorkspace, forgetLostWorkspace } from '../upgrade/start-anew.js';

/**
 * Opens the projects again whose workspace was begun anew, and lists the personal library again. What cannot be brought
 * back keeps nothing else away.
 */
export async function reopenProjects(
  layout: DesktopStorageLayout,
  runtime: RuntimeLink,
  activeSessionId: string | undefined,
): Promise<void> {
  const lost = findLostWorkspace(layout);
  if (!lost) return;
  let sessionId = activeSessionId;
  for (const path of lost.projectFolders) {
    try {
      const folder = { path, name: basename(path) };
      const name = (await projectNameIn(path)) ?? folder.name;
      ({ sessionId } = await runtime.invoke({ type: 'project.create', name, folder }));
    } catch (error) {
      console.error(`[Projects] the project in ${path} was not opened again`, error);
    }
  }
  // Last: what a project has is listed from there.
  if (sessionId !== undefined) {
    const { damagedDatabase } = lost;
    await runtime
      .invoke({ type: 'material.library.recover', sessionId, damagedDatabase })
      .catch((error) => console.error('[Projects] the personal library was not listed again', error));
  }
  forgetLostWorkspace(layout);
}
