import type { DebuggingSession } from './debugging-pipe.js';
import type { RemoteValue } from './protocol.js';

export interface ConsoleMessage {
  level: 'debug' | 'info' | 'warn' | 'error';
  message: string;
  line: number;
  source: string;
}

const levels: Readonly<Record<string, ConsoleMessage['level']>> = {
  assert: 'error',
  debug: 'debug',
  error: 'error',
  verbose: 'debug',
  warning: 'warn',
};

/** Everything that stands in the page's console: its own messages, uncaught errors, and what the browser complains about. */
export function observeConsole(session: DebuggingSession, hear: (message: ConsoleMessage) => void): void {
  session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    const place = stackTrace?.callFrames[0];
    hear({
      level: levels[type] ?? 'info',
      message: args.map(textOf).join(' '),
      line: (place?.lineNumber ?? -1) + 1,
      source: place?.url ?? '',
    });
    if (args.some(({ objectId }) => objectId)) {
      // The browser keeps every logged object for us, and with it the page's memory.
      session.send('Runtime.releaseObjectGroup', { objectGroup: 'console' }).catch(() => undefined);
    }
  });
  session.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception, url = '', lineNumber } }) => {
    hear({ level: 'error', message: exception?.description ?? text, line: lineNumber + 1, source: url });
  });
  session.on('Log.entryAdded', ({ entry: { level, text, url = '', lineNumber = -1 } }) => {
    hear({ level: levels[level] ?? 'info', message: text, line: lineNumber + 1, source: url });
  });
}

function textOf({ value, description }: RemoteValue): string {
  return typeof value === 'string' ? value : (description ?? JSON.stringify(value) ?? 'undefined');
}
