import { execFile } from 'node:child_process';
import { pathToFileURL } from 'node:url';
import { isDeepStrictEqual } from 'node:util';
import { powerShell } from '../../packages/desktop-shell/index.js';
import { isRecord } from '../../shared/values/is-record.js';
import { readOnMac, readOnWindows, writeOnMac, writeOnWindows } from './clipboard-helper-scripts.js';

const timeout = 10_000;
const maxHelperOutputBytes = 1024 ** 2;

/** Runs a program with the text as its input, and gives what it prints. */
export type RunHelper = (program: string, args: readonly string[], input: string) => Promise<string>;

export const runClipboardHelper: RunHelper = (program, args, input) =>
  new Promise((resolve, reject) => {
    const options = { timeout, maxBuffer: maxHelperOutputBytes, windowsHide: true };
    const child = execFile(program, args, options, (cause, output, errorText) => {
      if (!cause) return resolve(output.trim());
      const reason = errorText.trim() && `: ${errorText.trim()}`;
      reject(new Error(`System file Clipboard operation failed${reason}`, { cause }));
    });
    // One that ends without reading is told of by its exit.
    child.stdin?.on('error', () => {});
    child.stdin?.end(input);
  });

export interface ClipboardHelper {
  /** Begins the messages about it. */
  readonly label: string;
  read(input: { markerType: string }): Promise<unknown>;
  write(input: { markerType: string; markerValue?: string; filePaths: readonly string[] }): Promise<unknown>;
}

/** Only programs of the system know how files lie in the clipboard of macOS and Windows. */
export function clipboardHelper(platform: 'darwin' | 'win32', run: RunHelper = runClipboardHelper): ClipboardHelper {
  const isMac = platform === 'darwin';
  const label = `${isMac ? 'macOS' : 'Windows'} file Clipboard`;
  const start = async (script: string, input: object) => {
    const output = await run(...command(platform, script), JSON.stringify(input));
    try {
      return JSON.parse(output) as unknown;
    } catch (cause) {
      throw new Error(`${label} returned an invalid result`, { cause });
    }
  };
  return {
    label,
    read: (input) => start(isMac ? readOnMac : readOnWindows, input),
    async write({ filePaths, ...marker }) {
      if (!isMac) return start(writeOnWindows, { ...marker, filePaths });
      // The system would spell accented names in its own way, in addresses as in the paths that it makes of them.
      const fileUrls = filePaths.map((path) => pathToFileURL(path).href);
      const written = await start(writeOnMac, { ...marker, fileUrls });
      const isWhole = isRecord(written) && isDeepStrictEqual(written.fileUrls, fileUrls);
      return isWhole ? { ...written, filePaths } : written;
    },
  };
}

function command(platform: 'darwin' | 'win32', script: string): [program: string, args: string[]] {
  return platform === 'darwin' ? ['/usr/bin/osascript', ['-l', 'JavaScript', '-e', script]] : powerShell(script);
}
