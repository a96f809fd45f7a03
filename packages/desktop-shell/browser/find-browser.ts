/*
 * Builds the list of paths where a browser may lie on the given platform and returns the first
 * that can be executed. The order of the list therefore decides which browser wins. Platform and
 * environment are parameters, so other systems can be tried out from any machine.
 */
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

/** Program names that are looked up in PATH, and the places where installers for other systems put them. */
const programNames = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
];
const macApplications = ['Chromium', 'Google Chrome', 'Microsoft Edge'];
const windowsPrograms = [
  'Chromium\\Application\\chrome.exe',
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
];

/** The installed Chromium, Chrome or Edge, in this order. */
export function findBrowser(platform: NodeJS.Platform = process.platform, environment = process.env): string {
  const found = candidates(platform, environment).find(isExecutable);
  if (found) return found;
  throw new Error(
    platform === 'linux'
      ? 'No Chromium, Chrome or Edge is installed. On Debian or Ubuntu: apt install chromium'
      : 'No Chromium, Chrome or Edge is installed. Install one of them and start again',
  );
}

function candidates(platform: NodeJS.Platform, environment: NodeJS.ProcessEnv): string[] {
  if (platform === 'darwin') {
    const folders = ['/Applications', ...(environment.HOME ? [join(environment.HOME, 'Applications')] : [])];
    return folders.flatMap((folder) => macApplications.map((name) => `${folder}/${name}.app/Contents/MacOS/${name}`));
  }
  if (platform === 'win32') {
    const roots = [environment.LOCALAPPDATA, environment.ProgramFiles, environment['ProgramFiles(x86)']];
    // The program is the outer loop, so Chromium in any of the roots comes before Chrome. Roots
    // that are not set are skipped, as `join` would throw on undefined.
    return windowsPrograms.flatMap((program) => roots.flatMap((root) => (root ? [join(root, program)] : [])));
  }
  // An empty entry in PATH would give a bare name, which would be looked for in the current
  // folder.
  const folders = (environment.PATH ?? '').split(delimiter).filter(Boolean);
  return programNames.flatMap((name) => folders.map((folder) => join(folder, name)));
}

function isExecutable(path: string): boolean {
  try {
    // Throws when the file is missing as well as when it may not be executed; both mean trying the
    // next candidate.
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
