import { closeSync, openSync, readSync, writeSync } from 'node:fs';

/** Longer than a first line with the longest path. */
const headerBytes = 8 * 1024;
/** The text has one character for each byte, and no byte of a longer character looks like a quotation mark. */
const workingFolder = /^\{"type":"session"[^\n]*?(,"cwd":"(?:[^"\\\n]|\\.)*")/;

/**
 * Earlier versions wrote into the first line of a transcript where the project folder lay, and so, mostly, the name of
 * the user. Blanks are valid there, and every later byte keeps its place while an agent may be writing. False when there
 * was nothing to erase.
 */
export function eraseWorkingFolder(transcriptPath: string): boolean {
  const file = openSync(transcriptPath, 'r+');
  try {
    const start = Buffer.alloc(headerBytes);
    const length = readSync(file, start, 0, headerBytes, 0);
    const [found, member] = workingFolder.exec(start.toString('latin1', 0, length)) ?? [];
    if (found === undefined || member === undefined) return false;
    writeSync(file, ' '.repeat(member.length), found.length - member.length);
    return true;
  } finally {
    closeSync(file);
  }
}
