import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { ownTemporaryFolder } from './own-temporary-folder.js';

export type UserFolder = 'home' | 'applicationData' | 'temporary' | 'documents' | 'desktop' | 'downloads';

export function userFolder(name: UserFolder): string {
  const home = homedir();
  switch (name) {
    case 'home':
      return home;
    case 'temporary':
      return ownTemporaryFolder();
    case 'applicationData':
      if (process.platform === 'darwin') return join(home, 'Library', 'Application Support');
      if (process.platform === 'win32') return process.env.APPDATA ?? join(home, 'AppData', 'Roaming');
      return process.env.XDG_CONFIG_HOME || join(home, '.config');
    case 'documents':
      return chosenFolder('XDG_DOCUMENTS_DIR') ?? join(home, 'Documents');
    case 'desktop':
      return chosenFolder('XDG_DESKTOP_DIR') ?? join(home, 'Desktop');
    case 'downloads':
      return chosenFolder('XDG_DOWNLOAD_DIR') ?? join(home, 'Downloads');
  }
}

/** Linux desktops name these folders in the user's language, and note the names in a file. */
function chosenFolder(name: string): string | undefined {
  if (process.platform !== 'linux') return undefined;
  try {
    const settings = readFileSync(join(userFolder('applicationData'), 'user-dirs.dirs'), 'utf8');
    const [, folder] = new RegExp(`^${name}="(.+)"$`, 'm').exec(settings) ?? [];
    return folder?.replace(/^\$HOME(?=\/|$)/, homedir());
  } catch {
    return undefined; // no desktop has written it yet
  }
}

/** The preferred languages as tags such as `de-AT`, the first one first. */
export function systemLanguages(environment = process.env): string[] {
  const { LANGUAGE = '', LC_ALL, LC_MESSAGES, LANG } = environment;
  const tags = [...LANGUAGE.split(':'), LC_ALL || LC_MESSAGES || LANG || '']
    .map((name) => name.replace(/[.@].*$/, '').replaceAll('_', '-'))
    .filter((name) => name && name !== 'C' && name !== 'POSIX');
  // `Intl` knows it, too, but loads all about dates or numbers to say so.
  return tags.length ? [...new Set(tags)] : [navigator.language];
}
