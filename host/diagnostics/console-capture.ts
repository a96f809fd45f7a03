import type { DesktopLogLevel } from '../../shared/contracts/desktop.js';

type Record = (level: DesktopLogLevel, event: string, details?: unknown) => void;

const outputs = { debug: 'debug', info: 'info', log: 'info', warn: 'warn', error: 'error' } as const;
type Output = keyof typeof outputs;

/** Records what is written to the console, and then writes it there as before. Gives the function that ends this. */
export function captureConsole(record: Record): () => void {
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
