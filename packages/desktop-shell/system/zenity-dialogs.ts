import { homedir } from 'node:os';
import { sep } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { FileFilter, OpenDialogOptions, SaveDialogOptions, ShellDialogs } from '../shell-dialogs.js';
import { findWindow } from './find-window.js';
import { readableFileNames } from './readable-file-names.js';
import { isInstalled, type ProgramResult, requireProgram, runProgram } from './run-program.js';

const CANCELLED = 1;
const FAILED = 255;
/** The only text that no list of paths can hold elsewhere. */
const SEPARATOR = '//';

/** The file dialogs of Linux desktops, through the program `zenity`. */
export class ZenityDialogs implements ShellDialogs {
  readonly #windowClass: () => string;

  constructor(windowClass: () => string) {
    this.#windowClass = windowClass;
  }

  async open({ title, choose, defaultPath, filters = [] }: OpenDialogOptions): Promise<string[]> {
    const kind = { file: [], files: ['--multiple', `--separator=${SEPARATOR}`], folder: ['--directory'] }[choose];
    const folder = [`--filename=${defaultPath ?? homedir()}${sep}`];
    return this.#selectFiles([`--title=${title}`, ...kind, ...folder, ...filters.map(filterOption)]);
  }

  async save({ title, defaultPath, filters = [] }: SaveDialogOptions): Promise<string | undefined> {
    const options = ['--save', '--confirm-overwrite', `--title=${title}`, `--filename=${defaultPath}`];
    const [path] = await this.#selectFiles([...options, ...filters.map(filterOption)]);
    return path;
  }

  async showError(title: string, message: string): Promise<void> {
    console.error(`${title}\n${message}`); // also for those who started from a terminal
    const options = ['--error', '--no-markup', '--width=420', `--title=${title}`, `--text=${message}`];
    const { code, errorText } = await this.#run(options);
    if (code === FAILED) throw new Error(`The error box failed: ${errorText}`);
  }

  async #selectFiles(options: string[]): Promise<string[]> {
    const { code, output, errorText } = await this.#run(['--file-selection', ...options]);
    if (code === CANCELLED) return [];
    if (code !== 0) throw new Error(`The file dialog failed: ${errorText || `exit code ${code}`}`);
    return output.replace(/\n$/, '').split(SEPARATOR).filter(Boolean);
  }

  async #run(options: string[]): Promise<ProgramResult> {
    requireProgram('zenity');
    const ownerId = await this.#findOwner();
    const command = ['zenity', ...options, ...(ownerId ? ['--modal', `--attach=${ownerId}`] : [])];
    // `setpriv` ends the dialog when this process is killed; nobody could use its answer.
    if (isInstalled('setpriv')) command.unshift('setpriv', '--pdeathsig', 'TERM');
    const [program = 'zenity', ...args] = command;
    // Another store for settings would need the session's message bus, which a container lacks.
    const ended = new AbortController();
    try {
      return await runProgram(program, args, {
        environment: { GSETTINGS_BACKEND: 'memory', ...readableFileNames() },
        // Its file dialog takes no notice of `--attach`.
        onStart: (processId) => {
          if (ownerId) holdInFront(processId, ownerId, ended.signal).catch((error) => console.warn(error));
        },
      });
    } finally {
      ended.abort();
    }
  }

  /** Our window, which is the active one when the user has just asked for a dialog. */
  async #findOwner(): Promise<string | undefined> {
    if (!process.env.DISPLAY || !isInstalled('xprop')) return undefined;
    const active = await runProgram('xprop', ['-root', '_NET_ACTIVE_WINDOW']);
    const [windowId] = /0x[\da-f]+/.exec(active.output) ?? [];
    if (!windowId || windowId === '0x0') return undefined;
    const { output } = await runProgram('xprop', ['-id', windowId, 'WM_CLASS']);
    return output.includes(`"${this.#windowClass()}"`) ? windowId : undefined;
  }
}

function filterOption({ name, extensions }: FileFilter): string {
  return `--file-filter=${name} | ${extensions.map(filePattern).join(' ')}`;
}

/** Endings match in any letter case, as `*.[pP][nN][gG]`. */
function filePattern(extension: string): string {
  if (extension === '*') return '*';
  return `*.${extension.replace(/[a-z]/gi, (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`)}`;
}

/** The program `xprop` writes such a property with a type that window managers ignore. */
const setOwner = `
import ctypes, sys
x11 = ctypes.CDLL('libX11.so.6')
x11.XOpenDisplay.restype = ctypes.c_void_p
display = ctypes.c_void_p(x11.XOpenDisplay(None))
window, owner = (ctypes.c_ulong(int(argument, 16)) for argument in sys.argv[1:])
x11.XSetTransientForHint(display, window, owner)
x11.XCloseDisplay(display)
`;

const lookEveryMs = 50;

/**
 * Keeps the window that a program is about to open in front of ours, for programs that do not say themselves where their
 * window belongs. Gives up with the signal, which fires when the program has ended.
 */
async function holdInFront(processId: number, ownerId: string, signal: AbortSignal): Promise<void> {
  if (!isInstalled('python3')) return;
  while (!signal.aborted) {
    const windowId = await findWindow(processId);
    if (windowId !== undefined) {
      const { code, errorText } = await runProgram('python3', ['-c', setOwner, windowId, ownerId]);
      if (code !== 0) throw new Error(`A dialog may get lost behind its window: ${errorText}`);
      return;
    }
    await pause(lookEveryMs);
  }
}
