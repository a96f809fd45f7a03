import { basename } from 'node:path';
import type { RuntimeLink } from '../asset-access/runtime-link.js';
import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { projectNameIn } from '../projects/validate-project-trash-target.js';
import { findLostWorkspace, forgetLostWorkspace } from '../upgrade/start-anew.js';

/**
 * Opens all projects again after a damaged database was replaced, and takes over what that one still tells: orders that were
 * paid for, and the personal library. What cannot be brought back keeps nothing else away.
 */
export async function reopenProjects(
  layout: DesktopStorageLayout,
  runtime: RuntimeLink,
  activeSessionId: string | undefined,
): Promise<void> {
  const lost = findLostWorkspace(layout);
  if (!lost) return;
  const { damagedDatabase } = lost;
  // First of all: nobody must be able to pay for the same again.
  await runtime
    .invoke({ type: 'vevavi.recoverPaidResults', damagedDatabase })
    .catch((error) => console.error('[Projects] paid orders were not taken over', error));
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
    await runtime
      .invoke({ type: 'material.library.recover', sessionId, damagedDatabase })
      .catch((error) => console.error('[Projects] the personal library was not listed again', error));
  }
  forgetLostWorkspace(layout);
}
