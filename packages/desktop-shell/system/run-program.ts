/*
 * Runs programs, collects what they print, and looks them up in the folders of PATH. A program
 * that started gives a result even when it failed, so callers have to look at `code` themselves;
 * an aborted `signal` rejects the promise instead. `requireProgram` turns a failed lookup into an
 * error with a code and details.
 */
import { spawn } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

export interface ProgramResult {
  code: number;
  output: string;
  errorText: string;
}

/** Runs a program without a shell; `input` goes to its standard input. Rejects only when it does not start. */
export function runProgram(
  command: string,
  args: readonly string[],
  {
    input = '',
    environment = {},
    signal,
    onStart,
  }: {
    input?: string;
    environment?: NodeJS.ProcessEnv;
    signal?: AbortSignal;
    onStart?(processId: number): void;
  } = {},
): Promise<ProgramResult> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, {
      stdio: ['pipe', 'pipe', 'pipe'],
      windowsHide: true,
      env: { ...process.env, ...environment },
      ...(signal ? { signal } : {}),
    });
    // A program that could not start has no process id, and its `error` event follows.
    if (child.pid !== undefined) onStart?.(child.pid);
    let output = '';
    let errorText = '';
    // The decoder holds back a character whose bytes are split between two chunks.
    child.stdout.setEncoding('utf8').on('data', (chunk: string) => {
      output += chunk;
    });
    child.stderr.setEncoding('utf8').on('data', (chunk: string) => {
      errorText += chunk;
    });
    child.on('error', reject);
    // Unlike `exit`, `close` waits until both outputs have ended, so no text is lost. A program
    // that a signal ended has no code and gives -1.
    child.on('close', (code) => resolve({ code: code ?? -1, output, errorText: errorText.trim() }));
    child.stdin.on('error', () => undefined); // it ended without reading everything: its exit code tells
    child.stdin.end(input);
  });
}

/** A program of the system that the user can install. */
class MissingProgramError extends Error {
  override readonly name = 'MissingProgramError';
  readonly code = 'system_program_missing';
  readonly details: { program: string };

  constructor(program: string, debianPackage: string) {
    super(`The program ${program} is missing. On Debian: apt install ${debianPackage}`);
    this.details = { program: program === debianPackage ? program : `${program} (${debianPackage})` };
  }
}

export function requireProgram(program: string, debianPackage = program): void {
  if (!isInstalled(program)) throw new MissingProgramError(program, debianPackage);
}

export function isInstalled(program: string): boolean {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, program), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}
