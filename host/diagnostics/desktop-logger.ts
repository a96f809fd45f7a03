import { appendFileSync, mkdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { renameSync } from '../../platform/rename.js';
import type { DesktopLogLevel } from '../../shared/contracts/desktop.js';
import { sanitizeDesktopLogText, sanitizeDesktopLogValue } from './desktop-log-sanitizer.js';

export type DesktopLogSource = 'main' | 'renderer' | 'utility' | 'telemetry';

export interface DesktopLogLine {
  source: DesktopLogSource;
  level: DesktopLogLevel;
  event: string;
  details?: unknown;
}

export interface DesktopLoggerSettings {
  logsRoot: string;
  source?: DesktopLogSource;
  maxFileBytes?: number;
  maxFiles?: number;
  fileName?: string;
  now?(): Date;
}

/** The log of the whole application. No operation ever throws: a record that cannot be written is lost. */
export class DesktopLogger {
  readonly #path: string;
  readonly #source: DesktopLogSource;
  readonly #limits: { maxFileBytes: number; maxFiles: number };
  readonly #now: () => Date;
  #endCapture: (() => void) | undefined;

  constructor(settings: DesktopLoggerSettings) {
    this.#path = join(settings.logsRoot, settings.fileName ?? 'ambrel.log');
    this.#source = settings.source ?? 'main';
    this.#limits = { maxFileBytes: settings.maxFileBytes ?? 30 * 1024 * 1024, maxFiles: settings.maxFiles ?? 5 };
    this.#now = settings.now ?? (() => new Date());
    try {
      mkdirSync(settings.logsRoot, { recursive: true });
    } catch {
      // Nothing can be logged then, and the application works without a log.
    }
  }

  debug(event: string, details?: unknown): void {
    this.writeFrom({ source: this.#source, level: 'debug', event, details });
  }

  info(event: string, details?: unknown): void {
    this.writeFrom({ source: this.#source, level: 'info', event, details });
  }

  warn(event: string, details?: unknown): void {
    this.writeFrom({ source: this.#source, level: 'warn', event, details });
  }

  error(event: string, details?: unknown): void {
    this.writeFrom({ source: this.#source, level: 'error', event, details });
  }

  writeFrom(line: DesktopLogLine): void {
    try {
      appendRotatingLine(this.#path, formatLine(line, this.#now()), this.#limits);
    } catch {
      // A full disk must not become the failure of whoever wanted to report something.
    }
  }

  /** Everything that this process prints becomes a record too, until the given function is called. */
  captureConsole(): () => void {
    if (!this.#endCapture) {
      const restore = captureConsole((level, event, details) =>
        this.writeFrom({ source: this.#source, level, event, details }),
      );
      this.#endCapture = () => {
        this.#endCapture = undefined;
        restore();
      };
    }
    return this.#endCapture;
  }
}

function formatLine({ source, level, event, details }: DesktopLogLine, time: Date): string {
  const writer = source.replace(/[^\w.-]/g, '-').slice(0, 40) || 'unknown';
  const name = sanitizeDesktopLogText(event, 200).replace(/[\r\n]+/g, ' ');
  const rest = details === undefined ? '' : ` ${JSON.stringify(sanitizeDesktopLogValue(details))}`;
  return `${time.toISOString()} ${level.toUpperCase().padEnd(5)} [${writer}] ${name}${rest}\n`;
}

type Record = (level: DesktopLogLevel, event: string, details?: unknown) => void;

const outputs = { debug: 'debug', info: 'info', log: 'info', warn: 'warn', error: 'error' } as const;
type Output = keyof typeof outputs;

/** Records what is written to the console, and then writes it there as before. Gives the function that ends this. */
function captureConsole(record: Record): () => void {
  const originals = { ...console };
  let mirrors = true;
  // A launcher that has gone away leaves broken pipes; without a listener the next line would end the application.
  const stopAtBrokenPipe = (error: unknown) => {
    if ((error as NodeJS.ErrnoException | undefined)?.code === 'EPIPE') mirrors = false;
  };
  const streams = [process.stdout, process.stderr];
  for (const stream of streams) stream.on('error', stopAtBrokenPipe);

  for (const output of Object.keys(outputs) as Output[]) {
    console[output] = (...values: unknown[]) => {
      const [first, ...others] = values;
      if (typeof first === 'string') record(outputs[output], first, others.length > 0 ? others : undefined);
      else record(outputs[output], 'console', values);
      if (!mirrors) return;
      try {
        originals[output].apply(console, values);
      } catch (error) {
        stopAtBrokenPipe(error); // the record is written; a console that cannot print is no failure of the caller
      }
    };
  }

  return () => {
    for (const output of Object.keys(outputs) as Output[]) console[output] = originals[output];
    for (const stream of streams) stream.off('error', stopAtBrokenPipe);
  };
}

interface RotatingFileLimits {
  maxFileBytes: number;
  /** The current file included: `name`, `name.1` (newest) and so on. */
  maxFiles: number;
}

/** Opened for each line, so that it may be moved or deleted at any time. */
function appendRotatingLine(path: string, line: string, { maxFileBytes, maxFiles }: RotatingFileLimits): void {
  const size = statSync(path, { throwIfNoEntry: false })?.size;
  if (size !== undefined && size + Buffer.byteLength(line) > maxFileBytes) rotate(path, maxFiles);
  appendFileSync(path, line, { mode: 0o600 });
}

function rotate(path: string, maxFiles: number): void {
  if (maxFiles <= 1) rmSync(path);
  for (let age = maxFiles - 1; age >= 1; age--) {
    const newer = age === 1 ? path : `${path}.${age - 1}`;
    if (statSync(newer, { throwIfNoEntry: false })) renameSync(newer, `${path}.${age}`);
  }
}
