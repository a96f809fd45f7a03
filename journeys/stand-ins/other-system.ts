import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { findBrowser } from '../../packages/desktop-shell/browser/find-browser.js';
import { endWithParent } from '../../packages/desktop-shell/system/end-with-parent.js';
import { isInstalled } from '../../packages/desktop-shell/system/run-program.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { projectRoot } from '../project-root.js';
import { serveLinuxBrowser } from './linux-browser.js';
import { prepareWindowsMachine, windowsPath } from './windows-machine.js';

/**
 * Another system in which the application finds itself on this machine. Nothing is headless there but the browser: dialogs, the
 * key store and web pages are those of the system, whose programs other-system.cjs stands in for.
 */
export interface OtherSystem {
  /** Runs Node.js. */
  command: string[];
  environment: Record<string, string>;
  /** What a path of this machine is called there. */
  pathOf(path: string): string;
  /** How many times as long everything takes there. */
  slowness: number;
}

const preload = join(projectRoot, 'journeys', 'stand-ins', 'other-system.cjs');

/** Linux in the guise of macOS, where a link leads to the folder for temporary files. */
export function simulateMacOS(): OtherSystem {
  const temporary = join(temporaryFolder(), 'T');
  symlinkSync(temporaryFolder(), temporary);
  return {
    command: [process.execPath, ...endWithParent()],
    environment: {
      AMBREL_SHELL_HEADLESS: '',
      TMPDIR: temporary,
      AMBREL_JOURNEY_BROWSER: findBrowser(),
      NODE_OPTIONS: `--require=${JSON.stringify(preload)}`,
    },
    pathOf: (path) => path,
    slowness: 2, // each program of the system is a Node.js that has to start
  };
}

/** Why there is no Windows on this machine, if so. */
export const obstacleToWindows = findObstacleToWindows();

function findObstacleToWindows(): string | undefined {
  if (!isInstalled('wine')) return 'Wine is not installed.';
  try {
    prepareWindowsMachine();
    return undefined;
  } catch (error) {
    return String(error); // nothing of ours: a package or Wine itself
  }
}

/** The real Node.js of Windows under Wine, which refuses one rename in ten as a virus scanner would. */
export async function simulateWindows(): Promise<OtherSystem> {
  const { node, environment } = prepareWindowsMachine();
  return {
    // Programs under Wine can write into files, but neither into sockets nor into pipes of this machine.
    command: ['bash', '-c', 'wine "$@" 2> "$HOME/errors"; code=$?; cat "$HOME/errors" >&2; exit $code', 'wine', node],
    environment: {
      ...environment,
      LANGUAGE: 'en_US',
      LC_ALL: 'C.UTF-8', // for names of files
      AMBREL_SHELL_HEADLESS: '',
      AMBREL_JOURNEY_BROWSER: String(await serveLinuxBrowser()),
      NODE_OPTIONS: `--require=${JSON.stringify(`Z:${preload}`)}`,
      npm_node_execpath: '', // under `npm test` that of this machine, which does not run there
    },
    pathOf: windowsPath,
    slowness: 5,
  };
}
