import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { DesktopLogLevel } from '../../shared/contracts/desktop.js';
import { captureConsole } from './console-capture.js';
import { sanitizeDesktopLogText, sanitizeDesktopLogValue } from './desktop-log-sanitizer.js';
import { appendRotatingLine } from './rotating-file.js';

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
