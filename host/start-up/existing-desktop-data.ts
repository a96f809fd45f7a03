import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/** Whether there are data that this version has not yet finished with, so that the user may have to wait for them. */
export function hasExistingDesktopData(applicationDataRoot: string, installedVersion: string): boolean {
  const path = (name: string) => join(applicationDataRoot, 'state', name);
  const upgradeState = path('desktop-upgrade-state.json');
  if (existsSync(upgradeState) && existsSync(path('storage-layout-v5.json'))) {
    return !isCompletedFor(installedVersion, upgradeState);
  }
  return existsSync(path('workspace.sqlite')) || existsSync(upgradeState);
}

function isCompletedFor(version: string, path: string): boolean {
  try {
    const state = JSON.parse(readFileSync(path, 'utf8'));
    return state?.status === 'completed' && state.targetAppVersion === version;
  } catch {
    return false; // the upgrade will say what is wrong with it, and needs its window for that
  }
}
