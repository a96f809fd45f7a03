import { accessSync, chmodSync, constants, mkdirSync } from 'node:fs';
import path from 'node:path';
import type { DistributionConfig } from './distribution-config.js';

/** Where the application keeps its files. */
export interface DesktopPaths {
  /** Everything that must survive. */
  readonly applicationDataRoot: string;
  readonly webViewDataRoot: string;
  readonly scratchRoot: string;
  readonly cacheRoot: string;
  readonly logsRoot: string;
  /** True when `AMBREL_USER_DATA_PATH` put all of them into one folder. */
  readonly overridden: boolean;
}

export interface DesktopPathInputs {
  platform: NodeJS.Platform;
  environment: NodeJS.ProcessEnv;
  /** The user's folder for application data; on Windows the roaming one. */
  applicationDataFolder: string;
  homeFolder: string;
  temporaryFolder: string;
  development: boolean;
  distribution: Pick<DistributionConfig, 'storageId'>;
}

type Roots = Pick<DesktopPaths, 'applicationDataRoot' | 'cacheRoot' | 'logsRoot' | 'scratchRoot'>;

export function resolveDesktopPaths(inputs: DesktopPathInputs): DesktopPaths {
  const rules = inputs.platform === 'win32' ? path.win32 : path.posix;
  const chosen = folderSetting(inputs.environment.AMBREL_USER_DATA_PATH, rules);
  const roots = chosen ? rootsInside(chosen, rules) : platformRoots(inputs, rules);
  return Object.freeze({
    ...roots,
    webViewDataRoot: rules.join(roots.applicationDataRoot, 'state', 'webview'),
    overridden: chosen !== undefined,
  });
}

/** The first thing that the application writes, so it tells the user of a folder that takes nothing. */
export function prepareDesktopWebViewDataRoot({
  applicationDataRoot,
  webViewDataRoot,
  overridden,
}: Pick<DesktopPaths, 'applicationDataRoot' | 'webViewDataRoot' | 'overridden'>): { initialized: true } {
  try {
    // Conversations and projects will lie here, and most systems let all users read what is made without a mode.
    mkdirSync(webViewDataRoot, { recursive: true, mode: 0o700 });
    // Earlier builds left their folder open. One that somebody chose may hold other things, and is theirs to close.
    if (!overridden) chmodSync(applicationDataRoot, 0o700);
    accessSync(webViewDataRoot, constants.W_OK);
  } catch (cause) {
    const reason = (cause as Error).message;
    throw new Error(`Ambrel cannot write its data. Check the folder's permissions and the free space: ${reason}`, {
      cause,
    });
  }
  return { initialized: true };
}

function rootsInside(folder: string, { join }: typeof path): Roots {
  return {
    applicationDataRoot: folder,
    cacheRoot: join(folder, 'cache'),
    logsRoot: join(folder, 'logs'),
    scratchRoot: join(folder, 'scratch'),
  };
}

function platformRoots(inputs: DesktopPathInputs, rules: typeof path): Roots {
  const { platform, environment, applicationDataFolder, homeFolder, temporaryFolder } = inputs;
  const { join } = rules;
  // Named after the product, so that markets never share data; development stays apart from an installed build.
  const id = inputs.distribution.storageId + (inputs.development ? '.development' : '');
  const scratchRoot = join(temporaryFolder, id, 'scratch');
  if (platform === 'win32') {
    const local = folderSetting(environment.LOCALAPPDATA, rules) ?? join(rules.dirname(applicationDataFolder), 'Local');
    const applicationDataRoot = join(local, id);
    return {
      applicationDataRoot,
      cacheRoot: join(applicationDataRoot, 'chromium'),
      logsRoot: join(applicationDataRoot, 'logs'),
      scratchRoot,
    };
  }
  if (platform === 'darwin') {
    return {
      applicationDataRoot: join(applicationDataFolder, id),
      cacheRoot: join(homeFolder, 'Library', 'Caches', id, 'chromium'),
      logsRoot: join(homeFolder, 'Library', 'Logs', id),
      scratchRoot,
    };
  }
  const xdgFolder = (setting: string | undefined, ...usual: string[]) =>
    folderSetting(setting, rules) ?? join(homeFolder, ...usual);
  return {
    applicationDataRoot: join(xdgFolder(environment.XDG_DATA_HOME, '.local', 'share'), id),
    cacheRoot: join(xdgFolder(environment.XDG_CACHE_HOME, '.cache'), id, 'chromium'),
    logsRoot: join(xdgFolder(environment.XDG_STATE_HOME, '.local', 'state'), id, 'logs'),
    scratchRoot,
  };
}

function folderSetting(value: string | undefined, { resolve }: typeof path): string | undefined {
  const folder = value?.trim();
  return folder ? resolve(folder) : undefined;
}
