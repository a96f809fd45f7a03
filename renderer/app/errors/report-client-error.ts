import { isRuntimeFailure } from '../../../shared/contracts/runtime-messages.js';
import { ambrelDesktop } from '../bridge/ambrel-desktop.js';

export function describeErrorForLog(error: unknown): Record<string, unknown> {
  if (isRuntimeFailure(error)) {
    const detailCode = error.error.detail?.code;
    return { diagnostic: error.diagnostic, category: error.error.category, ...(detailCode && { detailCode }) };
  }
  if (!(error instanceof Error)) return { value: textOf(error) };
  const { name, message, stack, cause } = error;
  const code = 'code' in error ? error.code : undefined;
  return {
    name,
    message,
    stack,
    ...((typeof code === 'string' || typeof code === 'number') && { code }),
    ...(cause instanceof Error && { cause: { name: cause.name, message: cause.message } }),
  };
}

/** Writes to the desktop log. What goes wrong here must not add to the failure that is being reported. */
export function writeErrorLog(event: string, details: unknown): void {
  try {
    ambrelDesktop()?.reportClientLog({ level: 'error', event, details });
  } catch {
    // Without a bridge, or with a closed channel, there is nobody to tell.
  }
}

export function reportClientError(event: string, error: unknown, details: Record<string, unknown> = {}): void {
  writeErrorLog(event, { ...details, error: describeErrorForLog(error) });
}

/** Logs both kinds of error, which still reach the page's own handling. */
export function installRendererErrorLogging(windowName: string): void {
  window.addEventListener('error', ({ message, filename, lineno, colno, error }) => {
    // No error: sizes that changed while others were being told are told a frame later.
    if (message.startsWith('ResizeObserver loop')) return;
    writeErrorLog('renderer.uncaught-error', {
      windowKind: windowName,
      message,
      filename,
      line: lineno,
      column: colno,
      error: describeErrorForLog(error),
    });
  });
  window.addEventListener('unhandledrejection', ({ reason }) => {
    writeErrorLog('renderer.unhandled-rejection', { windowKind: windowName, reason: describeErrorForLog(reason) });
  });
}

/** Any value can be thrown, also one that refuses to become text. */
function textOf(value: unknown): string {
  try {
    return String(value);
  } catch {
    return Object.prototype.toString.call(value);
  }
}
