import { closeSync, fstatSync, readSync, statSync, writeFileSync } from 'node:fs';
import { basename, extname, join, relative, resolve, sep } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { canonicalPath } from '../../platform/canonical-path.js';
import { decodeText, holdsText } from '../../platform/decode-text.js';
import { isNativePathInside } from '../../platform/native-path.js';
import { openFile, readFile } from '../project-folder/project-files.js';

/** A program in the folder of a command, as the user reads it. */
export type ProgramOfCommand = { path: string; text: string };

/** Nobody reads more letters before they say yes. */
const longestPrograms = 20_000;

/** A word as shells take it, with its quotes. */
const word = /(?:[^\s"'\\;|&()<>`=]|\\.|"(?:[^"\\]|\\.)*"|'[^']*')+/gs;
const extensions = /^\.(?:applescript|awk|bash|c?js|command|fish|lua|m[jt]s|php|pl|py|rb|sed|sh|ts|zsh)$/i;
/** What nobody can read: programs for Linux, macOS and Windows, and what some languages make of a text. */
const machineCode = /^(?:\x7fELF|[\xce\xcf]\xfa\xed\xfe|\xca\xfe\xba\xbe|MZ)/;
const compiled = /^\.(?:class|jar|node|pyc|wasm)$/i;
/** Programs that run whatever text the words behind them name. */
const interpreters =
  /^(?:\.|source|(?:ba|da|z|k|fi)?sh|python[\d.]*|node|deno|bun|perl|ruby|php|osascript|awk|sed|make)$/;
/** Programs that look for what to do in a file which nobody names. */
const unnamed: readonly (readonly [program: RegExp, files: readonly string[]])[] = [
  [
    /^(?:npm|npx|pnpm|yarn|bun)$/,
    ['package.json', '.npmrc', '.pnpmfile.cjs', 'pnpm-workspace.yaml', '.yarnrc', '.yarnrc.yml', 'bunfig.toml'],
  ],
  [/^cargo$/, ['Cargo.toml', 'build.rs', '.cargo/config.toml', '.cargo/config']],
  [/^make$/, ['GNUmakefile', 'makefile', 'Makefile']],
];

/**
 * The programs of the project that a command runs. The agent can write them without a question, so whoever allows the command
 * must read them, too, and they must be the same when it runs.
 */
export function programsOfCommand(command: string, folder: string): ProgramOfCommand[] {
  const root = canonicalPath(folder);
  const words = (command.match(word) ?? []).map((quoted) => quoted.replace(/\\(.)|["']/gs, '$1'));
  const runsTexts = words.some((name) => interpreters.test(basename(name)));
  const wanted = unnamed.flatMap(([program, files]) =>
    words.some((name) => program.test(basename(name))) ? files : [],
  );
  // The command may go into a folder first.
  const folders = [root, ...words.map((name) => resolve(root, name)).filter((path) => kindAt(path) === 'folder')];
  const paths = folders.flatMap((place) => [...words, ...wanted].map((name) => resolve(place, name)));
  const programs: ProgramOfCommand[] = [];
  const unreadable: string[] = [];
  for (const path of new Set(paths.map((path) => (kindAt(path) === 'file' ? canonicalPath(path) : '')))) {
    if (!path || !isNativePathInside(root, path, { allowRoot: false })) continue;
    const name = relative(root, path).replaceAll(sep, '/');
    const { head, size } = beginningOf(path);
    const extension = extname(path);
    const isProgram =
      extensions.test(extension) ||
      wanted.some((file) => path.endsWith(join(sep, file))) ||
      (runsTexts && extension === '') ||
      head.toString('latin1', 0, 2) === '#!';
    const isMachineCode = machineCode.test(head.toString('latin1', 0, 4)) || compiled.test(extension);
    // A film of this kind has the name of a program.
    const isFilm = head[0] === 0x47 && head[188] === 0x47;
    if (!isMachineCode && (!isProgram || isFilm)) continue;
    // Shells pass over zeros, and run what follows.
    if (isMachineCode || !holdsText(head) || size > 4 * longestPrograms) unreadable.push(name);
    else programs.push({ path: name, text: decodeText(readFile(path)) });
  }
  if (programs.reduce((length, { text }) => length + text.length, 0) > longestPrograms) {
    unreadable.push(...programs.map(({ path }) => path));
  }
  if (unreadable.length > 0) {
    throw new Error(
      `The user cannot read all that this command runs: ${unreadable.join(', ')}. Ask for a short one, and do the rest with bash`,
    );
  }
  return programs;
}

/**
 * Copies the programs as the user has read them, for the command to run these. Fails where one has changed since. Package
 * managers write their own file anew.
 */
export function keepReadPrograms(input: {
  command: string;
  folder: string;
  programs: readonly ProgramOfCommand[] | undefined;
  copies: string;
}): { path: string; copy: string }[] {
  const { command, folder, programs = [], copies } = input;
  if (!isDeepStrictEqual(programsOfCommand(command, folder), programs)) {
    throw new Error('A program that this command runs has changed since the user has read it. Ask again');
  }
  const fixed = programs.filter(({ path }) => !['package.json', 'Cargo.toml'].includes(basename(path)));
  return fixed.map(({ path, text }, index) => {
    const copy = join(copies, `.program-${index}`);
    writeFileSync(copy, text, { mode: 0o755 });
    return { path: join(folder, path), copy };
  });
}

/** Films can be named, too, and are larger than the memory. */
function beginningOf(path: string): { head: Buffer; size: number } {
  const file = openFile(path);
  try {
    const head = Buffer.alloc(4_096);
    return { head: head.subarray(0, readSync(file, head, 0, head.length, 0)), size: fstatSync(file).size };
  } finally {
    closeSync(file);
  }
}

function kindAt(path: string): 'file' | 'folder' | undefined {
  const status = statSync(path, { throwIfNoEntry: false });
  if (status?.isFile()) return 'file';
  return status?.isDirectory() ? 'folder' : undefined;
}
